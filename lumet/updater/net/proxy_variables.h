#ifndef LUMET_UPDATER_NET_PROXY_VARIABLES_H_
#define LUMET_UPDATER_NET_PROXY_VARIABLES_H_

namespace updater {

// Adds the variables about proxies in /etc/environment, such as "https_proxy" and "no_proxy", to
// this process's environment. This is necessary because the background process is started with an
// empty environment. Keeps variables that are already set. Converts the names to lower case, since
// not all programs know the names in upper case.
//
// Blocks. Must be called before the process starts other threads, which may read the environment.
void AdoptProxyVariables();

}  // namespace updater

#endif  // LUMET_UPDATER_NET_PROXY_VARIABLES_H_

#ifndef LUMET_UPDATER_NET_PROXY_VARIABLES_H_
#define LUMET_UPDATER_NET_PROXY_VARIABLES_H_

namespace updater {

// Servers start with an empty environment. This gives the process the variables about proxies, such
// as "https_proxy" or "no_proxy", that /etc/environment has for everybody on the machine. Whatever
// their case there, their names get the lower case in which all programs know them. Those that the
// process has already stay. Blocks, and comes before other threads, which may look at the
// environment.
void AdoptProxyVariables();

}  // namespace updater

#endif  // LUMET_UPDATER_NET_PROXY_VARIABLES_H_

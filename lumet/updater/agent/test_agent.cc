/*
 * Applies the test settings before handing the command line to `AgentMain`.
 */
#include "lumet/updater/agent/agent_main.h"
#include "lumet/updater/testing/test_settings.h"

int main(int argc, char** argv) {
  updater::ApplyTestSettings();
  return updater::AgentMain(argc, argv);
}

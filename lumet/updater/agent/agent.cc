/*
 * Hands the command line to `AgentMain` and returns its exit code.
 */
#include "lumet/updater/agent/agent_main.h"

int main(int argc, char** argv) { return updater::AgentMain(argc, argv); }

#include "lumet/updater/roles/updater_main.h"

int main(int argc, char** argv) { return updater::UpdaterMain(argc, argv); }

#include "lumet/updater/app/updater_main.h"

int main(int argc, char** argv) { return updater::UpdaterMain(argc, argv); }

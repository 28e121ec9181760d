#include "lumet/updater/privileged_helper/helper_main.h"

int main(int argc, char** argv) { return updater::HelperMain(argc, argv); }

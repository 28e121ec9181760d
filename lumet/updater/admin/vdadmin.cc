/*
 * Hands the command line to `AdminMain` and returns its exit code.
 */
#include "lumet/updater/admin/admin_main.h"

int main(int argc, char** argv) { return updater::AdminMain(argc, argv); }

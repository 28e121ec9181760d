/*
 * Applies the test settings before handing the command line to `AdminMain`.
 */
#include "lumet/updater/admin/admin_main.h"
#include "lumet/updater/testing/test_settings.h"

int main(int argc, char** argv) {
  updater::ApplyTestSettings();
  return updater::AdminMain(argc, argv);
}

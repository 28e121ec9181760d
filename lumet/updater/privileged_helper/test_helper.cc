/*
 * Runs the privileged helper's main function with the test settings applied first.
 */
#include "lumet/updater/privileged_helper/helper_main.h"
#include "lumet/updater/testing/test_settings.h"

int main(int argc, char** argv) {
  updater::ApplyTestSettings();
  return updater::HelperMain(argc, argv);
}

// What fontconfig keeps until the process ends is no leak.
extern "C" __attribute__((visibility("default"))) char const* __lsan_default_suppressions() {
  return "leak:libfontconfig";
}

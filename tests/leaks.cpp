// What fontconfig and the dynamic linker keep until the process ends is no leak. HarfBuzz falls over what it has half
// made when memory runs out, so that it stays.
extern "C" __attribute__((visibility("default"))) char const* __lsan_default_suppressions() {
  return "leak:libfontconfig\nleak:_dl_map_object\nleak:add_name_to_object\nleak:hb_face_create_for_tables";
}

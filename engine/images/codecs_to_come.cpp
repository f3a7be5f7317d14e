// What stands in for the codecs that have no file yet. Each definition gives way to the real one.
#include "engine/base/error.h"
#include "engine/images/image_codecs.h"

#define UNTIL_IT_IS_BUILT __attribute__((weak))

UNTIL_IT_IS_BUILT Jpeg2000 ReadJpeg2000(std::string, int) { Refuse("Decoding JPXDecode"); }
UNTIL_IT_IS_BUILT std::string WriteJpeg2000(RowReader&, int) { Refuse("Encoding with JPXDecode"); }
UNTIL_IT_IS_BUILT std::unique_ptr<RowReader> ReadFax(std::unique_ptr<Reader>, FaxParameters const&) {
  Refuse("Decoding CCITTFaxDecode");
}
UNTIL_IT_IS_BUILT void WriteFax(RowReader&, FaxParameters const&, Writer&) { Refuse("Encoding with CCITTFaxDecode"); }
UNTIL_IT_IS_BUILT std::unique_ptr<RowReader> ReadJbig2(std::string, std::string_view) {
  Refuse("Decoding JBIG2Decode");
}

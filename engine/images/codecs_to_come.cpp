// What stands in for the codecs that have no file yet. Each definition gives way to the real one.
#include "engine/base/error.h"
#include "engine/images/image_codecs.h"

#define UNTIL_IT_IS_BUILT __attribute__((weak))

UNTIL_IT_IS_BUILT Jpeg2000 ReadJpeg2000(std::string, int) { Refuse("Decoding JPXDecode"); }
UNTIL_IT_IS_BUILT std::string WriteJpeg2000(RowReader&, int) { Refuse("Encoding with JPXDecode"); }

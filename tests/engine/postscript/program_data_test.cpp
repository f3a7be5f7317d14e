// PostScript that is written for printers, as those see it who pass it on.
#include "engine/postscript/program_data.h"

#include <gtest/gtest.h>

#include "engine/codecs/filters.h"

// They cut files at comments such as "%%Page:", and take what follows as program.
TEST(ProgramData, NeverLooksLikeAComment) {
  std::string data;
  while (data.size() < 1000) data += Decode("ASCII85Decode", {}, "%%%%%~>");
  ProgramText text;
  AddData(text, "<<>>", "I", data, {});
  EXPECT_EQ(std::string::npos, text.Text().find("\n%"));
  size_t const begin = text.Text().find('\n') + 1;
  EXPECT_EQ(data, Decode("ASCII85Decode", {}, text.Text().substr(begin)));
}

// What follows fewer bytes than there are would run as program.
TEST(ProgramData, IsCountedToItsLastByte) {
  std::string const data(12345678, ' ');
  ProgramText text;
  AddData(text, "<<>>", "I", data, {3, true});
  EXPECT_EQ("\n%%BeginData: 12345695 Binary Bytes\n<<>> 12345678 I\n" + data + "\n%%EndData\n", text.Text());
}

// Writes a PDF file of many pages, each with a content stream and a resource dictionary of its own:
//   make_pages PAGES FILE [OBJECTS IN A STREAM]
//   make_pages paths|text|annotations FILE   a single page of 1,000,000 path segments, of 2 MB, or with 20,000 squares
#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

// Builds a whole PDF in memory and writes it out in one go. Objects refer to each other by number,
// so main first reserves numbers with NewNumber and then supplies the contents through Add or
// WriteStream, in whatever order they become known. Write appends an object to the text and notes
// its offset; with a nonzero pack size, Add gathers objects into compressed object streams
// instead. Finish has to come last: it flushes the rest and turns the noted places into the
// cross-reference table that readers start from.
struct Place {
  size_t position;  // or the number of the object stream
  int index;        // there; -1: not in a stream
};

struct Document {
  std::string text = "%PDF-1.7\n%\xE2\xE3\xCF\xD3\n";
  // Indexed by object number. Entry 0 is the free entry that every PDF table begins with, so the
  // first NewNumber answers 1.
  std::vector<Place> places{{0, -1}};
  // 0 writes each object on its own. It has no default and must be set before the first Add.
  size_t packSize;
  std::vector<std::pair<int, std::string>> pack;

  // The place stays at offset 0 until the object is written, so each number handed out needs a
  // Write or an Add before Finish ends.
  int NewNumber() {
    places.push_back({0, -1});
    return static_cast<int>(places.size()) - 1;
  }

  void Write(int number, std::string const& value) {
    places[number].position = text.size();
    text += std::to_string(number) + " 0 obj\n" + value + "\nendobj\n";
  }

  // Goes straight to the text even when objects are packed, because PDF allows no streams inside
  // object streams. The dictionary argument holds further entries without the brackets.
  void WriteStream(int number, std::string const& dictionary, std::string const& data) {
    // The bound covers data that does not shrink, so compress has room enough. It then sets size
    // to what it really used, which /Length must state.
    uLongf size = compressBound(data.size());
    std::string packed(size, 0);
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<Bytef const*>(data.data()), data.size());
    packed.resize(size);
    Write(number, "<</Length " + std::to_string(size) + "/Filter/FlateDecode" + dictionary + ">>\nstream\n" + packed +
                      "\nendstream");
  }

  void Add(int number, std::string const& value) {
    if (!packSize) return Write(number, value);
    pack.emplace_back(number, value);
    if (pack.size() == packSize) WritePack();
  }

  void WritePack() {
    if (pack.empty()) return;
    int const number = NewNumber();
    std::string list, values;
    // The list pairs each number with the offset of its value, counted from the first value.
    // Objects 3 and 5, the former "<</A 1>>" of 8 characters, give "3 0 5 9 ", since the space
    // behind a value counts, and /First is 8, the length of that list.
    for (size_t i = 0; i < pack.size(); i++) {
      places[pack[i].first] = {static_cast<size_t>(number), static_cast<int>(i)};
      list += std::to_string(pack[i].first) + " " + std::to_string(values.size()) + " ";
      values += pack[i].second + " ";
    }
    WriteStream(number, "/Type/ObjStm/N " + std::to_string(pack.size()) + "/First " + std::to_string(list.size()),
                list + values);
    pack.clear();
  }

  void Finish() {
    // Must precede taking the start, since it may still append an object stream and add a number.
    WritePack();
    size_t const start = text.size();
    if (packSize) {
      int const number = NewNumber();
      // The stream lists itself as well, so its place must be known before the records are made.
      // Write later notes the same offset, as nothing is appended in between.
      places[number].position = start;
      std::string records;
      for (size_t i = 0; i < places.size(); i++) {
        Place const& place = places[i];
        records += static_cast<char>(!i ? 0 : place.index < 0 ? 1 : 2);
        // Highest byte first, as /W[1 4 2] announces: one byte of kind, four of offset or stream
        // number, two of index. An object at offset 300 becomes 01 00 00 01 2C 00 00. Offsets have
        // to stay below 4 GiB.
        for (int shift = 24; shift >= 0; shift -= 8) records += static_cast<char>(place.position >> shift);
        records += static_cast<char>(place.index < 0 ? 0 : place.index >> 8);
        records += static_cast<char>(place.index < 0 ? 0 : place.index);
      }
      WriteStream(number, "/Type/XRef/W[1 4 2]/Root 1 0 R/Size " + std::to_string(places.size()), records);
    } else {
      char line[32];
      text += "xref\n0 " + std::to_string(places.size()) + "\n0000000000 65535 f \n";
      for (size_t i = 1; i < places.size(); i++) {
        // Every entry must take exactly 20 bytes, the space before the line break included,
        // because readers compute where an entry is from its number.
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", places[i].position);
        text += line;
      }
      text += "trailer\n<</Size " + std::to_string(places.size()) + "/Root 1 0 R>>\n";
    }
    text += "startxref\n" + std::to_string(start) + "\n%%EOF\n";
  }
};

// Empty for a number of pages.
std::string LargeContent(std::string const& kind) {
  std::string text;
  // Keeps the whole part below 590, within the width of the page: 1000 gives "410.30 ".
  auto const number = [](int value) { return std::to_string(value % 590) + "." + std::to_string(value % 97) + " "; };
  // Each round writes ten path operators: a move, six lines, two curves (for j = 3 and 6) and the
  // closing h. Hence the step of 10.
  for (int i = 0; kind == "paths" && i < 1000000; i += 10) {
    text += number(i) + number(i * 3) + "m ";
    for (int j = 1; j < 9; j++) {
      text += number(i * j) + number(i + j) +
              (j % 3 ? "l\n" : number(i) + number(j) + number(i * 7) + number(j * 31) + "c\n");
    }
    text += i % 20 ? "h S\n" : "h f\n";
  }
  if (kind == "text") text = "BT /F1 9 Tf 10 TL 20 830 Td\n";
  for (int i = 0; kind == "text" && text.size() < 2000000; i++) {
    // Back to the top after 80 lines of 10 points each; the last of them stands at 830 - 79 * 10 =
    // 40, still on the page.
    if (i % 80 == 0) text += "1 0 0 1 20 830 Tm\n";
    text += "(Line " + std::to_string(i) + " of a text that goes on for long, as such pages do) Tj T*\n";
  }
  return kind == "text" ? text + "ET" : text;
}

// Answers references to them.
std::string WriteAnnotations(Document& document) {
  std::string references;
  for (int i = 0; i < 20000; i++) {
    // A grid of 200 squares in a row: number 201 goes to left 3, bottom 8.
    int const left = i % 200 * 3, bottom = i / 200 * 8, look = document.NewNumber(), annotation = document.NewNumber();
    document.WriteStream(look, "/Type/XObject/Subtype/Form/BBox[0 0 2 4]", "1 0 0 rg 0 0 2 4 re f");
    document.Add(annotation, "<</Type/Annot/Subtype/Square/F 4/AP<</N " + std::to_string(look) + " 0 R>>/Rect[" +
                                 std::to_string(left) + " " + std::to_string(bottom) + " " + std::to_string(left + 2) +
                                 " " + std::to_string(bottom + 4) + "]>>");
    references += std::to_string(annotation) + " 0 R ";
  }
  return references;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 3) {
    std::fprintf(stderr, "make_pages PAGES|paths|text|annotations FILE [OBJECTS IN A STREAM]\n");
    return 2;
  }
  std::string const large = LargeContent(arguments[1]);
  bool const hasAnnotations = !std::strcmp(arguments[1], "annotations");
  int const pages = large.empty() && !hasAnnotations ? std::atoi(arguments[1]) : 1;
  constexpr int kKids = 100;
  Document document;
  document.packSize = count > 3 ? std::atoi(arguments[3]) : 0;
  // The order matters: the trailer names object 1 as the root, so the catalog must get the first
  // number.
  int const catalog = document.NewNumber(), root = document.NewNumber(), font = document.NewNumber();
  document.Add(font, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
  std::string const annotations = hasAnnotations ? "/Annots[" + WriteAnnotations(document) + "]" : "";
  std::string nodes;
  // A tree of two levels: 250 pages make three nodes, of 100, 100 and 50 pages.
  for (int first = 0; first < pages; first += kKids) {
    int const node = document.NewNumber();
    std::string kids;
    int const last = first + kKids < pages ? first + kKids : pages;
    for (int page = first; page < last; page++) {
      int const content = document.NewNumber(), resources = document.NewNumber(), number = document.NewNumber();
      std::string const name = std::to_string(page + 1);
      std::string text = "BT /F1 24 Tf 72 720 Td (Page " + name + " of " + arguments[1] + ") Tj ET\n";
      for (int line = 0; line < 10; line++) {
        text += "BT /F1 10 Tf 72 " + std::to_string(690 - line * 14) + " Td (Line " + std::to_string(line * page) +
                " of the text) Tj ET\n";
      }
      document.WriteStream(content, "", large.empty() ? text : large);
      document.Add(resources, "<</ProcSet[/PDF/Text]/Font<</F1 " + std::to_string(font) + " 0 R>>>>");
      document.Add(number, "<</Type/Page/Parent " + std::to_string(node) +
                               " 0 R/MediaBox[0 0 595.276 841.89]/Contents " + std::to_string(content) +
                               " 0 R/Resources " + std::to_string(resources) + " 0 R" + annotations + ">>");
      kids += std::to_string(number) + " 0 R ";
    }
    document.Add(node, "<</Type/Pages/Parent " + std::to_string(root) + " 0 R/Count " + std::to_string(last - first) +
                           "/Kids[" + kids + "]>>");
    nodes += std::to_string(node) + " 0 R ";
  }
  document.Add(root, "<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + nodes + "]>>");
  document.Add(catalog, "<</Type/Catalog/Pages " + std::to_string(root) + " 0 R>>");
  document.Finish();

  std::FILE* const file = std::fopen(arguments[2], "wb");
  bool const isGood = file && std::fwrite(document.text.data(), 1, document.text.size(), file) == document.text.size();
  // fclose comes before the look at isGood, so that the file is closed after a failed write, too.
  // It can fail itself when it flushes the last data.
  if (!file || std::fclose(file) || !isGood) {
    std::perror(arguments[2]);
    return 1;
  }
}

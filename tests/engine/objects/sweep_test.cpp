// Files that were cut or changed at every byte: whatever is lost, somebody says so.
#include <cstdlib>
#include <map>

#include "engine/base/atom.h"
#include "engine/codecs/filters.h"
#include "engine/objects/object.h"
#include "engine/writing/writer.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

// A file as several saves have left it, with what it held after each of them.
struct History {
  struct State {
    size_t size;  // of the file
    std::string graph;
  };
  std::string bytes;
  std::vector<State> states;

  History(std::string const& name, WriteSettings const& settings, std::string const& note) {
    std::unique_ptr<File> file = FileOf(Unsaved(name));
    if (name != "hybrid") {
      auto const source = ObjectStore::Open(*file, Damage::Refuse);
      file = FileOf("");
      WriteWhole(*source, *file, settings);
    }
    auto const store = ObjectStore::Open(*file, Damage::Refuse);
    store->Unlock("");
    Note(*file, *store);
    for (int i = 0; i < 2; i++) {
      QorObj const page = GetItem(GetEntry(GetEntry(store->Catalog(), MakeAtom("Pages")), MakeAtom("Kids")), 0);
      std::string const text = note + std::to_string(i);
      SlowReader data(text, text.size());
      ReplaceStreamData(GetEntry(page, MakeAtom("Contents")), data, Encoding::AsGiven);
      PutEntry(page, MakeAtom("Note" + std::to_string(i)), NewString(store->Handle(), note, Indirect::Yes));
      store->ContinueAfterAppend(WriteChanges(*store, *file, {}));
      Note(*file, *store);
    }
  }

  // Where the list of that state's objects has told what it is.
  size_t PlaceBehindObjects(size_t state) const {
    size_t const number = bytes.rfind("startxref", states[state].size - 1) + 10;
    size_t const list = static_cast<size_t>(std::atoi(bytes.c_str() + number));
    return bytes[list] == 'x' ? list + 4 : bytes.find("stream", list) + 6;
  }

 private:
  static std::string Unsaved(std::string const& name) {
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                                     "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>",
                                     "<</Length 4>>\nstream\ndata\nendstream"};
    if (name != "hybrid") {
      objects.push_back("<</Font 6 0 R>>");
      objects.push_back("<</F 1>>");
      return MakePdf(objects);
    }
    // The resources are hidden from those who know no object streams.
    std::string file = MakePdf(objects);
    file.resize(file.find("xref\n"));
    auto const add = [&file](std::string const& text) {
      size_t const place = file.size();
      file += text;
      return place;
    };
    auto const field = [](size_t place) { return std::string{char(place >> 8), char(place)}; };
    std::string const packed = Deflate("5 0 6 16 <</Font 6 0 R>> <</F 1>>");
    size_t const pack = add("7 0 obj<</Type/ObjStm/N 2/First 9/Filter/FlateDecode/Length " +
                            std::to_string(packed.size()) + ">>stream\n" + packed + "\nendstream endobj\n");
    size_t const list = add("8 0 obj<</Type/XRef/W[1 2 1]/Index[5 4]/Size 9/Length 16>>stream\n");
    add("\2" + field(7) + '\0' + "\2" + field(7) + "\1" + "\1" + field(pack) + '\0' + "\1" + field(list) + '\0' +
        "\nendstream endobj\n");
    size_t const table = file.size();
    std::string const old = MakePdf(objects);
    size_t const lines = old.find("0000000000"), end = old.find("trailer");
    file += "xref\n0 5\n" + old.substr(lines, end - lines) + "trailer<</Root 1 0 R/Size 9/XRefStm " +
            std::to_string(list) + ">>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
    return file;
  }

  void Note(File const& file, ObjectStore& store) {
    bytes = BytesOf(file);
    states.push_back({bytes.size(), GraphOf(store)});
  }
};

class SavedFiles : public testing::TestWithParam<char const*> {
 protected:
  static WriteSettings Settings() {
    std::string const name = GetParam();
    WriteSettings settings;
    settings.referenceStream = name == "stream";
    settings.objectStreams = name == "packed";
    settings.isLinearized = name == "linearized";
    return settings;
  }
};

TEST_P(SavedFiles, ASaveThatWasCutCountsOnceAllItsObjectsAreThere) {
  // The second one holds another file, and is larger than what is looked through at once.
  for (std::string const& note : {std::string("note"), MakePdf({"<</Type/Catalog>>"}) + std::string(70000, 'x')}) {
    History const history(GetParam(), Settings(), note);
    size_t state = 0;
    for (size_t size = history.states[0].size; size < history.bytes.size(); size++) {
      if (size == history.states[state + 1].size) state++;
      std::string const& last = history.states[state].graph;
      std::string const& next = history.states[state + 1].graph;
      size_t const begun = size - history.states[state].size, missing = history.states[state + 1].size - size;
      if (note.size() > 1000 && missing > 600 && size % 997) continue;
      std::unique_ptr<File> const file = FileOf(history.bytes.substr(0, size));
      auto const store = ObjectStore::Open(*file, Damage::Repair);
      bool const hasAllObjects = size >= history.PlaceBehindObjects(state + 1);
      ASSERT_EQ(hasAllObjects ? next : last, GraphOf(*store))
          << missing << " bytes are missing behind " << history.bytes.substr(size - 200, 200);
      // All that is missing may be the end of the last line, and all that is there a number.
      bool const isTold = store->Facts().wasRepaired || store->Facts().lacksChanges;
      ASSERT_TRUE(isTold || missing < 8 || begun < 10) << missing << " bytes are missing";
    }
  }
}

// Whether it only tells of other objects.
bool IsStructure(std::string const& object) {
  for (char const* text : {"/XRef", "/ObjStm", "/Linearized", "<</S "}) {
    if (object.find(text) != std::string::npos) return true;
  }
  return false;
}

// Its objects by number, after all were read that something leads to.
std::map<int32_t, std::string> ObjectsOf(ObjectStore& store) {
  GraphOf(store);
  std::map<int32_t, std::string> objects;
  for (QorObj const object : store.IndirectObjects()) {
    std::string text = TextOf(object);
    if (IsStructure(text)) continue;
    if (TypeOf(object) == ObjectType::Stream) text += ReadAll(*OpenStream(object, StreamMode::Stored));
    objects[GetNumber(object)] = text;
  }
  return objects;
}

// The number of the object that the place lies in; 0 for what all others depend on.
int32_t ObjectAround(std::string const& bytes, size_t place) {
  size_t const word = bytes.rfind(" 0 obj", place), end = bytes.find("endobj", word);
  if (word == std::string::npos || end < place) return 0;
  if (IsStructure(bytes.substr(word, end - word))) return 0;
  return std::atoi(bytes.c_str() + bytes.find_last_not_of("0123456789", word - 1) + 1);
}

TEST_P(SavedFiles, AWrongByteHidesNoOtherObject) {
  History const history(GetParam(), Settings(), "note");
  std::map<int32_t, std::string> const all = ObjectsOf(*OpenPdf(history.bytes));
  for (size_t place = 0; place < history.bytes.size(); place++) {
    int32_t const changed = ObjectAround(history.bytes, place);
    for (char const difference : {1, 2, 4, 8, 16, 32, 64}) {
      std::string bytes = history.bytes;
      bytes[place] ^= difference;
      std::map<int32_t, std::string> objects;
      auto const read = [&] {
        auto const store = OpenPdf(bytes);
        objects = ObjectsOf(*store);
        if (!store->Errors().empty()) Fail(EngineError::Damaged);
      };
      if (StatusOf(read) != EngineError::None) continue;
      for (auto const& [number, text] : all) {
        if (number == changed) continue;
        EXPECT_EQ(text, objects[number]) << number << " at " << place << " "
                                         << bytes.substr(std::max<size_t>(place, 30) - 30, 60);
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Sweeps, SavedFiles, testing::Values("table", "stream", "packed", "linearized", "hybrid"),
                         [](auto const& info) { return std::string(info.param); });

}  // namespace

/*
 * Writes a document so that its first page can be shown before the rest has arrived. A first run
 * only counts: it numbers the objects, writes each unit to an output without a file, and so learns
 * positions, hints and references. A second run sends the same units through the same code into
 * the file and fails if one does not begin where it was expected. Both runs share numbers,
 * positions and rows, so planning must come first. A document without pages is written the
 * ordinary way, and one whose object streams might not be unpacked is planned again without them.
 */
#include "engine/writing/linearize.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/codecs/filters.h"
#include "engine/writing/copier.h"
#include "engine/writing/file_parts.h"
#include "engine/writing/linear_order.h"
#include "engine/writing/pack.h"
#include "engine/writing/references.h"

namespace objects {
namespace {

constexpr uint64_t kLargestFile = UINT32_MAX;  // hints have 32 bits

// 5 needs 3 bits, 8 needs 4, and 0 needs none, so a column of equal numbers takes no room.
int BitsFor(uint64_t number) {
  int bits = 0;
  for (; number; number >>= 1) bits++;
  return bits;
}

// Numbers of any width, one behind the other.
class Bits {
 public:
  // The highest bit goes first and each byte fills from its top: 5 in 3 bits gives 101, followed
  // by five zeros. Bits above the width are dropped.
  void Put(uint64_t number, int width) {
    while (width--) {
      if (!used_) bytes_ += '\0';
      bytes_.back() = static_cast<char>(bytes_.back() | (number >> width & 1) << (7 - used_));
      used_ = (used_ + 1) % 8;
    }
  }
  void Align() { used_ = 0; }
  size_t Size() const { return bytes_.size(); }
  std::string& Bytes() { return bytes_; }

 private:
  std::string bytes_;
  int used_ = 0;
};

// A column of a hint table: each number as what it has beyond the least one.
struct Column {
  std::vector<uint64_t> numbers;

  uint64_t Least() const { return numbers.empty() ? 0 : *std::min_element(numbers.begin(), numbers.end()); }
  // 120, 125 and 133 are kept as 0, 5 and 13 above the least, so each takes 4 bits.
  int Width() const {
    return numbers.empty() ? 0 : BitsFor(*std::max_element(numbers.begin(), numbers.end()) - Least());
  }
  void Put(Bits& bits) const {
    uint64_t const least = Least();
    int const width = Width();
    for (uint64_t const number : numbers) bits.Put(number - least, width);
    bits.Align();
  }
};

// Writes everything twice: first only to learn how long it is, since what comes first tells where the rest lies.
class LinearWriter : private NewPlaces {
 public:
  LinearWriter(ObjectStore& store, WriteSettings const& settings, Edits& edits, LinearOrder order)
      : store_(store),
        settings_(settings),
        order_(std::move(order)),
        copier_(store, *this, settings.encryption, &edits) {
    // Encrypted strings may get other bytes in the second run. As hex they still have the same
    // length, on which the checks in Write depend.
    copier_.UseSameSizes();
  }

  bool Plan();  // false when it must be written without object streams, since readers might refuse to unpack them
  SavedFile Write(File& target);

 private:
  // An entry that was given no number yields 0, so references to it become null.
  NewPlace Find(EntryId entry) override { return {entry < numbers_.size() ? numbers_[entry] : 0, 0}; }

  uint32_t FirstPage() const { return order_.pages[0]; }
  uint32_t FirstPageEnd() const { return order_.pages.size() > 1 ? order_.pages[1] : order_.shared; }
  uint32_t End() const { return static_cast<uint32_t>(order_.units.size()); }

  void GiveNumbers();
  uint32_t NewNumber() { return nextNumber_++; }
  void NumberUnits(uint32_t first, uint32_t last);
  void NumberPacked(uint32_t firstUnit, uint32_t lastUnit);

  static constexpr double kPlanning = 0.4;  // share of the work
  void Tell(double share) const {
    if (settings_.progress) settings_.progress(share);
  }
  void PlaceUnits();
  void NameByContent(Output& written, File& target);
  DataPlace WriteUnit(uint32_t unit, Output& output);
  void WriteParameters(Output& output) const;
  void WriteFirstReferences(Output& output) const;
  void WriteMainReferences(Output& output) const;

  uint32_t FirstPageUnits() const { return FirstPageEnd() - FirstPage(); }
  uint32_t SharedUnits() const { return order_.rest - order_.shared; }
  uint64_t SizeOf(uint32_t first, uint32_t last) const { return positions_[last] - positions_[first]; }
  void PutPageHints(Bits& bits) const;
  void PutObjectHints(Bits& bits) const;
  void PutOutlineHints(Bits& bits) const;
  std::string SpellHints() const;

  ObjectStore& store_;
  WriteSettings const& settings_;
  LinearOrder const order_;
  ObjectCopier copier_;
  std::optional<ObjectPack> pack_;  // begun anew each time
  std::string text_;
  bool canBeUnpacked_ = true;
  FileFacts facts_ = FactsFor(settings_);
  std::string entries_, trailer_;  // what the store's trailer says, and all that the new one does
  std::string newEncryption_;      // its object

  // The first page's part of the file has the higher numbers.
  uint32_t nextNumber_ = 1;
  std::vector<uint32_t> numbers_;  // by entry
  std::vector<uint32_t> unitNumbers_;
  uint32_t mainStream_ = 0, parameters_ = 0, firstStream_ = 0, encryptionNumber_ = 0, hintNumber_ = 0;

  std::vector<uint64_t> positions_;  // of the units and of their end, as if there were no hints
  std::string hints_;                // their object
  uint64_t size_ = 0;
  std::vector<SavedObject> saved_;  // by number
  SavedFile result_{{}, {}, settings_.encryption};
};

// ---- Numbers --------------------------------------------------------------------------------------------------------

void LinearWriter::NumberUnits(uint32_t first, uint32_t last) {
  for (uint32_t unit = first; unit < last; unit++) {
    unitNumbers_[unit] = NewNumber();
    // A stream of packed objects has no entry; what lies in it is numbered by NumberPacked.
    if (EntryId const entry = order_.units[unit].entry; entry != kNoEntry) numbers_[entry] = unitNumbers_[unit];
  }
}

// In each half of the file, what lies in object streams comes after everything else.
void LinearWriter::NumberPacked(uint32_t firstUnit, uint32_t lastUnit) {
  for (uint32_t unit = firstUnit; unit < lastUnit; unit++) {
    LinearUnit const& pack = order_.units[unit];
    // Units of a single entry have an empty range here and are passed over.
    for (uint32_t i = pack.first; i < pack.last; i++) numbers_[order_.packed[i]] = NewNumber();
  }
}

void LinearWriter::GiveNumbers() {
  numbers_.resize(store_.EntryCount());
  unitNumbers_.resize(End());
  // What follows the first page is numbered first, so that parameters_ divides the numbers: lower
  // ones belong to the references at the end, the others to those at the beginning. With 10 units
  // after the first page and no streams, these are 1 to 10 and parameters_ is 11.
  NumberUnits(FirstPageEnd(), End());
  if (facts_.hasReferenceStream) mainStream_ = NewNumber();
  NumberPacked(FirstPageEnd(), End());

  parameters_ = NewNumber();
  if (facts_.hasReferenceStream) firstStream_ = NewNumber();
  NumberUnits(0, FirstPage());
  if (settings_.encryption && settings_.encryption != store_.FileEncryption()) encryptionNumber_ = NewNumber();
  hintNumber_ = NewNumber();
  NumberUnits(FirstPage(), FirstPageEnd());
  NumberPacked(0, FirstPageEnd());
  saved_.resize(nextNumber_);
}

// ---- Parts of the file ----------------------------------------------------------------------------------------------

DataPlace LinearWriter::WriteUnit(uint32_t unit, Output& output) {
  LinearUnit const& what = order_.units[unit];
  if (what.entry != kNoEntry) {
    copier_.Take(what.entry);
    DataPlace const written = copier_.Write({unitNumbers_[unit], 0}, output);
    copier_.MissOverwritten(written);
    return written;
  }
  for (uint32_t i = what.first; i < what.last; i++) {
    copier_.Take(order_.packed[i]);
    text_.clear();
    copier_.Spell(text_);
    // Each object is added even after one has failed, as `&=` does not stop early. One failure in
    // the first run makes Plan return false.
    canBeUnpacked_ &= pack_->Add(numbers_[order_.packed[i]], text_, output.Position());
  }
  pack_->Write(unitNumbers_[unit], settings_.encryption.get(), output);
  return {};
}

// The object that says that the file is linearized, always of the same size.
void LinearWriter::WriteParameters(Output& output) const {
  uint64_t const end = positions_[End()] + hints_.size();
  // Of the first entry, or of the stream.
  uint64_t const table = end + (mainStream_ ? 0 : std::string("xref\n0 ").size() + std::to_string(parameters_).size());
  std::string text = std::to_string(parameters_) + " 0 obj\n<</Linearized 1/L " + std::to_string(size_) + "/H[" +
                     std::to_string(positions_[FirstPage()]) + ' ' + std::to_string(hints_.size()) + "]/O " +
                     std::to_string(unitNumbers_[FirstPage()]) + "/E " +
                     std::to_string(positions_[FirstPageEnd()] + hints_.size()) + "/N " +
                     std::to_string(order_.pages.size()) + "/T " + std::to_string(table) + ">>";
  // Eight numbers of ten digits and the text between them come to 124 characters. Spaces fill the
  // rest, so the length is the same before the numbers are known.
  constexpr size_t kRoom = 160;
  text.resize(kRoom, ' ');
  output.Write(text + "\nendobj\n");
}

void LinearWriter::WriteFirstReferences(Output& output) const {
  // Blanks up to ten characters keep the length when the number changes between the runs;
  // otherwise all that follows would move.
  std::string previous = std::to_string(positions_[End()] + hints_.size());
  previous.resize(10, ' ');
  std::string const trailer = "/Size " + std::to_string(nextNumber_) + trailer_ + "/Prev " + previous;
  ReferenceRows const rows = RowsOf(saved_, parameters_, nextNumber_);
  if (firstStream_) {
    // The rows are still empty when this is counted, so the size must not depend on what they
    // hold.
    WriteReferenceStream(rows, firstStream_, trailer, ReferencePacking::SameSize, output);
  } else {
    WriteReferenceTable(rows, trailer, output);
  }
  WriteFileEnd(0, output);
}

// Readers need no more than the size there, but some take all from the references at the end of a file: without these
// entries, they lose its title, and copy protected files as if they were not. An identifier by content comes too late.
void LinearWriter::WriteMainReferences(Output& output) const {
  std::string const trailer = "/Size " + std::to_string(parameters_) + (settings_.encryption ? trailer_ : entries_);
  ReferenceRows const rows = RowsOf(saved_, 0, parameters_);
  if (mainStream_) {
    WriteReferenceStream(rows, mainStream_, trailer, ReferencePacking::Small, output);
  } else {
    WriteReferenceTable(rows, trailer, output);
  }
  // Leads to the references at the beginning, whose "Prev" leads back to these.
  WriteFileEnd(facts_.startXref, output);
}

// ---- Hints ----------------------------------------------------------------------------------------------------------

void LinearWriter::PutPageHints(Bits& bits) const {
  Column unitCounts, pageSizes;
  uint64_t mostShared = 0;
  for (size_t page = 0; page < order_.pages.size(); page++) {
    uint32_t const first = order_.pages[page];
    uint32_t const last = page + 1 < order_.pages.size() ? order_.pages[page + 1] : order_.shared;
    unitCounts.numbers.push_back(last - first);
    pageSizes.numbers.push_back(SizeOf(first, last));
    mostShared = std::max<uint64_t>(mostShared, order_.sharedUnits[page].size());
  }
  // With 5 units on the first page and 3 shared ones, the ids run from 0 to 7. They get 4 bits,
  // enough for the count 8 itself.
  int const countWidth = BitsFor(mostShared), idWidth = BitsFor(FirstPageUnits() + SharedUnits());

  bits.Put(unitCounts.Least(), 32);
  // Positions in the hints are told as if the hints were not in the file; readers add their
  // length.
  bits.Put(positions_[FirstPage()], 32);
  bits.Put(unitCounts.Width(), 16);
  bits.Put(pageSizes.Least(), 32);
  bits.Put(pageSizes.Width(), 16);
  // Readers take a page's content to be all of the page.
  bits.Put(0, 32);
  bits.Put(0, 16);
  bits.Put(pageSizes.Least(), 32);
  bits.Put(pageSizes.Width(), 16);
  bits.Put(countWidth, 16);
  bits.Put(idWidth, 16);
  bits.Put(0, 16);  // where in the page shared objects are needed, in parts of 4
  bits.Put(4, 16);
  unitCounts.Put(bits);
  pageSizes.Put(bits);
  for (auto const& units : order_.sharedUnits) bits.Put(units.size(), countWidth);
  bits.Align();
  for (auto const& units : order_.sharedUnits) {
    for (uint32_t const unit : units) {
      // Ids count the first page's units, then the shared ones, in the order of PutObjectHints. If
      // the first page begins at unit 3 with 5 units and the shared ones at 20, unit 4 gets 1 and
      // unit 22 gets 7.
      bits.Put(unit < order_.shared ? unit - FirstPage() : unit - order_.shared + FirstPageUnits(), idWidth);
    }
  }
  bits.Align();
  // The sizes once more, now as lengths of the content. Its offsets and the places of shared
  // objects have a width of 0 and so no columns.
  pageSizes.Put(bits);
}

// Of the first page's objects and those that pages share.
void LinearWriter::PutObjectHints(Bits& bits) const {
  Column sizes;
  for (uint32_t unit = FirstPage(); unit < FirstPageEnd(); unit++) sizes.numbers.push_back(SizeOf(unit, unit + 1));
  for (uint32_t unit = order_.shared; unit < order_.rest; unit++) sizes.numbers.push_back(SizeOf(unit, unit + 1));
  // Without shared units this index could lie behind the last unit, so 0 is written instead.
  bits.Put(SharedUnits() ? unitNumbers_[order_.shared] : 0, 32);
  bits.Put(SharedUnits() ? positions_[order_.shared] : 0, 32);
  bits.Put(FirstPageUnits(), 32);
  bits.Put(FirstPageUnits() + SharedUnits(), 32);
  bits.Put(0, 16);  // each stands alone
  bits.Put(sizes.Least(), 32);
  bits.Put(sizes.Width(), 16);
  sizes.Put(bits);
  for (size_t i = 0; i < sizes.numbers.size(); i++) bits.Put(0, 1);  // without a checksum
  bits.Align();
}

void LinearWriter::PutOutlineHints(Bits& bits) const {
  bits.Put(unitNumbers_[order_.outlines], 32);
  bits.Put(positions_[order_.outlines], 32);
  bits.Put(order_.outlineCount, 32);
  bits.Put(SizeOf(order_.outlines, order_.outlines + order_.outlineCount), 32);
}

std::string LinearWriter::SpellHints() const {
  Bits bits;
  PutPageHints(bits);
  // Each table ends on a whole byte, so the size so far is where the next one begins.
  std::string entries = "/S " + std::to_string(bits.Size());
  PutObjectHints(bits);
  if (order_.outlineCount) {
    entries += "/O " + std::to_string(bits.Size());
    PutOutlineHints(bits);
  }
  std::string data = Deflate(bits.Bytes());
  if (Encryption const* const encryption = settings_.encryption.get()) {
    // Encrypted under its own number, and before the length is told, since encrypting can change
    // it.
    data = encryption->Encrypt(encryption->Entries().streams, data, hintNumber_, 0);
  }
  return std::to_string(hintNumber_) + " 0 obj\n<<" + entries + "/Filter/FlateDecode/Length " +
         std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream\nendobj\n";
}

// ---- The whole file -------------------------------------------------------------------------------------------------

bool LinearWriter::Plan() {
  Tell(0);
  // Comes before anything is spelled, because references are written with these numbers.
  GiveNumbers();
  entries_ = copier_.SpellTrailer();
  result_.encryptionNumber = encryptionNumber_;
  // Without encryption, the second part comes from content that is not written yet. Sixteen
  // characters hold its room until NameByContent has the digest.
  trailer_ = entries_ + SpellIdentity(store_, copier_, result_, settings_.encryption ? "" : std::string(16, '0'));
  if (encryptionNumber_) newEncryption_ = SpellEncryption(encryptionNumber_, settings_.encryption->Entries());
  PlaceUnits();
  return canBeUnpacked_;
}

void LinearWriter::PlaceUnits() {
  pack_.emplace(settings_.packing);
  uint64_t const expected = store_.Facts().size + SizeOfChanges(store_);
  Output counter([&](uint64_t position) { Tell(kPlanning * std::min(1.0, position / (expected + 1.0))); });
  positions_.resize(End() + 1);
  for (uint32_t unit = 0; unit < End(); unit++) {
    // The encryption dictionary stands right before the first page, ahead of the hints. It is no
    // unit, but its length must be counted.
    if (unit == FirstPage()) counter.Write(newEncryption_);
    positions_[unit] = counter.Position();
    WriteUnit(unit, counter);
  }
  positions_[End()] = counter.Position();

  // Written only to be measured. The units were counted from 0 and are then moved behind it.
  Output beginning;
  beginning.Write(SpellHeader(facts_));
  WriteParameters(beginning);
  facts_.startXref = beginning.Position();
  WriteFirstReferences(beginning);
  for (uint64_t& position : positions_) position += beginning.Position();
  // The hints tell the positions, so they must wait until these include the beginning.
  hints_ = SpellHints();

  auto const place = [this](uint32_t number, uint64_t position) {
    // Number 0 means that the file has no such object.
    if (number) saved_[number] = {kNoEntry, number, 0, position, false, 0, {}};
  };
  place(parameters_, SpellHeader(facts_).size());
  place(firstStream_, facts_.startXref);
  place(encryptionNumber_, positions_[FirstPage()] - newEncryption_.size());
  place(hintNumber_, positions_[FirstPage()]);
  place(mainStream_, positions_[End()] + hints_.size());
  for (uint32_t unit = 0; unit < End(); unit++) {
    LinearUnit const& what = order_.units[unit];
    // From the first page on, units lie behind the hints: with hints of 300 bytes, a unit counted
    // at 5000 stands at 5300.
    place(unitNumbers_[unit], positions_[unit] + (unit < FirstPage() ? 0 : hints_.size()));
    saved_[unitNumbers_[unit]].entry = what.entry;
    for (uint32_t i = what.first; i < what.last; i++) {
      EntryId const entry = order_.packed[i];
      // For a packed object, the position is the number of its stream, and the index is its place
      // there: the one at 103 in a stream from 100 gets 3.
      saved_[numbers_[entry]] = {entry, numbers_[entry], 0, unitNumbers_[unit], true, i - what.first, {}};
    }
  }
  Output end;
  // Needs the rows filled in above, as a packed reference stream can vary in length with them.
  WriteMainReferences(end);
  size_ = positions_[End()] + hints_.size() + end.Position();
  if (size_ > kLargestFile) Refuse("Linearizing a file of more than 4 GB");
}

// The identifier stands before all that it depends on.
void LinearWriter::NameByContent(Output& written, File& target) {
  std::string const old = result_.identifier;
  SpellIdentity(store_, copier_, result_, DigestOf(written, trailer_));
  trailer_.replace(trailer_.find(old), old.size(), result_.identifier);
  // Writes over the first references in place, so the new identifier must be as long as the old
  // one. The references at the end carry none without encryption and can stay.
  Output output(target, facts_.startXref, {});
  WriteFirstReferences(output);
  output.Flush();
}

SavedFile LinearWriter::Write(File& target) {
  // Begun anew, so that nothing of the counting run is left in it.
  pack_.emplace(settings_.packing);
  Output output(target, 0, [this](uint64_t position) {
    Tell(kPlanning + (1 - kPlanning) * 0.99 * static_cast<double>(position) / static_cast<double>(size_));
  });
  output.Write(SpellHeader(facts_));
  WriteParameters(output);
  WriteFirstReferences(output);
  for (uint32_t unit = 0; unit < End(); unit++) {
    if (unit == FirstPage()) {
      output.Write(newEncryption_);
      // The hints go out as they were measured. They are not spelled again, which could change
      // them under encryption.
      output.Write(hints_);
    }
    SavedObject& saved = saved_[unitNumbers_[unit]];
    // Data that cannot be read a second time as they were the first time.
    if (saved.position != output.Position()) Fail(EngineError::Damaged);
    // Known only now, since the first run had no file to place data in.
    saved.data = WriteUnit(unit, output);
  }
  WriteMainReferences(output);
  if (output.Position() != size_) Fail(EngineError::Damaged);
  if (!settings_.encryption) NameByContent(output, target);
  facts_.size = size_;
  result_.facts = facts_;
  // Index 0 is no object of the file and is left out.
  result_.objects.assign(saved_.begin() + 1, saved_.end());
  Tell(1);
  return std::move(result_);
}

}  // namespace

SavedFile WriteLinearized(ObjectStore& store, File& target, WriteSettings const& settings) {
  Edits own(store);
  // What pages inherit goes into the caller's edits when there are some, else into ones that last
  // for this call.
  Edits& edits = settings.edits ? *settings.edits : own;
  LinearOrder order = OrderLinearly(store, settings, edits);
  WriteSettings other = settings;
  // The other ways of writing must see these edits too, as the page tree has lost entries that its
  // pages gained.
  other.edits = &edits;
  if (order.pages.empty()) {
    other.isLinearized = false;  // there is no first page to show
    return WriteWhole(store, target, other);
  }
  LinearWriter writer(store, settings, edits, std::move(order));
  if (writer.Plan()) return writer.Write(target);
  // Without object streams nothing is packed, so the next plan cannot fail and the call goes only
  // one level deeper.
  other.objectStreams = false;
  return WriteLinearized(store, target, other);
}

}  // namespace objects

/*
 * Sends colors through tables of 256 bytes, one for each channel. Transfer::From fills them by
 * sampling functions with TransferTable, and the three Convert methods share Run, differing only
 * in how far apart the numbers for neighboring bytes lie. Apply converts a plain color at once,
 * but wraps a source so that its pixels are converted as they are read.
 */
#include "engine/render/transfer.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/function.h"

namespace {

class Transferred : public Source {
 public:
  Transferred(std::shared_ptr<Source const> source, std::shared_ptr<Transfer const> transfer)
      : source_(std::move(source)), transfer_(std::move(transfer)) {}

  bool HasAlpha() const override { return source_->HasAlpha(); }
  void Read(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const override {
    source_->Read(x, y, count, colors, alpha);
    transfer_->Convert(colors, colors, count);
  }

 private:
  std::shared_ptr<Source const> const source_;
  std::shared_ptr<Transfer const> const transfer_;
};

}  // namespace

ByteTable TransferTable(QorObj object) {
  ByteTable table;
  for (int i = 0; i < 256; i++) table[i] = static_cast<uint8_t>(i);
  if (TypeOf(object) == ObjectType::Name) return table;
  std::shared_ptr<Function const> const function = Function::From(object);
  // Evaluate gets the addresses of single numbers below, so more inputs or outputs would run past
  // them.
  if (function->Inputs() != 1 || function->Outputs() != 1) Fail(EngineError::BadArgument);
  for (uint8_t& value : table) {
    double const input = value / 255.0;
    double output = 0;
    function->Evaluate(&input, &output);
    // Clipped before the cast, which has no defined result for numbers beyond a byte. An output of
    // 0.5 gives 128.
    value = static_cast<uint8_t>(Limits().Clip(output) * 255 + 0.5);
  }
  return table;
}

std::shared_ptr<Transfer const> Transfer::From(QorObj functions, PixelKind kind) {
  if (IsNull(functions) || TypeOf(functions) == ObjectType::Name) return nullptr;
  constexpr int kProcess = 4;  // an array has one for red or cyan, green or magenta, blue or yellow, gray or black
  ByteTable const same = TransferTable(NewName({}, Names::Identity));
  // Channels past the fourth keep this table and so stay unchanged.
  std::vector<ByteTable> tables(kind.channels, same);
  for (int k = 0; k < std::min<int>(kind.channels, kProcess); k++) {
    int const place = kind.family == PixelKind::Gray ? kProcess - 1 : k;
    ByteTable const table = TransferTable(IsArray(functions) ? GetItem(functions, place) : functions);
    bool const isInk = kind.family == PixelKind::Inks;  // which are taken as the light that they leave
    // With a table that halves light, ink 55 counts as light 200, becomes 100 and ends as ink 155.
    for (int i = 0; i < 256; i++) tables[k][i] = isInk ? 255 - table[255 - i] : table[i];
  }
  return std::shared_ptr<Transfer const>(new Transfer(std::move(tables)));
}

template <class Number>
void Transfer::Run(double step, Number const* colors, Number* results, size_t count) const {
  // Numbers are rounded to the nearest byte first, so a 16-bit 1000 comes out as 1028 even from a
  // table that changes nothing. Each is read before its result is written, so both arrays may be
  // the same.
  for (size_t i = 0; i < count; i++) {
    for (ByteTable const& table : tables_) {
      *results++ = static_cast<Number>(table[static_cast<uint8_t>(*colors++ / step + 0.5)] * step);
    }
  }
}

void Transfer::Convert(double const* colors, double* results, size_t count) const {
  Run(1.0 / 255, colors, results, count);
}
void Transfer::Convert(uint8_t const* colors, uint8_t* results, size_t count) const { Run(1, colors, results, count); }
void Transfer::Convert(uint16_t const* colors, uint16_t* results, size_t count) const {
  Run(257, colors, results, count);
}

void Transfer::Apply(std::shared_ptr<Transfer const> const& transfer, DisplayList::Paint& paint) {
  if (!transfer) return;
  if (paint.source) {
    paint.source = std::make_shared<Transferred>(std::move(paint.source), transfer);
  } else {
    transfer->Convert(paint.color.data(), paint.color.data(), 1);
  }
}

// Data that were made, for as long as anybody holds them: in memory, or when they are much, in a temporary file that
// the thread keeps for all of them. Their space there is given back as they go.
//
//   HoldingWriter writer;
//   CopyAll(reader, writer);
//   std::shared_ptr<HeldData const> const data = writer.Take();
//   std::string const copy = ReadAll(*Open(data));
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/stream.h"

struct Spool;

// Never changes, since readers may be at work.
struct HeldData {
  HeldData() = default;
  ~HeldData();
  HeldData(HeldData const&) = delete;
  HeldData& operator=(HeldData const&) = delete;

  uint64_t size = 0;
  std::string bytes;
  std::shared_ptr<Spool> spool;  // that has them in the place of `bytes`
  uint64_t position = 0;         // there
};

std::unique_ptr<Reader> Open(std::shared_ptr<HeldData const> data);

class HoldingWriter : public Writer {
 public:
  HoldingWriter() = default;
  ~HoldingWriter() override;
  void Write(std::string_view bytes) override;
  std::shared_ptr<HeldData const> Take();

 private:
  std::shared_ptr<HeldData> data_ = std::make_shared<HeldData>();
  std::shared_ptr<Spool> spool_;
};

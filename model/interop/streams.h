// Bytes that callers read and write for the system: nozzles deliver or take a stream of them, stream files stand for
// whole files. Callers may throw, through the engine too.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/api/brio_support.h"

class BaseInputNozzle {
 public:
  // Gives at most `count` bytes; none at the end.
  virtual std::vector<uint8_t> read(int32_t count);
  virtual void close() {}
  virtual ~BaseInputNozzle() = default;

  // What read() answers. Throws when it has been left as it is here, which is no source of data.
  std::vector<uint8_t> ReadSource(int32_t count);

 private:
  bool isSource_ = true;
};

class BaseOutputNozzle {
 public:
  virtual void write(std::vector<uint8_t>& bytes);
  virtual void close() {}
  virtual ~BaseOutputNozzle() = default;
};

// Streams of the engine that read from and write to a nozzle; BrioSupport::CloseStream ends them. The nozzle stays open
// and must outlive them.
CoreStream OpenNozzle(BaseInputNozzle& nozzle);
CoreStream OpenNozzle(BaseOutputNozzle& nozzle);

// Positions and sizes have 32 bits: a stream of 4 GB and more cannot be read or written.
class CDotNetStreamFile {
 public:
  CDotNetStreamFile() = default;
  CDotNetStreamFile(CDotNetStreamFile const&) = delete;
  CDotNetStreamFile& operator=(CDotNetStreamFile const&) = delete;
  virtual ~CDotNetStreamFile() = default;

  virtual std::vector<uint8_t> read(int32_t) { return {}; }
  virtual void write(std::vector<uint8_t>) {}
  virtual uint32_t endOfFile() { return 0; }  // the length
  virtual void seek(uint32_t) {}
  virtual uint32_t position() { return 0; }
  virtual void Call(int32_t) {}  // nothing here calls it

  // Ends with the stream, which its owner may delete while a document still reads from it.
  std::weak_ptr<CDotNetStreamFile> Reference() const { return self_; }

 private:
  std::shared_ptr<CDotNetStreamFile> const self_{this, [](CDotNetStreamFile*) {}};
};

class JavaStreamFile {
 public:
  virtual ~JavaStreamFile() = default;
  virtual std::vector<uint8_t> read(int32_t) { return {}; }
  virtual void write(std::vector<uint8_t>) {}
  virtual uint32_t endOfFile() { return 0; }
  virtual void seek(uint32_t) {}
  virtual uint32_t position() { return 0; }
};

// The file system whose paths are stream files: the path of one is its address. The stream stays the caller's. Null is
// an empty stream that swallows what is written.
CoreFileSystem const* GetStreamFileSys();
inline CorePath PathOf(CDotNetStreamFile* stream) { return reinterpret_cast<CorePath>(stream); }

// Has no procedure to hand it to the managed side.
inline void* HandOver(CDotNetStreamFile* stream, bool) { return stream; }

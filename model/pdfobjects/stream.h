// A stream: a dictionary with data.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/api/brio_support.h"
#include "framework/scope_guard.h"
#include "pdfobjects/dictionary.h"

class BaseInputNozzle;
class OutputNozzle;

using CoreStreamHolder = CoreHolder<BrioSupport::CloseStream>;

class CPDFStream : public CPDFObject {
 public:
  using CPDFObject::CPDFObject;

  // Reads the source to its end. The data are stored as the "Filter" of the dictionary asks, whose entries are copied;
  // the parameters are those of the filter. Both may be null.
  CPDFStream(BaseInputNozzle* source, ObjectPlace const& place, CPDFDict const* dictionary,
             CPDFDict const* filterParameters);

  // The same for a stream that exists, which keeps the entries that do not describe its data.
  void SetDataInternal(BaseInputNozzle* source, CPDFDict const* dictionary, CPDFDict const* filterParameters);

  CPDFDict GetDict() const { return {implementation_->Owner(), Qor::GetStreamDictionary(GetQorObj())}; }

  // The data, readable also after the document has been closed.
  OutputNozzle GetOutputNozzle(StreamMode mode) const;
  CoreStreamHolder OpenCoreStream(StreamMode mode) const {
    return CoreStreamHolder(Qor::OpenStream(GetQorObj(), mode));
  }

  int32_t GetLength() const { return Qor::GetStreamLength(GetQorObj()); }  // of StreamMode::Decoded

  // The place in the file; only the lower 32 bits. All are set for a stream that is in none.
  uint32_t GetStreamPos() const { return uint32_t(Qor::GetStreamPosition(GetQorObj())); }

  WString ToString() const { return Describe(u"PDFStream"); }
};

// All data at once. Throws std::runtime_error for more than 256 MB.
std::string ReadStreamData(QorObj stream, StreamMode mode);

class OutputNozzleImpl : public Disposable {
 public:
  OutputNozzleImpl(Container const& owner, CoreStreamHolder stream) : Disposable(owner), stream_(std::move(stream)) {}

  CoreStream Stream() const { return stream_.Get(); }

 private:
  void Release() override { stream_ = {}; }

  CoreStreamHolder stream_;
};

// Delivers the data of a stream in pieces. Belongs to the library, not to the stream's document.
class OutputNozzle : public HasImplementation<OutputNozzleImpl> {
 public:
  explicit OutputNozzle(CoreStreamHolder stream) : HasImplementation(CurrentLibrary(), std::move(stream)) {}

  std::vector<uint8_t> read(int32_t count);  // fewer bytes only at the end, then none
};

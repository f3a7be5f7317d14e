#include "pdfobjects/stream.h"

#include <algorithm>
#include <stdexcept>

#include "engine/api/kx_extras.h"
#include "interop/boundary.h"
#include "interop/streams.h"

namespace {

constexpr int32_t kToTheEnd = -1;
constexpr size_t kLargestAtOnce = 1 << 28;

CoreStreamHolder Open(BaseInputNozzle* source) {
  if (!source) RefuseNullReference("BaseInputNozzle &");
  return CoreStreamHolder(OpenNozzle(*source));
}

}  // namespace

CPDFStream::CPDFStream(BaseInputNozzle* source, ObjectPlace const& place, CPDFDict const* dictionary,
                       CPDFDict const* filterParameters)
    : CPDFObject(place.owner, Qor::NewStream(place.store, true, Open(source).Get(), kToTheEnd, true,
                                             QorObjOf(dictionary), QorObjOf(filterParameters), kToTheEnd)) {}

void CPDFStream::SetDataInternal(BaseInputNozzle* source, CPDFDict const* dictionary,
                                 CPDFDict const* filterParameters) {
  KXExtras::ReplaceStreamData(GetQorObj(), Open(source).Get(), kToTheEnd, true, QorObjOf(dictionary),
                              QorObjOf(filterParameters), kToTheEnd);
}

std::string ReadStreamData(QorObj stream, StreamMode mode) {
  CoreStreamHolder const source(Qor::OpenStream(stream, mode));
  std::string data;
  for (size_t filled = 0, step = 1 << 12;; step = std::min<size_t>(2 * step, 1 << 20)) {
    data.resize(filled + step);
    size_t const delivered = size_t(BrioSupport::ReadStream(&data[filled], 1, uint32_t(step), source.Get()));
    filled += delivered;
    if (filled > kLargestAtOnce) throw std::runtime_error("The stream is too large to be read at once");
    if (delivered < step) {
      data.resize(filled);
      return data;
    }
  }
}

OutputNozzle CPDFStream::GetOutputNozzle(StreamMode mode) const { return OutputNozzle(OpenCoreStream(mode)); }

std::vector<uint8_t> OutputNozzle::read(int32_t count) {
  if (count < 0) throw std::length_error("A negative number of bytes cannot be read");
  auto const used = implementation_.operator->();
  std::vector<uint8_t> bytes;
  // Whoever asks for more than there is does not need the memory for it.
  for (size_t filled = 0, step = 1 << 16; filled < size_t(count); step = filled) {
    bytes.resize(std::min(size_t(count), filled + step));
    size_t const asked = bytes.size() - filled;
    size_t const delivered = size_t(BrioSupport::ReadStream(&bytes[filled], 1, uint32_t(asked), used->Stream()));
    filled += delivered;
    if (delivered < asked) {
      bytes.resize(filled);
      break;
    }
  }
  return bytes;
}

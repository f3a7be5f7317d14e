/*
 * Writes the time of a save, in UTC, into the information dictionary and the XMP packet. EditDates
 * breaks the time down once for both and records edits instead of touching the objects.
 */
#include "engine/document/save_dates.h"

#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/document/names.h"

namespace {

std::string Print(char const* format, std::tm const& time) {
  char text[32];
  // The longer of the two formats, such as 2024-01-31T12:00:00+00:00, takes 25 characters and fits
  // with its end mark.
  return std::string(text, std::strftime(text, sizeof text, format, &time));
}

// The property may be an element or an attribute.
void ReplaceProperty(std::string& packet, std::string_view name, std::string_view value) {
  for (size_t at = packet.find(name); at != std::string::npos; at = packet.find(name, at)) {
    bool const isOpening = at && packet[at - 1] != '/';
    at += name.size();
    size_t const next = packet.find_first_not_of("= \t\r\n", at);
    if (!isOpening || next == std::string::npos) continue;
    char const mark = packet[next];
    if (mark != '>' && mark != '"' && mark != '\'') continue;
    // An element's value runs from '>' to the next '<', an attribute's from its quote to the same
    // quote. Closing tags were passed over above, because a '/' stands before their name.
    size_t const end = packet.find(mark == '>' ? '<' : mark, next + 1);
    if (end != std::string::npos) packet.replace(next + 1, end - next - 1, value);
  }
}

}  // namespace

void EditDates(ObjectStore& store, std::time_t now, Edits& edits) {
  std::tm time;
  gmtime_r(&now, &time);
  QorObj const info = GetEntry(store.Trailer(), Names::Info);
  if (IsDictionary(info) && IsIndirect(info)) {
    edits.Put(info, Names::ModDate, NewString({}, Print("D:%Y%m%d%H%M%S+00'00'", time)));
  }
  QorObj const metadata = GetEntry(store.Catalog(), Names::Metadata);
  if (TypeOf(metadata) != ObjectType::Stream) return;
  std::string packet;
  // A packet that cannot be read stays as it is.
  if (StatusOf([&] { packet = ReadAll(*OpenStream(metadata, StreamMode::Decoded)); }) != EngineError::None) return;
  std::string edited = packet;
  for (char const* name : {"xmp:ModifyDate", "xmp:MetadataDate"}) {
    ReplaceProperty(edited, name, Print("%Y-%m-%dT%H:%M:%S+00:00", time));
  }
  // An unchanged packet makes no edit, so its stream is not written again.
  if (edited != packet) edits.PutData(metadata, std::move(edited));
}

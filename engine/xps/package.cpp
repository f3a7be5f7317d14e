#include "engine/xps/package.h"

#include <algorithm>
#include <charconv>

#include "engine/base/error.h"
#include "engine/codecs/filters.h"
#include "engine/xps/xml.h"

namespace {

// Sound packages unpack to some twenty times their size at most.
constexpr uint64_t kAlways = uint64_t{1} << 28, kTimes = 100;

uint64_t Number(std::string_view bytes, size_t place, int size) {
  if (place + size > bytes.size()) Fail(EngineError::Damaged, "The file is no XPS package.");
  uint64_t number = 0;
  while (size-- > 0) number = number << 8 | uint8_t(bytes[place + size]);
  return number;
}

std::string ReadBytes(File const& file, uint64_t place, uint64_t size) {
  if (place > file.Size() || size > file.Size() - place) Fail(EngineError::Damaged, "The XPS package is cut short.");
  std::string bytes(size, '\0');
  if (file.Read(place, bytes.data(), size) < size) Fail(EngineError::Damaged, "The XPS package is cut short.");
  return bytes;
}

std::string DecodeName(std::string_view name) {
  std::string decoded;
  for (size_t i = 0; i < name.size(); i++) {
    char c = name[i];
    unsigned code = 0;
    if (c == '%' && i + 2 < name.size() &&
        std::from_chars(&name[i + 1], &name[i + 1] + 2, code, 16).ptr == &name[i + 1] + 2) {
      c = static_cast<char>(code);
      i += 2;
    }
    decoded += c == '\\' ? '/' : c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  }
  return decoded;
}

// "name/[3].piece" or "name/[3].last.piece": the number, and the name without its end.
uint32_t TakePieceNumber(std::string& name) {
  size_t const slash = name.rfind("/[");
  if (slash == name.npos) return 0;
  uint32_t number = 0;
  char const* const digits = name.data() + slash + 2;
  auto const [end, error] = std::from_chars(digits, name.data() + name.size(), number);
  std::string_view const rest(end, name.data() + name.size() - end);
  if (error != std::errc() || (rest != "].piece" && rest != "].last.piece")) return 0;
  name.resize(slash);
  return number;
}

bool EndsWith(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && text.substr(text.size() - end.size()) == end;
}

}  // namespace

void RefusePart(std::string const& part, std::string_view why) {
  Fail(EngineError::Damaged, part.substr(0, 200) + " in the XPS package: " + std::string(why));
}

XpsPackage::XpsPackage(std::unique_ptr<File> file)
    : file_(std::move(file)), left_(kAlways + kTimes * std::min(file_->Size(), uint64_t{1} << 50)) {
  ReadDirectory();
}

// By the directory at the end of the file: the headers of the parts may lack their sizes.
void XpsPackage::ReadDirectory() {
  constexpr size_t kEnd = 22, kLongestComment = 0xFFFF, kLocator = 20;
  uint64_t const size = file_->Size(), tail = std::min<uint64_t>(size, kEnd + kLongestComment + kLocator);
  std::string const end = ReadBytes(*file_, size - tail, tail);
  size_t const record = end.rfind(std::string("PK\5\6"));
  if (record == end.npos) Fail(EngineError::Damaged, "The file is no XPS package.");
  uint64_t count = Number(end, record + 10, 2), length = Number(end, record + 12, 4),
           place = Number(end, record + 16, 4);
  if (record >= kLocator && end.compare(record - kLocator, 4, "PK\6\7") == 0) {  // ZIP64
    std::string const large = ReadBytes(*file_, Number(end, record - kLocator + 8, 8), 56);
    count = Number(large, 32, 8), length = Number(large, 40, 8), place = Number(large, 48, 8);
  }
  std::string const directory = ReadBytes(*file_, place, length);
  size_t at = 0;
  for (uint64_t i = 0; i < count; i++) {
    if (Number(directory, at, 4) != 0x02014B50)
      Fail(EngineError::Damaged, "The directory of the XPS package is broken.");
    auto const number = [&](size_t offset, int bytes) { return Number(directory, at + offset, bytes); };
    size_t const nameSize = number(28, 2), extraSize = number(30, 2), commentSize = number(32, 2);
    Piece piece{number(42, 4),           number(20, 4),           number(24, 4),
                uint32_t(number(16, 4)), uint16_t(number(10, 2)), uint16_t(number(8, 2))};
    size_t const name = at + 46, extra = name + nameSize;
    at = extra + extraSize + commentSize;
    if (at > directory.size()) Fail(EngineError::Damaged, "The directory of the XPS package is broken.");
    for (size_t field = extra; field + 4 <= extra + extraSize; field += 4 + Number(directory, field + 2, 2)) {
      if (Number(directory, field, 2) != 1) continue;  // sizes that need 64 bits
      size_t next = field + 4;
      for (uint64_t* const value : {&piece.size, &piece.packed, &piece.place}) {
        if (*value == 0xFFFFFFFF) *value = Number(directory, next, 8), next += 8;
      }
      break;
    }
    AddEntry({&directory[name], nameSize}, piece);
  }
}

void XpsPackage::AddEntry(std::string_view name, Piece const& piece) {
  if (name.empty() || name.back() == '/') return;  // a folder
  std::string part = DecodeName(name);
  if (part[0] != '/') part.insert(0, 1, '/');
  uint32_t const number = TakePieceNumber(part);
  parts_[part].emplace(number, piece);
}

std::string XpsPackage::Resolve(std::string_view from, std::string_view reference) {
  reference = reference.substr(0, reference.find('#'));
  if (reference.empty()) return std::string(from);
  std::string const decoded = DecodeName(reference);
  std::string const path = decoded[0] == '/' ? decoded : std::string(from.substr(0, from.rfind('/') + 1)) + decoded;
  std::string resolved;
  for (size_t at = 0; at < path.size();) {
    size_t const end = std::min(path.find('/', at), path.size());
    std::string_view const step = std::string_view(path).substr(at, end - at);
    if (step == "..") {
      resolved.resize(std::min(resolved.rfind('/'), resolved.size()));
    } else if (!step.empty() && step != ".") {
      resolved.append("/").append(step);
    }
    at = end + 1;
  }
  return resolved;
}

std::string XpsPackage::Read(std::string const& part) {
  auto const found = parts_.find(part);
  if (found == parts_.end()) RefusePart(part, "it is missing");
  if (found->second.size() == 1) return ReadPiece(part, found->second.begin()->second);
  std::string whole;
  for (auto const& [number, piece] : found->second) whole += ReadPiece(part, piece);
  return whole;
}

std::string XpsPackage::ReadPiece(std::string const& part, Piece const& piece) {
  constexpr uint16_t kStored = 0, kDeflated = 8, kIsEncrypted = 1;
  if (piece.flags & kIsEncrypted) Refuse("An XPS package that is encrypted");
  if (piece.method != kStored && piece.method != kDeflated) {
    Refuse("Compression method " + std::to_string(piece.method) + " in an XPS package");
  }
  if (piece.size > left_) Fail(EngineError::MemoryLimit, "The XPS package unpacks to far more than it should.");
  left_ -= piece.size;
  std::string const header = ReadBytes(*file_, piece.place, 30);
  if (header.compare(0, 4, "PK\3\4") != 0) RefusePart(part, "it is not where it should be");
  uint64_t const start = piece.place + header.size() + Number(header, 26, 2) + Number(header, 28, 2);
  std::string data = ReadBytes(*file_, start, piece.packed);
  bool const isSound = !MeetsDamage([&] {
    if (piece.method == kDeflated) data = InflateBare(data, piece.size);
  });
  if (!isSound || data.size() != piece.size || Crc32(data) != piece.checksum) RefusePart(part, "it is damaged");
  return data;
}

std::vector<std::string> XpsPackage::Related(std::string const& part, std::string_view type) {
  size_t const slash = part.rfind('/') + 1;
  std::string const list = part.substr(0, slash) + "_rels/" + part.substr(slash) + ".rels";
  std::vector<std::string> related;
  if (!Has(list)) return related;
  XpsXml const xml(list, Read(list));
  for (XpsElement const one : XpsChildren(xml.Root())) {
    if (!EndsWith(AttributeOf(one, "Type"), type) || AttributeOf(one, "TargetMode") == "External") continue;
    related.push_back(Resolve(part, AttributeOf(one, "Target")));
  }
  return related;
}

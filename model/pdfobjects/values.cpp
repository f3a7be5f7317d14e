#include "pdfobjects/values.h"

#include <stdexcept>
#include <string_view>

#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "framework/core_text.h"
#include "pdfobjects/arrays.h"

namespace {

WString Value(WString const& value) { return u", Value=" + value; }
WString Text(bool value) { return value ? u"true" : u"false"; }

QorObj NewString(std::string_view bytes, ObjectPlace const& place, bool indirect, bool hex) {
  if (bytes.size() > INT32_MAX) throw std::length_error("A PDF string cannot have that many bytes");
  QorObj const string = Qor::NewString(place.store, indirect, bytes.data(), int32_t(bytes.size()));
  Qor::SetHex(string, hex);
  return string;
}

QorObj NewTextString(WString const& text, ObjectPlace const& place, bool indirect, bool hex, bool unicode) {
  if (unicode) {
    std::string bytes = "\xFE\xFF";
    for (char16_t const unit : text) {
      bytes += char(unit >> 8);
      bytes += char(unit);
    }
    return NewString(bytes, place, indirect, hex);
  }
  if (text.size() > INT32_MAX / 2) throw std::length_error("A PDF string cannot have that many characters");
  CoreText const coreText(HXExtra::TextFromUnits(text.data(), TextFormat::Utf16Machine, int32_t(text.size() * 2)));
  int32_t count = 0;
  CoreHolder<BrioSupport::Free> const bytes(HXExtra::MakePDFString(coreText.Get(), &count));
  return NewString({static_cast<char const*>(bytes.Get()), size_t(count)}, place, indirect, hex);
}

}  // namespace

WString CPDFBoolean::ToString() const { return Describe(u"PDFBoolean", Value(Text(GetValue()))); }

WString CPDFInteger::ToString() const {
  return Describe(u"PDFInteger", Value(StringToWString(std::to_string(GetValue()))));
}

WString CPDFReal::ToString() const { return Describe(u"PDFReal", Value(NumberToWString(GetValue()))); }

WString CPDFName::GetValue() const { return QorNameToWString(GetQorObj()); }

CPDFString::CPDFString(std::vector<uint8_t> const& bytes, ObjectPlace const& place, bool indirect, bool hex)
    : CPDFObject(place.owner,
                 NewString({reinterpret_cast<char const*>(bytes.data()), bytes.size()}, place, indirect, hex)) {}

CPDFString::CPDFString(WString const& text, ObjectPlace const& place, bool indirect, bool hex, bool unicode)
    : CPDFObject(place.owner, NewTextString(text, place, indirect, hex, unicode)) {}

std::vector<uint8_t> CPDFString::GetBytes() const {
  int32_t count = 0;
  char const* const bytes = Qor::GetStringBytes(GetQorObj(), &count);
  return {bytes, bytes + count};
}

WString CPDFString::GetValue() const {
  int32_t count = 0;
  char const* const bytes = Qor::GetStringBytes(GetQorObj(), &count);
  return CoreText(HXExtra::TextFromPDFString(bytes, count)).ToWString();
}

WString CPDFString::ToString() const {
  return Describe(u"PDFString", Value(GetValue()) + u", Hex=" + Text(GetStoredAsHex()));
}

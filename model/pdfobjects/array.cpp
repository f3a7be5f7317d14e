#include "pdfobjects/array.h"

namespace {

constexpr int32_t kUsualItems = 2;

}  // namespace

CPDFArray::CPDFArray(ObjectPlace const& place, bool indirect)
    : CPDFObject(place.owner, Qor::NewArray(place.store, indirect, kUsualItems)) {}

std::unique_ptr<CPDFObject> CPDFArray::Get(int32_t index) const {
  return MakePDFObject(implementation_->Owner(), Qor::GetItem(GetQorObj(), index));
}

void CPDFArray::Insert(int32_t index, CPDFObject const* value) { Qor::InsertItem(GetQorObj(), index, QorObjOf(value)); }

void CPDFArray::Put(int32_t index, CPDFObject const* value) { Qor::PutItem(GetQorObj(), index, QorObjOf(value)); }
void CPDFArray::Remove(CPDFObject const* value) { Qor::RemoveItem(GetQorObj(), QorObjOf(value)); }
void CPDFArray::RemoveAt(int32_t index) { Qor::RemoveItemAt(GetQorObj(), index); }

WString CPDFArray::ToString() const {
  return Describe(u"PDFArray", u", Length=" + StringToWString(std::to_string(GetLength())));
}

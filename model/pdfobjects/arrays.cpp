#include "pdfobjects/arrays.h"

#include "engine/api/brio_support.h"

namespace {

double ReadNumber(QorObj item) { return Qor::GetFloat(item); }

template <class T, class Text>
WString Join(std::vector<T> const& elements, Text&& textOf) {
  WString text, separator;
  for (T const& element : elements) {
    text += separator + textOf(element);
    separator = u", ";
  }
  return u"[ " + text + u" ]";
}

}  // namespace

std::vector<double> QorArrayToDoubleVector(QorObj array) { return QorArrayToVector(array, ReadNumber); }

void SetQorDictDoubleArray(QorObj dictionary, char const* key, std::vector<double> const& numbers) {
  SetQorDictArrayFromVector(dictionary, key, numbers, NewQorRealFromDouble);
}

QorObj NewQorRealFromDouble(QorDoc store, double value) { return Qor::NewFloat(store, false, float(value)); }

WString QorNumberArrayToString(QorObj array) { return DoubleVectorToString(QorArrayToDoubleVector(array)); }

WString QorNameArrayToString(QorObj array) {
  return Join(QorArrayToVector(array, QorNameToWString), [](WString const& name) { return name; });
}

// An atom would live for ever.
WString QorNameToWString(QorObj name) {
  CoreHolder<BrioSupport::Free> const text(Qor::CopyNameText(name, nullptr));
  return StringToWString(static_cast<char const*>(text.Get()));
}

WString DoubleVectorToString(std::vector<double> const& numbers) { return Join(numbers, NumberToWString); }

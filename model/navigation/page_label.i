%{
#include "navigation/page_label.h"
%}

%typemap(csin) int32_t start "Limits.FirstPage($csinput)"
/// How a range of pages is numbered, such as "iv" or "A-3". Never changes: make a new one, and give the document a new list.
EXPORT(PageLabel)
struct CPageLabel {
  /// From that page on, counted from 0, pages are numbered in this style. The prefix stands before each number.
  CPageLabel(int32_t start, PageLabelStyle style, WString const& prefix, int32_t firstNumber);
  /// Numbers from 1 on, without a prefix, from a page on.
  CPageLabel(int32_t start, PageLabelStyle style);
  /// The first page, counted from 0.
  VALUE_FIELD(int32_t, StartPageIndex)
  /// The last page, counted from 0; -1 in one that did not come from a document.
  READ_ONLY_FIELD(int32_t, EndPageIndex)
  /// The number of the first page.
  VALUE_FIELD(int32_t, FirstNumberInRange)
  /// Digits, letters, Roman numbers or none.
  VALUE_FIELD(PageLabelStyle, NumberStyle)
  /// What stands before each number.
  VALUE_FIELD(WString, Prefix)
  WString ToString() const;
};
%clear int32_t start;
VECTOR(PageLabel, CPageLabel)

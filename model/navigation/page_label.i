%{
#include "navigation/page_label.h"
%}

%typemap(csin) int32_t start "Limits.FirstPage($csinput)"
/// The numbering of a range of pages, such as "iv" or "A-3". It never changes: make a new one, and give the document a
/// new list.
EXPORT(PageLabel)
struct CPageLabel {
  /// Numbers the pages from a certain one on.
  CPageLabel(int32_t start, PageLabelStyle style, WString const& prefix, int32_t firstNumber);
  /// Numbers the pages from a certain one on, beginning with 1 and without a prefix.
  CPageLabel(int32_t start, PageLabelStyle style);
  /// The first page, counted from 0.
  VALUE_FIELD(int32_t, StartPageIndex)
  /// The last page, counted from 0; -1 for a numbering that did not come from a document.
  READ_ONLY_FIELD(int32_t, EndPageIndex)
  /// The number of the first page.
  VALUE_FIELD(int32_t, FirstNumberInRange)
  /// The style: digits, letters, Roman numbers or none.
  VALUE_FIELD(PageLabelStyle, NumberStyle)
  /// What stands before each number.
  VALUE_FIELD(WString, Prefix)
  WString ToString() const;
};
%clear int32_t start;
VECTOR(PageLabel, CPageLabel)

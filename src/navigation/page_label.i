%{
#include "navigation/page_label.h"
%}

EXPORT(PageLabel)
struct CPageLabel {
  CPageLabel(int32_t start, PageLabelStyle style, WString const& prefix, int32_t firstNumber);
  CPageLabel(int32_t start, PageLabelStyle style);
  FIELD(int32_t, StartPageIndex)
  %feature("action") GetEndPageIndex "result = arg1->EndPageIndex;"
  READ_ONLY(int32_t, EndPageIndex)
  FIELD(int32_t, FirstNumberInRange)
  FIELD(PageLabelStyle, NumberStyle)
  FIELD(WString, Prefix)
  WString ToString() const;
};
VECTOR(PageLabel, CPageLabel)

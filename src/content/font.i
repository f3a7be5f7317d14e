%{
#include "content/font.h"
%}

/// The font that text is set in.
EXPORT(Font)
class CFont {
 public:
  virtual ~CFont();

 private:
  CFont();
};

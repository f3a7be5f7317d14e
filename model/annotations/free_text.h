// Text on a page, in a box.
//
//   CFreeTextAnnotation note(page, {72, 600, 272, 700}, u"0 g /Helv 12 Tf");
//   note.SetContents(u"As discussed");
//   note.SetNormalAppearance(note.GenerateAppearance().get());
#pragma once

#include "annotations/annotation.h"

class CFreeTextAnnotation : public BorderedAnnotation {
 public:
  CFreeTextAnnotation(CPage const& page, CoreAnnotation annotation);
  // Yellow. The default appearance, such as "0 g /Helv 12 Tf", says how the text is set.
  CFreeTextAnnotation(CPage const& page, CRect const& rect, WString const& defaultAppearance,
                      int32_t index = AnnotationPosition::Last);

  // What other programs go by when they write the text anew. Setting it changes none of the next three.
  WString GetDefaultAppearance() const;
  void SetDefaultAppearance(WString const& appearance);

  // How the next generated appearance sets the text. At first as the annotation looks now; where it has no appearance
  // yet, as the default one says. The document keeps them in the appearance alone.
  WString GetFontFace() const { return Look().face; }
  void SetFontFace(WString const& face) {  // of the machine: generating fails without it
    Look().face = face;
    Look().isFaceWanted = true;
  }
  double GetFontSize() const { return Look().size; }
  void SetFontSize(double size) {
    Look().size = size;
    Look().isSizeWanted = true;
  }
  CColor GetTextColor() const { return Look().color; }
  void SetTextColor(CColor const& color) { Look().color = color; }

  TextAlign GetQuadding() const;
  void SetQuadding(TextAlign align);

  std::unique_ptr<CForm> GenerateAppearance() const override;

 private:
  struct TextLook {
    WString face = u"Arial MT";
    double size = 12;
    CColor color{0, 0, 0};
    bool isFaceWanted = false;  // a caller has set it
    bool isSizeWanted = true;   // else the text shall fit: it did in the older look that has this size, or none is said
    int quarterTurns = 0;       // to the left
  };
  class Implementation;
  TextLook& Look() const;
  TextLook ReadLook() const;
  char const* InteriorColorKey() const override { return "C"; }
  FeatureLevels const* OwnLevels() const override;
};

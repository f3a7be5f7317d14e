// A mark over what is to be removed from a page. CDocument::ApplyRedactions removes it.
//
//   CRedaction mark(page, word.GetQuads());
//   mark.SetOverlayText(u"Not to be passed on");
//   document.ApplyRedactions(&mark);
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "annotations/annotation.h"
#include "content/font.h"

class CRedaction : public CAnnotation {
 public:
  CRedaction(CPage const& page, CoreAnnotation annotation);

  // New ones. The colors are those of the area once redacted, of the border and the inside of the mark, and of the
  // text that is written over the area.
  CRedaction(CPage const& page, std::vector<CQuad> const& quads, CColor const& internalColor = CColor(0.0),
             bool fillRedacted = true, bool drawBorder = true, CColor const& borderColor = CColor(0.0),
             bool fillNormal = false, CColor const& fillColor = CColor(1.0), double fillOpacity = 0,
             WString const& overlayText = {}, CColor const& textColor = CColor(1.0),
             WString const& fontFace = u"Helvetica", double fontSize = 12, bool repeat = false,
             bool scaleToFit = false);
  CRedaction(CPage const& page, std::vector<CQuad> const& quads, CFont const& overlayFont,
             CColor const& internalColor = CColor(0.0), bool fillRedacted = true, bool drawBorder = true,
             CColor const& borderColor = CColor(0.0), bool fillNormal = false, CColor const& fillColor = CColor(1.0),
             double fillOpacity = 0, WString const& overlayText = {}, CColor const& textColor = CColor(1.0),
             double fontSize = 12, bool repeat = false, bool scaleToFit = false);

  // What the mark says. Colors that are switched off, and the font that is not in use, are remembered by the handle.
  struct Settings {
    std::vector<CQuad> quads = {};
    CColor internalColor{0.0, 0.0, 0.0};
    bool fillRedacted = false, drawBorder = false;
    CColor borderColor{1.0, 1.0, 1.0};
    bool fillNormal = false;
    CColor fillColor{1.0, 1.0, 1.0};
    double fillOpacity = 0;
    WString overlayText = {};
    CColor textColor{0.0, 0.0, 0.0};
    WString fontFace = {};
    double fontSize = 12;
    bool repeat = false, scaleToFit = false;
    // What constructors do not take like this.
    std::optional<CFont> overlayFont = {};
    bool usesFont = false;  // overlayFont, not fontFace
    TextAlign align = TextAlign::Left;
    WString note = {};
  };

  std::vector<CQuad> GetQuads() const { return Read().quads; }
  void SetQuads(std::vector<CQuad> const& quads) { Set(&Settings::quads, quads); }
  CColor GetInternalColor() const { return Read().internalColor; }
  void SetInternalColor(CColor const& color) { Set(&Settings::internalColor, color); }
  bool GetFillRedacted() const { return Read().fillRedacted; }
  void SetFillRedacted(bool fills) { Set(&Settings::fillRedacted, fills); }
  CColor GetBorderColor() const { return Read().borderColor; }
  void SetBorderColor(CColor const& color) { Set(&Settings::borderColor, color); }
  bool GetDrawBorder() const { return Read().drawBorder; }
  void SetDrawBorder(bool draws) { Set(&Settings::drawBorder, draws); }
  CColor GetFillColor() const { return Read().fillColor; }
  double GetFillOpacity() const { return Read().fillOpacity; }
  void SetFillColor(CColor const& color, double opacity);
  bool GetFillNormal() const { return Read().fillNormal; }
  void SetFillNormal(bool fills) { Set(&Settings::fillNormal, fills); }

  WString GetOverlayText() const { return Read().overlayText; }
  void SetOverlayText(WString const& text) { Set(&Settings::overlayText, text); }
  CColor GetTextColor() const { return Read().textColor; }
  void SetTextColor(CColor const& color) { Set(&Settings::textColor, color); }
  WString GetFontFace() const { return Read().fontFace; }
  void SetFontFace(WString const& face);  // the one that was set last is used
  std::unique_ptr<CFont> GetOverlayFont() const;
  void SetOverlayFont(CFont const& font);
  double GetFontSize() const { return Read().fontSize; }
  void SetFontSize(double size) { Set(&Settings::fontSize, size); }
  TextAlign GetAlign() const { return Read().align; }
  void SetAlign(TextAlign align) { Set(&Settings::align, align); }
  bool GetRepeat() const { return Read().repeat; }
  void SetRepeat(bool repeats) { Set(&Settings::repeat, repeats); }
  bool GetScaleToFit() const { return Read().scaleToFit; }
  void SetScaleToFit(bool scales) { Set(&Settings::scaleToFit, scales); }

  WString GetNote() const { return Read().note; }
  void SetNote(WString const& note) { Set(&Settings::note, note); }
  int32_t GetPageNo() const { return GetPage().GetPageNumber(); }
  void SetPageNo(int32_t) {}  // the mark stays where it is: numbers grow old

 private:
  class Implementation;
  CRedaction(CPage const& page, Settings settings);
  Settings Read() const;
  void Change(std::function<void(Settings&)> const& change);
  template <class Value>
  void Set(Value Settings::*setting, Value const& value) {
    Change([&](Settings& settings) { settings.*setting = value; });
  }
  FeatureLevels const* OwnLevels() const override;
};

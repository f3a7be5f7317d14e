// An annotation of a page. The classes of its kinds stand beside it: shapes.h, link.h, text_markup.h, free_text.h.
//
//   CCircleAnnotation circle(page, {72, 72, 144, 144});
//   circle.SetColor(CColor(1, 0, 0));
//   circle.SetNormalAppearance(circle.GenerateAppearance().get());
//
// A handle keeps nothing of the annotation: each call reads or writes the document. Two handles of one annotation are
// equal, and all fail once it has been removed from its page.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "color/color.h"
#include "engine/api/raruziv_annotations.h"
#include "page/page.h"

class CForm;
class COptionalContentContext;
class COptionalContentMembershipDict;

class CAnnotationImpl : public CoreHandleImpl<CoreAnnotation, RARuziv::IsAnnotationValid> {
 public:
  CAnnotationImpl(Container const& owner, CPage const& page, CoreAnnotation annotation)
      : CoreHandleImpl(owner, annotation), page_(page) {}

  CPage const& GetPage() const { return *page_; }

 private:
  void Release() override {
    page_.reset();
    CoreHandleImpl::Release();
  }

  std::optional<CPage> page_;
};

// What an annotation has that older versions of PDF do not know.
struct FeatureLevels {
  struct Keys {
    double level;
    std::vector<char const*> keys;  // of its dictionary, that need this version
  };
  std::vector<Keys> keys;    // the highest level first
  double lowest = 0;         // that can be set
  char const* refusal = "";  // of lower ones
};

class CAnnotation : public HasImplementation<CAnnotationImpl> {
 public:
  CAnnotation(CPage const& page, CoreAnnotation annotation) : HasImplementation(page, page, annotation) {}
  // A new one, of any subtype. Its index is an AnnotationPosition.
  CAnnotation(CPage const& page, WString const& subtype, CRect const& rect, int32_t index = AnnotationPosition::Last);
  CAnnotation(CAnnotation const&) = default;
  virtual ~CAnnotation() = default;

  WString GetSubtype() const;
  CRect GetRect() const;
  void SetRect(CRect const& rect) const;
  WString GetContents() const;
  void SetContents(WString const& contents);
  WString GetTitle() const;
  void SetTitle(WString const& title);
  AnnotationFlags GetFlags() const { return RARuziv::GetAnnotationFlags(GetCoreAnnotation()); }
  void SetFlags(AnnotationFlags flags) { RARuziv::SetAnnotationFlags(GetCoreAnnotation(), flags); }

  CColor GetColor() const;  // black when it has none
  void SetColor(CColor const& color);
  std::unique_ptr<CColor> GetInteriorColor() const;   // null: not filled; throws InternalError for what is no color
  std::unique_ptr<CColor> FindInteriorColor() const;  // null for that, too
  void SetInteriorColor(CColor const* color);         // RGB only

  // The opacity, from 0 to 1. Only markup annotations have one; it counts for appearances that are generated.
  double GetOpacity() const;
  void SetOpacity(double opacity);

  std::unique_ptr<COptionalContentMembershipDict> GetOptionalContentMembershipDict() const;
  void SetOptionalContentMembershipDict(COptionalContentMembershipDict const* membership);
  bool IsCurrentlyVisible(COptionalContentContext const& context) const;

  // ---- Appearance ---------------------------------------------------------------------------------------------------

  // The look as it is drawn; null when the document does not say, or has several states.
  std::unique_ptr<CForm> GetNormalAppearance() const;
  void SetNormalAppearance(CForm const* form);

  // A new form, which is not set yet. Null for kinds that have none, and where the border cannot be drawn.
  virtual std::unique_ptr<CForm> GenerateAppearance() const;

  bool HasNormalAppearanceStream() const;
  bool HasRichTextData() const;
  bool SupportsAppearanceGeneration() const;
  bool IsMarkupAnnotation() const;

  // ---- PDF versions -------------------------------------------------------------------------------------------------

  // The oldest version of PDF that knows all it has, such as 1.4. Setting it removes what that version does not know.
  double GetAnnotationFeatureLevel() const;
  void SetAnnotationFeatureLevel(double level);

  CPDFDict GetPDFDict() const { return {implementation_->Owner(), Dictionary()}; }
  bool SameTypeEquals(CAnnotation const& other) const;
  WString ToString() const;

  CPage const& GetPage() const { return implementation_->GetPage(); }
  CoreAnnotation GetCoreAnnotation() const { return implementation_->Get(); }
  QorObj Dictionary() const { return GetCoreAnnotation(); }

 protected:
  explicit CAnnotation(boost::intrusive_ptr<CAnnotationImpl> implementation)
      : HasImplementation(std::move(implementation)) {}
  static CoreAnnotation AddNew(CPage const& page, WString const& subtype, CRect const& rect, int32_t index);
  void WriteInteriorColor(CColor const* color);

 private:
  virtual char const* InteriorColorKey() const { return "IC"; }
  virtual FeatureLevels const* OwnLevels() const { return nullptr; }
};

// Makes an object of the class of its kind; null for what is no annotation.
std::unique_ptr<CAnnotation> MakeAnnotation(CPage const& page, CoreAnnotation annotation);

// What "AP" says, but for those of kinds that draw themselves, which get one when they have none.
void GenerateMissingAppearances(CPage const& page);

// Kinds that have a border. It is solid, dashed or something else that is drawn solid: a BorderStyle.
class BorderedAnnotation : public CAnnotation {
 public:
  using CAnnotation::CAnnotation;

  double GetWidth() const;  // 1 when it does not say
  void SetWidth(double width);
  WString GetStyle() const;
  void SetStyle(WString const& style);
  std::vector<double> GetDashPattern() const;  // {3} when it does not say
  void SetDashPattern(std::vector<double> const& lengths);
};

// The array or dictionary under a key, to be changed: made when missing, copied when others may share it.
QorObj NeedOwnEntry(QorObj annotation, char const* key, ObjectType type);

void CheckFontSize(double size);  // throws BadInput for one in which text cannot be drawn

// Arrays of numbers in annotations.
std::vector<CPoint> ReadPoints(QorObj numbers);  // up to the first that lacks a part
QorObj NewPoints(QorObj annotation, std::vector<CPoint> const& points);

// Content while it is being written for a page, a form or a tile: in the coordinates of the XPS element whose turn it
// is, one unit of which is 1/96 inch, with y running down.
//
//   XpsContent content(document, {.75, 0, 0, -.75, 0, height}, area);
//   content.Save();
//   content.Transform(matrix);
//   content.Clip(path, isEvenOdd);
//   content.Write("/X1 Do\n");
//   content.Restore();
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/content/new_resources.h"

class XpsContent {
 public:
  // What content begins with.
  static constexpr char kPlainLines[] = "1 w 0 J 0 j 10 M [] 0 d\n", kPlainText[] = "0 Tr\n";

  // Makes the content of a page. `space` leads from the first element's coordinates to its own. What lies outside
  // `area` will not be seen.
  XpsContent(Document& document, Matrix const& space, Box const& area);
  // Makes that of a form or tile, which begins in the element's own coordinates, and in whatever state others leave.
  XpsContent(Document& document, Box const& area, Matrix const& toPage);

  Document& GetDocument() const { return document_; }
  Matrix const& Space() const { return state_.matrix; }  // from the element to where the content begins
  Matrix const& Outer() const { return outer_; }
  Matrix ToPage() const { return state_.matrix * outer_; }
  Box const& Area() const { return state_.area; }  // what can be seen, as the element counts

  void Save();
  void Restore();
  void Transform(Matrix const& matrix);
  void Clip(Path const& path, bool isEvenOdd);

  // Operators that stay in effect. Those that are in effect already are not written again.
  void SetFill(std::string const& operators) { Set(state_.fill, operators); }
  void SetStroke(std::string const& operators) { Set(state_.stroke, operators); }
  void SetLines(std::string const& operators) { Set(state_.lines, operators); }
  void SetFont(std::string const& operators) { Set(state_.font, operators); }
  void SetRendering(std::string const& operators) { Set(state_.rendering, operators); }  // of text
  void SetOpacity(double opacity);                                                       // of all that is painted
  void Write(std::string_view text) { text_ += text; }

  std::string Spell(Point p) const;
  std::string Spell(double length) const;
  std::string Spell(Path const& path) const;  // as operators
  std::string NameOf(ResourceKind kind, QorObj object);

  // What was written. A form has the space and area that the content began with.
  std::string const& Text() const { return text_; }
  QorObj Resources() const { return resources_.Dictionary(); }
  // `entries` are such as "/Subtype/Form"; "BBox" is the first area. The same one for the same content.
  QorObj MakeForm(std::string_view entries);

 private:
  struct State {
    Matrix matrix;
    Box area;
    std::string fill, stroke, lines, font, rendering;
    double opacity = 1;
  };
  void Set(std::string& present, std::string const& operators);

  Document& document_;
  NewResources resources_;
  std::map<std::string, uint64_t> named_;  // the handles of what the content names
  Box const firstArea_;
  Matrix const outer_;
  State state_;
  std::vector<State> saved_;
  std::string text_;
};

// What is known by a key, for all pages; null until somebody sets it.
QorObj& KnownXpsObject(Document& document, std::string const& key);
// An indirect object as PDF spells it, the same one for the same text.
QorObj SharedXpsObject(Document& document, std::string const& text);
void ForgetKnownXpsObjects(Document& document);  // when no more come
std::string SpellBox(Box const& box);            // "[0 0 10 10]"

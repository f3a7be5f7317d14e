#include "engine/xps/content.h"

#include <map>

#include "engine/base/names.h"
#include "engine/content/spelling.h"
#include "engine/fonts/font_dictionary.h"

namespace {

struct KnownObjects : DocumentPart {
  explicit KnownObjects(Document&) {}
  std::map<std::string, QorObj> byKey;
};

// Of the units of the content, which are points at most: more than any device shows.
int DecimalsAt(Matrix const& matrix) {
  double const scale = matrix.MeanScale();
  return scale > 0 ? std::clamp(static_cast<int>(std::ceil(std::log10(scale) + 3)), 0, 9) : 3;
}

}  // namespace

XpsContent::XpsContent(Document& document, Matrix const& space, Box const& area)
    : document_(document), resources_(document, {}), firstArea_(area) {
  state_ = {space, area, "0 g\n", "0 G\n", kPlainLines, {}, kPlainText};
}

XpsContent::XpsContent(Document& document, Box const& area, Matrix const& toPage)
    : document_(document), resources_(document, {}), firstArea_(area), outer_(toPage) {
  state_.area = area;
}

void XpsContent::Save() {
  saved_.push_back(state_);
  text_ += "q\n";
}

void XpsContent::Restore() {
  state_ = std::move(saved_.back());
  saved_.pop_back();
  text_ += "Q\n";
}

void XpsContent::Transform(Matrix const& matrix) {
  text_ += SpellMatrix(matrix) + " cm\n";
  state_.matrix = matrix * state_.matrix;
  std::optional<Matrix> const back = matrix.Inverse();
  state_.area = back ? state_.area.Transformed(*back) : Box::Empty();
}

void XpsContent::Clip(Path const& path, bool isEvenOdd) {
  // What clips to nothing has to have a place.
  text_ += (path.IsEmpty() ? "0 0 m\n" : Spell(path)) + (isEvenOdd ? "W* n\n" : "W n\n");
  state_.area = state_.area.Intersection(Bounds(path));
}

void XpsContent::Set(std::string& present, std::string const& operators) {
  if (present == operators) return;
  text_ += present = operators;
}

void XpsContent::SetOpacity(double opacity) {
  if (state_.opacity == opacity) return;
  state_.opacity = opacity;
  std::string const number = SpellNumber(opacity, 4);
  QorObj const state = SharedXpsObject(document_, "<</Type/ExtGState/ca " + number + "/CA " + number + ">>");
  text_ += NameOf(ResourceKind::ExtGState, state) + " gs\n";
}

std::string XpsContent::Spell(double length) const { return SpellNumber(length, DecimalsAt(ToPage())); }

std::string XpsContent::Spell(Point p) const { return Spell(p.x) + ' ' + Spell(p.y); }

std::string XpsContent::Spell(Path const& path) const {
  struct Writer {
    XpsContent const& content;
    int const decimals;
    std::string text = {};

    void Put(Point p) { text.append(SpellNumber(p.x, decimals)).append(" ").append(SpellNumber(p.y, decimals)) += ' '; }
    void Move(Point p) { Put(p), text += "m\n"; }
    void Line(Point p) { Put(p), text += "l\n"; }
    void Curve(Point p, Point q, Point end) { Put(p), Put(q), Put(end), text += "c\n"; }
    void Close() { text += "h\n"; }
  } writer{*this, DecimalsAt(ToPage())};
  ForEachSegment(path, {}, writer);
  return std::move(writer.text);
}

std::string XpsContent::NameOf(ResourceKind kind, QorObj object) {
  std::string const name = resources_.NameOf(kind, object);
  named_[name] = object.value;
  return name;
}

QorObj XpsContent::MakeForm(std::string_view entries) {
  std::string const dictionary = "<<" + std::string(entries) + "/BBox" + SpellBox(firstArea_) + ">>";
  std::string key = dictionary + text_;
  for (auto const& [name, handle] : named_) key += name + ' ' + std::to_string(handle);
  QorObj& form = KnownXpsObject(document_, key);
  if (!IsNull(form)) {
    Destroy(resources_.Dictionary());
    return form;
  }
  QorObj const described = NewFromText(dictionary);
  PutEntry(described, Names::Resources, resources_.Dictionary());
  form = NewFlateStream(document_.Store().Handle(), text_, described);
  Destroy(described);
  return form;
}

QorObj& KnownXpsObject(Document& document, std::string const& key) { return document.Part<KnownObjects>().byKey[key]; }

QorObj SharedXpsObject(Document& document, std::string const& text) {
  QorObj& object = KnownXpsObject(document, text);
  if (IsNull(object)) object = NewObject(document.Store().Handle(), text);
  return object;
}

void ForgetKnownXpsObjects(Document& document) { document.Part<KnownObjects>().byKey.clear(); }

std::string SpellBox(Box const& box) {
  std::string text = "[";
  for (double const side : {box.left, box.bottom, box.right, box.top}) text += SpellNumber(side, 4) + ' ';
  return text + ']';
}

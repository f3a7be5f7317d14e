/*
 * Reads and changes an XMP packet as text, and uses pugixml only to find places in it. PartsOf
 * cuts a path into parts, Tree::Follow walks them as far as the packet has them, and the parts
 * left over tell whether a value is replaced or new markup is inserted. Each change edits the
 * string and parses it again. Nodes, attributes and views into the document are therefore stale
 * after a change, and the methods of XmpPacket look places up again before the next one.
 */
#include "engine/document/xmp.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <map>
#include <pugixml.hpp>
#include <utility>

#include "engine/base/error.h"

namespace {

constexpr std::string_view kRdf = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view kDublinCore = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view kExtension = "http://www.aiim.org/pdfa/ns/extension/";
constexpr std::string_view kXmp = "http://ns.adobe.com/xap/1.0/";
constexpr std::string_view kRights = "http://ns.adobe.com/xap/1.0/rights/";
constexpr char kSpace[] = " \t\r\n";

// Declares the prefix for RDF, without which Insert refuses to write. The line break inside the
// empty description is what GapForChild takes the indentation of the first property from.
constexpr char kNewPacket[] =
    "<?xpacket begin=\"\uFEFF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
    "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n"
    "  <rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n"
    "    <rdf:Description rdf:about=\"\">\n"
    "    </rdf:Description>\n"
    "  </rdf:RDF>\n"
    "</x:xmpmeta>\n"
    "<?xpacket end=\"w\"?>";

// Properties that are arrays although their path does not say so.
constexpr struct {
  std::string_view namespaceUri, name;
  // The local name of the RDF element around the items, as it is written into new markup.
  char const* kind;
} kArrays[] = {
    {kDublinCore, "title", "Alt"},       {kDublinCore, "description", "Alt"}, {kDublinCore, "rights", "Alt"},
    {kDublinCore, "creator", "Seq"},     {kDublinCore, "date", "Seq"},        {kDublinCore, "subject", "Bag"},
    {kDublinCore, "contributor", "Bag"}, {kDublinCore, "language", "Bag"},    {kDublinCore, "publisher", "Bag"},
    {kDublinCore, "relation", "Bag"},    {kDublinCore, "type", "Bag"},        {kExtension, "schemas", "Bag"},
    {kRights, "UsageTerms", "Alt"},      {kRights, "Owner", "Bag"},           {kXmp, "Identifier", "Bag"},
};

// ---- Text -----------------------------------------------------------------------------------------------------------

struct QName {
  std::string_view prefix, local;
};

// Cuts at the first colon only: "a:b:c" gives "a" and "b:c", whose colon IsName refuses later.
// Both halves are views into the argument, which must outlive them.
QName Split(std::string_view name) {
  size_t const colon = name.find(':');
  return colon == name.npos ? QName{{}, name} : QName{name.substr(0, colon), name.substr(colon + 1)};
}

// Names go into the markup without escaping, so this must let no quote, space or angle bracket
// through. Bytes from 0x80 on pass undecoded, and the first character may be no digit, hyphen or
// dot.
bool IsName(std::string_view text) {
  auto const isGood = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-' ||
           c == '.' || (c & 0x80);
  };
  return !text.empty() && std::all_of(text.begin(), text.end(), isGood) && text.find_first_of("-.0123456789") != 0;
}

// A carriage return becomes a reference, because XML readers turn a bare one into a line feed.
std::string Escape(std::string_view text) {
  std::string result;
  for (char const c : text) {
    if (c == '&') {
      result += "&amp;";
    } else if (c == '<') {
      result += "&lt;";
    } else if (c == '>') {
      result += "&gt;";
    } else if (c == '\r') {
      result += "&#13;";
    } else if (c & 0xE0 || c == '\n' || c == '\t') {  // XML has no place for the other control characters
      result += c;
    }
  }
  return result;
}

// Readers turn bare line breaks and tabs in attributes into spaces, hence the references: a line
// feed becomes number 10. Both kinds of quotes are escaped, since SetValue writes between
// whichever quotes the packet already has.
std::string EscapeAttribute(std::string_view text) {
  std::string result;
  for (char const c : Escape(text)) {
    if (c == '"' || c == '\'' || c == '\n' || c == '\t') {
      result += "&#" + std::to_string(int{c}) + ';';
    } else {
      result += c;
    }
  }
  return result;
}

// ---- Names ----------------------------------------------------------------------------------------------------------

std::string_view NamespaceOf(pugi::xml_node node, std::string_view prefix) {
  std::string const declaration = prefix.empty() ? "xmlns" : "xmlns:" + std::string(prefix);
  // The nearest declaration wins, even one that is empty. Going on to the parents after a match
  // would find bindings that are hidden here.
  for (; node; node = node.parent()) {
    if (pugi::xml_attribute const found = node.attribute(declaration.c_str())) return found.value();
  }
  return {};
}

// Compares the namespace, not the prefix, so packets may call their namespaces what they like.
bool Is(pugi::xml_node element, std::string_view namespaceUri, std::string_view local) {
  QName const name = Split(element.name());
  return name.local == local && NamespaceOf(element, name.prefix) == namespaceUri;
}

pugi::xml_node FindChild(pugi::xml_node parent, std::string_view namespaceUri, std::string_view local) {
  return parent.find_child([&](pugi::xml_node child) { return Is(child, namespaceUri, local); });
}

pugi::xml_attribute FindAttribute(pugi::xml_node element, std::string_view namespaceUri, std::string_view local) {
  return element.find_attribute([&](pugi::xml_attribute attribute) {
    QName const name = Split(attribute.name());
    // In XML an attribute without a prefix is in no namespace, whatever the default declaration
    // says, so it never matches.
    return name.local == local && !name.prefix.empty() && NamespaceOf(element, name.prefix) == namespaceUri;
  });
}

// The prefix that a namespace has in an element; empty when it has none.
std::string_view PrefixIn(pugi::xml_node element, std::string_view namespaceUri) {
  for (pugi::xml_node node = element; node; node = node.parent()) {
    for (pugi::xml_attribute const attribute : node.attributes()) {
      QName const declared = Split(attribute.name());
      // The last test rejects a prefix that an inner element binds anew. If the root binds "a" to
      // one namespace and the element binds it to another, "a" is no answer for the first. Default
      // declarations are passed over, since attributes could not use them.
      if (declared.prefix == "xmlns" && IsName(declared.local) && attribute.value() == namespaceUri &&
          NamespaceOf(element, declared.local) == namespaceUri) {
        return declared.local;
      }
    }
  }
  return {};
}

// ---- Paths ----------------------------------------------------------------------------------------------------------

// A field of a structure, or an item of an array.
struct Part {
  std::string_view namespaceUri, prefix, name;
  int index = -1;  // of an item

  static Part Item(int index) { return {{}, {}, {}, index}; }
  bool IsItem() const { return index >= 0; }
};

// The kind of array that a property is although its path does not say so; null for others.
char const* ArrayKind(Part const& property) {
  for (auto const& [namespaceUri, name, kind] : kArrays) {
    if (property.namespaceUri == namespaceUri && property.name == name) return kind;
  }
  return nullptr;
}

[[noreturn]] void RefusePath(XmpPath const& path) {
  constexpr char kReason[] = "\" is no path of a property, such as \"xmpMM:History[0]/stEvt:when\".";
  Fail(EngineError::BadArgument, '"' + std::string(path.path) + kReason);
}

// "xmpMM:History[0]/stEvt:when" gives three parts: the field History in the path's own namespace,
// item 0, and the field when. The first field takes namespace and prefix from the path's members,
// and what the text has before its colon is only checked for its form. The parts hold views into
// the path and, for later fields with a prefix, into the document, so they do not survive a change
// of the packet.
std::vector<Part> PartsOf(XmpPath const& path, pugi::xml_document const& document) {
  std::vector<Part> parts;
  std::string_view rest = path.path;
  // The second condition sends an empty path through the loop once, where IsName refuses its empty
  // name.
  while (!rest.empty() || parts.empty()) {
    if (rest.substr(0, 1) == "[" && !parts.empty()) {
      size_t const end = rest.find(']');
      Part item;
      if (end == rest.npos) RefusePath(path);
      // The number must reach right up to the bracket, so "[1 ]", "[]" and numbers too large for
      // an int are refused as paths. "[-1]" can be read and fails as an index.
      auto const [stop, error] = std::from_chars(rest.data() + 1, rest.data() + end, item.index);
      if (error != std::errc() || stop != rest.data() + end) RefusePath(path);
      if (item.index < 0) Fail(EngineError::BadIndex);
      parts.push_back(item);
      rest.remove_prefix(end + 1);
      continue;
    }
    if (!parts.empty()) {
      if (rest[0] != '/') RefusePath(path);
      rest.remove_prefix(1);
    }
    // Without another separator the name runs to the end. After a trailing slash nothing is left,
    // and the empty name is refused.
    size_t const end = std::min(rest.find_first_of("/["), rest.size());
    auto const [prefix, name] = Split(rest.substr(0, end));
    if (!IsName(name) || (!prefix.empty() && !IsName(prefix))) RefusePath(path);
    Part field{path.namespaceUri, path.prefix, name};
    if (!parts.empty() && !prefix.empty()) {
      // The packet must know the prefix.
      std::string const declaration = "xmlns:" + std::string(prefix);
      auto const declares = [&](pugi::xml_node node) { return !node.attribute(declaration.c_str()).empty(); };
      // Takes the first declaration anywhere in the packet, as the place where the field will be
      // looked for is not known yet. Without one the namespace stays empty.
      field = {document.find_node(declares).attribute(declaration.c_str()).value(), prefix, name};
    }
    parts.push_back(field);
    rest.remove_prefix(end);
  }
  return parts;
}

// ---- How RDF spells properties --------------------------------------------------------------------------------------

// A property, field or item: an element, or an attribute of that element. Neither: the packet itself.
struct Place {
  pugi::xml_node element;
  pugi::xml_attribute attribute;

  // A place that is an attribute has its element set as well, so the element alone decides.
  explicit operator bool() const { return !element.empty(); }
};

pugi::xml_node ArrayIn(Place const& property) {
  if (property.attribute) return {};
  // An element with more than one array in it answers with the first kind in this order, wherever
  // the arrays stand.
  for (char const* const kind : {"Seq", "Bag", "Alt"}) {
    if (pugi::xml_node const array = FindChild(property.element, kRdf, kind)) return array;
  }
  return {};
}

std::vector<pugi::xml_node> ItemsOf(pugi::xml_node array) {
  std::vector<pugi::xml_node> items;
  for (pugi::xml_node const child : array.children()) {
    // Indexes count only these elements. Blank text and comments between them are nodes as well
    // and would shift the numbers.
    if (Is(child, kRdf, "li")) items.push_back(child);
  }
  return items;
}

// The element that has the fields of a structure.
pugi::xml_node HolderIn(pugi::xml_node property) {
  // RDF lets the fields stand in a description of their own inside the property, or in the
  // property itself.
  pugi::xml_node const description = FindChild(property, kRdf, "Description");
  return description ? description : property;
}

// Elements go before attributes. RemoveRepetitions gathers its finds in the same order, so that
// the one it keeps is the one found here.
Place FindField(pugi::xml_node holder, Part const& field) {
  if (pugi::xml_node const child = FindChild(holder, field.namespaceUri, field.name)) return {child, {}};
  if (auto const attribute = FindAttribute(holder, field.namespaceUri, field.name)) return {holder, attribute};
  return {};
}

// Whether it is a structure: its fields are elements, or attributes of its own.
bool HasFields(pugi::xml_node property) {
  // Declarations and attributes of XML and RDF say nothing about fields: a text with only a
  // language on it is still a text.
  auto const isField = [&](pugi::xml_attribute attribute) {
    std::string_view const prefix = Split(attribute.name()).prefix;
    return !prefix.empty() && prefix != "xmlns" && prefix != "xml" && NamespaceOf(property, prefix) != kRdf;
  };
  auto const isElement = [](pugi::xml_node child) { return child.type() == pugi::node_element; };
  return property.find_attribute(isField) || property.find_child(isElement);
}

// What a property is to archives; empty when it is no text, nor a list of texts.
std::string TypeOf(pugi::xml_node property) {
  pugi::xml_node const array = ArrayIn({property, {}});
  if (!array) return HasFields(property) ? "" : "Text";
  std::vector<pugi::xml_node> const items = ItemsOf(array);
  // One structured item is enough to make the whole array no list of texts.
  if (std::any_of(items.begin(), items.end(), HasFields)) return {};
  std::string const kind(Split(array.name()).local);
  return kind == "Alt" ? "Lang Alt" : kind == "Bag" ? "bag Text" : "seq Text";
}

// A comment or a CDATA section counts as content even when it is empty; only blank text does not.
bool IsBlank(pugi::xml_node element) {
  return !element.find_child([](pugi::xml_node child) {
    return child.type() != pugi::node_pcdata ||
           std::string_view(child.value()).find_first_not_of(kSpace) != std::string::npos;
  });
}

// The place that has the value of a property; none for an empty array and for a structure.
Place ValueOf(Place place) {
  // Each turn goes one step further in: from an array to an item, or from a structure to its
  // rdf:value. A title with languages takes two turns, one to choose the item and one to return
  // it. Values nested deeper than eight steps count as none.
  for (int level = 0; place && level < 8; level++) {
    if (place.attribute) return place;
    if (pugi::xml_node const array = ArrayIn(place)) {
      std::vector<pugi::xml_node> const items = ItemsOf(array);
      auto const isDefault = [](pugi::xml_node item) {
        return std::string_view(item.attribute("xml:lang").value()) == "x-default";
      };
      // The default language wins wherever it stands; without one the first item does.
      auto const chosen = std::find_if(items.begin(), items.end(), isDefault);
      place = items.empty() ? Place() : Place{chosen == items.end() ? items[0] : *chosen, {}};
    } else if (Place const value = FindField(HolderIn(place.element), {kRdf, {}, "value"})) {
      place = value;
    } else if (pugi::xml_attribute const uri = FindAttribute(place.element, kRdf, "resource")) {
      return {place.element, uri};
    } else {
      return HasFields(place.element) ? Place() : place;
    }
  }
  return {};
}

// Pieces of text and CDATA are joined, and comments between them are skipped. A place without a
// value has no children, which gives an empty text.
std::string TextOf(Place const& property) {
  Place const place = ValueOf(property);
  if (place.attribute) return place.attribute.value();
  std::string text;
  for (pugi::xml_node const child : place.element.children()) {
    if (child.type() == pugi::node_pcdata || child.type() == pugi::node_cdata) text += child.value();
  }
  return text;
}

// ---- New elements ---------------------------------------------------------------------------------------------------

// Elements for the parts of a path, each in the one before.
struct Markup {
  pugi::xml_node scope;  // where they go
  std::string rdf;       // its prefix there
  // Only a reference, so the values must outlive the markup. A path that ends with a field reads
  // values[0] and needs at least one.
  std::vector<std::string> const& values;

  // A name, and its declaration when the namespace has no prefix in the scope.
  std::pair<std::string, std::string> NameOf(Part const& field) const {
    // A prefix that the packet already uses goes before that of the path. New elements around this
    // one are not consulted, so a new namespace is declared again on each new element that uses
    // it.
    std::string prefix(PrefixIn(scope, field.namespaceUri)), declaration;
    if (prefix.empty()) {
      // Later fields arrive with an empty namespace when the packet does not declare their prefix,
      // and nothing could be declared for them.
      if (!IsName(field.prefix) || field.namespaceUri.empty()) {
        Fail(EngineError::BadArgument, "A new namespace needs a name and a prefix, such as \"dc\".");
      }
      prefix = field.prefix;
      declaration = " xmlns:" + prefix + "=\"" + EscapeAttribute(field.namespaceUri) + '"';
    }
    return {prefix + ':' + std::string(field.name), declaration};
  }

  // Writes one part and calls itself for the next. For a history with an item that has a field,
  // the result is the property around a Seq, around one li marked as a resource, around the field
  // with the value.
  std::string FieldFor(Part const* part, Part const* end) const {
    auto const [name, declaration] = NameOf(*part);
    std::string text = '<' + name + declaration;
    if (part + 1 == end) {
      text += '>' + Escape(values[0]);
    } else if (part[1].IsItem()) {
      // The array is new here, so the item can only be its first.
      if (part[1].index) Fail(EngineError::BadIndex);
      char const* const known = ArrayKind(*part);
      std::string const array = rdf + ':' + (known ? known : "Seq");
      // The array's name without the prefix, so "rdf:Alt" is passed on as "Alt".
      text += "><" + array + '>' + ItemsFor(part + 1, end, array.substr(rdf.size() + 1)) + "</" + array + '>';
    } else {
      text += ' ' + rdf + ":parseType=\"Resource\">" + FieldFor(part + 1, end);
    }
    return text + "</" + name + '>';
  }

  // One for each value, when the path ends there.
  std::string ItemsFor(Part const* part, Part const* end, std::string_view arrayKind) const {
    // The path goes on behind the item, which makes it a structure. An array directly in an array,
    // such as "[0][0]", is refused.
    if (part + 1 != end) {
      if (part[1].IsItem()) Fail(EngineError::BadArgument);
      return '<' + rdf + ":li " + rdf + ":parseType=\"Resource\">" + FieldFor(part + 1, end) + "</" + rdf + ":li>";
    }
    std::string text;
    for (std::string const& value : values) {
      // Only the first item of a new list of languages becomes the default. The text is still
      // empty at the first value, so with three values the other two get no language.
      bool const isDefault = arrayKind == "Alt" && !part->index && text.empty();
      text += '<' + rdf + ":li" + (isDefault ? " xml:lang=\"x-default\">" : ">") + Escape(value) + "</" + rdf + ":li>";
    }
    return text;
  }
};

// ---- XML that pugixml takes but others refuse -----------------------------------------------------------------------

// Whether the text begins with one: "&amp;".
bool IsReference(std::string_view text) {
  // Looks for the semicolon within 32 bytes only. Of named references just the five that XML
  // itself defines pass, so "&copy;" does not.
  size_t const end = text.substr(0, 32).find(';');
  if (end == text.npos) return false;
  std::string_view const name = text.substr(1, end - 1);
  bool const isNumber = name.size() > 1 && name[0] == '#';
  return isNumber || name == "amp" || name == "lt" || name == "gt" || name == "quot" || name == "apos";
}

// Expects the text as it is spelled in the packet. Once references are resolved, a good one leaves
// a bare ampersand that would be refused here.
bool AreReferencesGood(std::string_view text) {
  for (size_t start = text.find('&'); start != text.npos; start = text.find('&', start + 1)) {
    if (!IsReference(text.substr(start))) return false;
  }
  return true;
}

// Other nodes than text get as far as the attributes. CDATA and comments have none and pass, as
// they may contain bare ampersands.
struct StrictReader : pugi::xml_tree_walker {
  bool for_each(pugi::xml_node& node) override {
    if (node.type() == pugi::node_pcdata) return AreReferencesGood(node.value());
    for (pugi::xml_attribute const attribute : node.attributes()) {
      std::string_view const value = attribute.value();
      if (value.find('<') != value.npos || !AreReferencesGood(value)) return false;
    }
    return true;
  }
};

// The encoding is fixed so that pugixml converts nothing and its offsets count the bytes of this
// very text, which all changes rely on.
bool Load(pugi::xml_document& document, std::string const& text, unsigned options) {
  pugi::xml_parse_result const result = document.load_buffer(text.data(), text.size(), options, pugi::encoding_utf8);
  // A lack of memory must not pass for a damaged packet.
  if (result.status == pugi::status_out_of_memory) throw std::bad_alloc();
  return result;
}

bool IsWellFormed(std::string const& text) {
  // References stay unresolved, so that StrictReader sees how they are spelled. As a fragment,
  // text outside the root is kept as a node rather than dropped, and the loop below can refuse it.
  constexpr unsigned kAsSpelled =
      (pugi::parse_full | pugi::parse_fragment) & ~(pugi::parse_escapes | pugi::parse_wconv_attribute);
  pugi::xml_document document;
  if (!Load(document, text, kAsSpelled)) return false;
  int roots = 0;
  for (pugi::xml_node const node : document.children()) {
    if (node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata) return false;
    roots += node.type() == pugi::node_element;
  }
  StrictReader reader;
  return roots == 1 && document.traverse(reader);
}

}  // namespace

// Escapes each ampersand and angle bracket that begins no markup, and drops zero bytes. In "R&D"
// the ampersand is escaped, in "&lt;" it stays. The result may still be damaged in other ways,
// which the Tree's constructor finds out.
std::string MendXml(std::string text) {
  auto const isMarkup = [&](size_t i) {
    if (text[i] == '&') return IsReference(std::string_view(text).substr(i));
    // At the end of the text a space stands in for the next character, so a last angle bracket
    // gets escaped.
    char const next = i + 1 < text.size() ? text[i + 1] : ' ';
    return (next & 0x80) || std::isalpha(next) || std::strchr("/!?_:", next);
  };
  std::string mended;
  for (size_t i = 0; i < text.size(); i++) {
    if ((text[i] == '&' || text[i] == '<') && !isMarkup(i)) {
      mended += text[i] == '&' ? "&amp;" : "&lt;";
    } else if (text[i]) {
      mended += text[i];
    }
  }
  // Well-formed text comes back untouched even where the loop would change it, as with a bare
  // ampersand in a CDATA section.
  return mended == text || IsWellFormed(text) ? text : mended;
}

// The packet's text and what pugixml sees in it. Changes are made in the text, then it is read again.
class XmpPacket::Tree {
 public:
  // Everything below counts on well-formed text: searches for quotes and end tags have no other
  // check that they will find one.
  explicit Tree(std::string_view source) : text(source) {
    if (!IsWellFormed(text)) Fail(EngineError::Damaged);
    Read();
    // The text may come from another encoding.
    pugi::xml_node const declaration = document.first_child();
    if (declaration.type() != pugi::node_declaration) return;
    if (auto const encoding = declaration.attribute("encoding")) {
      Replace(RangesOf({declaration, encoding}).second, "UTF-8");
    }
  }

  std::string text;
  // Must match the text at all times, as its offsets are used as positions there. Whoever changes
  // the text has to call Read.
  pugi::xml_document document;

  // ---- Finding ------------------------------------------------------------------------------------------------------

  // Follows the parts as far as they exist, and takes them off the list.
  Place Follow(std::vector<Part>& parts) const {
    Place place;
    size_t found = 0;
    // For a history without items and the path "History[0]/when", this stops at the history and
    // leaves the item and the field. When not even the first part exists, the place stays empty
    // and stands for the packet.
    while (found < parts.size()) {
      Place const next = Next(place, parts[found]);
      if (!next) break;
      place = next;
      found++;
    }
    parts.erase(parts.begin(), parts.begin() + found);
    return place;
  }

  // None when it is missing.
  Place Find(XmpPath const& path) const {
    std::vector<Part> parts = PartsOf(path, document);
    Place const place = Follow(parts);
    return parts.empty() ? place : Place();
  }

  std::vector<Property> Properties() const {
    std::vector<Property> properties;
    // The scope is the element whose declarations count: for a child that is the child itself,
    // which may declare its own prefix. Blank text has no name and falls out with the names that
    // have no prefix. A property that two descriptions repeat is listed twice.
    auto const add = [&](pugi::xml_node scope, std::string_view name, std::string const& type) {
      auto const [prefix, local] = Split(name);
      std::string_view const uri = prefix == "xmlns" || prefix == "xml" ? "" : NamespaceOf(scope, prefix);
      if (!prefix.empty() && !uri.empty() && uri != kRdf) {
        properties.push_back({std::string(uri), std::string(prefix), std::string(local), type});
      }
    };
    for (pugi::xml_node const description : Descriptions()) {
      for (pugi::xml_attribute const attribute : description.attributes()) add(description, attribute.name(), "Text");
      for (pugi::xml_node const child : description.children()) add(child, child.name(), TypeOf(child));
    }
    return properties;
  }

  // ---- Changing -----------------------------------------------------------------------------------------------------

  void SetValue(Place const& place, std::string_view value) {
    if (place.attribute) return Replace(RangesOf(place).second, EscapeAttribute(value));
    // Everything between the tags is replaced, comments included. An element without an end tag
    // gets one from the gap's two texts.
    Gap const content = ContentOf(place.element);
    Replace(content.range, content.before + Escape(value) + content.after);
  }

  void Remove(Place const& place) { Remove(std::vector{place}); }

  // Some packets say a property once more in another description, and readers differ in which one they take: old
  // values would stay there, and people would see them.
  void RemoveRepetitions(Part const& property) {
    std::vector<Place> found;
    for (pugi::xml_node const description : Descriptions()) {
      for (pugi::xml_node const child : description.children()) {
        if (Is(child, property.namespaceUri, property.name)) found.push_back({child, {}});
      }
      auto const attribute = FindAttribute(description, property.namespaceUri, property.name);
      if (attribute) found.push_back({description, attribute});
    }
    // The first in the order of the packet stays, which is the one that Next finds. All others go
    // in one step, because the places would be stale after the first removal.
    if (found.size() > 1) Remove({found.begin() + 1, found.end()});
  }

  // Puts what the parts name into the place. The values are the items of an array when the parts end with an item.
  void Insert(Place const& place, std::vector<Part> parts, std::vector<std::string> const& values) {
    pugi::xml_node parent;
    std::string_view arrayKind;
    if (parts[0].IsItem()) {
      parent = ArrayIn(place);
      arrayKind = Split(parent.name()).local;
      // Arrays grow only at their end: one with two items takes index 2, not 3.
      if (!parent || static_cast<size_t>(parts[0].index) != ItemsOf(parent).size()) Fail(EngineError::BadIndex);
    } else if (place) {
      // An attribute has no room for fields, and an array takes only items.
      if (place.attribute || ArrayIn(place)) Fail(EngineError::BadArgument);
      parent = HolderIn(place.element);
    } else {
      parent = DescriptionFor(parts[0]);
    }
    // A path that names just a title thus ends with an item, and the value is written in the array
    // that the property calls for.
    if (!parts.back().IsItem() && ArrayKind(parts.back())) parts.push_back(Part::Item(0));

    Markup const markup{parent, std::string(PrefixIn(parent, kRdf)), values};
    if (markup.rdf.empty()) Refuse("XMP metadata without a prefix for RDF");
    Part const* const first = parts.data();
    Part const* const end = first + parts.size();
    // True when the property itself holds the fields, with neither an inner description nor a mark
    // that allows field elements in it.
    bool const isShort = place && parent == place.element && !FindAttribute(parent, kRdf, "parseType");
    if (isShort && !first->IsItem()) {
      // Its fields are attributes, for which only plain ones serve.
      if (!IsBlank(parent)) Fail(EngineError::BadArgument);
      // An array or a structure cannot be an attribute, so the element is first rewritten with a
      // description in it.
      if (parts.size() > 1) return Lengthen(parent, markup.rdf + ":Description", markup.FieldFor(first, end));
      auto const [name, declaration] = markup.NameOf(*first);
      size_t const endOfName = EndOfName(parent);
      return Replace({endOfName, endOfName}, declaration + ' ' + name + "=\"" + EscapeAttribute(values[0]) + '"');
    }
    Gap const gap = GapForChild(parent);
    // The new text is complete before Replace parses again, which matters because the array's kind
    // and the parts may be views into the old document.
    Replace(gap.range, gap.before +
                           (first->IsItem() ? markup.ItemsFor(first, end, arrayKind) : markup.FieldFor(first, end)) +
                           gap.after);
  }

  void Add(pugi::xml_node array, Translation const& translation) {
    Gap const gap = GapForChild(array);
    std::string const item = std::string(PrefixIn(array, kRdf)) + ":li";
    // Goes behind the last item without a look at the languages that are there, so the default
    // keeps its place.
    Replace(gap.range, gap.before + '<' + item + " xml:lang=\"" + EscapeAttribute(translation.language) + "\">" +
                           Escape(translation.text) + "</" + item + '>' + gap.after);
  }

  void Declare(std::string_view prefix, std::string_view namespaceUri) {
    if (!Rdf()) Fail(EngineError::Damaged);
    // A prefix that is bound here stays as it is, even when it stands for another namespace.
    if (!NamespaceOf(Rdf(), prefix).empty()) return;
    size_t const end = EndOfName(Rdf());
    Replace({end, end}, " xmlns:" + std::string(prefix) + "=\"" + EscapeAttribute(namespaceUri) + '"');
  }

 private:
  // The RDF element is either the root or directly in it; it is not searched for any deeper.
  pugi::xml_node Rdf() const {
    pugi::xml_node const root = document.document_element();
    return Is(root, kRdf, "RDF") ? root : FindChild(root, kRdf, "RDF");
  }

  // Programs that write invoices add an RDF element of their own behind that of the document.
  std::vector<pugi::xml_node> Descriptions() const {
    std::vector<pugi::xml_node> found;
    for (pugi::xml_node rdf = Rdf(); rdf; rdf = rdf.next_sibling()) {
      if (!Is(rdf, kRdf, "RDF")) continue;
      for (pugi::xml_node const child : rdf.children()) {
        if (Is(child, kRdf, "Description")) found.push_back(child);
      }
    }
    return found;
  }

  Place Next(Place const& place, Part const& part) const {
    if (part.IsItem()) {
      pugi::xml_node const array = ArrayIn(place);
      // A single value counts as its own item 0, so reading works alike for values and arrays.
      // Higher indexes are missing.
      if (!array) return part.index ? Place() : place;
      std::vector<pugi::xml_node> const items = ItemsOf(array);
      return static_cast<size_t>(part.index) < items.size() ? Place{items[part.index], {}} : Place();
    }
    // The first field is looked for in all descriptions, each later one only in the place before
    // it. An attribute has nothing in it.
    if (place) return place.attribute ? Place() : FindField(HolderIn(place.element), part);
    for (pugi::xml_node const description : Descriptions()) {
      if (Place const found = FindField(description, part)) return found;
    }
    return {};
  }

  // Where a new property goes: if possible, to others of its namespace.
  pugi::xml_node DescriptionFor(Part const& property) const {
    std::vector<pugi::xml_node> const all = Descriptions();
    if (all.empty()) Fail(EngineError::Damaged);
    // Declarations further out count, too: with the namespace declared on the RDF element, the
    // first description in it matches.
    auto const knows = [&](pugi::xml_node one) { return !PrefixIn(one, property.namespaceUri).empty(); };
    auto const found = std::find_if(all.begin(), all.end(), knows);
    return found == all.end() ? all[0] : *found;
  }

  // ---- Places in the text -------------------------------------------------------------------------------------------

  struct Range {
    size_t begin, end;
  };

  // Pugixml tells where names and texts begin.
  static size_t BeginOf(pugi::xml_node node) {
    // The lengths of what opens each kind of node, such as 9 for a CDATA section, since the offset
    // points behind it. Plain text has nothing before it.
    size_t const mark = node.type() == pugi::node_element                                       ? 1
                        : node.type() == pugi::node_pi || node.type() == pugi::node_declaration ? 2
                        : node.type() == pugi::node_comment                                     ? 4
                        : node.type() == pugi::node_cdata                                       ? 9
                                                                                                : 0;
    return node.offset_debug() - mark;
  }

  static size_t EndOfName(pugi::xml_node element) {
    return element.offset_debug() + std::string_view(element.name()).size();
  }

  size_t EndOf(pugi::xml_node element) const {
    // The next node begins exactly where this one ends, but only because Read keeps blank text as
    // nodes.
    if (pugi::xml_node const next = element.next_sibling()) return BeginOf(next);
    // A last child ends where its parent's end tag begins, which may lead up to the root. The
    // root's end then includes blank space behind it, which EndTagOf passes over in its search
    // backwards.
    return element.parent() == document ? text.size() : EndTagOf(element.parent());
  }

  // Of an element that has one.
  size_t EndTagOf(pugi::xml_node element) const { return text.rfind("</", EndOf(element) - 1); }

  // Behind the tag that begins there.
  size_t EndOfTag(size_t begin) const {
    // An angle bracket within quotes does not end the tag, and a quote of the other kind within
    // them does not end the value.
    char quote = 0;
    for (; quote || text[begin] != '>'; begin++) {
      if (text[begin] == quote) {
        quote = 0;
      } else if (!quote && (text[begin] == '"' || text[begin] == '\'')) {
        quote = text[begin];
      }
    }
    return begin + 1;
  }

  // Of an attribute with the space before it, and of its value within the quotes.
  std::pair<Range, Range> RangesOf(Place const& place) const {
    // Pugixml gives no offsets for attributes, so this steps through the text along with them,
    // from one pair of quotes to the next. The first range begins where the name or the attribute
    // before it ends, so that removing it takes the space along.
    size_t position = EndOfName(place.element);
    for (pugi::xml_attribute const attribute : place.element.attributes()) {
      size_t const begin = position, open = text.find_first_of("\"'", position);
      size_t const close = text.find(text[open], open + 1);
      if (attribute == place.attribute) return {{begin, close + 1}, {open + 1, close}};
      position = close + 1;
    }
    Fail(EngineError::Damaged);
  }

  // What new text replaces, and what goes around it.
  struct Gap {
    Range range;
    std::string before, after;
  };

  Gap ContentOf(pugi::xml_node element) const {
    size_t const end = EndOfTag(BeginOf(element));
    // Attribute values end with a quote, so a slash here can only be that of an element without an
    // end tag. The gap then covers the slash and the bracket, and its texts open the element and
    // close it again.
    if (text[end - 2] == '/') return {{end - 2, end}, ">", std::string("</") + element.name() + '>'};
    return {{end, EndTagOf(element)}, {}, {}};
  }

  // For a new last child, indented as its siblings are.
  Gap GapForChild(pugi::xml_node parent) const {
    Gap gap = ContentOf(parent);
    // Such an element has no content whose indentation could be copied.
    if (!gap.before.empty()) return gap;
    std::string_view content = text;
    content = content.substr(gap.range.begin, gap.range.end - gap.range.begin);
    size_t const first = content.find_first_not_of(kSpace);
    if (first != content.npos) {
      // The blank space before the first child is repeated before the new one, which goes right
      // behind the last child. The space before the end tag stays where it is.
      gap.before = content.substr(0, first);
      gap.range.begin += content.find_last_not_of(kSpace) + 1;
    } else if (size_t const line = content.rfind('\n'); line != content.npos) {
      // Only blank space: the last line has the indentation of the end tag, and the child gets two
      // spaces more. From four spaces, the child is at six.
      gap.before = std::string(content.substr(line)) + "  ";
    }
    // The range is empty from here on: a child is inserted and replaces nothing.
    gap.range.end = gap.range.begin;
    return gap;
  }

  // Moves the attributes of an empty element to a new one in it, which gets the content.
  void Lengthen(pugi::xml_node element, std::string const& inner, std::string const& content) {
    std::string const name = element.name();
    std::string outer = '<' + name;
    for (pugi::xml_attribute const attribute : element.attributes()) {
      // The element's own name may need it.
      if (std::string_view(attribute.name()).substr(0, 5) != "xmlns") continue;
      // Declarations go on the outer element and stay on the inner one, too, where the moved
      // attributes may need them.
      outer += ' ' + std::string(attribute.name()) + "=\"" + EscapeAttribute(attribute.value()) + '"';
    }
    size_t const begin = BeginOf(element), end = EndOfTag(begin), endOfName = EndOfName(element);
    // With an end tag, the old one stays behind the range and closes the new outer element;
    // otherwise it has to be written here.
    bool const isClosed = text[end - 2] == '/';
    // Copied from the text and not from the parsed values, so the attributes keep their spelling.
    std::string const attributes = text.substr(endOfName, end - (isClosed ? 2 : 1) - endOfName);
    Replace({begin, end}, outer + "><" + inner + attributes + '>' + content + "</" + inner + '>' +
                              (isClosed ? "</" + name + '>' : std::string()));
  }

  void Remove(std::vector<Place> const& places) {
    // All ranges are taken from the same unchanged text and sorted by position, so that one pass
    // can cut them out and one parse is enough.
    std::map<size_t, size_t> ranges;
    for (Place const& place : places) {
      if (place.attribute) {
        Range const range = RangesOf(place).first;
        ranges[range.begin] = range.end;
      } else {
        // Takes the blank space before the element with it, or an empty line would remain.
        ranges[text.find_last_not_of(kSpace, BeginOf(place.element) - 1) + 1] = EndOf(place.element);
      }
    }
    std::string rest;
    size_t last = 0;
    for (auto const& [begin, end] : ranges) {
      rest.append(text, last, begin - last);
      last = end;
    }
    text = rest.append(text, last);
    Read();
  }

  // After this, nodes, attributes and views into the document are stale. Callers return or look
  // them up again.
  void Replace(Range range, std::string_view with) {
    text.replace(range.begin, range.end - range.begin, with);
    Read();
  }

  // Comments, instructions and blank text must all be kept as nodes. EndOf takes the beginning of
  // the next one for the end of an element, and anything left out would be cut away together with
  // that element.
  void Read() { Load(document, text, pugi::parse_full | pugi::parse_ws_pcdata); }
};

XmpPacket::XmpPacket() : XmpPacket(kNewPacket) {}
XmpPacket::XmpPacket(std::string_view text) : tree_(std::make_unique<Tree>(text)) {}
// Defined here, where Tree is complete, because the pointer's destructor needs that.
XmpPacket::~XmpPacket() = default;

std::string const& XmpPacket::Text() const { return tree_->text; }

// A missing property, a structure and an empty value all give an empty text.
std::string XmpPacket::Get(XmpPath const& path) const { return TextOf(tree_->Find(path)); }

std::vector<XmpPacket::Property> XmpPacket::Properties() const { return tree_->Properties(); }

std::vector<std::string> XmpPacket::GetItems(XmpPath const& path) const {
  Place const place = tree_->Find(path);
  // A missing property and an empty array both give an empty list; a single value gives a list of
  // one.
  if (!place) return {};
  pugi::xml_node const array = ArrayIn(place);
  if (!array) return {TextOf(place)};
  std::vector<std::string> texts;
  for (pugi::xml_node const item : ItemsOf(array)) texts.push_back(TextOf({item, {}}));
  return texts;
}

void XmpPacket::Set(XmpPath const& path, std::string_view value) {
  std::vector<Part> parts = PartsOf(path, tree_->document);
  // This may parse the packet again. The parts survive it because a lone part has views into the
  // path only; the place is looked up afterwards for the same reason.
  if (parts.size() == 1) tree_->RemoveRepetitions(parts[0]);
  Place const place = tree_->Follow(parts);
  if (value.empty()) {
    // Parts left over mean that the property is missing, so there is nothing to remove.
    if (parts.empty()) tree_->Remove(place);
  } else if (!parts.empty() && parts[0].IsItem() && !ArrayIn(place)) {
    // What was a single value becomes the first item.
    if (parts.size() > 1 || parts[0].index != 1 || !ValueOf(place)) Fail(EngineError::BadIndex);
    // With "A" as the creator, setting "dc:creator[1]" to "B" cuts the path before the bracket and
    // writes the list "A", "B". Index 0 does not come here, as Follow takes the value itself for
    // it.
    SetItems({path.namespaceUri, path.prefix, path.path.substr(0, path.path.rfind('['))},
             {TextOf(place), std::string(value)});
  } else if (!parts.empty()) {
    tree_->Insert(place, std::move(parts), {std::string(value)});
  } else if (Place const holder = ValueOf(place)) {
    // For an array this is the item in the default language, or else the first, and the other
    // items keep their texts.
    tree_->SetValue(holder, value);
  } else if (ArrayIn(place)) {
    // The array is there but empty, so it has no item whose text could be replaced.
    tree_->Insert(place, {Part::Item(0)}, {std::string(value)});
  } else {
    Fail(EngineError::BadArgument);
  }
}

void XmpPacket::SetItems(XmpPath const& path, std::vector<std::string> const& values) {
  if (std::vector<Part> const all = PartsOf(path, tree_->document); all.size() == 1) tree_->RemoveRepetitions(all[0]);
  // The old property goes as a whole, with its languages and its kind of array. Insert then
  // chooses the kind anew.
  if (Place const place = tree_->Find(path)) tree_->Remove(place);
  if (values.empty()) return;
  // Made again after the removal, as parts may point into the document that has just been
  // replaced.
  std::vector<Part> parts = PartsOf(path, tree_->document);
  Place const place = tree_->Follow(parts);
  // Marks the end of the path as an array, in which ItemsFor writes one item for each value.
  parts.push_back(Part::Item(0));
  tree_->Insert(place, std::move(parts), values);
}

std::vector<XmpPacket::Translation> XmpPacket::GetTranslations(XmpPath const& path) const {
  std::vector<Translation> translations;
  for (pugi::xml_node const item : ItemsOf(ArrayIn(tree_->Find(path)))) {
    std::string const language = item.attribute("xml:lang").value();
    // Leaves out the default, which Get returns, and items that name no language.
    if (!language.empty() && language != "x-default") translations.push_back({language, TextOf({item, {}})});
  }
  return translations;
}

void XmpPacket::Add(XmpPath const& path, Translation const& translation) {
  pugi::xml_node const array = ArrayIn(tree_->Find(path));
  // The property must be an array already: a translation is only added to others and never begins
  // a list.
  if (!array) Fail(EngineError::BadArgument);
  tree_->Add(array, translation);
}

// Once declared, the prefix can be used for later fields of a path, which PartsOf looks up in the
// packet.
void XmpPacket::Declare(std::string_view prefix, std::string_view namespaceUri) {
  tree_->Declare(prefix, namespaceUri);
}

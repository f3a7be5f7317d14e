/*
 * Parses XMP packets, changes single properties in their text, builds packets from nothing, and
 * translates dates between the notations of PDF and XMP. An XmpPath of namespace, prefix and path
 * says which property is meant, and Get, GetItems, Set and SetItems work on the text that Text
 * gives back. One long sample packet serves the tests for reading, changing and refusing: since an
 * edit may touch nothing but its own piece, they compare the entire text afterwards.
 */
#include "engine/document/date.h"
#include "engine/document/xmp.h"
#include "tests/engine/support.h"

namespace {

constexpr std::string_view kDc = "http://purl.org/dc/elements/1.1/", kXmp = "http://ns.adobe.com/xap/1.0/",
                           kMm = "http://ns.adobe.com/xap/1.0/mm/", kPdf = "http://ns.adobe.com/pdf/1.3/";

// The prefix is for properties that have to be created. The sample packet calls this namespace d
// and not dc, so a lookup that went by prefix would find nothing.
XmpPath Dc(std::string_view path) { return {kDc, "dc", path}; }
XmpPath Xmp(std::string_view path) { return {kXmp, "xmp", path}; }
XmpPath Mm(std::string_view path) { return {kMm, "xmpMM", path}; }
XmpPath Pdf(std::string_view path) { return {kPdf, "pdf", path}; }

// Every way of writing a property, with odd spacing and quotes that must stay.
constexpr char kPacket[] = R"(<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?>
<x:xmpmeta xmlns:x='adobe:ns:meta/'><!-- a > b -->
 <rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>
  <rdf:Description rdf:about=''
    xmlns:xmp = "http://ns.adobe.com/xap/1.0/"  xmp:CreatorTool='a "b" > c'
    xmp:Rating="3" />
  <rdf:Description rdf:about='' xmlns:d='http://purl.org/dc/elements/1.1/'>
   <d:title><rdf:Alt>
     <rdf:li xml:lang='de'>Bericht</rdf:li>
     <rdf:li xml:lang='x-default'>Report &amp; more</rdf:li></rdf:Alt></d:title>
   <d:creator><rdf:Seq><rdf:li>Ann</rdf:li><rdf:li>Bob</rdf:li></rdf:Seq></d:creator>
   <d:format>application/pdf</d:format>
   <d:subject><rdf:Bag/></d:subject>
  </rdf:Description>
  <rdf:Description rdf:about='' xmlns:xmpMM='http://ns.adobe.com/xap/1.0/mm/'
    xmlns:stEvt='http://ns.adobe.com/xap/1.0/sType/ResourceEvent#'
    xmlns:stRef='http://ns.adobe.com/xap/1.0/sType/ResourceRef#'>
   <xmpMM:DerivedFrom stRef:documentID='uuid:1'/>
   <xmpMM:History><rdf:Seq>
     <rdf:li rdf:parseType='Resource'><stEvt:action>created</stEvt:action></rdf:li>
     <rdf:li><rdf:Description stEvt:action='saved'><stEvt:when>2024-01-31</stEvt:when></rdf:Description></rdf:li>
   </rdf:Seq></xmpMM:History>
  </rdf:Description>
 </rdf:RDF>
 <rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>
  <rdf:Description rdf:about='' xmlns:fx='urn:invoice#'><fx:DocumentType>INVOICE</fx:DocumentType></rdf:Description>
 </rdf:RDF>
</x:xmpmeta>
<?xpacket end='w'?>)";

TEST(Xmp, ReadsPropertiesInEveryForm) {
  XmpPacket const packet(kPacket);
  // A plain path to a list of languages means x-default, so "title" is the second item and
  // "title[0]" the first. For other lists it means the first item. A single value counts as a list
  // of one, a structure or a list of structures has no text, and whatever is missing gives "" and
  // no error. The last namespace stands in a second rdf:RDF, which is searched too.
  struct {
    XmpPath path;
    char const* value;
  } const cases[] = {
      {Dc("title"), "Report & more"},
      {Dc("title[0]"), "Bericht"},
      {Dc("dc:creator"), "Ann"},
      {Dc("creator[1]"), "Bob"},
      {Dc("creator[2]"), ""},
      {Dc("format[0]"), "application/pdf"},
      {Dc("subject"), ""},
      {Xmp("CreatorTool"), "a \"b\" > c"},
      {Xmp("Missing"), ""},
      {Mm("DerivedFrom/stRef:documentID"), "uuid:1"},
      {Mm("xmpMM:History[0]/stEvt:action"), "created"},
      {Mm("xmpMM:History[1]/stEvt:action"), "saved"},
      {Mm("xmpMM:History[1]/stEvt:when"), "2024-01-31"},
      {Mm("History"), ""},
      {{"urn:invoice#", "fx", "DocumentType"}, "INVOICE"},
      {Mm("DerivedFrom/unknown:documentID"), ""},
  };
  for (auto const& [path, value] : cases) EXPECT_EQ(value, packet.Get(path)) << path.path;
  // Without an index all items are given. The single format is a list of one, and a missing
  // property gives an empty list.
  EXPECT_EQ((std::vector<std::string>{"Ann", "Bob"}), packet.GetItems(Dc("creator")));
  EXPECT_EQ((std::vector<std::string>{"application/pdf"}), packet.GetItems(Dc("format")));
  EXPECT_TRUE(packet.GetItems(Dc("rights")).empty());
}

// Each change replaces one piece of the text and leaves everything else alone.
TEST(Xmp, ChangesOnlyWhatIsSet) {
  // New properties take the prefix and the indentation that the packet already uses, such as
  // d:rights. An attribute cannot hold a list, so DerivedFrom becomes an element with a
  // description inside once it gets one.
  struct {
    XmpPath path;
    // The piece of the sample that goes and what takes its place. An empty value takes the
    // property away together with the white space before it. Escaping depends on the place: "it's"
    // needs &#39; because that attribute is in single quotes.
    char const *value, *before, *after;
  } const cases[] = {
      {Dc("title"), "A<B", "Report &amp; more", "A&lt;B"},
      {Dc("title[0]"), "X", "Bericht", "X"},
      {Dc("format"), "", "\n   <d:format>application/pdf</d:format>", ""},
      {Dc("creator[1]"), "", "<rdf:li>Bob</rdf:li>", ""},
      {Dc("creator[2]"), "Cy", "<rdf:li>Bob</rdf:li>", "<rdf:li>Bob</rdf:li><rdf:li>Cy</rdf:li>"},
      {Dc("subject"), "s", "<rdf:Bag/>", "<rdf:Bag><rdf:li>s</rdf:li></rdf:Bag>"},
      {Xmp("CreatorTool"), "it's", "a \"b\" > c", "it&#39;s"},
      {Xmp("CreatorTool"), "", "  xmp:CreatorTool='a \"b\" > c'", ""},
      {Xmp("Rating"), "4", "\"3\"", "\"4\""},
      {Mm("DerivedFrom/stRef:documentID"), "2", "uuid:1", "2"},
      {Mm("DerivedFrom/stRef:instanceID"), "2", "DerivedFrom", "DerivedFrom stRef:instanceID=\"2\""},
      {Mm("DerivedFrom/stRef:alternatePaths[0]"), "2", "<xmpMM:DerivedFrom stRef:documentID='uuid:1'/>",
       "<xmpMM:DerivedFrom><rdf:Description stRef:documentID='uuid:1'><stRef:alternatePaths><rdf:Seq><rdf:li>2</rdf:li>"
       "</rdf:Seq></stRef:alternatePaths></rdf:Description></xmpMM:DerivedFrom>"},
      {Mm("xmpMM:History[1]/stEvt:when"), "2025", "2024-01-31", "2025"},
      {Mm("xmpMM:History[0]/stEvt:when"), "2025", "</stEvt:action></rdf:li>",
       "</stEvt:action><stEvt:when>2025</stEvt:when></rdf:li>"},
      {Mm("xmpMM:History[2]/stEvt:when"), "2025", "</rdf:Description></rdf:li>",
       "</rdf:Description></rdf:li>\n     <rdf:li rdf:parseType=\"Resource\"><stEvt:when>2025</stEvt:when></rdf:li>"},
      {Dc("rights"), "r", "<d:subject><rdf:Bag/></d:subject>",
       "<d:subject><rdf:Bag/></d:subject>\n   <d:rights><rdf:Alt><rdf:li xml:lang=\"x-default\">r</rdf:li></rdf:Alt>"
       "</d:rights>"},
  };
  for (auto const& [path, value, before, after] : cases) {
    // Each case starts from the untouched sample, so none depends on the one before.
    XmpPacket packet(kPacket);
    packet.Set(path, value);
    std::string expected = kPacket;
    // Finds the first occurrence, so the piece must be long enough to be unique or be meant where
    // it comes first, as "DerivedFrom" is in its opening tag.
    size_t const place = expected.find(before);
    ASSERT_NE(expected.npos, place) << before;
    EXPECT_EQ(expected.replace(place, std::string_view(before).size(), after), packet.Text()) << path.path;
    // Reads back without escapes what was set. After a removal this is "".
    EXPECT_EQ(value, packet.Get(path)) << path.path;
  }
}

TEST(Xmp, MakesWhatIsMissing) {
  XmpPacket packet;
  // XML cannot hold the last character, so it is left out. The ampersand and the quotes must
  // survive.
  packet.Set(Dc("title"), "Tom & \"Jerry\"\x01");
  packet.Set(Pdf("Keywords"), "a");
  // Keywords was a single value. An index of 1 turns it into a list, with "a" as its first item.
  packet.Set(Pdf("Keywords[1]"), "b");
  // An index of 0 makes a list even where nothing exists yet.
  packet.Set({"urn:own", "own", "Part[0]"}, "one");
  packet.Set({"urn:own", "own", "Whole/Field"}, "two");
  packet.SetItems(Dc("subject"), {"x", "y"});
  // Replaces the list and does not add to it: "x" is gone and "y" is there once.
  packet.SetItems(Dc("subject"), {"y", "z"});
  packet.Set({"http://ns.adobe.com/xap/1.0/rights/", "xmpRights", "UsageTerms"}, "free");
  // UsageTerms has to become a list of languages although the caller does not say so.
  EXPECT_NE(packet.Text().find("<rdf:Alt><rdf:li xml:lang=\"x-default\">free<"), std::string::npos);
  // Parses the text anew, so that the checks below depend on what was written and not on what the
  // first packet remembers.
  XmpPacket const read(packet.Text());
  EXPECT_EQ("Tom & \"Jerry\"", read.Get(Dc("title")));
  EXPECT_EQ((std::vector<std::string>{"a", "b"}), read.GetItems(Pdf("Keywords")));
  // Reading needs no prefix. Set would refuse an empty one for a namespace that it has to declare.
  EXPECT_EQ((std::vector<std::string>{"one"}), read.GetItems({"urn:own", "", "Part"}));
  EXPECT_EQ("two", read.Get({"urn:own", "", "Whole/Field"}));
  EXPECT_EQ((std::vector<std::string>{"y", "z"}), read.GetItems(Dc("subject")));
}

TEST(Xmp, LeavesNoOldValueInOtherDescriptions) {
  // Each property occurs in both descriptions, and in different forms: the creator once as plain
  // text and once as a list, the keywords also as an attribute and an element of the same
  // description.
  std::string const packetText =
      "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
      "xmlns:dc='http://purl.org/dc/elements/1.1/' xmlns:pdf='http://ns.adobe.com/pdf/1.3/'>"
      "<rdf:Description><dc:title><rdf:Alt><rdf:li>old</rdf:li></rdf:Alt></dc:title><dc:creator>old</dc:creator>"
      "</rdf:Description><rdf:Description pdf:Keywords='old'><pdf:Keywords>old</pdf:Keywords>"
      "<dc:title><rdf:Alt><rdf:li>old</rdf:li></rdf:Alt></dc:title>"
      "<dc:creator><rdf:Seq><rdf:li>old</rdf:li><rdf:li>old</rdf:li></rdf:Seq></dc:creator>"
      "</rdf:Description></rdf:RDF></x:xmpmeta>";
  // Removal and replacement take different ways, and both must find every occurrence.
  for (std::string const value : {"", "new"}) {
    XmpPacket packet(packetText);
    packet.Set(Dc("title"), value);
    packet.Set(Pdf("Keywords"), value);
    // An empty list stands for removal. A list with an empty string in it would still have one
    // item.
    packet.SetItems(Dc("creator"), value.empty() ? std::vector<std::string>() : std::vector<std::string>{value});
    EXPECT_EQ(std::string::npos, packet.Text().find("old")) << packet.Text();
    for (XmpPath const& path : {Dc("title"), Pdf("Keywords"), Dc("creator")}) EXPECT_EQ(value, packet.Get(path));
  }
}

TEST(Xmp, RefusesWhatItCannotSet) {
  XmpPacket packet(kPacket);
  // Only the index right after the last item may append. The creators have two items, so 2 would
  // do and 3 does not. The single format counts as item 0, and the missing rights could start only
  // at 0.
  EXPECT_FAILS(BadIndex, packet.Set(Dc("creator[3]"), "x"));
  EXPECT_FAILS(BadIndex, packet.Set(Dc("format[2]"), "x"));
  EXPECT_FAILS(BadIndex, packet.Set(Dc("rights[1]"), "x"));
  // A structure cannot be overwritten with text, and a text such as the format has no fields to
  // set.
  EXPECT_FAILS(BadArgument, packet.Set(Mm("DerivedFrom"), "x"));
  EXPECT_FAILS(BadArgument, packet.Set(Dc("format/x:y"), "x"));
  // The namespace is new to the packet and would have to be declared, for which a prefix is
  // needed.
  EXPECT_FAILS(BadArgument, packet.Set({"urn:own", "", "Name"}, "x"));
  for (char const* const path : {"", "a b", "a[", "a[x]", "a[0]b", "a><b", "/a", "a//b"}) {
    EXPECT_FAILS(BadArgument, packet.Set(Dc(path), "x")) << path;
  }
  // None of the refused calls may have changed anything before it failed.
  EXPECT_EQ(kPacket, packet.Text());
}

TEST(Xmp, RefusesWhatOtherReadersRefuse) {
  // Nothing at all, text without an element, tags that do not match, two roots, text after the
  // root, a bare ampersand, an entity that XML does not define, and a bare < in an attribute.
  for (char const* const text :
       {"", "text", "<a>", "<a></b>", "<a/><b/>", "<a/>text", "<a>R&D</a>", "<a b='&nbsp;'/>", "<a b='<'/>"}) {
    EXPECT_FAILS(Damaged, XmpPacket{text}) << text;
  }
  // Only the name of the encoding changes, as the text is held in UTF-8 whatever the declaration
  // said. References and the CDATA section keep their spelling.
  EXPECT_EQ("<?xml version=\"1.0\" encoding='UTF-8'?><a>&#65;&lt;<![CDATA[&]]></a>",
            XmpPacket("<?xml version=\"1.0\" encoding='utf-16'?><a>&#65;&lt;<![CDATA[&]]></a>").Text());
}

TEST(Dates, TranslateBetweenPdfAndXmp) {
  // The third column is what the second gives when translated back. It differs from the first
  // where PDF allows several spellings: a missing "D:" or last apostrophe is added, Z00'00'
  // becomes Z, and a time without seconds gets 00.
  struct {
    char const *pdf, *xmp, *back;
  } const cases[] = {
      {"D:20240131120507+05'30'", "2024-01-31T12:05:07+05:30", "D:20240131120507+05'30'"},
      {"D:20240131120507-08'00", "2024-01-31T12:05:07-08:00", "D:20240131120507-08'00'"},
      {"D:20240131120507Z00'00'", "2024-01-31T12:05:07Z", "D:20240131120507Z"},
      {"20240131120507", "2024-01-31T12:05:07", "D:20240131120507"},
      {"D:202401311205", "2024-01-31T12:05:00", "D:20240131120500"},
      {"D:202401", "2024-01", "D:202401"},
      {"D:2024", "2024", "D:2024"},
  };
  for (auto const& [pdf, xmp, back] : cases) {
    EXPECT_EQ(xmp, PdfDateToXmp(pdf));
    // Starts from the expected XMP text and not from the result above, so a fault in one direction
    // does not hide behind the other.
    EXPECT_EQ(back, XmpDateToPdf(xmp));
  }
  // PDF dates have no fractions of a second, so they are cut off.
  EXPECT_EQ("D:20240131120507Z", XmpDateToPdf("2024-01-31T12:05:07.123Z"));
  // What is not a date gives "" and no error. A month of 13, a letter at the end, the year 0 and
  // an offset without digits are all refused, not read as far as they make sense.
  for (char const* const text :
       {"", "D:", "D:20241301", "D:20240131x", "D:00000101", "yesterday", "D:20240131120507+"}) {
    EXPECT_EQ("", PdfDateToXmp(text)) << text;
  }
  for (char const* const text : {"", "2024-", "2024-13", "2024-01-31 12:05", "31.01.2024", "2024-01-31T12:05:07+"}) {
    EXPECT_EQ("", XmpDateToPdf(text)) << text;
  }
  // The current time differs in each run, so this checks only that the translation takes what
  // FormatDate writes.
  EXPECT_NE("", PdfDateToXmp(FormatDate(time(nullptr))));
}

}  // namespace

/*
 * Turns the codes of simple fonts into glyph names, and glyph names into text. The encodings are
 * kept as strings of names and numbers, which the two Read functions spread over arrays of 256
 * views; EncodingOf builds such an array when it is first asked for and keeps it. TextOfGlyphName
 * cuts a name into parts, and TextOfPart tries the list files, then the signs in kSigns, then the
 * name without a word for its size, then names that spell hexadecimal codes. Threads share the
 * list files through GlyphList::Get, which guards its map with a lock. The last three functions
 * work on characters alone and need no list.
 */
#include "engine/fonts/encodings.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/mapping.h"
#include "engine/base/text.h"
#include "engine/base/thread.h"

// The list gives characters for private use to letters in other shapes, such as small capitals and raised ones, and to
// pieces of large signs, though nobody searches for those.
char16_t UsualCharacter(char16_t listed) {
  // The ranges and the single pairs below do not overlap, so the order of the tests makes no
  // difference to the result.
  constexpr char16_t kFirstShape = 0xF700, kLastShape = 0xF7FF, kFirstRaised = 0xF6DF, kFirstPiece = 0xF8E5;
  // The place in the string is the distance from 0xF6DF: 0xF6E9 is 10 further on and gives 'a'. A
  // character put in or left out would shift those behind it.
  constexpr std::u16string_view kRaised = u"¢¢,,$$--..abdeilmorst";  // and lowered ones
  // Counted in the same way from 0xF8E5: 0xF8EB is 6 further on and gives the upper end of a left
  // parenthesis.
  constexpr std::u16string_view kPieces = u"‾⏐⎯®©™⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪⎮⎞⎟⎠⎤⎥⎦⎫⎬⎭";
  constexpr std::pair<char16_t, char16_t> kOthers[] = {{0xF6BE, u'ȷ'}, {0xF6D9, u'©'}, {0xF6DA, u'®'},
                                                       {0xF6DB, u'™'}, {0xF6DC, u'1'}, {0xF6F9, u'ł'},
                                                       {0xF6FA, u'œ'}, {0xF6FD, u'š'}, {0xF6FF, u'ž'}};
  // The low byte is the code of the usual letter: 0xF761 gives 0x61, 'a', and 0xF7E1 gives 0xE1,
  // 'á'. 0xF700 to 0xF720 are left out, as they would turn into control characters or a blank.
  if (listed > kFirstShape + ' ' && listed <= kLastShape) return listed - kFirstShape;
  // The lower bound has to be tested first. The difference is an int, so a smaller character would
  // make it negative, pass the second test and index far outside the string.
  if (listed >= kFirstRaised && listed - kFirstRaised < int(kRaised.size())) return kRaised[listed - kFirstRaised];
  if (listed >= kFirstPiece && listed - kFirstPiece < int(kPieces.size())) return kPieces[listed - kFirstPiece];
  for (auto const& [one, usual] : kOthers) {
    if (one == listed) return usual;
  }
  // Whatever is in none of the tables comes back unchanged, so TextOfPart can pass every listed
  // character through here without asking whether it is one for private use.
  return listed;
}

namespace {

// Each number is the code of the name behind it.

// The printable characters of ASCII.
constexpr char kAscii[] =
    "32 space exclam quotedbl numbersign dollar percent ampersand quotesingle parenleft parenright asterisk plus "
    "comma hyphen period slash zero one two three four five six seven eight nine colon semicolon less equal "
    "greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright "
    "asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z braceleft bar braceright "
    "asciitilde";

// Holds the upper half alone, so EncodingOf lays it over kAscii. 128 sets the first code and each
// name takes the one after the last, up to caron at 255; a name left out would shift those behind
// it. 202 is a second space.
constexpr char kMacRoman[] =
    "128 Adieresis Aring Ccedilla Eacute Ntilde Odieresis Udieresis aacute agrave acircumflex adieresis atilde "
    "aring ccedilla eacute egrave ecircumflex edieresis iacute igrave icircumflex idieresis ntilde oacute ograve "
    "ocircumflex odieresis otilde uacute ugrave ucircumflex udieresis dagger degree cent sterling section bullet "
    "paragraph germandbls registered copyright trademark acute dieresis notequal AE Oslash infinity plusminus "
    "lessequal greaterequal yen mu partialdiff summation product pi integral ordfeminine ordmasculine Omega ae "
    "oslash questiondown exclamdown logicalnot radical florin approxequal Delta guillemotleft guillemotright "
    "ellipsis space Agrave Atilde Otilde OE oe endash emdash quotedblleft quotedblright quoteleft quoteright "
    "divide lozenge ydieresis Ydieresis fraction currency guilsinglleft guilsinglright fi fl daggerdbl "
    "periodcentered quotesinglbase quotedblbase perthousand Acircumflex Ecircumflex Aacute Edieresis Egrave "
    "Iacute Icircumflex Idieresis Igrave Oacute Ocircumflex apple Ograve Uacute Ucircumflex Ugrave dotlessi "
    "circumflex tilde macron breve dotaccent ring cedilla hungarumlaut ogonek caron";

// Not laid over kAscii, whose letters would show through the gaps: semicolon is 59 and the next
// number is 61, so 60 stays empty, as do 64 to 67, where ASCII has A, B and C.
constexpr char kMacExpert[] =
    "32 space exclamsmall Hungarumlautsmall centoldstyle dollaroldstyle dollarsuperior ampersandsmall Acutesmall "
    "parenleftsuperior parenrightsuperior twodotenleader onedotenleader comma hyphen period fraction zerooldstyle "
    "oneoldstyle twooldstyle threeoldstyle fouroldstyle fiveoldstyle sixoldstyle sevenoldstyle eightoldstyle "
    "nineoldstyle colon semicolon 61 threequartersemdash 63 questionsmall 68 Ethsmall 71 onequarter onehalf "
    "threequarters oneeighth threeeighths fiveeighths seveneighths onethird twothirds 86 ff fi fl ffi ffl "
    "parenleftinferior 93 parenrightinferior Circumflexsmall hypheninferior Gravesmall Asmall Bsmall Csmall "
    "Dsmall Esmall Fsmall Gsmall Hsmall Ismall Jsmall Ksmall Lsmall Msmall Nsmall Osmall Psmall Qsmall Rsmall "
    "Ssmall Tsmall Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted rupiah Tildesmall 129 "
    "asuperior centsuperior 135 Aacutesmall Agravesmall Acircumflexsmall Adieresissmall Atildesmall Aringsmall "
    "Ccedillasmall Eacutesmall Egravesmall Ecircumflexsmall Edieresissmall Iacutesmall Igravesmall "
    "Icircumflexsmall Idieresissmall Ntildesmall Oacutesmall Ogravesmall Ocircumflexsmall Odieresissmall "
    "Otildesmall Uacutesmall Ugravesmall Ucircumflexsmall Udieresissmall 161 eightsuperior fourinferior "
    "threeinferior sixinferior eightinferior seveninferior Scaronsmall 169 centinferior twoinferior 172 "
    "Dieresissmall 174 Caronsmall osuperior fiveinferior 178 commainferior periodinferior Yacutesmall 182 "
    "dollarinferior 185 Thornsmall 187 nineinferior zeroinferior Zcaronsmall AEsmall Oslashsmall "
    "questiondownsmall oneinferior Lslashsmall 201 Cedillasmall 207 OEsmall figuredash hyphensuperior 214 "
    "exclamdownsmall 216 Ydieresissmall 218 onesuperior twosuperior threesuperior foursuperior fivesuperior "
    "sixsuperior sevensuperior ninesuperior zerosuperior 228 esuperior rsuperior tsuperior 233 isuperior "
    "ssuperior dsuperior 241 lsuperior Ogoneksmall Brevesmall Macronsmall bsuperior nsuperior msuperior "
    "commasuperior periodsuperior Dotaccentsmall Ringsmall";

// 127, 129, 141, 143, 144 and 157 are filled with bullet beside its own code 149, so together with
// kAscii no code from 32 on is empty. 160 is a space again and 173 a hyphen, so several codes can
// share a name.
constexpr char kWinAnsi[] =
    "127 bullet Euro bullet quotesinglbase florin quotedblbase ellipsis dagger daggerdbl circumflex perthousand "
    "Scaron guilsinglleft OE bullet Zcaron bullet bullet quoteleft quoteright quotedblleft quotedblright bullet "
    "endash emdash tilde trademark scaron guilsinglright oe bullet zcaron Ydieresis space exclamdown cent "
    "sterling currency yen brokenbar section dieresis copyright ordfeminine guillemotleft logicalnot hyphen "
    "registered macron degree plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla "
    "onesuperior ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave Aacute "
    "Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave Iacute Icircumflex "
    "Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply Oslash Ugrave Uacute Ucircumflex "
    "Udieresis Yacute Thorn germandbls agrave aacute acircumflex atilde adieresis aring ae ccedilla egrave eacute "
    "ecircumflex edieresis igrave iacute icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde "
    "odieresis divide oslash ugrave uacute ucircumflex udieresis yacute thorn ydieresis";

// 39 and 96 replace the quotesingle and grave that kAscii has put there; those two return at 169
// and 193. This works only while kAscii is read first.
constexpr char kStandard[] =
    "39 quoteright 96 quoteleft 161 exclamdown cent sterling fraction yen florin section currency quotesingle "
    "quotedblleft guillemotleft guilsinglleft guilsinglright fi fl 177 endash dagger daggerdbl periodcentered 182 "
    "paragraph bullet quotesinglbase quotedblbase quotedblright guillemotright ellipsis perthousand 191 "
    "questiondown 193 grave acute circumflex tilde macron breve dotaccent dieresis 202 ring cedilla 205 "
    "hungarumlaut ogonek caron emdash 225 AE 227 ordfeminine 232 Lslash Oslash OE ordmasculine 241 ae 245 "
    "dotlessi 248 lslash oslash oe germandbls";

// Unlike the other tables laid over kAscii, this one also fills codes below the blank, 24 to 31.
// 127, 159 and 173 have no name and stay empty.
constexpr char kPdfDoc[] =
    "24 breve caron circumflex dotaccent hungarumlaut ogonek ring tilde 128 bullet dagger daggerdbl ellipsis "
    "emdash endash florin fraction guilsinglleft guilsinglright minus perthousand quotedblbase quotedblleft "
    "quotedblright quoteleft quoteright quotesinglbase trademark fi fl Lslash OE Scaron Ydieresis Zcaron dotlessi "
    "lslash oe scaron zcaron 160 Euro exclamdown cent sterling currency yen brokenbar section dieresis copyright "
    "ordfeminine guillemotleft logicalnot 174 registered macron degree plusminus twosuperior threesuperior acute "
    "mu paragraph periodcentered cedilla onesuperior ordmasculine guillemotright onequarter onehalf threequarters "
    "questiondown Agrave Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex "
    "Edieresis Igrave Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply "
    "Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex atilde "
    "adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute icircumflex idieresis eth "
    "ntilde ograve oacute ocircumflex otilde odieresis divide oslash ugrave uacute ucircumflex udieresis yacute "
    "thorn ydieresis";

// Complete in itself, since many codes below 128 differ from ASCII: 97 is alpha here, not a. A
// name may end in a digit, such as theta1, because Read looks at the first character of a word
// alone.
constexpr char kSymbol[] =
    "32 space exclam universal numbersign existential percent ampersand suchthat parenleft parenright "
    "asteriskmath plus comma minus period slash zero one two three four five six seven eight nine colon semicolon "
    "less equal greater question congruent Alpha Beta Chi Delta Epsilon Phi Gamma Eta Iota theta1 Kappa Lambda Mu "
    "Nu Omicron Pi Theta Rho Sigma Tau Upsilon sigma1 Omega Xi Psi Zeta bracketleft therefore bracketright "
    "perpendicular underscore radicalex alpha beta chi delta epsilon phi gamma eta iota phi1 kappa lambda mu nu "
    "omicron pi theta rho sigma tau upsilon omega1 omega xi psi zeta braceleft bar braceright similar 160 Euro "
    "Upsilon1 minute lessequal fraction infinity florin club diamond heart spade arrowboth arrowleft arrowup "
    "arrowright arrowdown degree plusminus second greaterequal multiply proportional partialdiff bullet divide "
    "notequal equivalence approxequal ellipsis arrowvertex arrowhorizex carriagereturn aleph Ifraktur Rfraktur "
    "weierstrass circlemultiply circleplus emptyset intersection union propersuperset reflexsuperset notsubset "
    "propersubset reflexsubset element notelement angle gradient registerserif copyrightserif trademarkserif "
    "product radical dotmath logicalnot logicaland logicalor arrowdblboth arrowdblleft arrowdblup arrowdblright "
    "arrowdbldown lozenge angleleft registersans copyrightsans trademarksans summation parenlefttp parenleftex "
    "parenleftbt bracketlefttp bracketleftex bracketleftbt bracelefttp braceleftmid braceleftbt braceex 241 "
    "angleright integral integraltp integralex integralbt parenrighttp parenrightex parenrightbt bracketrighttp "
    "bracketrightex bracketrightbt bracerighttp bracerightmid bracerightbt";

// TextOfPart looks these names up in zapfdingbats.txt only when it is given NamesOf::ZapfDingbats,
// so whoever wants text for them has to pass that along.
constexpr char kZapfDingbats[] =
    "32 space a1 a2 a202 a3 a4 a5 a119 a118 a117 a11 a12 a13 a14 a15 a16 a105 a17 a18 a19 a20 a21 a22 a23 a24 a25 "
    "a26 a27 a28 a6 a7 a8 a9 a10 a29 a30 a31 a32 a33 a34 a35 a36 a37 a38 a39 a40 a41 a42 a43 a44 a45 a46 a47 a48 "
    "a49 a50 a51 a52 a53 a54 a55 a56 a57 a58 a59 a60 a61 a62 a63 a64 a65 a66 a67 a68 a69 a70 a71 a72 a73 a74 a203 "
    "a75 a204 a76 a77 a78 a79 a81 a82 a83 a84 a97 a98 a99 a100 128 a89 a90 a93 a94 a91 a92 a205 a85 a206 a86 a87 "
    "a88 a95 a96 161 a101 a102 a103 a104 a106 a107 a108 a112 a111 a110 a109 a120 a121 a122 a123 a124 a125 a126 "
    "a127 a128 a129 a130 a131 a132 a133 a134 a135 a136 a137 a138 a139 a140 a141 a142 a143 a144 a145 a146 a147 "
    "a148 a149 a150 a151 a152 a153 a154 a155 a156 a157 a158 a159 a160 a161 a163 a164 a196 a165 a192 a166 a167 "
    "a168 a169 a170 a171 a172 a173 a162 a174 a175 a176 a177 a178 a179 a193 a180 a199 a181 a200 a182 241 a201 a183 "
    "a184 a197 a185 a194 a198 a186 a195 a187 a188 a189 a190 a191";

// What has a character. Files seldom embed the font, and its codes say nothing to others.
constexpr char kWingdings[] =
    "32 space uni270F uni2702 uni2701 u1F453 u1F56D u1F56E u1F56F uni260E uni2706 uni2709 u1F583 u1F4EA u1F4EB u1F4EC "
    "u1F4ED u1F5C0 u1F5C1 u1F5CE u1F5CF u1F5D0 u1F5C4 uni231B uni2328 u1F5B0 u1F5B2 u1F5B3 u1F5B4 u1F5AB u1F5AC "
    "uni2707 uni270D u1F58E uni270C u1F58F u1F592 u1F593 uni261C uni261E uni261D uni261F u1F590 uni263A u1F610 uni2639 "
    "u1F4A3 uni2620 uni2690 u1F3F1 uni2708 uni263C u1F322 uni2744 u1F546 uni271E u1F548 uni2720 uni2721 uni262A "
    "uni262F uni0950 uni2638 uni2648 uni2649 uni264A uni264B uni264C uni264D uni264E "
    "uni264F uni2650 uni2651 uni2652 uni2653 108 uni25CF uni274D uni25A0 uni25A1 uni25A1 uni2751 uni2752 116 uni29EB "
    "uni25C6 uni2756 120 uni2327 122 uni2318 125 uni275D uni275E 128 uni24EA uni2460 uni2461 uni2462 uni2463 "
    "uni2464 uni2465 uni2466 uni2467 uni2468 uni2469 uni24FF uni2776 uni2777 uni2778 uni2779 uni277A uni277B "
    "uni277C uni277D uni277E uni277F 158 uni00B7 uni2022 uni00B7 uni25CB 167 uni25AA uni2610 170 uni2726 uni2605 "
    "uni2736 uni2734 uni2739 uni2735 213 uni232B uni2326 216 uni27A2 220 uni27B2 223 uni2190 uni2192 uni2191 "
    "uni2193 uni2196 uni2197 uni2199 uni2198 uni2190 uni2794 uni2191 uni2193 uni2196 uni2197 uni2199 uni2198 uni21E6 "
    "uni21E8 uni21E7 uni21E9 251 uni2717 uni2713 uni2612 uni2611";

// Of the three below, those that everybody uses.
constexpr char kWingdings2[] =
    "39 uni260F 79 uni2717 uni2713 uni2612 uni2611 uni2612 uni2612 uni2297 105 uni24EA uni2460 uni2461 uni2462 uni2463 "
    "uni2464 uni2465 uni2466 uni2467 uni2468 uni2469 uni24FF uni2776 uni2777 uni2778 uni2779 uni277A uni277B uni277C "
    "uni277D uni277E uni277F 150 uni00B7 uni2022 uni25CF uni25CB 161 uni25AA uni25A0 uni2610";

// Several codes give the same character, such as 33, 102 and 209 for uni2190, so the way back from
// a character to its code is not unique.
constexpr char kWingdings3[] =
    "33 uni2190 uni2192 uni2191 uni2193 uni2196 uni2197 uni2199 uni2198 49 uni2194 uni2195 102 uni2190 uni2192 uni2191 "
    "uni2193 uni2196 uni2197 uni2199 uni2198 uni2194 uni2195 uni25B2 uni25BC uni25B3 uni25BD uni25C0 uni25B6 uni25C1 "
    "uni25B7 uni25E3 uni25E2 uni25E4 uni25E5 uni25C2 uni25B8 uni25B4 128 uni25BE uni25B2 uni25BC uni25C0 uni25B6 "
    "209 uni2190 uni2192 uni2191 uni2193 uni2196 uni2197 uni2199 uni2198 uni2190 uni2192 uni2191 uni2193 uni2196 "
    "uni2197 uni2199 uni2198 uni2190 uni2192 uni2191 uni2193 uni2196 uni2197 uni2199 uni2198 uni2190 uni2192 uni2191 "
    "uni2193";

// The names spell their characters, so TextOfPart gets the text from the name itself once the
// lists have nothing for it.
constexpr char kWebdings[] =
    "51 uni25C0 uni25B6 uni25B2 uni25BC 97 uni2714 99 uni25A1 103 uni25A0 105 uni2139 110 uni25CF 114 uni2715";

// Walks through the words of a table. A number sets the code for the next name, and a name is
// stored and moves the code on by one: "39 quoteright 96 quoteleft" fills 39 and 96 and leaves
// what lies between as it was. Words must be parted by exactly one space, and no name may land
// beyond 255, as neither is checked here.
void Read(std::string_view text, GlyphNames& names) {
  for (size_t code = 0; !text.empty();) {
    size_t const end = std::min(text.find(' '), text.size());
    std::string_view const word = text.substr(0, end);
    // Takes the space along with the word. The last word has none behind it, hence the limit,
    // without which remove_prefix would go past the end.
    text.remove_prefix(std::min(end + 1, text.size()));
    if (word[0] >= '0' && word[0] <= '9') {
      std::from_chars(word.data(), word.data() + word.size(), code);
    } else {
      // Stores a view, not a copy, so the text has to live as long as the names. The tables are
      // constants of the program and do.
      names[code++] = word;
    }
  }
}

// Reads the parts into one array in the order given, so a later part replaces names of an earlier
// one at the same code. Codes that no part mentions keep an empty view.
GlyphNames Read(std::initializer_list<std::string_view> parts) {
  GlyphNames names;
  for (std::string_view const part : parts) Read(part, names);
  return names;
}

// ---- Lists of glyph names -------------------------------------------------------------------------------------------

// Lines such as "lamedholam;05DC 05B9", behind some that start with "#". Short lists are not sorted.
class GlyphList {
 public:
  explicit GlyphList(std::string const& path) : text_(KeptBytes::OfFile(path)) {
    // Fails here rather than going on with an empty list, which would look the same as a list that
    // does not know the name.
    if (!text_.owner) Fail(EngineError::ResourcesMissing);
  }

  // Halves a long list until at most 128 bytes are left, then compares line by line; a short list
  // is compared line by line from the start. The result is a view into the kept text, without the
  // name and the line end, and is empty when the name is not listed. Long lists must be sorted by
  // the bytes of their names, or the halving would drop the wrong part.
  std::string_view Find(std::string_view name) const {  // the codes
    constexpr size_t kShort = 8192, kFewLines = 128;
    std::string_view rest = text_.view;
    // The size of the whole text decides whether the list counts as sorted, while the size of the
    // rest decides when to stop halving.
    while (text_.view.size() > kShort && rest.size() > kFewLines) {
      // Goes back from the middle to the start of a line. Where no line break is found, rfind
      // gives npos, and adding 1 makes that 0, the start of the rest.
      size_t const middle = rest.rfind('\n', rest.size() / 2) + 1;
      std::string_view const line = rest.substr(middle);
      // Lines with "#" stand at the top and so count as lying before any name. An equal name also
      // chooses the later part, because that part begins with the very line that is sought.
      bool const isLater = line[0] == '#' || line.substr(0, line.find(';')) <= name;
      // With middle at 0 the later part is the whole rest again, and the loop would never end. The
      // search by lines below takes over from there.
      if (isLater && !middle) break;  // a line that is too long
      rest = isLater ? line : rest.substr(0, middle);
    }
    while (!rest.empty()) {
      std::string_view const line = rest.substr(0, rest.find('\n'));
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
      // The semicolon must follow right behind the name, or "A" would match the line of "AE".
      // Testing the length first keeps the index inside the line.
      if (line.size() <= name.size() || line[name.size()] != ';' || line.substr(0, name.size()) != name) continue;
      std::string_view const codes = line.substr(name.size() + 1);
      // Drops the carriage return of files with Windows line ends; without one, find gives npos
      // and the codes stay whole.
      return codes.substr(0, codes.find('\r'));
    }
    return {};
  }

  // One for all threads that start with the same directory.
  static GlyphList const& Get(char const* file) {
    // Guards the map alone. The lists cannot change once they are made, so threads search them at
    // the same time without the lock.
    static std::mutex mutex;
    // Nothing is ever erased from it, and a std::map leaves its elements in place when others are
    // added, so the references handed out and the views that Find returns stay good.
    static std::map<std::string, GlyphList> lists;
    // The directory is an option of the calling thread, so the whole path is the key: threads with
    // different directories get different lists.
    std::string const path = ThreadOptions().unicodeDirectory + '/' + file;
    std::lock_guard<std::mutex> const lock(mutex);
    auto const found = lists.find(path);
    // The path is given twice, once as the key and once for the constructor of GlyphList, which
    // reads the file while the lock is held. Another thread that wants the same list waits instead
    // of reading it again.
    return found != lists.end() ? found->second : lists.try_emplace(path, path).first->second;
  }

 private:
  KeptBytes const text_;
};

// Reads one hexadecimal number that has to fill all the digits given. Empty input, a foreign
// character, a number too large for 32 bits, a surrogate and anything above 0x10FFFF give nothing.
std::optional<char32_t> ReadCharacter(std::string_view digits) {
  uint32_t value = 0;
  auto const [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
  // 0xD800 to 0xDFFF are halves of UTF-16 pairs and no characters by themselves.
  bool const isCharacter = value <= 0x10FFFF && (value < 0xD800 || value > 0xDFFF);
  // from_chars stops without an error at the first character it cannot use, so "00G1" would pass
  // as 0 if the end were not compared.
  if (error != std::errc() || end != digits.data() + digits.size() || !isCharacter) return std::nullopt;
  return value;
}

// Numbers of so many digits each; empty when anything else stands there.
std::u16string ReadCharacters(std::string_view digits, size_t size) {
  std::u16string text;
  // Takes `size` digits at a time: "05DC05B9" with 4 gives two characters. `size` must not be 0,
  // or nothing would ever be taken away.
  for (; !digits.empty(); digits.remove_prefix(std::min(size, digits.size()))) {
    std::optional<char32_t> const character = ReadCharacter(digits.substr(0, size));
    // One bad group discards the characters already read too, so a name is either understood as a
    // whole or not at all. The length is tested as well, because a short rest such as "05" is a
    // valid number.
    if (!character || digits.size() < size) return {};
    // A character above 0xFFFF becomes two units here, so the text can be longer than the number
    // of groups.
    AppendUtf16(text, *character);
  }
  return text;
}

// Signs of formulas that no list has, as fonts of typesetting programs name them.
constexpr std::string_view kSigns =
    " angbracketleft 27E8 angbracketright 27E9 anticlockwise 27F2 approxorequal 224A archleftdown 21B6 "
    "archrightdown 21B7 arrowbothv 2195 arrowdblbothv 21D5 arrowhookleft 2E26 arrowhookright 2E27 "
    "arrowleftbothalf 21BD arrowlefttophalf 21BC arrownortheast 2197 arrownorthwest 2196 arrowparrleftright 21C6 "
    "arrowparrrightleft 21C4 arrowrightbothalf 21C1 arrowrighttophalf 21C0 arrowsoutheast 2198 arrowsouthwest 2199 "
    "arrowtailleft 21A2 arrowtailright 21A3 arrowtripleleft 21DA arrowtripleright 21DB asteriskcentered 2217 "
    "barb2right 2192 bardbl 2225 barshort 2223 beth 2136 between 226C ceilingleft 2308 ceilingright 2309 check 2713 "
    "checkbld 2713 "
    "circleasterisk 229B circlecopyrt 25EF circledivide 2298 circledot 2299 circleequal 229C circleminus 2296 "
    "circleR 00AE circlering 229A circleS 24C8 clockwise 27F3 complement 2201 coproduct 2210 curlyleft 21AB "
    "curlyright 21AC daleth 2138 dblarrowdwn 21CA dblarrowheadleft 219E dblarrowheadright 21A0 dblarrowup 21C8 "
    "dblbracketleft 27E6 dblbracketright 27E7 defines 225C diamondmath 22C4 diamondsolid 2666 difference 224F "
    "Digamma 03DD dividemultiply 22C7 dotplus 2214 downfall 22CE downslope 29F9 epsilon1 03F5 epsiloninv 03F6 "
    "equaldotleftright 2252 equaldotrightleft 2253 equalorfollows 22DF equalorgreater 2A96 equalorless 2A95 "
    "equalorprecedes 22DE equalorsimilar 2242 equalsdots 2251 equivasymptotic 224D Finv 2132 flat 266D floorleft 230A "
    "floorright 230B follownotdbleqv 2ABA follownotslnteql 2AB6 followornoteqvlnt 22E9 follows 227B followsequal 2AB0 "
    "followsorcurly 227D followsorequal 227F forces 22A9 forcesbar 22AA fork 22D4 frown 2322 geomequivalent 224E "
    "Gmir 2141 greaterdbleqlless 2A8C greaterdblequal 2267 greaterdot 22D7 greaterlessequal 22DB greatermuch 226B "
    "greaternotdblequal 2A8A greaternotequal 2A88 greaterorapproxeql 2A86 greaterorequalslant 2A7E "
    "greaterornotdbleql 2269 greaterornotequal 2269 greaterornotsimilar 22E7 greaterorsimilar 2273 "
    "harpoondownleft 21C3 harpoondownright 21C2 harpoonleftdown 21BD harpoonleftright 21CC harpoonleftup 21BC "
    "harpoonrightdown 21C1 harpoonrightleft 21CB harpoonrightup 21C0 harpoonupleft 21BF harpoonupright 21BE "
    "hatwide 02C6 hatwider 02C6 hatwidest 02C6 Ifractur 2111 integerdivide 2216 intercal 22BA intersectiondbl 22D2 "
    "intersectionsq 2293 latticetop 22A4 lessdbleqlgreater 2A8B lessdblequal 2266 lessdot 22D6 lessequalgreater 22DA "
    "lessmuch 226A lessnotdblequal 2A89 lessnotequal 2A87 lessorapproxeql 2A85 lessorequalslant 2A7D "
    "lessornotdbleql 2268 lessornotequal 2268 lessornotsimilar 22E6 lessorsimilar 2272 lscript 2113 maltesecross 2720 "
    "mapsto 21A6 measuredangle 2221 multicloseleft 22C9 multicloseright 22CA multimap 22B8 multiopenleft 22CB "
    "multiopenright 22CC nand 22BC natural 266E negationslash 0338 notapproxequal 2247 notarrowboth 21AE "
    "notarrowleft 219A notarrowright 219B notbar 2224 notdblarrowboth 21CE notdblarrowleft 21CD notdblarrowright 21CF "
    "notexistential 2204 notfollows 2281 notfollowsoreql 22E1 notforces 22AE notforcesextra 22AF "
    "notgreaterdblequal 22670338 notgreaterequal 2271 notgreaterorslnteql 2A7E0338 notlessdblequal 22660338 "
    "notlessequal 2270 notlessorslnteql 2A7D0338 notprecedesoreql 22E0 notsatisfies 22AD notshortbar 2224 "
    "notshortparallel 2226 notsimilar 2241 notsubseteql 2288 notsubsetordbleql 2AC50338 notsubsetoreql 228A "
    "notsuperseteql 2289 notsupersetordbleql 2AC60338 notsupersetoreql 228B nottriangeqlleft 22EC "
    "nottriangeqlright 22ED nottriangleleft 22EA nottriangleright 22EB notturnstile 22AC Omegainv 2127 "
    "orunderscore 22BB owner 220B parallelshort 2225 perpcorrespond 2A5E pi1 03D6 planckover2pi 210F "
    "planckover2pi1 210F precedenotdbleqv 2AB9 precedenotslnteql 2AB5 precedeornoteqvlnt 22E8 precedesequal 2AAF "
    "precedesorcurly 227C precedesorequal 227E prime 2032 primereverse 2035 revasymptequal 22CD revsimilar 223D "
    "Rfractur 211C rho1 03F1 rightanglene 231D rightanglenw 231C rightanglese 231F rightanglesw 231E ringinequal 2256 "
    "satisfies 22A8 sharp 266F shiftleft 21B0 shiftright 21B1 similarequal 2243 slurabove 2322 slurbelow 2323 "
    "smile 2323 sphericalangle 2222 square 25A1 squaredot 22A1 squareimage 228F squareminus 229F squaremultiply 22A0 "
    "squareoriginal 2290 squareplus 229E squaresmallsolid 25AA squaresolid 25A0 squiggleleftright 21AD "
    "squiggleright 21DD star 22C6 subsetdbl 22D0 subsetdblequal 2AC5 subsetnoteql 228A subsetornotdbleql 2ACB "
    "subsetornoteql 228A subsetsqequal 2291 supersetdbl 22D1 supersetdblequal 2AC6 supersetnoteql 228B "
    "supersetornotdbleql 2ACC supersetornoteql 228B supersetsqequal 2292 suppress 0335 tildewide 02DC tildewider 02DC "
    "tildewidest 02DC triangle 25B3 triangledownsld 25BC triangleinv 25BD triangleleft 25C1 triangleleftequal 22B4 "
    "triangleleftsld 25C0 triangleright 25B7 trianglerightequal 22B5 trianglerightsld 25B6 trianglesolid 25B2 "
    "turnstileleft 22A2 turnstileright 22A3 uniondbl 22D3 unionmulti 228E unionsq 2294 uprise 22CF upslope 29F8 "
    "vector 20D7 wreathproduct 2240 ";

// Gives the text of one part of a name, without "_" or ".". The order matters: the lists come
// first, so a name they know is never cut or read as hexadecimal digits. Returns an empty string
// when nothing fits.
std::u16string TextOfPart(std::string_view name, NamesOf names) {
  std::string_view listed;
  if (names == NamesOf::ZapfDingbats) listed = GlyphList::Get("zapfdingbats.txt").Find(name);
  // Also the second try for names of ZapfDingbats that their own list does not have, such as those
  // an ordinary font would use.
  if (listed.empty()) listed = GlyphList::Get("glyphlist.txt").Find(name);
  if (!listed.empty()) {
    std::string digits(listed);
    // The list parts its codes by spaces, while ReadCharacters expects them without: "05DC 05B9"
    // becomes "05DC05B9".
    digits.erase(std::remove(digits.begin(), digits.end(), ' '), digits.end());
    std::u16string text = ReadCharacters(digits, 4);
    // Done for listed names alone. A name that spells a character for private use, such as
    // "uniF761", keeps it.
    for (char16_t& character : text) character = UsualCharacter(character);
    return text;
  }
  // A space on both sides makes the search hit whole words, so "star" is not found inside another
  // name. For this kSigns begins and ends with a space and has exactly one between words.
  std::string const sign = ' ' + std::string(name) + ' ';
  if (size_t const at = kSigns.find(sign); at != kSigns.npos) {
    std::string_view const codes = kSigns.substr(at + sign.size());
    // Eight digits stand for two characters: "notlessequal" has 2270 and gives one, while
    // "notlessdblequal" has 22660338 and gives the sign 2266 followed by the combining stroke
    // 0338.
    return ReadCharacters(codes.substr(0, codes.find(' ')), 4);
  }
  for (std::string_view const size : {"text", "display", "Bigg", "bigg", "Big", "big"}) {  // "summationdisplay"
    // A name that consists of nothing but the word, such as "text", is left whole, so the call
    // below never gets an empty name.
    if (name.size() <= size.size() || name.substr(name.size() - size.size()) != size) continue;
    // Starts again with the shorter name, so "parenleftbigg" is looked up as "parenleft". Each
    // round removes at least three characters, which ends the recursion.
    return TextOfPart(name.substr(0, name.size() - size.size()), names);
  }
  // Behind "uni" come groups of four digits, so "uni00410042" gives "AB". The seven characters
  // needed are the prefix and one group.
  if (name.size() >= 7 && name.substr(0, 3) == "uni") {
    std::u16string text = ReadCharacters(name.substr(3), 4);
    // "uni00000050" would be read as the characters 0 and 'P'. A leading 0 shows that the digits
    // are one long number, and it is better to have no text than a wrong one.
    bool const isNumberOfGlyph = !text.empty() && !text[0];  // "uni00000050", as Matplotlib names them
    return isNumberOfGlyph ? std::u16string() : text;
  }
  // Four to six digits behind "u" are one number, so the size passed is that of all of them:
  // "u1F600" gives one character. An ordinary word of that length that starts with u fails in
  // ReadCharacter as soon as it has a letter beyond f.
  if (name.size() >= 5 && name.size() <= 7 && name[0] == 'u') return ReadCharacters(name.substr(1), name.size() - 1);
  return {};
}

}  // namespace

// Gives the array of an encoding, indexed by code. The reference stays good until the program
// ends, and so do the views in it.
GlyphNames const& EncodingOf(GlyphEncoding encoding) {
  switch (encoding) {
// Each case has a static of its own, built on the first call that gets there; C++ lets other
// threads wait until it is complete. An encoding that is never asked for is never read.
#define ENCODING(name, ...)                              \
  case GlyphEncoding::name: {                            \
    static GlyphNames const names = Read({__VA_ARGS__}); \
    return names;                                        \
  }
    // The order of the tables counts, since later ones replace names of earlier ones: kAscii has
    // to come first wherever it is used.
    ENCODING(MacRoman, kAscii, kMacRoman)
    ENCODING(MacExpert, kMacExpert)
    ENCODING(WinAnsi, kAscii, kWinAnsi)
    ENCODING(Standard, kAscii, kStandard)
    ENCODING(PdfDoc, kAscii, kPdfDoc)
    ENCODING(Symbol, kSymbol)
    ENCODING(ZapfDingbats, kZapfDingbats)
    ENCODING(Wingdings, kWingdings)
    ENCODING(Wingdings2, kWingdings2)
    ENCODING(Wingdings3, kWingdings3)
    ENCODING(Webdings, kWebdings)
#undef ENCODING
  }
  Fail(EngineError::BadArgument);
}

// Knows five names and gives nothing for others, so Symbol, ZapfDingbats and the rest cannot be
// chosen by a name in a file.
std::optional<GlyphEncoding> FindEncoding(Atom name) {
  // Must be in the order of GlyphEncoding from its beginning, because the place found is cast to
  // it: "WinAnsiEncoding" is at 2, and so is WinAnsi.
  constexpr std::string_view kNames[] = {"MacRomanEncoding", "MacExpertEncoding", "WinAnsiEncoding", "StandardEncoding",
                                         "PDFDocEncoding"};
  auto const found = std::find(std::begin(kNames), std::end(kNames), AtomText(name));
  if (found == std::end(kNames)) return std::nullopt;
  return static_cast<GlyphEncoding>(found - std::begin(kNames));
}

// Puts together the texts of the parts between underscores: "f_f_i.alt" gives "ffi". A part that
// means nothing adds nothing, while the others keep their text.
std::u16string TextOfGlyphName(std::string_view name, NamesOf names) {
  // What follows the first point only tells one shape of a glyph from another. ".notdef" starts
  // with the point, so nothing is left of it and the text is empty.
  name = name.substr(0, name.find('.'));
  std::u16string text;
  while (!name.empty()) {
    size_t const end = std::min(name.find('_'), name.size());
    text += TextOfPart(name.substr(0, end), names);
    // Takes the underscore away too. The limit is for the last part, which has none behind it.
    name.remove_prefix(std::min(end + 1, name.size()));
  }
  return text;
}

// Asks the general list alone, so it is false for names that TextOfGlyphName understands by other
// ways: those in kSigns, "uni0416" or "f_i".
bool IsListedGlyphName(std::string_view name) { return !GlyphList::Get("glyphlist.txt").Find(name).empty(); }

// The result for a ligature is a view of a constant, but any other result is the argument itself,
// so the characters behind `text` must outlive it. A ligature inside a longer text is not
// replaced.
std::u16string_view LettersOf(std::u16string_view text) {
  for (Ligature const& ligature : kLigatures) {
    if (text.size() == 1 && text[0] == ligature.character) return ligature.letters;
  }
  return text;
}

// Works both ways: 0x2126 gives 0x03A9, and 0x03A9 gives 0x2126.
char32_t TwinOf(char32_t character) {
  // No character stands in two pairs, so the twin of a twin is the character one began with. A
  // second pair for the same character would never be reached for it.
  constexpr char32_t kTwins[][2] = {
      {0x0020, 0x00A0}, {0x002D, 0x00AD}, {0x00B5, 0x03BC}, {0x2126, 0x03A9}, {0x2206, 0x0394},
      {0x2044, 0x2215}, {0x00B7, 0x2219}, {0x00AF, 0x02C9}, {0x0162, 0x021A}, {0x0163, 0x021B},
      {0x301C, 0xFF5E}, {0x2016, 0x2225}, {0x2212, 0xFF0D},
  };
  for (auto const& [one, other] : kTwins) {
    if (character == one) return other;
    if (character == other) return one;
  }
  return 0;
}

bool IsInvisible(char32_t character) {
  // Both ends belong to the range, hence the same number twice for single characters such as the
  // soft hyphen, 0xAD. The first range includes the blank, 0x20.
  constexpr char32_t kRanges[][2] = {{0, 0x20},        {0x7F, 0xA0},     {0xAD, 0xAD},
                                     {0x2000, 0x200F}, {0x2028, 0x202F}, {0x205F, 0x206F},
                                     {0x3000, 0x3000}, {0xFE00, 0xFE0F}, {0xFEFF, 0xFEFF}};
  for (auto const& [first, last] : kRanges) {
    if (character >= first && character <= last) return true;
  }
  return false;
}

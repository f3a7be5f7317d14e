// Words of pages: what is found in content, where it is, and how callers get it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <set>
#include <sstream>

#include "engine/api/kx_extras.h"
#include "engine/api/utf.h"
#include "engine/document/pages.h"
#include "engine/fonts/font_program.h"
#include "engine/words/words.h"
#include "tests/engine/document_support.h"
#include "tests/engine/fonts/silent_font.h"
#include "tests/engine/support.h"

namespace {

// A page with fonts of known widths: every letter of F is 600 wide, "Œ" 1200, "ì" 200. In K, nothing tells what "'" is.
// The box of T is loose. In H, "a" to "c" are alef to gimel, "X" is "ffi", "Y" the ligature U+FB01, "~" a no-break
// space, and "|" nothing. "S" and "T" are letters of Thai; "M" and "N" are marks over them, "P" one under Hebrew
// letters, "A" an alef and "Z" a joiner, all without a width. All that N draws is nothing, and has no width. The
// letters of U stand high. G has "abc." as its first codes.
std::string PageOf(std::string const& content, std::string const& entries = "") {
  // Yields the entries for a simple font's widths from code 32 to 255, in which the codes listed
  // in `narrow` have no width at all. The result is a piece of a dictionary and closes nothing but
  // its own array, so that more entries can follow.
  auto const widthsWithout = [](std::string_view narrow) {
    std::string list = "/FirstChar 32/Widths[";
    // Starts at the same 32 as /FirstChar: the width with index n belongs to code 32 + n, so "a",
    // which is code 97, has the one with index 65. Were only one of the two numbers changed, all
    // letters would get the widths of others.
    for (int i = 32; i < 256; i++) {
      // In WinAnsiEncoding, 0x8C is "Œ" and 0xEC is "ì". At size 10 these are 12 and 2 units wide,
      // and the other letters 6, the number with which many places in the tests below are
      // reckoned.
      int const width = i == 0x8C ? 1200 : i == 0xEC ? 200 : 600;
      // The cast makes codes above 127 comparable with the characters of the string, whether char
      // has a sign or not. A listed code gets 0 even if a width was chosen for it above.
      list += (narrow.find(static_cast<char>(i)) == narrow.npos ? std::to_string(width) : "0") + " ";
    }
    return list + "]";
  };
  // H alone takes the second list. In it A, M, N, P and Z have no width, so a mark drawn with M
  // leaves the next letter where it would have been without the mark.
  std::string const widths = widthsWithout(""), narrow = widthsWithout("AMNPZ");
  // Left open on purpose, as the fonts that begin with it differ in what follows: F adds its
  // widths and ends, while H adds the other widths and a ToUnicode map.
  std::string const font = "<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding/WinAnsiEncoding";
  // Objects are numbered by their place in this list, and tests rely on it: 3 is the page, 4 its
  // content, 8 a form that shows "value", 9 a widget with this form as its look, 10 to 12 the
  // structure. New objects belong at the end. `entries` goes into the page's dictionary. A test
  // that wants the structure passes /StructParents 0 there, the key under which the parent tree
  // lists the elements 11, 12 and 11 for the marks 0, 1 and 2.
  return MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 10 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<</Font<</F 5 0 R/H 6 0 R/K 13 0 R/T "
       "14 0 R/N<</Type/Font/Subtype/Type0/BaseFont/B/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype"
       "/CIDFontType2/BaseFont/B/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/DW 0>>]>>/V<</Type"
       "/Font/Subtype/Type0/BaseFont/B/Encoding/Identity-V/DescendantFonts[<</Subtype/CIDFontType2/DW 600/DW2[0 0]>>]"
       ">>/J<</Type/Font/Subtype/Type0/BaseFont/B/Encoding/UniJIS-UTF16-V/DescendantFonts[<</Type/Font/Subtype"
       "/CIDFontType0/BaseFont/B/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 6>>/DW "
       "1000>>]>>/U<</Type/Font/Subtype/Type3/FontBBox[0 100 600 950]/FontMatrix[0.001 0 0 0.001 0 "
       "0]/CharProcs<<>>/Encoding/"
       "WinAnsiEncoding" +
           widths +
           ">>/G<</Type/Font/Subtype/Type3/FontBBox[0 0 600 700]/FontMatrix[0.001 0 0 0.001 0 "
           "0]/CharProcs<<>>/FirstChar "
           "0"
           "/Widths[600 600 600 150]/Encoding<</Differences[0/a/b/c/period]>>>>>>>>" +
           entries + ">>",
       Stream(content), font + widths + ">>", font + narrow + "/ToUnicode 7 0 R>>",
       Stream("1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfrange <61> <63> <05D0> endbfrange "
              "20 beginbfchar <7C> <> <42> <093F> <43> <0930> <44> <0935> <45> <0930094D> <4C> <093E> <47> <092A> "
              "<49> <0BC7> <4A> <0BBE> <4B> <0B95> <58> <006600660069> <59> <FB01> <7E> <00A0> <41> <05D0> <4D> <0E35> "
              "<4E> <0E48> "
              "<50> <05B8> <53> <0E19> <54> <0E17> <5A> <200C> endbfchar"),
       Stream("BT /F 10 Tf 0 2 Td (value) Tj ET", "/Subtype/Form/BBox[0 0 50 10]/Resources<</Font<</F 5 0 R>>>>"),
       "<</Type/Annot/Subtype/Widget/Rect[100 300 150 310]/AP<</N 8 0 R>>>>",
       // What is marked with 1 is read before what is marked with 0, and then with 2.
       "<</K[12 0 R 11 0 R]/ParentTree<</Nums[0[11 0 R 12 0 R 11 0 R]]>>>>", "<</S/P/P 10 0 R/Pg 3 0 R/K[0 2]>>",
       "<</S/P/P 10 0 R/Pg 3 0 R/K 1>>",
       "<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[39/g39]>>" + widths + ">>",
       "<</Type/Font/Subtype/Type3/FontBBox[0 -1000 3000 2000]/FontMatrix[.001 0 0 .001 0 0]/CharProcs<<>>/Encoding/"
       "WinAnsiEncoding" +
           widths + ">>"});
}

// The words with a "|" where no blank follows, and an end of line where one ends.
std::string WordsOf(CoreDoc document, int32_t number, WordOptions const& options = {}) {
  // `number` counts pages from 0.
  Document& opened = Document::Of(document);
  PageWords const page = FindWords(opened, opened.Part<Pages>().At(number), options);
  std::string text;
  // The words are taken in the order in which FindWords gives them. Nothing is sorted here, so a
  // wrong order of reading shows as a wrong text.
  for (Word const& word : page.words) {
    // The end of a line goes before the blank, so a word that has both gets the line end alone. A
    // "|" thus means that the next word follows directly on the same line, as in
    // "Dr.Lee|.....|12...".
    text += Utf16ToUtf8(page.TextOf(word)) + (word.isLastOnLine ? "\n" : word.hasSpaceAfter ? " " : "|");
  }
  // Takes off what was put behind the last word, which is one byte in each of the three cases.
  // Asking for an empty text first keeps size() - 1 from wrapping round on a page without words.
  return text.substr(0, text.empty() ? 0 : text.size() - 1);
}

std::string WordsOf(std::string const& file, WordOptions const& options = {}) {
  // The temporary document lives until the whole call is over, and by then the words have become a
  // text of their own. Only the first page is read.
  return WordsOf(TestDocument(file), 0, options);
}

// Starts at (20, 200) with F at size 10, so the letter with index n begins at x = 20 + 6n, and
// "Johnson" covers 20 to 62. Clips and expected sides in the tests below are chosen by this.
// `text` stands between BT and ET: it may change fonts and move lines, but clips and further text
// objects have to stay outside.
std::string Show(std::string const& text) { return "BT /F 10 Tf 20 200 Td " + text + " ET"; }

// The second run goes on from where the first one left the line's start. `text` therefore has to
// end with a Td that leads back to the left margin and down to the next block, such as -190 -24
// after a last column at 190. At size 6 a letter is 3.6 wide.
std::string ShowTwice(std::string const& text) { return Show("/F 6 Tf " + text + text); }

// One below the other, in a font whose letters are 6 wide.
std::string DrawDown(std::vector<std::u16string> const& letters) {
  // Each step down is 6, so the letters stand as close in the column as they are wide at size 10.
  // The last step is taken, too: after three letters from 200, the line starts at 182, and callers
  // go on from there.
  std::string text;
  for (std::u16string const& letter : letters) {
    // Room for four hexadecimal digits and the closing null. One UTF-16 unit never needs more.
    char code[5];
    // Takes the first UTF-16 unit alone, so each string has to be one character of the basic
    // plane: u"山" becomes 5C71. A character that needs two units would lose its second half.
    std::snprintf(code, sizeof code, "%04X", letter[0]);
    // The page draws an "a" each time; which letter it stands for comes from /ActualText alone.
    // FEFF at its start marks the text as UTF-16.
    text += std::string("/Span <</ActualText <FEFF") + code + ">>> BDC (a) Tj EMC 0 -6 Td ";
  }
  return text;
}

// Tells by small pages how places turn into words, lines and an order of reading. Two rules of PDF
// help with the cases: Td counts from the start of the current line, not from the end of what was
// shown, and numbers in TJ are thousandths of the font size that are taken back. In the first
// case, "one two" ends at 20 + 42 = 62, -300 adds 3, "three" covers 65 to 95, and 120 0 Td puts
// "four" at 140.
TEST(Words, AreFoundInWhatPagesDraw) {
  // Many cases come in groups that mark a limit from both sides. "(bare ) 600 (foot it)" goes back
  // by 6 over a blank that is 6 wide, so "foot" begins at 44, where "bare" ended, and both become
  // one word; as hidden text, with 3 Tr, the same places give two. Whoever moves a threshold for
  // one case should expect its counterpart to tell.
  struct {
    // Appears when a case fails. Some descriptions say "the same" and lean on the case right above
    // them, so a group has to stay together and in its order.
    char const* what;
    // `words` has the form that WordsOf gives. An example with clips: "Johnson" reaches from 20 to
    // 62, but its cell, 20 190 36 20, ends at 56, where the last letter begins. The word is
    // expected in full all the same, followed by "Ann", which starts at 58.5 in the next cell,
    // from 56 to 86. The blank between them comes from the cells, as the full word would reach
    // beyond the start of "Ann".
    std::string content, words;
  } const cases[] = {
      {"blanks drawn and made by position", Show("[(one two) -300 (three)] TJ 120 0 Td (four) Tj"),
       "one two three four"},
      {"nothing between words", Show("(one) Tj /N 10 Tf 20.5 0 Td (xx) Tj /F 10 Tf (two) Tj"), "one two"},
      {"a lowered letter drawn behind all lines, one of which leaves room for it",
       Show("[(mean C) -360 ( by)] TJ 0 -12 Td (all) Tj /F 6 Tf 36 9 Td (T) Tj"), "mean CT by\nall"},
      {"one that was drawn before them with a blank, which its clip cuts off",
       "q 26 190 4 20 re W n BT /F 6 Tf 26 198 Td (1 ) Tj ET Q " + Show("0 12 Td (all) Tj 0 -12 Td [(K) -400 (in)] TJ"),
       "all\nK1 in"},
      {"letters of a font that has nothing but its first codes",
       Show("/G 10 Tf [<00> -70 <01> -70 <02> -350 <01> -70 <0003>] TJ"), "abc ba."},
      {"slashes of an address that a font sets close, and letters drawn twice",
       Show("[(http:/) 540 (/a b) 580 (b:) 580 (:/) 580 (/)] TJ"), "http://a b:/"},
      {"kerned letters", Show("[(A) 90 (V) -60 (A)] TJ"), "AVA"},
      {"a letter moved a little away, where blanks are drawn", Show("[(all of the gr) -170 (oup)] TJ"),
       "all of the group"},
      {"two letters that a heading has moved away, between wide blanks",
       Show("-.5 Tc [(ST) 150 (A) -170 (TE) -400 ( SENA) -170 (TOR) -400 ( TEN) -400 ( A)] TJ"), "STATE SENATOR TEN A"},
      {"the same between words that stand elsewhere", Show("[(all of the new) -170 (cases) 0 ( or new cases)] TJ"),
       "all of the new cases or new cases"},
      {"letters of formulas with the room that TeX gives those that lean, and words as close",
       Show("[(newT) -139 (ime) -300 (P) -150 (time)] TJ"), "newTime P time"},
      {"blanks with which a typesetting program kerns all words of a page",
       Show("[(wit ) 580 (h al ) 590 (l func ) 610 (tion To) 97 ( ) 493 (ol)] TJ"), "with all function Tool"},
      {"a single one, between two words", Show("[(line 3 or ) 580 (equal)] TJ"), "line 3 or equal"},
      {"a line so full that its words nearly touch",
       Show("[(the) -110 (end) -100 (of) -110 (the) -105 (\\(last\\))] TJ"), "the end of the (last)"},
      {"an address stretched at its hyphens", Show("[(the-) -110 (end-) -100 (of-) -110 (the-) -105 (last/)] TJ"),
       "the-end-of-the-last/"},
      {"hidden names of parts in drawings, over their values and beside them",
       Show("(10K) Tj 3 Tr 60 Tz 2 0 Td (PIR1) Tj 40 0 Td (COR1) Tj 0 Tr 100 Tz 15 0 Td (R1) Tj"), "10K PIR1 COR1 R1"},
      {"hidden text for a ligature drawn as a picture", Show("(con) Tj 3 Tr (fi) Tj 0 Tr (dential) Tj"),
       "confidential"},
      {"cells of a table that cut off what has no room",
       "q 20 190 36 20 re W n " + Show("(Johnson) Tj") + " Q q 56 190 30 20 re W n " + Show("38.5 0 Td (Ann) Tj") +
           " Q",
       "Johnson Ann"},
      {"a cell that clips no more than the letter without room",
       Show("(Johnso) Tj") + " q 20 190 40 20 re W n " + Show("36 0 Td (n) Tj") + " Q", "Johnson"},
      {"strips with all letters that were drawn with those in them",
       "q 0 0 95 400 re W n " + Show("(I wish to have) Tj 0 -12 Td (so we may plan) Tj 0 -12 Td (as in the city) Tj") +
           " Q q 95 0 400 400 re W n " +
           Show("72 0 Td (ve a job) Tj 0 -12 Td (an it all) Tj 0 -12 Td (ty of ours) Tj") + " Q",
       "I wish to have a job\nso we may plan it all\nas in the city of ours"},
      {"parts that overlap and have each all of the text",
       "q 0 0 54 400 re W n " + Show("(I wish to have) Tj 0 -12 Td (so we plan) Tj") + " Q q 47 0 400 400 re W n " +
           Show("(I wish to have) Tj 0 -12 Td (so we plan) Tj") + " Q",
       "I wish to have\nso we plan"},
      {"the same a little beside each other",
       "q 0 0 54 400 re W n " + Show("(I wish to have) Tj 0 -12 Td (so we plan) Tj") + " Q q 47 0 400 400 re W n " +
           Show(".1 0 Td (I wish to have) Tj 0 -12 Td (so we plan) Tj") + " Q",
       "I wish to have\nso we plan"},
      {"four parts, two above the others, that have each all of the text but for rounded places",
       "q 0 0 54 194 re W n " + Show("(I wish to have) Tj") + " Q q 54 0 400 194 re W n " +
           Show(".004 0 Td (I wish to have) Tj") + " Q q 0 194 54 99 re W n " + Show("(I wish to have) Tj") +
           " Q q 54 194 400 99 re W n " + Show(".004 0 Td (I wish to have) Tj") + " Q",
       "I wish to have"},
      {"strips that meet in the blank between two words",
       "q 0 0 74 400 re W n " + Show("(I wish to have) Tj 0 -12 Td (so we may plan) Tj") + " Q q 74 0 400 400 re W n " +
           Show(".1 0 Td (I wish to have) Tj 0 -12 Td (so we may plan) Tj") + " Q",
       "I wish to have\nso we may plan"},
      {"strips whose edges touch the letters between which they lie",
       "q 0 0 56.1 400 re W n " + Show("(I have been here) Tj") + " Q q 56.1 0 400 400 re W n " +
           Show(".2 0 Td (I have been here) Tj") + " Q",
       "I have been here"},
      {"words with a blank behind each letter, unlike numbers and lists",
       Show("(A N N   S M I T H, Lee) Tj 0 -30 Td (1 2 3 4   5 6 7 8) Tj 0 -30 Td (A B C D   A B C D) Tj 0 -30 Td "
            "(S M I T H S) Tj"),
       "ANN SMITH, Lee\n1 2 3 4 5 6 7 8\nA B C D A B C D\nS M I T H S"},
      {"a page drawn in strips, whose edges cut letters in two",
       "q 0 0 35 400 re W n " + Show("(Joh) Tj 0 -12 Td (Mil) Tj 0 -12 Td (And) Tj 0 -12 Td (Lee) Tj") +
           " Q q 35 0 400 400 re W n " + Show("12 0 Td (hnson) Tj 0 -12 Td (ller) Tj 0 -12 Td (derson) Tj") + " Q",
       "Johnson\nMiller\nAnderson\nLee"},
      {"a blank that took the place of the last letter of a ligature",
       Show("/Span <</ActualText (fi)>> BDC (w) Tj EMC [300 ( ) 300 (ne)] TJ"), "fine"},
      {"dots that lead to a page, and a line to write on", Show("(Dr.Lee.....12...) Tj 120 0 Td (Name:____) Tj"),
       "Dr.Lee|.....|12... Name:|____"},
      {"a bullet without a blank", Show("(\\225Smith \\225 Lee) Tj"), "•|Smith • Lee"},
      {"a box to tick", Show("/Span <</ActualText <FEFF2610>>> BDC (o) Tj EMC (Widow) Tj"), "☐|Widow"},
      {"dots that stand for characters which nobody knows",
       Show("(Names ) Tj /Span <</ActualText <FEFF0009FFFDFFFD>>> BDC (...) Tj EMC ( 12) Tj"), "Names ... 12"},
      {"a reference among properties", Show("/Span <</ActualText(Li)/Of 3 0 R>> BDC (x) Tj EMC (me) Tj"), "Lime"},
      {"a cell that cuts off the beginning",
       Show("(Ann) Tj") + " q 50 190 30 20 re W n " + Show("18 0 Td (Johnson) Tj") + " Q", "Ann Johnson"},
      {"a short text where a cell hides words of the one before",
       "q 20 190 20 20 re W n " + Show("(ab Johnson) Tj") + " Q " + Show("27 0 Td (12) Tj"), "ab Johnson 12"},
      {"columns of a table close to each other", Show("(Early) Tj 0 -12 Td (Mail) Tj 31 12 Td (Total) Tj"),
       "Early Total\nMail"},
      {"broken words as they stand elsewhere",
       Show("(wait-free McRae) Tj 0 -12 Td (Mc-) Tj 0 -12 Td (Rae, wait-) Tj 0 -12 Td (free as is AB-) Tj 0 -12 Td "
            "(CD) Tj"),
       "wait-free McRae\nMcRae, wait-free as is AB-CD"},
      {"headings in capitals that have the only broken words of a page, but for a word and a name with own hyphens",
       Show("(WHAT IS MISSING HERE IN ANY SUCH FUNC-) Tj 0 -12 Td (TION, AND HOW SEVERE THAT IS: ONLY IN-) Tj 0 -12 Td "
            "(FORMATIONAL. AS IT STANDS WITHOUT NON-) Tj 0 -12 Td (DISCLOSURE AGREEMENT) Tj 0 -40 Td (DISCLOSURE) Tj "
            "0 -40 Td (ANN GREY-) Tj 0 -12 Td (MILLER) Tj"),
       "WHAT IS MISSING HERE IN ANY SUCH FUNCTION, AND HOW SEVERE THAT IS: ONLY INFORMATIONAL. AS IT STANDS WITHOUT "
       "NON-DISCLOSURE AGREEMENT\nDISCLOSURE\nANN GREY-MILLER"},
      {"a heading in capitals that is not stretched, as where nothing breaks words",
       Show("(REPORT ON OUR ASSETS AND THE LONG-) Tj 0 -12 Td (TERM LIABILITIES) Tj"),
       "REPORT ON OUR ASSETS AND THE LONG-TERM LIABILITIES"},
      {"a broken name as it stands elsewhere in capitals, and one that nobody breaks at its own hyphen",
       Show("(OPENOFFICE Open-) Tj 0 -12 Td (Office Mc-) Tj 0 -12 Td (Rae) Tj"), "OPENOFFICE OpenOffice McRae"},
      {"words and names with one more hyphen than their own, or with none of their own, on a page that breaks words",
       Show("(re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone high-preci-) Tj 0 -12 Td (sion, "
            "a GREEN-) Tj 0 -12 Td (BAUM up-to-) Tj 0 -12 Td (date or at MIN-) Tj 0 -12 Td (MAX to max, IEEE-) Tj 0 "
            "-12 Td "
            "(754, state-) Tj 0 -12 Td (of-the-art) Tj"),
       "reply, remark, alone high-precision, a GREENBAUM up-to-date or at MIN-MAX to max, IEEE-754, state-of-the-art"},
      {"words whose parts stand elsewhere, the second one behind a hyphen",
       Show("(more risk, rule-based, left-over, re-) Tj 0 -12 Td (based risk-) Tj 0 -12 Td (based more-) Tj 0 -12 Td "
            "(over) Tj"),
       "more risk, rule-based, left-over, rebased risk-based moreover"},
      {"words whose first part stands elsewhere before a hyphen, unless it may be a name, on a page that breaks words",
       Show("(long-lived John-Paul, re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone long-) Tj "
            "0 -12 Td (term John-) Tj 0 -12 Td (son) Tj"),
       "long-lived John-Paul, reply, remark, alone long-term Johnson"},
      {"words one part of which stands elsewhere, or with a second hyphen, on a page that breaks hardly any",
       Show("(his client, client-) Tj 0 -12 Td (server, use-) Tj 0 -12 Td (after-free) Tj"),
       "his client, client-server, use-after-free"},
      {"words that are hardly ever written without their hyphen, unlike those behind a prefix, on a page that has "
       "neither",
       Show("(re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone, the Cloud-) Tj 0 -12 Td (based "
            "two-) Tj 0 -12 Td (sided inter-) Tj 0 -12 Td (related con-) Tj 0 -12 Td (centric seven-) Tj 0 -12 Td "
            "(ties, photo-) Tj 0 -12 Td (sensitive floating-) Tj 0 -12 Td (point open-) Tj 0 -12 Td (source re-) Tj 0 "
            "-12 Td (source gray-) Tj 0 -12 Td (scale)  Tj"),
       "reply, remark, alone, the Cloud-based two-sided interrelated concentric seventies, photosensitive "
       "floating-point open-source resource grayscale"},
      {"one word again and again, as in the cells of a table",
       Show(
           "(wide: condi-) Tj 0 -12 Td (tion) Tj 0 -30 Td (long: Condi-) Tj 0 -12 Td (tion) Tj 0 -30 Td (high: condi-) "
           "Tj 0 -12 Td (tion) Tj"),
       "wide: condition\nlong: Condition\nhigh: condition"},
      {"one word with a hyphen of its own again and again, of which a part stands elsewhere, too",
       Show("(Ann: full-) Tj 0 -12 Td (time) Tj 0 -30 Td (Bob: full-) Tj 0 -12 Td (time) Tj 0 -30 Td (Eve: full-) Tj 0 "
            "-12 Td (time) Tj 0 -30 Td (in full) Tj"),
       "Ann: full-time\nBob: full-time\nEve: full-time\nin full"},
      {"those of Portuguese, unlike French and Dutch ones",
       Show("(re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone, n\\343o verificou-) Tj 0 -12 Td "
            "(se, four-) Tj 0 -12 Td (nir Amsterdam-) Tj 0 -12 Td (se) Tj"),
       "reply, remark, alone, não verificou-se, fournir Amsterdamse"},
      {"words of other languages that end as such English ones",
       Show("(re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone, kosten-) Tj 0 -12 Td (intensive "
            "st\\341-) Tj 0 -12 Td (la) Tj"),
       "reply, remark, alone, kostenintensive stála"},
      {"hyphens that Unicode has more than once, and all of them for one glyph, as Macs write them",
       Show("(IL) Tj /Span <</ActualText <FEFF2011>>> BDC (-) Tj EMC (1040 in) Tj /Span <</ActualText "
            "<FEFF002D00AD2010>>> BDC (-) Tj EMC (house, ) Tj /Span <</ActualText (--)>> BDC (=) Tj EMC (help) Tj"),
       "IL-1040 in-house, --help"},
      {"a broken mail address whose name stands elsewhere",
       Show("(Lee Wetherby: ann.wether-) Tj 0 -12 Td (by@x.org) Tj"), "Lee Wetherby: ann.wetherby@x.org"},
      {"addresses on a page that breaks words",
       Show("(re-) Tj 0 -12 Td (ply, re-) Tj 0 -12 Td (mark, a-) Tj 0 -12 Td (lone ann.wether-) Tj 0 -12 Td "
            "(by@x.org or see http://x.org/a-) Tj 0 -12 Td (bcd) Tj"),
       "reply, remark, alone ann.wetherby@x.org or see http://x.org/a-bcd"},
      {"spaced letters", Show("3 Tc (wide text) Tj"), "wide text"},
      {"spaced by position", Show("[(w) -200 (i) -200 (d) -200 (e) -200 (n) -900 (t) -200 (e) -200 (x) -200 (t)] TJ"),
       "widen text"},
      {"letters that are spaced hardly less than words may be",
       Show("[(s) -132 (p) -132 (a) -126 (c) -126 (e) -126 (d) -300 (N) -132 (o) -126 (7) -132 (1)] TJ"),
       "spaced No71"},
      {"a word spaced by position among others",
       Show("[(met) -600 (O) -200 (t) -200 (t) -200 (o) -800 (and) -600 (a) -600 (b) -600 (c) -600 (d) -600 (too)] TJ"),
       "met Otto and a b c d too"},
      {"the same with blanks", Show("[(met ) -200 (O) -200 (t) -200 (t) -200 (o) -200 ( and a b c d too)] TJ"),
       "met Otto and a b c d too"},
      {"the same between signs", Show("[(to \\(M) -200 (r) -200 (s) -700 (O) -200 (t) -200 (t) -200 (o\\), too)] TJ"),
       "to (Mrs Otto), too"},
      {"a short name", Show("[(met ) -200 (L) -200 (e) -200 (e) -800 (too)] TJ"), "met Lee too"},
      {"a number spaced by position among words", Show("[(pay ) -200 (1) -200 (2) -200 (3) -200 (4) -200 ( to me)] TJ"),
       "pay 1234 to me"},
      {"a narrow gap between words of spaced letters", Show("3 Tc [(now it goes on, all) -150 (men do)] TJ"),
       "now it goes on, all men do"},
      {"numbers between blanks that only some lines draw",
       Show("(all of it) Tj 0 -12 Td [(0) -600 (1) -600 (2) -600 (3) -600 (4)] TJ"), "all of it\n0 1 2 3 4"},
      {"headings of narrow columns", Show("[(Mail Votes) -110 (Provisional) -110 (McCain)] TJ"),
       "Mail Votes Provisional McCain"},
      {"numbers in narrow columns", Show("[(their sum) -900 (1) -700 (2) -700 (3) -700 (4) -700 (5)] TJ"),
       "their sum 1 2 3 4 5"},
      {"numbers where no blanks are drawn", Show("[(1) -300 (2) -300 (3) -300 (4) -300 (5)] TJ"), "1 2 3 4 5"},
      {"a blank made of letter spacing", Show("(in) Tj 15 0 Td 3 Tc (ab) Tj 0 Tc 15 0 Td (ox) Tj"), "in a box"},
      {"blanks made of letter spacing that words take back",
       Show("3 Tc [(s) 300 (e) 300 (ea) 300 (t) 300 (o) 300 (n) 300 (e)] TJ"), "see atone"},
      {"the same, and more than that", Show("3 Tc [(s) 500 (e) 500 (ea) 500 (t) 500 (o) 500 (n) 500 (e)] TJ"),
       "see atone"},
      {"blanks behind letters that their spacing takes back",
       Show("(pre) Tj 18 0 Td -3.1 Tc (v e n t) Tj 0 Tc 23.4 0 Td (ed it) Tj"), "prevented it"},
      {"letters in columns",
       Show("(A) Tj 12 0 Td 50 Tz (i) Tj 12 0 Td 99 Tz (C) Tj 12 0 Td (D) Tj 12 0 Td 50 Tz (i) Tj"), "A i C D i"},
      {"a kerned word on a page of few others",
       Show(
           "12 TL 80 Tz [(n) -50 (e) -50 (t)] TJ 100 Tz T* [(V) 50 (A) 50 (T) -180 (\\(S\\))] TJ T* [(V) 50 (A) 50 (T) "
           "-180 (\\(S\\))] TJ T* [(V) 50 (A) 50 (T) -180 (\\(S\\))] TJ"),
       "net\nVAT (S)\nVAT (S)\nVAT (S)"},
      {"code in columns with a font whose letters are narrower, and a Chinese word",
       Show("50 Tz [(i) -400 (f) -2080 (f) -480 (r) -480 (e) -480 (e) -2160 (s) -480 (i) -480 (z) -480 (e) -780 (\\() "
            "-750 (a) -450 (l) -450 (l) -750 (\\)) -1950 (n) -450 (o) -450 (t) -400] TJ "
            "/Span <</ActualText <FEFF4F7F>>> BDC (x) Tj EMC"),
       "if free size(all) not 使"},
      {"wide letters of code in columns",
       Show("[(f) -45 (o) -45 (r) -755 (a) -45 (l) -45 (l) -755 (s) -48 (i) -48 (z) -48 (e) -760 (f) -51 (a) -51 (c) "
            "-51 (t) -51 (o) -51 (r) -700 (\\214\\214)] TJ"),
       "for all size factor ŒŒ"},
      {"a line of it with nearly as many letters that stand otherwise",
       Show("[(f) -45 (o) -45 (r) -755 (a) -45 (l) -45 (l) -755 (s) -48 (i) -48 (z) -48 (e) -760 (f) -51 (a) -51 (c) "
            "-51 (t) -51 (o) -51 (r)] TJ 0 -12 Td [(\\354) -358 (\\354) -358 (\\354) -358 (\\354) -300 (\\() -100 (a) "
            "-100 (l) -100 (l) -300 (,)] TJ"),
       "for all size factor\nìììì(all,"},
      {"a heading with spaced letters above it",
       Show("[(n) -50 (e) -50 (w) -350 (o) -50 (l) -50 (d) -350 (o) -50 (n) -50 (e) -350 (a) -50 (l) -50 (l) -350 "
            "(\\214) -50 (r) -50 (e)] TJ 0 -12 Td [(f) -45 (o) -45 (r) -755 (a) -45 (l) -45 (l) -755 (s) -48 (i) -48 "
            "(z) "
            "-48 (e) -760 (f) -51 (a) -51 (c) -51 (t) -51 (o) -51 (r)] TJ"),
       "new old one all Œre\nfor all size factor"},
      {"spaced small capitals behind a large one", Show("/F 12 Tf (K) Tj /F 10 Tf 2 Tc 9.2 0 Td (EY SKILLS) Tj"),
       "KEY SKILLS"},
      {"blanks beside a large quotation mark", Show("/F 120 Tf (\\223) Tj /F 10 Tf 10 0 Td (Let it be) Tj"),
       "“Let it be"},
      {"a blank too small to be seen", Show("(M) Tj /F .5 Tf 6 0 Td ( ) Tj /F 10 Tf (anager) Tj"), "Manager"},
      {"letters closer than they are wide", Show("-7 Tc (not so) Tj"), "not so"},
      {"bullets for private use below a heading beside them",
       "BT /F 10 Tf 20 300 Td (Tasks:) Tj 110 -20 Td /Span <</ActualText <FEFFF0B7>>> BDC (*) Tj EMC 20 0 Td "
       "(to plan the work) Tj 0 -12 Td (and all of the rest) Tj -20 -20 Td /Span <</ActualText <FEFFF0B7>>> BDC (*) Tj "
       "EMC 20 0 Td (to draw what we need) Tj 0 -12 Td (in time for the others) Tj -130 -30 Td (Training:) Tj 110 -20 "
       "Td /Span <</ActualText <FEFFF0B7>>> BDC (*) Tj EMC 20 0 Td (none of it at all) Tj ET",
       "Tasks:\n\uF0B7 to plan the work\nand all of the rest\n\uF0B7 to draw what we need\nin time for the others\n"
       "Training:\n\uF0B7 none of it at all"},
      {"two addresses side by side, drawn line by line, and what is beside a third one",
       Show("(Bill to) Tj 160 0 Td (Ship to) Tj -160 -12 Td (Ann Smith) Tj 160 0 Td (Bob Lee) Tj -160 -12 Td (12 High "
            "Street) Tj 160 0 Td (Seestr. 3) Tj -160 -12 Td (Springfield, IL 62701) Tj 160 0 Td (D-10115 Berlin) Tj "
            "-160 -40 Td (Carl Moss) Tj 160 0 Td (Tel. \\(020\\) 123 4567) Tj -160 -12 Td (PO Box 12) Tj 160 0 Td "
            "(moss@x.org) Tj -160 -12 Td (London SW1A 1AA) Tj 160 0 Td (www.x.org) Tj "
            "-160 -40 Td (Ann Moss) Tj 160 0 Td (Bill 3) Tj -160 -12 Td (12 High Street) Tj 160 0 Td (May 2021) Tj "
            "-160 -12 Td (Austin, Texas 78701) Tj 160 0 Td (Paid) Tj"),
       "Bill to\nAnn Smith\n12 High Street\nSpringfield, IL 62701\nShip to\nBob Lee\nSeestr. 3\nD-10115 Berlin\n"
       "Carl Moss\nPO Box 12\nLondon SW1A 1AA\nTel. (020) 123 4567\nmoss@x.org\nwww.x.org\nAnn Moss\n12 High Street\n"
       "Austin, Texas 78701\nBill 3\nMay 2021\nPaid"},
      {"rooms and models in a table",
       Show("(Room 2) Tj 100 0 Td (Ann) Tj -100 -12 Td (Room 3) Tj 100 0 Td (Bob) Tj -100 -12 Td (Printer HP 4050) Tj "
            "100 0 Td (Eve) Tj"),
       "Room 2 Ann\nRoom 3 Bob\nPrinter HP 4050 Eve"},
      {"numbered phases and courses in a table",
       Show("(Phase 1) Tj 100 0 Td (Plan) Tj -100 -12 Td (2021 Budget) Tj 100 0 Td (Write) Tj -100 -12 Td (Phase 2) Tj "
            "100 0 Td (Build) Tj -100 -12 Td (2022 Budget) Tj 100 0 Td (Test) Tj -100 -40 Td (Course) Tj 100 0 Td (By) "
            "Tj -100 -12 Td (Level 1) Tj 100 0 Td (Ann) Tj -100 -12 Td (1010 Algebra) Tj 100 0 Td (Bob) Tj -100 -12 Td "
            "(1020 Calculus) Tj 100 0 Td (Eve) Tj"),
       "Phase 1 Plan\n2021 Budget Write\nPhase 2 Build\n2022 Budget Test\nCourse By\nLevel 1 Ann\n1010 Algebra "
       "Bob\n1020 Calculus Eve"},
      {"streets in a table",
       Show("(PREMISES) Tj 100 0 Td (OWNER) Tj -100 -12 Td (1232 WEST) Tj 100 0 Td (Ann) Tj -100 -12 Td (12215 NORTH) "
            "Tj 100 0 Td (Bob) Tj"),
       "PREMISES OWNER\n1232 WEST Ann\n12215 NORTH Bob"},
      {"addresses right above a table",
       Show("(Ann Moss) Tj 160 0 Td (Bob Lee) Tj -160 -12 Td (PO Box 12) Tj 160 0 Td (9 Mill Road) Tj -160 -12 Td "
            "(Salem, OR 97301) Tj 160 0 Td (Boise, ID 83702) Tj -160 -12 Td (Item) Tj 160 0 Td (Price) Tj -160 -12 Td "
            "(Lamp) Tj 160 0 Td (20.00) Tj -160 -12 Td (Chair) Tj 160 0 Td (140.00) Tj"),
       "Ann Moss\nPO Box 12\nSalem, OR 97301\nBob Lee\n9 Mill Road\nBoise, ID 83702\nItem Price\nLamp 20.00\n"
       "Chair 140.00"},
      {"addresses behind numbered names of their parts, and in a table of numbered customers",
       Show("(Name) Tj 90 0 Td (Ann Smith) Tj -90 -12 Td (Address 1) Tj 90 0 Td (12 High Street) Tj -90 -12 Td "
            "(Address 2) Tj 90 0 Td (Austin, TX 78701) Tj -90 -40 Td (10) Tj 60 0 Td (Seestr. 3) Tj 160 0 Td (Bob) Tj "
            "-160 -12 Td (10115 Berlin) Tj -60 -12 Td (11) Tj 60 0 Td (Ring 4) Tj 160 0 Td (Ann) Tj -160 -12 Td "
            "(20095 Hamburg) Tj"),
       "Name Ann Smith\nAddress 1 12 High Street\nAddress 2 Austin, TX 78701\n10 Seestr. 3 Bob\n10115 Berlin\n"
       "11 Ring 4 Ann\n20095 Hamburg"},
      {"an address behind the names of its parts, and one with amounts",
       Show("(Name) Tj 60 0 Td (Ann Smith) Tj -60 -12 Td (Street) Tj 60 0 Td (12 High Street) Tj -60 -12 Td (Town) Tj "
            "60 0 Td (10115 Berlin) Tj -60 -40 Td (Rent) Tj 160 0 Td (200.00) Tj -160 -12 Td (12 High Street) Tj 160 0 "
            "Td (140.00) Tj -160 -12 Td (10115 Berlin) Tj 160 0 Td (3.00) Tj"),
       "Name Ann Smith\nStreet 12 High Street\nTown 10115 Berlin\nRent 200.00\n12 High Street 140.00\n10115 Berlin "
       "3.00"},
      {"a line that reaches into the column behind",
       "BT /F 10 Tf 20 300 Td 25 TL (a) Tj T* (b) Tj T* (reaches beyond) Tj T* (d) Tj T* (e) Tj 80 112 Td "
       "(f) Tj T* (g) Tj T* (h) Tj T* (i) Tj T* (j) Tj ET",
       "a\nb\nreaches beyond\nd\ne\nf\ng\nh\ni\nj"},
      {"letters set for a wider font",
       Show("[(D) -60 (E) -150 (S) -60 (I) -150 (G) -60 (N) -50 ( ) -90 (A) -50 (N) -150 (D) -60 ( ) -150 (F) -60 (A) "
            "-90 "
            "(B)] TJ"),
       "DESIGN AND FAB"},
      {"blanks that underline the letters before them", Show("(work) Tj 18 0 Td ( ) Tj 6 0 Td (ing) Tj"), "working"},
      {"blanks that underline, twice in one place", Show("(work) Tj 24 0 Td ( ) Tj 0 0 Td ( ) Tj 0 0 Td (ing) Tj"),
       "working"},
      {"words that begin within the blank before", Show("(as ) Tj 14 0 Td (if ) Tj 14 0 Td (it) Tj"), "as if it"},
      {"cells of a table", Show("[(p,t) -700 (p,t) -700 (p,t) -700 (p,t) -700 (p) -700 (p,t) -700 (p,t)] TJ"),
       "p,t p,t p,t p,t p p,t p,t"},
      {"a blank that is taken back", Show("[(bare ) 600 (foot it)] TJ"), "barefoot it"},
      {"a blank that is taken back between spaced letters", Show("[(src/) -30 ( ) 600 (a.c it)] TJ"), "src/a.c it"},
      {"the same between words that were recognised", Show("3 Tr [(bare ) 600 (foot it)] TJ"), "bare foot it"},
      {"recognised words in a font that is too wide",
       Show("3 Tr /F 25 Tf (1234) Tj 25 0 Td (56) Tj 15 0 Td (7) Tj 10 0 Td (8.90) Tj"), "1234 56 7 8.90"},
      {"recognised words in parts", Show("3 Tr (Invo) Tj (ice) Tj 50 0 Td (M) Tj /H 10 Tf (u) Tj /F 10 Tf (ller) Tj"),
       "Invoice Muller"},
      {"recognised words with paler letters",
       Show("3 Tr (Elec) Tj .1 g 23.6 0 Td (tion) Tj 0 g 27 0 Td (of) Tj 15 0 Td (May) Tj"), "Election of May"},
      {"recognised parts of words that have widths of their own",
       Show("3 Tr (OF) Tj 9 0 Td 76 Tz (FIC) Tj 13 0 Td 90 Tz (IAL) Tj 22 0 Td 62 Tz (CAN) Tj 11 0 Td 65 Tz (VASS) Tj"),
       "OFFICIAL CANVASS"},
      {"hidden text with blanks, kerned within words",
       Show("3 Tr -3.5 Tw (one gr) Tj 32.2 0 Td (ound to supp) Tj 64.7 0 Td (ort it) Tj"), "one ground to support it"},
      {"handwriting, recognised in letters", Show("3 Tr (MA) Tj 9.8 0 Td (Y) Tj 4.8 0 Td (S) Tj"), "MAYS"},
      {"a blank on a ligature", Show("/H 10 Tf (Y) Tj /F 10 Tf 2.5 0 Td 60 Tz ( ) Tj 3.1 0 Td 100 Tz (led) Tj"),
       "filed"},
      {"letters that a narrow blank kerns", Show("-1.3 Tc -4.5 Tw (VA T) Tj"), "VAT"},
      {"words of a large heading with tight letters", Show("/F 24 Tf -2 Tc -9.7 Tw (report of the group) Tj"),
       "report of the group"},
      {"words of a heading with tight letters", Show("-2 Tc -2.5 Tw (end of the full city) Tj"),
       "end of the full city"},
      {"small capitals whose letter spacing is taken back", Show("-4 Tc [(c) -400 (a) -400 (p)] TJ"), "cap"},
      {"a letter whose cell begins before that of the last one", Show("(ab) Tj 5 0 Td 300 Tz (c) Tj"), "abc"},
      {"a blank drawn once more, later", Show("(as r) Tj 15.6 0 Td /F 4 Tf ( ) Tj 8.4 0 Td /F 10 Tf (epeat) Tj"),
       "as repeat"},
      {"words beside spaced dots", Show("5 Tc [(o) 500 (n) 500 (et) 500 (w) 500 (o...)] TJ"), "one two . . ."},
      {"a font with a loose box", Show("/T 10 Tf [(two) -300 (words)] TJ"), "two words"},
      {"numbers close to each other in such a font", Show("/T 10 Tf (12) Tj 13.4 0 Td (13) Tj"), "12 13"},
      {"bold by drawing twice", Show("(Total 44) Tj 0.3 0 Td (Total 44) Tj"), "Total 44"},
      {"bold by drawing more often",
       Show("(Total 44) Tj 0.6 0 Td (Total 44) Tj 0.6 0 Td (Total 44) Tj 0.6 0 Td (Total 44) Tj"), "Total 44"},
      {"bold by drawing each word twice",
       Show("(Pay) Tj .3 0 Td (Pay) Tj 24.7 0 Td (the) Tj .3 0 Td (the) Tj 21.7 0 Td (bill) Tj .3 0 Td (bill) Tj"),
       "Pay the bill"},
      {"bold by drawing a part more often",
       Show("(1. Title) Tj 18 0 Td (Title) Tj 0.2 0 Td (Title) Tj -0.2 0 Td (Title ) Tj"), "1. Title"},
      {"bold by drawing each letter more often",
       Show("[(N) 580 (N) 580 (N) -20 (o) 580 (o) 580 (o) -20 (7) 580 (7) 580 (7)] TJ"), "No7"},
      {"bold by drawing each run four times, at the corners of a square",
       Show("(Pay ) Tj .2 .2 Td (Pay ) Tj 0 -.2 Td (Pay ) Tj -.2 .2 Td (Pay ) Tj 24 0 Td (27 ) Tj .2 .2 Td (27 ) Tj 0 "
            "-.2 Td (27 ) Tj -.2 .2 Td (27 ) Tj 18 0 Td (July) Tj .2 .2 Td (July) Tj 0 -.2 Td (July) Tj -.2 .2 Td "
            "(July) Tj"),
       "Pay 27 July"},
      {"runs drawn twice, and those between them later",
       Show("(a \\() Tj 0 0 Td (a \\() Tj 36 0 Td (, ) Tj 0 0 Td (, ) Tj -18 0 Td (one) Tj 0 0 Td (one) Tj 30 0 Td "
            "(two) Tj 0 0 Td (two) Tj"),
       "a (one, two"},
      {"an amount under a longer one", Show("(Sum:100) Tj 0 0 Td (Sum:1000) Tj"), "Sum:100 Sum:1000"},
      {"two letters that a browser draws almost over each other", Show("[(Clif) 750 (f) -750 ( Way)] TJ"), "Cliff Way"},
      {"a line that grows from slide to slide",
       Show("(The Bank has) Tj 0 0 Td (The Bank has many) Tj 0 0 Td (The Bank has many) Tj"), "The Bank has many"},
      {"a copy in narrower letters", Show("(Money for nothing) Tj 0.3 0 Td 94 Tz (Money for nothing) Tj"),
       "Money for nothing"},
      {"a copy of a very narrow name", Show("5 Tz (PIU104) Tj 0 0 Td 9.5 Tz (PIU104) Tj"), "PIU104"},
      {"a copy in wider spacing",
       Show("(all functions required of it under the Education Act) Tj 0 0 Td 0.2 Tc "
            "(all functions required of it under the Education Act) Tj"),
       "all functions required of it under the Education Act"},
      {"single letters that are drawn again",
       Show("(Company pays 7.6) Tj 0 0 Td [-1800 (p) -1200 (y) -1800 (y) -1200 (7) -600 (6)] TJ 54 0 Td (a) Tj"),
       "Company pays 7.6"},
      {"a text that replaces another", Show("(in 2023) Tj 0 0 Td (in 2024) Tj"), "in 2023 in 2024"},
      {"a long text with one other word",
       Show("(The buyer pays until June 2023) Tj 0 0 Td (The buyer pays until June 2024) Tj"),
       "2023 The buyer pays until June 2024"},
      {"a shorter amount over a longer one", Show("(Sum:1000) Tj 0 0 Td (Sum:100) Tj"), "Sum:1000 Sum:100"},
      {"the beginning of an amount over it", Show("(2,550) Tj /F 10.5 Tf 0 0 Td (2,) Tj"), "2,550 2,"},
      {"a digit over another", Show("(7) Tj 0 0 Td (5) Tj"), "7 5"},
      {"a bullet over the end of a letter and the beginning of the next", Show("(often) Tj 15.5 0 Td (*) Tj"),
       "often *"},
      {"one text over another", Show("(under it) Tj 2 0 Td (another) Tj"), "under it another"},
      {"words in the order of their places", Show("60 0 Td (three) Tj -60 0 Td (one) Tj 24 0 Td (two) Tj"),
       "one two three"},
      {"a raised sign", Show("(m) Tj /F 6 Tf 4 Ts (2) Tj"), "m2"},
      {"a raised sign before a word", Show("/F 6 Tf 4 Ts (1) Tj 0 Ts /F 10 Tf (Note) Tj 60 0 Td (it) Tj"), "1Note it"},
      {"a raised number beside another one, such as a footnote's or cents",
       Show("(1,250) Tj /F 6 Tf 4 Ts (1) Tj 0 Ts 40 0 Td (2) Tj /F 10 Tf -2 Ts (2024) Tj"), "1,250 1 2 2024"},
      {"numbers along the line of a chart", Show("(1353) Tj 25 0.2 Td (1462) Tj 24.5 -1 Td (1505) Tj"),
       "1353 1462 1505"},
      {"a number on a sloping line, drawn digit by digit",
       Show("(2) Tj 6.5 0.2 Td (0) Tj 6.5 0.2 Td (2) Tj 6.5 0.2 Td (4) Tj"), "2024"},
      {"raised letters that are drawn behind the whole text",
       Show("(18) Tj 25 0 Td (Floor) Tj -25 -12 Td (Rome.) Tj 12 15 Td /F 6 Tf (th ) Tj 18 -12 Td (5) Tj"),
       "18th Floor\nRome.5"},
      {"the marks of names that stand below each other, and the numbers of their footnotes, drawn in the same way",
       Show("(Lamp) Tj 0 -12 Td (Desk) Tj 6 -40 Td (In oak) Tj 0 -12 Td (Used) Tj /F 6 Tf 18 67 Td (1) Tj 0 -12 Td (2) "
            "Tj "
            "-23 -40 Td (1) Tj 0 -12 Td (2) Tj"),
       "Lamp1\nDesk2\n1 In oak\n2 Used"},
      {"the number of a sentence, and that of a page which lies over a word",
       Show("(Pay it. ) Tj 52 0 Td (Then go) Tj -52 -40 Td (Sign the letter) Tj /F 6 Tf 48 43 Td (2) Tj 9 -40 Td (7) "
            "Tj"),
       "Pay it. 2Then go\nSign the letter\n7"},
      {"the numerator of a fraction, and the number of a footnote, drawn in the same way",
       Show("(2) Tj 15.6 0 Td (/2 days) Tj -10 -12 Td (Note) Tj 6.4 15 Td /F 6 Tf (1) Tj -12 -12 Td (3) Tj"),
       "2 1/2 days\n3 Note"},
      {"a raised sign that is as large as the others", Show("(5) Tj 5 Ts (th) Tj 0 Ts ( row) Tj"), "5th row"},
      {"an accent drawn by itself", Show("(caf) Tj (\\264) Tj 18 0 Td (e) Tj"), "caf\xC3\xA9"},
      {"a stroke drawn before its letter",
       Show("(Pawe) Tj /Span <</ActualText <FEFF0335>>> BDC (-) Tj EMC 24 0 Td (l) Tj"), "Paweł"},
      {"a hyphen at the end of a line", Show("(a remark-) Tj 0 -12 Td (able word) Tj"), "a remarkable word"},
      {"values of two fields that became content", Show("/Tx BMC (4711-) Tj EMC 0 -12 Td /Tx BMC (0815) Tj EMC"),
       "4711-\n0815"},
      {"the same before a line with a larger word", Show("(a remark-) Tj 0 -20 Td (able ) Tj /F 18 Tf (word) Tj"),
       "a remarkable word"},
      {"a hyphen that belongs to the word", Show("(Jean-) Tj 0 -12 Td (Paul) Tj"), "Jean-Paul"},
      {"amounts with their sign behind them, drawn row by row",
       Show("(Rent) Tj 60 0 Td (200.00-) Tj -60 -12 Td (Pay) Tj 60 0 Td (31.00-) Tj -60 -12 Td (Gas) Tj"),
       "Rent 200.00-\nPay 31.00-\nGas"},
      {"the same drawn column by column", Show("(200.00-) Tj 0 -12 Td (310.00-) Tj 0 -12 Td (450.00) Tj"),
       "200.00-\n310.00-\n450.00"},
      {"rows that are drawn at one go, as reports of programs are",
       Show("(1 Rent   200.00-) Tj 0 -12 Td (2 Ann        AB-) Tj 0 -12 Td (Joe      70-) Tj 0 -12 Td (12        80-)"
            " Tj"),
       "1 Rent 200.00-\n2 Ann AB-\nJoe 70-\n12 80-"},
      {"marks and years in a column", Show("(AB-) Tj 0 -12 Td (B-) Tj 0 -12 Td (1998-) Tj 0 -12 Td (2001) Tj"),
       "AB-\nB-\n1998-\n2001"},
      {"marks and years that end the lines of a list",
       Show("(Ann Brown, 1998-) Tj 0 -12 Td (Joe Lee, AB-) Tj 0 -12 Td (Bob, 2001-) Tj 0 -12 Td (12 in all) Tj"),
       "Ann Brown, 1998-\nJoe Lee, AB-\nBob, 2001-\n12 in all"},
      {"years of which a full line has the first, and a form's name",
       Show("(since 1998-) Tj 0 -12 Td (2001, on 1040-) Tj 0 -12 Td (SR) Tj 0 -20 Td /F 14 Tf (A long heading) Tj"),
       "since 1998-2001, on 1040-SR\nA long heading"},
      {"a heading in the middle, above longer lines",
       Show("30 0 Td (AND NON-) Tj 0 -12 Td (SENSE) Tj -30 -30 Td (a line longer than these) Tj"),
       "AND NON-SENSE\na line longer than these"},
      {"a word before a line that a formula makes high", Show("(an aver-) Tj 0 -28 Td (age) Tj"), "an average"},
      {"a word that goes on on the next page, above a footer", Show("(an expendi-) Tj 0 -40 Td (page 12) Tj"),
       "an expendi-\npage 12"},
      {"a double name", Show("(Anne Lee-Smither-) Tj 0 -12 Td (son) Tj"), "Anne Lee-Smitherson"},
      {"words that share an end", Show("(low-) Tj 0 -12 Td (and high-minded) Tj"), "low-\nand high-minded"},
      {"several hyphens", Show("(an up-to-) Tj 0 -12 Td (date list) Tj"), "an up-to-date list"},
      {"a word broken at the end of a column, and what stands above the next one",
       Show("(into) Tj 0 -12 Td (a re-) Tj 150 36 Td (Title) Tj 0 -24 Td (mark of) Tj 0 -12 Td (his) Tj"),
       "into\na remark of\nhis\nTitle"},
      {"the same above the next paragraph",
       Show(
           "(into) Tj 0 -12 Td (a re-) Tj 90 12 Td (mark of) Tj 0 -12 Td (his) Tj -90 -20 Td (Now) Tj 0 -30 Td (a line "
           "that is below both) Tj"),
       "into\na remark of\nhis\nNow\na line that is below both"},
      {"the same above a table that stands in the text",
       Show(
           "(into) Tj 0 -12 Td (a re-) Tj 0 -40 Td (Name) Tj 0 -12 Td (Ann) Tj 0 -40 Td (mark of) Tj 0 -12 Td (his) Tj "
           "150 116 Td (hand and) Tj 0 -12 Td (mind) Tj"),
       "into\na remark of\nhis\nName\nAnn\nhand and\nmind"},
      {"words that are broken beside the numbers of lines",
       Show("40 0 Td (a text with re-) Tj -40 0 Td (7) Tj 40 -18 Td (marks and de-) Tj -40 0 Td (8) Tj 40 -18 Td "
            "(tails) "
            "Tj -40 0 Td (9) Tj"),
       "7 8 9 a text with remarks and details"},
      {"marks that end a paragraph", Show("(his) Tj 0 -12 Td (is AB-) Tj 0 -20 Td (Now) Tj"), "his\nis AB-\nNow"},
      {"a hyphen before a blank at the end of a line", Show("(up- ) Tj 0 -12 Td (and down) Tj"), "up-\nand down"},
      {"the same in recognised text", Show("3 Tr (a re- ) Tj 0 -12 Td (mark) Tj"), "a remark"},
      {"a word too long for its cell, where lines end with blanks",
       Show("(a b ) Tj 0 -12 Td (c d ) Tj 0 -12 Td (e f ) Tj 0 -12 Td (g h ) Tj 0 -12 Td (i j ) Tj 0 -30 Td (ann.lee@) "
            "Tj 0 -12 Td (xyz.org ) Tj"),
       "a b\nc d\ne f\ng h\ni j\nann.lee@xyz.org"},
      {"the same on a page that somebody has numbered",
       Show("(a b ) Tj 0 -12 Td (c d ) Tj 0 -12 Td (e f ) Tj 0 -12 Td (g h ) Tj 0 -12 Td (i j ) Tj 0 -30 Td (ann.lee@) "
            "Tj 0 -12 Td (xyz.org ) Tj 0 -60 Td (page 2) Tj"),
       "a b\nc d\ne f\ng h\ni j\nann.lee@xyz.org\npage 2"},
      {"two addresses there",
       Show("(a b ) Tj 0 -12 Td (c d ) Tj 0 -12 Td (e f ) Tj 0 -12 Td (g h ) Tj 0 -12 Td (i j ) Tj 0 -30 Td "
            "(ann.lee@xyz.org) Tj 0 -12 Td (bob.ray@xyz.org ) Tj"),
       "a b\nc d\ne f\ng h\ni j\nann.lee@xyz.org\nbob.ray@xyz.org"},
      {"a word behind another that is as long",
       Show(
           "(a b ) Tj 0 -12 Td (c d ) Tj 0 -12 Td (e f ) Tj 0 -12 Td (g h ) Tj 0 -12 Td (i j ) Tj 0 -30 Td [(abc) -300 "
           "(def)] TJ 0 -12 Td (ghi ) Tj"),
       "a b\nc d\ne f\ng h\ni j\nabc def\nghi"},
      {"numbers in a table below such lines",
       Show("(a b ) Tj 0 -12 Td (c d ) Tj 0 -12 Td (e f ) Tj 0 -12 Td (g h ) Tj 0 -12 Td (i j ) Tj 0 -30 Td (12) Tj "
            "60 0 Td (183) Tj -60 -12 Td (95 of ) Tj 60 0 Td (80) Tj 0 -12 Td (78) Tj"),
       "a b\nc d\ne f\ng h\ni j\n12 183\n95 of 80\n78"},
      {"a word too long for its cell, where they do not", Show("(a b) Tj 0 -30 Td (ann.lee@) Tj 0 -12 Td (xyz.org) Tj"),
       "a b\nann.lee@\nxyz.org"},
      {"hyphens of addresses", Show("(ann.lee-) Tj 0 -12 Td (smith or lee-) Tj 0 -12 Td (smith@x.y) Tj"),
       "ann.lee-smith or lee-smith@x.y"},
      {"a dash", Show("(12 -) Tj 0 -12 Td (14) Tj"), "12 -\n14"},
      {"columns drawn line by line",
       Show("(the first goes) Tj 150 0 Td (and the next) Tj -150 -12 Td (on down here) Tj 150 0 Td (is read then) Tj"),
       "the first goes\non down here\nand the next\nis read then"},
      {"rows of long cells",
       Show(
           "(ab cd ef) Tj 0 -12 Td (gh ij kl) Tj 0 -12 Td (mn op qr) Tj 0 -12 Td (st uv wx) Tj 150 36 Td (is it so) Tj "
           "0 -12 Td (or is it) Tj 0 -12 Td (not at all) Tj 0 -12 Td (so to say) Tj -150 -30 Td (to be sure) Tj 0 -12 "
           "Td "
           "(or not to) Tj 0 -12 Td (be so or) Tj 0 -12 Td (be as is) Tj 150 36 Td (it is up) Tj 0 -12 Td (to us all) "
           "Tj "
           "0 -12 Td (to go on) Tj 0 -12 Td (or not so) Tj"),
       "ab cd ef\ngh ij kl\nmn op qr\nst uv wx\nis it so\nor is it\nnot at all\nso to say\nto be sure\nor not "
       "to\nbe so or\nbe as is\nit is up\nto us all\nto go on\nor not so"},
      {"columns of paragraphs, the right one drawn first",
       Show("150 0 Td (and the next) Tj 0 -12 Td (is read then) Tj 0 -12 Td (up to here) Tj 0 -12 Td (and no more) Tj "
            "-150 36 Td (the first goes) Tj 0 -12 Td (on down here) Tj 0 -12 Td (to a blank) Tj 0 -12 Td (and over it) "
            "Tj 0 -30 Td (to the end) Tj 0 -12 Td (of all this) Tj 0 -12 Td (which is low) Tj 0 -12 Td (on the page) "
            "Tj"),
       "the first goes\non down here\nto a blank\nand over it\nto the end\nof all this\nwhich is low\n"
       "on the page\nand the next\nis read then\nup to here\nand no more"},
      {"columns below a lead that is as wide as both",
       Show(
           "(a lead as wide as both of them) Tj 0 -14 Td (the first goes) Tj 0 -12 Td (on down here) Tj 0 -12 Td (to a "
           "blank) Tj 0 -12 Td (and over it) Tj 0 -30 Td (to the end) Tj 0 -12 Td (of all this) Tj 100 78 Td (and the "
           "next) Tj 0 -12 Td (is read then) Tj 0 -12 Td (up to here) Tj 0 -12 Td (and no more) Tj 0 -30 Td (or so it "
           "is) Tj 0 -12 Td (at the end) Tj"),
       "a lead as wide as both of them\nthe first goes\non down here\nto a blank\nand over it\nto the end\n"
       "of all this\nand the next\nis read then\nup to here\nand no more\nor so it is\nat the end"},
      {"two articles in columns above each other, and a quotation drawn last",
       Show(
           "(the first goes) Tj 0 -12 Td (on down here) Tj 0 -12 Td (to the end) Tj 0 -12 Td (of this one) Tj 100 36 "
           "Td (and goes on) Tj 0 -12 Td (in here up) Tj 0 -12 Td (to its end) Tj -100 -42 Td (another one) Tj 0 -12 "
           "Td "
           "(has its own) Tj 0 -12 Td (long story) Tj 0 -12 Td (in columns) Tj 100 36 Td (and it goes) Tj 0 -12 Td (on "
           "up here) Tj 0 -12 Td (to an end) Tj 0 -12 Td (as all do) Tj 0 64 Td (so it goes) Tj"),
       "the first goes\non down here\nto the end\nof this one\nand goes on\nin here up\nto its end\nso it goes\n"
       "another one\nhas its own\nlong story\nin columns\nand it goes\non up here\nto an end\nas all do"},
      {"an initial of two lines",
       Show("/F 24 Tf (T) Tj /F 10 Tf 17 12 Td (hey came) Tj 0 -12 Td (by night) Tj -17 -12 Td (on foot.) Tj"),
       "They came\nby night\non foot."},
      {"a page's number below one of two columns",
       Show("(the first goes) Tj 0 -12 Td (on down here) Tj 150 12 Td (and the next) Tj 0 -12 Td (is read then) Tj "
            "-120 -36 Td (7) Tj"),
       "the first goes\non down here\nand the next\nis read then\n7"},
      {"a footer in two parts below such columns",
       Show("12 TL (the first goes) Tj T* (on down here) Tj T* (to its end now) Tj T* (where it stops) Tj T* (and you "
            "go up) Tj T* (to the second) Tj T* (where you read) Tj T* (the other half) Tj 150 84 Td (and the next) Tj "
            "T* (is read then) Tj T* (as it is used) Tj T* (to be in text) Tj T* (that has some) Tj T* (long columns) "
            "Tj T* (for its tales) Tj T* (and no tables) Tj -150 -36 Td (Mill) Tj 200 0 Td (7) Tj"),
       "the first goes\non down here\nto its end now\nwhere it stops\nand you go up\nto the second\nwhere you "
       "read\nthe other half\nand the next\nis read then\nas it is used\nto be in text\nthat has some\nlong "
       "columns\nfor its tales\nand no tables\nMill 7"},
      {"a stretched paragraph with a passage that is drawn behind the rest of it",
       Show("(Pay the whole rent \\() Tj 24 -24 Td (\\), unless both of them) Tj -24 -12 Td (agree upon some other "
            "day.) "
            "Tj 120 36 Td (if you) Tj -120 -12 Td (are at home then, with all) Tj 0 -12 Td (fees) Tj"),
       "Pay the whole rent (if you\nare at home then, with all\nfees), unless both of them\nagree upon some other "
       "day."},
      {"two columns that almost touch, where a paragraph of the first one is indented",
       Show("18 0 Td (If any part) Tj -18 -12 Td (be invalid now) Tj 0 -12 Td (the rest holds) Tj 0 -12 Td (and is "
            "binding) Tj 0 -12 Td (on both of you) Tj 85.5 48 Td (Sign it twice) Tj 0 -12 Td (and in person) Tj 0 -12 "
            "Td (with your name) Tj 0 -12 Td (and the date) Tj 0 -12 Td (in blue ink) Tj"),
       "If any part\nbe invalid now\nthe rest holds\nand is binding\non both of you\nSign it twice\nand in "
       "person\nwith your name\nand the date\nin blue ink"},
      {"a table", Show("(Name) Tj 150 0 Td (Age) Tj -150 -12 Td (Ann) Tj 150 0 Td (31) Tj"), "Name Age\nAnn 31"},
      {"a table whose names are drawn before its rows of numbers",
       Show("(Ann) Tj 0 -12 Td (Bob) Tj 0 -12 Td (Joe) Tj 60 24 Td (31) Tj 60 0 Td (7) Tj -60 -12 Td (45) Tj 60 0 Td "
            "(8) "
            "Tj -60 -12 Td (27) Tj 60 0 Td (9) Tj"),
       "Ann 31 7\nBob 45 8\nJoe 27 9"},
      {"the same with units, and a dash for nothing",
       Show("(Ann) Tj 0 -12 Td (Bob) Tj 0 -12 Td (Joe) Tj 60 24 Td (31) Tj 60 0 Td (kg) Tj -60 -12 Td (-) Tj 60 0 Td "
            "(kg) Tj -60 -12 Td (27) Tj 60 0 Td (kg) Tj"),
       "Ann 31 kg\nBob - kg\nJoe 27 kg"},
      {"short lines beside a numbered list",
       Show("(Ann) Tj 0 -12 Td (Bob) Tj 0 -12 Td (Joe) Tj 90 24 Td (1.) Tj 40 0 Td (Open) Tj -40 -12 Td (2.) Tj 40 0 "
            "Td (Turn) Tj -40 -12 Td (3.) Tj 40 0 Td (Close) Tj"),
       "Ann\nBob\nJoe\n1. Open\n2. Turn\n3. Close"},
      {"amounts drawn behind all that they belong to",
       Show("(Net) Tj 0 -12 Td (Tax) Tj 0 -12 Td (Total) Tj 90 24 Td (50.00) Tj 0 -12 Td (10.00) Tj 0 -12 Td (60.00) "
            "Tj"),
       "Net 50.00\nTax 10.00\nTotal 60.00"},
      {"contents whose chapters and titles are drawn in turn, and numbers of pages behind all",
       Show("(1.) Tj 30 0 Td (Wood...) Tj -30 -12 Td (2.) Tj 30 0 Td (Iron...) Tj -30 -12 Td (3.) Tj 30 0 Td (Wool...) "
            "Tj 90 24 Td (3) Tj 0 -12 Td (8) Tj 0 -12 Td (9) Tj"),
       "1. Wood... 3\n2. Iron... 8\n3. Wool... 9"},
      {"a report whose sums are drawn from below, two amounts at a time",
       Show("(Void:) Tj 0 12 Td (Cast:) Tj 0 12 Td (All:) Tj 60 0 Td (7) Tj 60 0 Td (90%) Tj -60 -12 Td 12 TL (5) Tj "
            "(2) ' 60 12 Td (70%) Tj (20%) '"),
       "All: 7 90%\nCast: 5 70%\nVoid: 2 20%"},
      {"one whose rows are drawn with their amounts first, one with a name of two lines",
       Show("60 0 Td (7) Tj 60 0 Td (90%) Tj -120 0 Td (Ann Lee) Tj 60 -12 Td (5) Tj 60 0 Td (70%) Tj -120 0 Td (Joe) "
            "Tj 0 -12 Td (Doe) Tj 60 -12 Td (2) Tj 60 0 Td (20%) Tj -120 0 Td (Sue) Tj"),
       "Ann Lee 7 90%\nJoe\nDoe\n5 70%\nSue 2 20%"},
      {"one whose names are drawn between their amounts",
       Show("80 0 Td (7) Tj -80 0 Td (Ann) Tj 120 0 Td (9) Tj -40 -12 Td (5) Tj -80 0 Td (Joe) Tj 120 0 Td (8) Tj -120 "
            "-12 "
            "Td (Sue) Tj 80 0 Td (2) Tj"),
       "Ann 7 9\nJoe 5 8\nSue 2"},
      {"a calendar with an event below its day, beside the number",
       Show("(1) Tj 60 0 Td (2) Tj 60 0 Td (3) Tj -120 -36 Td (4) Tj 60 0 Td (5) Tj -35 -12 Td (Rent) Tj 95 12 Td (6) "
            "Tj -120 -36 Td (7) Tj 60 0 Td (8) Tj 60 0 Td (9) Tj"),
       "1 2 3\n4 5\nRent\n6\n7 8 9"},
      {"three columns of numbers, as recognised in scans",
       Show("12 TL (1) Tj (2) ' (3) ' 30 24 Td (10) Tj (20) ' (30) ' 30 24 Td (11) Tj (21) ' (31) '"),
       "1 10 11\n2 20 21\n3 30 31"},
      {"two halves of a table beside each other, drawn row by row",
       Show(
           "(1) Tj 30 0 Td (10) Tj -30 -12 Td (2) Tj 30 0 Td (20) Tj -30 -12 Td (3) Tj 30 0 Td (30) Tj 60 24 Td (4) Tj "
           "30 0 Td (40) Tj -30 -12 Td (5) Tj 30 0 Td (50) Tj -30 -12 Td (6) Tj 30 0 Td (60) Tj"),
       "1 10\n2 20\n3 30\n4 40\n5 50\n6 60"},
      {"a statement drawn column by column, with places drawn in between",
       Show("12 TL (1/3) Tj (2/3) ' (3/3) ' (4/3) ' (5/3) ' 40 48 Td (Rent) Tj (Gas) ' (Pay) ' (Books) ' (Fee) ' "
            "60 48 Td (Bonn) Tj 0 -24 Td (Ulm) Tj 60 24 Td (9.50) Tj (8.10) ' (7.20) ' (6.00) ' (5.90) '"),
       "1/3 Rent Bonn 9.50\n2/3 Gas 8.10\n3/3 Pay Ulm 7.20\n4/3 Books 6.00\n5/3 Fee 5.90"},
      {"the same with letters behind the amounts",
       Show("12 TL (1/3) Tj (2/3) ' (3/3) ' (4/3) ' (5/3) ' 40 48 Td (Rent) Tj (Gas) ' (Pay) ' (Books) ' (Fee) ' "
            "60 48 Td (9.50 DR) Tj (8.10 CR) ' (7.20 CR) ' (6.00 DR) ' (5.90 DR) '"),
       "1/3 Rent 9.50 DR\n2/3 Gas 8.10 CR\n3/3 Pay 7.20 CR\n4/3 Books 6.00 DR\n5/3 Fee 5.90 DR"},
      {"the same with references below what was bought",
       Show("12 TL (1/3) Tj T* (2/3) ' T* (3/3) ' T* (4/3) ' T* (5/3) ' 40 96 Td (Rent) Tj (R1) ' (Gas) ' (R2) ' "
            "(Pay) ' (R3) ' (Books) ' (R4) ' (Fee) ' (R5) ' 60 108 Td (9.50) Tj T* (8.10) ' T* (7.20) ' T* (6.00) ' T* "
            "(5.90) '"),
       "1/3 Rent 9.50\nR1\n2/3 Gas 8.10\nR2\n3/3 Pay 7.20\nR3\n4/3 Books 6.00\nR4\n5/3 Fee 5.90\nR5"},
      {"a spreadsheet, which draws cells of two lines behind all others",
       Show("(A1) Tj 150 0 Td (2) Tj -150 -24 Td (B2) Tj 150 0 Td (5) Tj -100 35 Td (Black) Tj 0 -11 Td (mouse) Tj 0 "
            "-13 Td (White) Tj 0 -11 Td (cable) Tj"),
       "A1\nBlack\nmouse 2\nB2\nWhite\ncable 5"},
      {"the same with two columns and a single such cell",
       Show("(Paper) Tj 150 0 Td (4) Tj 0 -12 Td (31) Tj -150 -24 Td (Pens) Tj 150 0 Td (2) Tj -150 24 Td (Ink for) Tj "
            "0 -11 Td (the hall) Tj"),
       "Paper 4\nInk for\nthe hall\n31\nPens 2"},
      {"the same with rows of nothing but such cells, also at the end",
       Show(
           "(Party) Tj 80 0 Td (Address) Tj -80 -38 Td (Oak) Tj 0 26 Td (Hazel) Tj 0 -11 Td (Mills) Tj 80 11 Td (Long) "
           "Tj 0 -11 Td (Lane) Tj 0 -15 Td (Market) Tj 0 -11 Td (Square) Tj -80 -15 Td (River) Tj 0 -11 Td (Trade) Tj "
           "80 11 Td (Castle) Tj 0 -11 Td (Road) Tj"),
       "Party Address\nHazel\nMills\nLong\nLane\nOak Market\nSquare\nRiver\nTrade\nCastle\nRoad"},
      {"the same with a line that fills its cell",
       Show(
           "80 0 Td (Ann) Tj 0 -26 Td (Bob) Tj 0 -26 Td (Eve) Tj -80 52 Td (The roof is) Tj 0 -11 Td (mended) Tj 0 -15 "
           "Td (A lane to the) Tj 0 -11 Td (mill) Tj 0 -15 Td (Each house) Tj 0 -11 Td (gets a lamp) Tj"),
       "The roof is\nmended\nAnn\nA lane to the\nmill\nBob\nEach house\ngets a lamp\nEve"},
      {"amounts and their currency, which was printed before them",
       Show(
           "(EUR) Tj 0 -30 Td (EUR) Tj 0 -30 Td (EUR) Tj -33 60 Td (12.50) Tj 0 -30 Td (13.40) Tj 0 -30 Td (14.30) Tj"),
       "12.50 EUR\n13.40 EUR\n14.30 EUR"},
      {"headings of three tables that leave no room between them",
       Show("(Mail-in) Tj 0 -11 Td (votes) Tj 45 11 Td (Provision) Tj 21 -11 Td (al) Tj -66 -49 Td (Mail-in) Tj 0 -11 "
            "Td (votes) Tj 45 11 Td (Provision) Tj 21 -11 Td (al) Tj -66 -49 Td (Mail-in) Tj 0 -11 Td (votes) Tj 45 11 "
            "Td (Provision) Tj 21 -11 Td (al) Tj -66 -49 Td"),
       "Mail-in\nvotes\nProvision\nal\nMail-in\nvotes\nProvision\nal\nMail-in\nvotes\nProvision\nal"},
      {"rows of numbers behind the names of a form, which was drawn first",
       Show("(1. Wages) Tj 0 -30 Td (2. Rent) Tj 0 -30 Td (3. Fees) Tj 100 60 Td (10) Tj 60 0 Td (20) Tj -60 -30 Td "
            "(30) Tj 60 0 Td (40) Tj -60 -30 Td (50) Tj 60 0 Td (60) Tj"),
       "1. Wages 10 20\n2. Rent 30 40\n3. Fees 50 60"},
      {"the same below rows that have their names",
       Show("(Ann) Tj 100 0 Td (1) Tj 60 0 Td (10) Tj -160 -30 Td (Bob) Tj 100 0 Td (2) Tj 60 0 Td (20) Tj -160 -30 Td "
            "(Eve) Tj 100 0 Td (3) Tj 60 0 Td (30) Tj -160 -30 Td (Lee) Tj 0 -30 Td (Max) Tj 0 -30 Td (Zoe) Tj 0 -30 "
            "Td (Kim) Tj 100 90 Td (5) Tj 60 0 Td (50) Tj -60 -30 Td (6) Tj 60 0 Td (60) Tj -60 -30 Td (7) Tj 60 0 Td "
            "(70) Tj -60 -30 Td (8) Tj 60 0 Td (80) Tj"),
       "Ann 1 10\nBob 2 20\nEve 3 30\nLee 5 50\nMax 6 60\nZoe 7 70\nKim 8 80"},
      {"taxes below such rows, and then a note beside them",
       Show(
           "(Ann) Tj 130 0 Td (1) Tj 60 0 Td (10) Tj -190 -30 Td (Bob) Tj 130 0 Td (2) Tj 60 0 Td (20) Tj -60 -40 Td "
           "(5) Tj 60 0 Td (50) Tj -60 -15 Td (6) Tj 60 0 Td (60) Tj -60 -15 Td (7) Tj 60 0 Td (70) Tj -190 30 Td (Pay "
           "by bank) Tj 0 -15 Td (within ten days) Tj 0 -15 Td (Thank you) Tj"),
       "Ann 1 10\nBob 2 20\nPay by bank\nwithin ten days\nThank you\n5 50\n6 60\n7 70"},
      {"totals that were drawn from the right, below the last row of a table",
       Show("(Write-in) Tj 160 0 Td (5) Tj 30 0 Td (0.2%) Tj 0 -12 Td (100%) Tj -80 0 Td (Total) Tj 50 0 Td (25) Tj"),
       "Write-in 5 0.2%\nTotal 25 100%"},
      {"two halves of a table beside each other, drawn column by column, with the numbers of rows last",
       Show("12 TL 30 0 Td (Ann) Tj (Bo) ' (Cy) ' (Di) ' (Ed) ' 50 48 Td (61) Tj (42) ' (33) ' (24) ' (15) ' -80 48 Td "
            "(1) Tj (2) ' (3) ' (4) ' (5) ' 160 48 Td (Flo) Tj (Gus) ' (Hal) ' (Ida) ' (Jan) ' 50 48 Td (9) Tj (8) ' "
            "(7) ' (6) ' (5) ' -80 48 Td (6) Tj (7) ' (8) ' (9) ' (10) '"),
       "1 Ann 61\n2 Bo 42\n3 Cy 33\n4 Di 24\n5 Ed 15\n6 Flo 9\n7 Gus 8\n8 Hal 7\n9 Ida 6\n10 Jan 5"},
      {"a table drawn column by column, from below, whose cells overlap",
       Show("172 46 Td (Ab..) Tj 0 -15 Td (Cd..) Tj 0 -15 Td (Ef..) Tj 0 -16 Td (Gh..) Tj 28 0 Td (66,000) Tj "
            "18 16 Td (3,300) Tj -5 15 Td (22,000) Tj 0 16 Td (11,000) Tj -213 -1 Td (Ann) Tj 0 -15 Td (Bo) Tj "
            "0 -15 Td (Cy) Tj 0 -16 Td (Sum) Tj 125 0 Td (122) Tj 10 16 Td (0) Tj 0 15 Td (0) Tj 0 16 Td (0) Tj "
            "45 -47 Td (11) Tj 5 16 Td (0) Tj 0 15 Td (0) Tj 0 16 Td (0) Tj"),
       "Ann 0 Ab.. 0 11,000\nBo 0 Cd.. 0 22,000\nCy 0 Ef.. 0 3,300\nSum 122 Gh.. 66,000 11"},
      {"an address beside totals, drawn column by column, which are no table",
       Show("(Ann Lee) Tj 0 -15 Td (High Street) Tj 0 -15 Td (Leeds) Tj 140 30 Td (Net) Tj 0 -15 Td (Tax) Tj 0 -15 Td "
            "(Total) Tj 100 30 Td (10.00) Tj 6 -15 Td (1.90) Tj -6 -15 Td (11.90) Tj"),
       "Ann Lee\nHigh Street\nLeeds\nNet 10.00\nTax 1.90\nTotal 11.90"},
      {"a longer address beside labels and numbers, drawn in the same way",
       Show(
           "(Ann Lee) Tj 0 -15 Td (Lee & Sons) Tj 0 -15 Td (High Street) Tj 0 -15 Td (Leeds) Tj 0 -15 Td (England) Tj "
           "140 60 Td (Bill:) Tj 0 -15 Td (Order:) Tj 0 -15 Td (Date:) Tj 0 -15 Td (Due:) Tj 0 -15 Td (Page:) Tj 60 60 "
           "Td (4711) Tj 0 -15 Td (815) Tj 0 -15 Td (4.5.26) Tj 0 -15 Td (9.5.26) Tj 0 -15 Td (1) Tj"),
       "Ann Lee\nLee & Sons\nHigh Street\nLeeds\nEngland\nBill: 4711\nOrder: 815\nDate: 4.5.26\nDue: 9.5.26\nPage: 1"},
      {"a table of three rows that was drawn column by column",
       Show("(A1) Tj 0 -15 Td (B2) Tj 0 -15 Td (C3) Tj 40 30 Td (Paper) Tj 0 -15 Td (Ink) Tj 0 -15 Td (Pens) Tj 100 30 "
            "Td (10.00) Tj 6 -15 Td (2.50) Tj -6 -15 Td (31.20) Tj"),
       "A1 Paper 10.00\nB2 Ink 2.50\nC3 Pens 31.20"},
      {"the same with the numbers of rows, level with the last lines",
       Show("(1.) Tj 150 0 Td (2) Tj -150 -24 Td (2.) Tj 150 0 Td (5) Tj -120 35 Td (Black) Tj 0 -11 Td (mouse) Tj 0 "
            "-13 Td (White) Tj 0 -11 Td (cable) Tj"),
       "1.\nBlack\nmouse 2\n2.\nWhite\ncable 5"},
      {"the same with names of two lines, in rows that are far apart",
       Show("(Plain) Tj 120 0 Td (Shop) Tj 60 0 Td (5) Tj -60 -48 Td (Market) Tj 60 0 Td (9) Tj -60 -48 Td (Green) Tj "
            "60 0 Td (7) Tj -180 60 Td (A tale) Tj 0 -12 Td (of a cat) Tj 0 -36 Td (Two dogs) Tj 0 -12 Td (in cars) "
            "Tj"),
       "Plain Shop 5\nA tale\nof a cat Market 9\nTwo dogs\nin cars Green 7"},
      {"the same between a footer that was drawn first and a note",
       Show("0 -150 Td (Page 1) Tj 60 150 Td (cup) Tj 60 0 Td (5) Tj -60 -26 Td (pen) Tj 60 0 Td (9) Tj -60 -26 Td "
            "(ink) Tj 60 0 Td (7) Tj -120 52 Td (Ann) Tj 0 -12 Td (Lee) Tj 0 -14 Td (Bob) Tj 0 -12 Td (Ross) Tj 0 -14 "
            "Td (Eve) Tj 0 -12 Td (Wolf) Tj 0 -24 Td (All prices are) Tj 0 -12 Td (without tax.) Tj"),
       "Ann\nLee\ncup 5\nBob\nRoss\npen 9\nEve\nWolf\nink 7\nAll prices are\nwithout tax.\nPage 1"},
      {"the same with telephone numbers, level with others at their second line",
       Show("(854) Tj 80 0 Td (35 18) Tj -80 -26 Td (764) Tj 80 0 Td (75 83) Tj -80 -26 Td (904) Tj 80 0 Td (66 35) Tj "
            "-60 64 Td (49 68) Tj 0 -12 Td (829-4) Tj 0 -14 Td (49 70) Tj 0 -12 Td (570-6) Tj 0 -14 Td (49 92) Tj 0 "
            "-12 Td (113-5) Tj"),
       "854\n49 68\n829-4 35 18\n764\n49 70\n570-6 75 83\n904\n49 92\n113-5 66 35"},
      {"the same beside dates, one of which has nothing beside it",
       Show(
           "0 -200 Td (Page 1) Tj 0 200 Td (7.3.2024) Tj 60 0 Td (cup) Tj -60 -26 Td (3.11.2024) Tj 0 -14 Td "
           "(5.7.2019) "
           "Tj 0 -14 Td (6.6.2022) Tj 60 0 Td (ink) Tj -60 -26 Td (1.2.2023) Tj 60 66 Td (a long) Tj 0 -12 Td (pen) Tj "
           "0 -42 Td (a red) Tj 0 -12 Td (hat) Tj"),
       "7.3.2024 cup\n3.11.2024\na long\npen\n5.7.2019\n6.6.2022 ink\n1.2.2023\na red\nhat\nPage 1"},
      {"the same with cells of one line, in two scripts",
       Show("(A1) Tj 150 0 Td (2) Tj -150 -12 Td (B2) Tj 150 0 Td (5) Tj -150 -12 Td (C3) Tj 50 0 Td (Cloth) Tj 100 0 "
            "Td (7) Tj -100 24 Td (Mouse) Tj 0 -12 Td (Cable) Tj"),
       "A1 Mouse 2\nB2 Cable 5\nC3 Cloth 7"},
      {"the same from right to left, whose cells run from left to right",
       Show(
           "/H 10 Tf (12.50) Tj 0 -12 Td (7.20) Tj 0 -12 Td (3.10) Tj 100 24 Td (cba Ok) Tj 0 -12 Td (ba Ok) Tj 12 -12 "
           "Td (cba) Tj -12 0 Td (5 ) Tj 30 0 Td (%) Tj"),
       "אבג Ok 12.50\nאב Ok 7.20\nאבג 5% 3.10"},
      {"two columns of text whose paragraphs end level with each other, like such cells",
       Show("(The rent is) Tj 0 -12 Td (due in May) Tj 0 -24 Td (and the heat) Tj 0 -30 Td (in winter too) Tj 0 -12 Td "
            "(if it is cold) Tj 150 90 Td (or so they say) Tj 0 -36 Td (It may end) Tj 0 -12 Td (in the fall) Tj 0 -18 "
            "Td (Cats may stay) Tj 0 -12 Td (in the yard) Tj"),
       "The rent is\ndue in May\nand the heat\nin winter too\nif it is cold\nor so they say\nIt may end\nin the "
       "fall\nCats may stay\nin the yard"},
      {"a list whose items begin with fractions",
       Show("(1.) Tj 19.5 8.15 Td (d) Tj -3.5 -16.3 Td (dx) Tj 17 8.15 Td (f\\(x\\)) Tj -33 -36 Td (2.) Tj 19.5 0 Td "
            "(all) Tj"),
       "1.\nd\ndx\nf(x)\n2. all"},
      {"a list whose numbers are drawn behind all text",
       Show("(Pay) Tj 0 -12 Td (Sign) Tj 0 -12 Td (Thanks) Tj -20 24 Td (1.) Tj 0 -12 Td (2.) Tj"),
       "1. Pay\n2. Sign\nThanks"},
      {"the same from right to left",
       Show("/H 10 Tf (cba cba) Tj 0 -12 Td (cba cab) Tj 48 12 Td (1. ) Tj 0 -12 Td (2. ) Tj"),
       "1. אבג אבג\n2. באג אבג"},
      {"items whose numbers browsers draw first, level with a line in their middle",
       Show(
           "(1.) Tj 30 12 Td (Pay the rent) Tj 0 -12 Td (in advance) Tj 0 -12 Td (each month) Tj -30 -24 Td (2.) Tj 30 "
           "12 Td (Sign it) Tj 0 -12 Td (in blue ink) Tj 0 -12 Td (on paper) Tj"),
       "1.\nPay the rent\nin advance\neach month\n2.\nSign it\nin blue ink\non paper"},
      {"a long answer of this kind, and two in one row",
       Show("(Damage: ________) Tj 0 -12 Td (________________) Tj 0 -30 Td (Town: ____ Date: ____) Tj 36 0 Td (Rome) "
            "Tj 66 0 "
            "Td (3.5.) Tj -54 42 Td (the lamp) Tj -48 -12 Td (broke today) Tj"),
       "Damage: ________\n________________\nthe lamp\nbroke today\nTown: ____ Date: ____ Rome 3.5."},
      {"answers that are typed into a form, and drawn behind all text",
       Show("(Name: ________) Tj 0 -12 Td (Town: ________) Tj 0 -30 Td (Thanks) Tj 42 43 Td (Anna) Tj 0 -12 Td (Rome) "
            "Tj"),
       "Name: ________ Anna\nTown: ________ Rome\nThanks"},
      {"answers in a sentence, which stays whole, and behind questions in small letters",
       Show("(Ann rents ____ rooms to the ten-) Tj 0 -12 Td (ant for ____ euros.) Tj 0 -30 Td (name ____ ) Tj 0 -12 Td "
            "(town ____) Tj 32 12 Td (Bob) Tj 0 -12 Td (Rome) Tj 30 54 Td (two) Tj -12 -12 Td (few) Tj"),
       "Ann rents ____ rooms to the tenant for ____ euros.\ntwo\nfew\nname ____ Bob\ntown ____ Rome"},
      {"answers amid the items of a list",
       Show("(a\\) flat of ____ rooms) Tj 0 -12 Td (b\\) rent of ____ euros) Tj 0 -30 Td (Thanks) Tj 70 43 Td (two) Tj "
            "0 -12 Td (few) Tj"),
       "a) flat of ____ rooms two\nb) rent of ____ euros few\nThanks"},
      {"numbers of lines, which are no footnotes",
       Show("(The court finds) Tj 0 -12 Td (that you owe it) Tj 0 -12 Td (to pay the rent) Tj 0 -12 Td (and the fees) "
            "Tj "
            "/F 6 Tf -20 38 Td (1) Tj 0 -12 Td (2) Tj 0 -12 Td (3) Tj 0 -12 Td (4) Tj"),
       "1\n2\n3\n4\nThe court finds\nthat you owe it\nto pay the rent\nand the fees"},
      {"footnotes in small letters, which are no lines of a text",
       Show("(net price) Tj 0 -12 Td (as of May 2026) Tj 0 -12 Td (per person) Tj 0 -12 Td (see our price list) Tj /F "
            "6 Tf "
            "-12 "
            "39 Td (1) Tj 0 -12 Td (2) Tj 0 -12 Td (3) Tj 0 -12 Td (4) Tj"),
       "1\nnet price\n2\nas of May 2026\n3\nper person\n4\nsee our price list"},
      {"footnotes whose raised numbers are drawn behind all text",
       Show(
           "(b\\)) Tj 24 0 Td (The rent is due) Tj 0 -12 Td (in advance) Tj 0 -18 Td (as of May) Tj 0 -12 Td (in euros "
           "only) Tj /F 6 Tf -24 16 Td (1) Tj 0 -12 Td (2) Tj"),
       "b) The rent is due\nin advance\n1\nas of May\n2\nin euros only"},
      {"the same with the others at the top, and such cells in the last column",
       Show("(A1) Tj 50 0 Td (2) Tj -50 -24 Td (B2) Tj 50 0 Td (5) Tj 50 24 Td (Black) Tj 0 -11 Td (mouse) Tj 0 -13 Td "
            "(White) Tj 0 -11 Td (cable) Tj"),
       "A1 2 Black\nmouse\nB2 5 White\ncable"},
      {"the same with numbers that stand closer to the next cell than words to each other",
       Show("(1) Tj 90 0 Td (Ann) Tj -90 -24 Td (2) Tj 90 0 Td (Bob) Tj -82 35 Td (Black) Tj 0 -11 Td (mouse) Tj 0 -13 "
            "Td (White) Tj 0 -11 Td (cable) Tj"),
       "1\nBlack\nmouse Ann\n2\nWhite\ncable Bob"},
      {"the same drawn row by row",
       Show("(1) Tj 8 11 Td (Black) Tj 0 -11 Td (mouse) Tj 82 0 Td (Ann) Tj -90 -24 Td (2) Tj 8 11 Td (White) Tj 0 -11 "
            "Td "
            "(cable) Tj 82 0 Td (Bob) Tj"),
       "1\nBlack\nmouse Ann\n2\nWhite\ncable Bob"},
      {"a sentence that ends in a font whose letters stand higher, drawn before the others",
       "BT /U 10 Tf 86 197.6 Td (If so, tell) Tj /F 10 Tf -66 2.4 Td (Any income?) Tj 0 -12 Td (Sign here) Tj ET",
       "Any income? If so, tell\nSign here"},
      {"contents whose numbers of pages are drawn last, and a little higher",
       Show("(Aims) Tj 0 -18 Td (Risks) Tj 0 -18 Td (Costs) Tj 90 39.5 Td (3) Tj 0 -18 Td (5) Tj 0 -18 Td (8) Tj"),
       "Aims\n3\nRisks\n5\nCosts\n8"},
      {"values of an invoice drawn before their labels, one of them in two lines",
       Show("90 0 Td (3 May) Tj 0 -12 Td (Ann Lee) Tj 0 -12 Td (Rome) Tj 0 -12 Td (none) Tj -90 36 Td (Date:) Tj 0 -12 "
            "Td (To:) Tj 0 -24 Td (Terms:) Tj"),
       "Date: 3 May\nTo: Ann Lee\nRome\nTerms: none"},
      {"the same without colons, in rows far from each other, whose values end below each other",
       Show("(Issued) Tj 0 -24 Td (Order) Tj 0 -24 Td (Net) Tj 120 48 Td (3 May 24) Tj 24 -24 Td (A7-2) Tj 6 -24 Td "
            "(9.5) Tj"),
       "Issued 3 May 24\nOrder A7-2\nNet 9.5"},
      {"totals of votes that stand farther to the right than names, drawn from below",
       ShowTwice(
           "130 0 Td (7) Tj 60 0 Td (5) Tj -190 0 Td (YES) Tj 130 -10 Td (3) Tj 60 0 Td (4) Tj -190 0 Td (NO) Tj "
           "56 -26 Td (Under votes:) Tj 4 12 Td (Over votes:) Tj 70 0 Td (0) Tj 0 -12 Td (1) Tj 60 12 Td (2) Tj 0 "
           "-12 Td (6) Tj -190 -24 Td "),
       "YES 7 5\nNO 3 4\nOver votes: 0 2\nUnder votes: 1 6\nYES 7 5\nNO 3 4\nOver votes: 0 2\nUnder votes: 1 6"},
      {"names of two tables side by side that were drawn behind all of their numbers",
       Show(
           "/F 6 Tf 100 0 Td (38) Tj 30 0 Td (37%) Tj 140 0 Td (84) Tj 30 0 Td (36%) Tj -200 -12 Td (36) Tj 30 0 Td "
           "(36%) Tj 140 0 Td (72) Tj 30 0 Td (31%) Tj -200 -12 Td (75) Tj 30 0 Td (73%) Tj 140 0 Td (15) Tj 30 0 Td "
           "(67%) Tj -300 24 Td (Mail) Tj 0 -12 Td (Booth) Tj 0 -12 Td (Total) Tj 170 24 Td (Mail) Tj 0 -12 Td (Booth) "
           "Tj 0 -12 Td (Total) Tj"),
       "Mail 38 37% Mail 84 36%\nBooth 36 36% Booth 72 31%\nTotal 75 73% Total 15 67%"},
      {"a text between two columns that were drawn row by row",
       Show("/F 6 Tf (Pay) Tj 230 0 Td (95) Tj -230 -12 Td (Tax) Tj 230 0 Td (20) Tj -230 -12 Td (Sum) Tj 230 0 Td "
            "(75) Tj -190 24 Td (Tell the office about) Tj 0 -12 Td (any mistake within) Tj 0 -12 Td (fourteen days.) "
            "Tj"),
       "Pay\nTax\nSum\nTell the office about\nany mistake within\nfourteen days.\n95\n20\n75"},
      {"names as wide as a text that end below each other, between cells",
       Show("/F 6 Tf (64) Tj 160 0 Td (47) Tj -160 -12 Td (57) Tj 160 0 Td (84) Tj -160 -12 Td (27) Tj 160 0 Td "
            "(92) Tj -160 -12 Td (43) Tj 160 0 Td (25) Tj -122 36 Td (Absentee and by mail) Tj 3 -12 Td (Early "
            "at the booths) Tj 15 -12 Td (On election day) Tj -11 -12 Td (Total of all votes) Tj"),
       "64 Absentee and by mail 47\n57 Early at the booths 84\n27 On election day 92\n43 Total of all votes 25"},
      {"names drawn last, some of them beside what they have in common",
       Show("/F 6 Tf (Judge) Tj 150 0 Td (5) Tj 20 0 Td (6) Tj -170 -12 Td (Four years) Tj 150 0 Td (2) Tj 20 0 "
            "Td (3) Tj -170 -12 Td (Vote for one) Tj 150 0 Td (1) Tj 20 0 Td (4) Tj -20 -12 Td (8) Tj 20 0 Td "
            "(9) Tj -20 -12 Td (7) Tj 20 0 Td (0) Tj -100 0 Td (Tim Lee) Tj 0 12 Td (Di Ray) Tj 0 36 Td (Ann "
            "Day) Tj 0 -12 Td (Bo Kay) Tj 0 -12 Td (Cy Fox) Tj"),
       "Judge Ann Day 5 6\nFour years Bo Kay 2 3\nVote for one Cy Fox 1 4\nDi Ray 8 9\nTim Lee 7 0"},
      {"totals that were drawn column by column below others",
       ShowTwice("60 0 Td (Cast votes:) Tj 70 0 Td (9) Tj 60 0 Td (8) Tj -130 -12 Td (Over votes:) Tj 0 -12 Td (Under "
                 "votes:) Tj 70 12 Td (0) Tj 0 -12 Td (1) Tj 60 12 Td (2) Tj 0 -12 Td (6) Tj -190 -24 Td "),
       "Cast votes: 9 8\nOver votes: 0 2\nUnder votes: 1 6\nCast votes: 9 8\nOver votes: 0 2\nUnder votes: 1 6"},
      {"answers to choose from behind their questions, drawn column by column",
       Show("(Smoker:) Tj 0 -12 Td (Class:) Tj 0 -12 Td (Driver:) Tj 90 24 Td (Yes) Tj 0 -24 Td (Yes) Tj 40 24 Td (No) "
            "Tj 0 -24 Td (No) Tj"),
       "Smoker: Yes No\nClass:\nDriver: Yes No"},
      {"a text beside a form",
       Show("(Name:) Tj 0 -12 Td (Town:) Tj 0 -12 Td (Date:) Tj 90 24 Td (Please write by hand) Tj 0 -12 Td (in large "
            "letters and) Tj 0 -12 Td (send it to us.) Tj"),
       "Name:\nTown:\nDate:\nPlease write by hand\nin large letters and\nsend it to us."},
      {"an address beside another one that ends at the margin",
       Show(
           "(Ann Lee) Tj 0 -12 Td (Old House) Tj 0 -12 Td (Leeds) Tj 120 24 Td (1 Mill Road) Tj 0 -12 Td (1010 Vienna) "
           "Tj -18 -12 Td (Tel. 12 34 567) Tj"),
       "Ann Lee\nOld House\nLeeds\n1 Mill Road\n1010 Vienna\nTel. 12 34 567"},
      {"numbers with their own names beside an address",
       Show("(Ann Lee) Tj 0 -12 Td (Mill Road) Tj 0 -12 Td (Leeds) Tj 120 24 Td (3 May 2024) Tj 0 -12 Td (Tel. 12345) "
            "Tj "
            "-24 -12 Td (Fax 1234567890) Tj"),
       "Ann Lee\nMill Road\nLeeds\n3 May 2024\nTel. 12345\nFax 1234567890"},
      {"lines of text that end with colons, beside another column",
       Show("(He said this:) Tj 0 -12 Td (She said so:) Tj 150 12 Td (Now it) Tj 0 -12 Td (Is up to) Tj 0 -12 Td (Us "
            "all) Tj 0 -12 Td (And to) Tj 0 -12 Td (Them) Tj"),
       "He said this:\nShe said so:\nNow it\nIs up to\nUs all\nAnd to\nThem"},
      {"two names above each other, and their numbers",
       Show("(Over:) Tj 0 -12 Td (Under:) Tj 90 12 Td (0) Tj 40 0 Td (1.5%) Tj -40 -12 Td (4) Tj 40 0 Td (2.1%) Tj"),
       "Over: 0 1.5%\nUnder: 4 2.1%"},
      {"a row below a heading whose numbers are drawn before its name",
       Show("(Vote for one of these) Tj 100 -12 Td (4) Tj 40 0 Td (9%) Tj -140 0 Td (Bob) Tj"),
       "Vote for one of these\nBob 4 9%"},
      {"two amounts drawn between their names",
       Show("(Total) Tj 90 0 Td (9.50) Tj 0 -12 Td (8.50) Tj -90 0 Td (Paid) Tj"), "Total 9.50\nPaid 8.50"},
      {"three amounts, each drawn before its name but for the first",
       Show("(Voters) Tj 90 0 Td (37) Tj 0 -12 Td (69) Tj -90 0 Td (Votes) Tj 90 -12 Td (0) Tj -90 0 Td (Blank) Tj 0 "
            "-12 "
            "Td (Turnout) Tj 90 0 Td (76%) Tj"),
       "Voters 37\nVotes 69\nBlank 0\nTurnout 76%"},
      {"a name of two lines beside two rows",
       Show("(Forest) Tj 0 -12 Td (Road) Tj 90 12 Td (161) Tj 40 0 Td (County) Tj -40 -12 Td (162) Tj 40 0 Td (Garden) "
            "Tj"),
       "Forest\nRoad\n161 County\n162 Garden"},
      {"numbers in two columns",
       Show("(11) Tj 0 -12 Td (12) Tj 0 -12 Td (13) Tj 90 24 Td (14) Tj 0 -12 Td (15) Tj 0 -12 Td (16) Tj"),
       "11\n12\n13\n14\n15\n16"},
      {"a sentence with names in other letters between wide blanks",
       Show("(profile.release) Tj 100 0 Td (does not enable) Tj -100 -12 Td (overflow-checks) Tj 100 0 Td (by default) "
            "Tj"),
       "profile.release does not enable\noverflow-checks by default"},
      {"a table of single words in small letters",
       Show("(a.c) Tj 150 0 Td (e6a) Tj -150 -12 Td (b.c) Tj 150 0 Td (f5c) Tj -150 -12 Td (c.c) Tj 150 0 Td (af3) Tj"),
       "a.c e6a\nb.c f5c\nc.c af3"},
      {"a table of names and versions in small letters",
       Show("(python 3) Tj 100 0 Td (is a language) Tj -100 -12 Td (flask 2) Tj 100 0 Td (serves web pages) Tj"),
       "python 3 is a language\nflask 2 serves web pages"},
      {"a name and a telephone number of two lines each, in a table that was drawn row by row",
       Show("(Ann Lee) Tj 50 0 Td (30) Tj 50 0 Td (5) Tj -100 -20 Td (Bob) Tj 0 -12 Td (Ross) Tj 50 12 Td (+49 40) Tj "
            "0 -12 Td (9876-5) Tj 50 6 Td (7) Tj"),
       "Ann Lee 30 5\nBob\nRoss\n+49 40\n9876-5\n7"},
      {"addresses and telephone numbers of two lines each, drawn cell by cell and without blanks",
       Show(
           "(Ann Lee) Tj 90 0 Td (1 Mill Road) Tj 0 -12 Td (21525 Ghent) Tj 100 12 Td [(+91)-300(178)-300(186)] TJ 0 "
           "-12 "
           "Td [(+81)-300(920)-300(563)] TJ -190 -14 Td (Bob Ross) Tj 90 0 Td (26 High Road) Tj 0 -12 Td (72243 Malmo) "
           "Tj 100 12 Td [(+57)-300(589)-300(867)] TJ 0 -12 Td [(+43)-300(894)-300(763)] TJ -190 -14 Td (Eve Wolf) Tj "
           "90 0 Td (17 Park Road) Tj 0 -12 Td (76334 Bergen) Tj 100 12 Td [(+93)-300(534)-300(702)] TJ 0 -12 Td "
           "[(+85)-300(846)-300(506)] TJ"),
       "Ann Lee 1 Mill Road\n21525 Ghent\n+91 178 186\n+81 920 563\nBob Ross 26 High Road\n72243 Malmo\n+57 589 "
       "867\n+43 894 763\nEve Wolf 17 Park Road\n76334 Bergen\n+93 534 702\n+85 846 506"},
      {"names and their amounts, two and two",
       Show("(Ann Lee) Tj 0 -12 Td (Bob Ross) Tj 70 12 Td (1 250) Tj 0 -12 Td (-8.50) Tj -70 -30 Td (Eve Wolf) Tj 0 "
            "-12 Td (Kim Hall) Tj 70 12 Td (41.2%) Tj 0 -12 Td (7) Tj -70 -30 Td (Tom Ford) Tj 0 -12 Td (Zoe Bell) Tj "
            "70 12 Td (12) Tj 0 -12 Td (9) Tj"),
       "Ann Lee 1 250\nBob Ross -8.50\nEve Wolf 41.2%\nKim Hall 7\nTom Ford 12\nZoe Bell 9"},
      {"a heading of two lines right beside the next one",
       Show("(Item) Tj 60 0 Td (Price) Tj 0 -12 Td (total) Tj 32 12 Td (Share) Tj -92 -30 Td (Cat) Tj 60 0 Td (12) Tj "
            "32 0 Td (9) Tj"),
       "Item Price\ntotal\nShare\nCat 12 9"},
      {"cells of three lines before those of two, level with their middle",
       Show("(Start) Tj 60 6 Td (spring) Tj 0 -12 Td (table) Tj -60 -20 Td (Come) Tj 0 -12 Td (to the) Tj 0 -12 Td "
            "(office) Tj 60 18 Td (summer) Tj 0 -12 Td (bridge) Tj 60 12 Td (Dirk) Tj 0 -12 Td (Ross) Tj"),
       "Start\nspring\ntable\nCome\nto the\noffice\nsummer\nbridge\nDirk\nRoss"},
      {"cells of several lines, drawn one by one",
       Show("(the cell) Tj 0 -12 Td (on the left) Tj 75 12 Td (the cell) Tj 0 -12 Td (beside it) Tj"),
       "the cell\non the left\nthe cell\nbeside it"},
      {"a footer drawn first", Show("0 -150 Td (7) Tj 0 150 Td (text) Tj"), "text\n7"},
      {"text in other directions", Show("(right) Tj 0 1 -1 0 100 60 Tm (up) Tj -1 0 0 -1 190 100 Tm (down) Tj"),
       "right\nup\ndown"},
      {"letters along a curve",
       Show("(it) Tj 0.766 0.643 -0.643 0.766 100 100 Tm (r) Tj 0.94 0.342 -0.342 0.94 104.6 103.9 Tm (o) Tj 1 0 0 1 "
            "110.2 105.9 Tm (u) Tj "
            "0.94 -0.342 0.342 0.94 116.2 105.9 Tm (n) Tj 0.766 -0.643 0.643 0.766 121.9 103.9 Tm (d) Tj"),
       "it\nround"},
      {"Japanese drawn down, letter by letter, around letters that lie on their side and a number that stands upright",
       Show(DrawDown({u"山", u"田"}) + "0 -1 1 0 20.7 193.28 Tm /F 6 Tf (ab) Tj 1 0 0 1 20 180.8 Tm /F 10 Tf " +
            DrawDown({u"花", u"子"}) + "/F 5 Tf (12) Tj 0 -6 Td /F 10 Tf " + DrawDown({u"号"}) + "1 0 0 1 4 200 Tm " +
            DrawDown({u"太", u"郎"})),
       "山田ab花子12号\n太郎"},
      {"brackets that share a cell there",
       Show(DrawDown({u"山", u"田", u"」"}) + "0 3 Td " + DrawDown({u"「", u"花", u"子"})), "山田」「花子"},
      {"the same in a vertical font",
       Show("/J 10 Tf <5C717530> Tj 0 -1 1 0 16.2 180 Tm /F 10 Tf (ab) Tj 1 0 0 1 14 159.2 Tm (12) Tj 1 0 0 1 20 158 "
            "Tm /J 10 Tf <53F7> Tj"),
       "山田ab12号"},
      {"a label drawn down beside a table",
       Show(DrawDown({u"山", u"田"}) + "16 12 Td (in a table) Tj 0 -12 Td (of two) Tj"), "山田\nin a table\nof two"},
      {"letters of a vertical font, drawn side by side", Show("/V 10 Tf <002D> Tj 6 0 Td <004C> Tj 6 0 Td <0050> Tj"),
       "Jim"},
      {"mirrored twice", "1 0 0 -1 0 400 cm BT /F 1 Tf 10 0 0 -10 20 200 Tm (two words) Tj ET", "two words"},
      {"from right to left, drawn as seen", Show("/H 10 Tf (cb a 12) Tj"), "12 \xD7\x90 \xD7\x91\xD7\x92"},
      {"rows of a table that is read from the right, with more digits than letters",
       Show("/H 10 Tf 200 0 Td (ba) Tj -70 0 Td (12.10) Tj -70 0 Td (500.00) Tj 140 -30 Td (ca) Tj -70 0 Td (13.11) Tj "
            "-70 0 Td (700.00) Tj"),
       "אב 12.10 500.00\nאג 13.11 700.00"},
      {"from right to left, drawn as read", Show("/H 10 Tf 30 0 Td (a) Tj -6 0 Td (b) Tj -6 0 Td (c) Tj"),
       "\xD7\x90\xD7\x91\xD7\x92"},
      {"from right to left, with marks, drawn as seen", Show("/H 10 Tf (cbPa) Tj"), "אָבג"},
      {"from right to left, with marks, drawn as read",
       Show("/H 10 Tf 30 0 Td [(a) 300 (P) 900 (b) 300 (P) 900 (c)] TJ"), "אָבָג"},
      {"from right to left, recognised: mirrored, drawn as read", Show("/H 10 Tf -1 0 0 1 90 200 Tm (aPbc ab 12) Tj"),
       "אָבג אב 12"},
      {"a Latin name in a line from right to left that was recognised",
       Show("3 Tr /H 10 Tf -1 0 0 1 200 200 Tm (abc abc abc ) Tj 1 0 0 1 74 200 Tm (old ) Tj 24 0 Td (house ) Tj -1 0 "
            "0 1 "
            "68 200 Tm (ab) Tj 0 -20 Td (abc) Tj"),
       "אבג אבג אבג old house אב\nאבג"},
      {"a letter within the one before", Show("/H 10 Tf 30 0 Td [(b) 600 (A) 600 (c)] TJ"), "באג"},
      {"a letter that reaches over a blank", Show("/H 10 Tf (c) Tj /H 3 Tf ( ) Tj /H 10 Tf [250 (ba)] TJ"), "אב ג"},
      {"a label from left to right", Show("(No: ) Tj 24 0 Td /H 10 Tf (cba) Tj"), "No: אבג"},
      {"a label from right to left", Show("(Dr No ) Tj 36 0 Td /H 10 Tf (:cba) Tj"), "אבג: Dr No"},
      {"brackets drawn as seen", Show("(No ) Tj 18 0 Td /H 10 Tf (cba \\(ba\\)) Tj"), "(אב) אבג No"},
      {"numbers among text from right to left", Show("/H 10 Tf (cb 7% a 1.5 \\(2\\) od) Tj"), "od (2) 1.5 א 7% בג"},
      {"a formula in text from right to left", Show("/H 10 Tf (cba F\\(0; -1\\) = 2 ba) Tj"), "אב F(0; -1) = 2 אבג"},
      {"amounts and code on lines of their own among text from right to left",
       Show("/H 10 Tf (a) Tj 0 -20 Td (\\)1.5\\( \\)2\\() Tj 0 -20 Td (\\).on\\() Tj"), "א\n(1.5) (2)\n).on("},
      {"brackets that are no pairs among text from right to left",
       Show("/H 10 Tf (a) Tj 0 -20 Td (\\)else\\( ]0,1[ 2\\)3\\() Tj"), "א\n)else( ]0,1[ 2)3("},
      {"telephone numbers and ages among text from right to left",
       Show("/H 10 Tf (b +972 50 123 a) Tj 0 -20 Td (b +18 a) Tj"), "א +972 50 123 ב\nא 18+ ב"},
      {"numbers behind Arabic letters, whose parts go on to the left",
       Show("/H 10 Tf (%14 887-021 1/2 ) Tj /Span <</ActualText <FEFF0627>>> BDC (a) Tj EMC"), "ا 1/2 021-887 14%"},
      {"numbers with Arabic signs", Show("/H 10 Tf (1) Tj /Span <</ActualText <FEFF066B>>> BDC (.) Tj EMC (5 a) Tj"),
       "א 1٫5"},
      {"the end of a paragraph from right to left, in other letters",
       Show("/H 10 Tf (a cb ab) Tj 18 0 Td 0 -12 Td (.\\(no) Tj"), "בא בג א\nno)."},
      {"signs that a font lacks, drawn after its letters",
       Show("/H 10 Tf 6 0 Td [(c) -600 (b) -600 (a)] TJ -6 0 Td [(.) -600 (.) -600 (.)] TJ"), "א.ב.ג."},
      {"vowel signs between letters that stand apart, drawn as seen", Show("/H 10 Tf [(cP) -80 (b) -80 (Pa)] TJ"),
       "אָבָג"},
      {"parts of a line from right to left, far from each other",
       Show("/H 10 Tf (cba cba cba cba) Tj 0 -12 Td [(c) -1500 (ba)] TJ"), "אבג אבג אבג אבג\nאב ג"},
      {"wide gaps in the first line of a paragraph from right to left, too",
       Show("/H 10 Tf [(c) -1500 (b) -1500 (a)] TJ 0 -12 Td (cba cba cba) Tj"), "א ב ג\nאבג אבג אבג"},
      {"a name between words from right to left", Show("/H 10 Tf (ba ovum testing ovum cb) Tj"),
       "בג ovum testing ovum אב"},
      {"a sign before the first word of a line from right to left", Show("/H 10 Tf (3.4.2024 cb a.) Tj"),
       "א בג 3.4.2024."},
      {"a telephone number in a cell of its own",
       Show("/H 10 Tf (a) Tj 0 -40 Td (972-54-1234567+) Tj 0 -40 Td (18+) Tj"), "א\n+972-54-1234567\n18+"},
      {"numbers on lines of their own among text from right to left",
       Show("/H 10 Tf (cba) Tj 0 -30 Td (12:00 - 10:00) Tj 0 -30 Td (31.12.2024 - 1.2.2024) Tj 0 -30 Td (.1 ]7[) Tj 0 "
            "-30 "
            "Td (%14 3.5%- 1,200.5+ 18+) Tj 0 -30 Td (4567 123 50 972+) Tj 0 -30 Td (555-1234 \\(03\\)) Tj"),
       "אבג\n10:00 - 12:00\n1.2.2024 - 31.12.2024\n1. [7]\n14% -3.5% +1,200.5 18+\n+972 50 123 4567\n(03) 555-1234"},
      {"years and weights in such lines", Show("/H 10 Tf (cba) Tj 0 -30 Td (2018\2262015) Tj 0 -30 Td (cba 3.5 kg) Tj"),
       "אבג\n2015–2018\n3.5 kg אבג"},
      {"cells and parts of a name in such lines, drawn from the right",
       Show("/H 10 Tf (cba cba cba) Tj /F 10 Tf 30 -30 Td (No-2) Tj -30 0 Td (1800 ) Tj 30 -30 Td (55) Tj -30 0 Td "
            "(Late ) Tj"),
       "אבג אבג אבג\nNo-2 1800\nLate 55"},
      {"a double name from right to left that the end of a line parts",
       Show("/H 10 Tf (-cba cba) Tj 0 -12 Td (.ba cba) Tj"), "אבג אבג-אבג אב."},
      {"a page number that was drawn part by part from the right",
       Show("/H 10 Tf (cba) Tj 24 -30 Td (-) Tj -12 0 Td (2 ) Tj -6 0 Td ( ) Tj -6 0 Td (-) Tj"), "אבג\n- 2 -"},
      {"a score that was drawn so, and a sum",
       Show("/H 10 Tf (cba) Tj 24 -30 Td (3) Tj -12 0 Td (-) Tj -12 0 Td (1) Tj 0 -30 Td (7 - 2 = 5) Tj"),
       "אבג\n3 - 1\n7 - 2 = 5"},
      {"lists of Latin names among text from right to left",
       Show("/H 10 Tf (cba cba cba) Tj 0 -30 Td (old \\225) Tj 0 -30 Td (new .2) Tj"), "אבג אבג אבג\n• old\n2. new"},
      {"a bracket that closes on the next line, behind a pair", Show("/H 10 Tf (b\\) a \\(c\\) a) Tj"), "א (ג) א (ב"},
      {"a number behind Arabic letters of the line above",
       Show("/H 10 Tf (12-50 ) Tj /Span <</ActualText <FEFF0627>>> BDC (a) Tj EMC 0 -12 Td /Span <</ActualText "
            "<FEFF0627>>> BDC (a) Tj EMC ( 34-71) Tj"),
       "ا 50-12\n71-34 ا"},
      {"a vowel sign over the letter behind what lengthens the line", Show("/H 10 Tf [(c) -800 (P) 800] TJ (|b) Tj"),
       "בָג"},
      {"the dots of an Urdu letter far above it",
       Show("/H 10 Tf /Span <</ActualText <FEFF0628>>> BDC (M) Tj 0 -7 Td (b) Tj EMC (a) Tj"), "אب"},
      {"a mark beyond the letter beside its own", Show("/H 10 Tf [(cbb) 400 (P) -400 (abc)] TJ"), "גבאָבבג"},
      {"marks between two letters", Show("/H 10 Tf [(TM) 700 (N) -700 (S) -50 (M) 50 (T)] TJ"), "ที่นีท"},
      {"a vowel that is drawn as a ring and a letter, with a sign of tone between them",
       Show("/H 10 Tf (S) Tj /Span <</ActualText <FEFF0E4D>>> BDC (M) Tj EMC (N) Tj /Span <</ActualText <FEFF0E32>>> "
            "BDC "
            "(x) Tj EMC (S) Tj"),
       "น่ำน"},
      {"joiners between letters that never join, drawn or not",
       Show("/H 10 Tf (pZu) Tj /Span <</ActualText <FEFF200C>>> BDC EMC (n) Tj /Span <</ActualText <FEFF200C>>> BDC "
            "( ) Tj EMC 18 0 Td (Ok) Tj"),
       "punOk"},
      {"joiners beside blanks and signs, and alone",
       Show("/H 10 Tf (pu ZOk Z) Tj /Span <</ActualText <FEFF201D>>> BDC (q) Tj EMC (Z) Tj 0 -40 Td (Z) Tj"),
       "pu Ok \xE2\x80\x9D"},
      {"a blank that says it ends a paragraph",
       Show("(two) Tj /Span <</ActualText <FEFF2029>>> BDC ( ) Tj EMC (words) Tj"), "two words"},
      {"a narrow tab behind the number of an entry",
       Show("-5.5 Tw (1.) Tj /Span <</ActualText <FEFF0009>>> BDC ( ) Tj EMC (Smith) Tj"), "1. Smith"},
      {"a text that was written in place of tabs",
       Show("/Span <</ActualText <FEFF00090009>>> BDC (Line 7) Tj EMC 60 0 Td (seen) Tj"), "Line 7 seen"},
      {"a joiner before the letter that it does not join",
       Show("/H 10 Tf (c) Tj /Span <</ActualText <FEFF200C05D1>>> BDC (b) Tj EMC (a) Tj"), "א‌בג"},
      {"a narrow no-break space", Show("/Span <</ActualText <FEFF0031202F0030>>> BDC (1 0) Tj EMC"), "1 0"},
      {"syllables drawn with their last sound first", Show("/H 10 Tf (GBCDLC GDEL IKJ) Tj"), "परिवार पर्वा கோ"},
      {"syllables drawn as they are typed", Show("/H 10 Tf (GCBDLC GB) Tj"), "परिवार पि"},
      {"ligatures", Show("/H 10 Tf (puXn Yle) Tj"), "puffin file"},
      {"Arabic letters in the shapes that fonts have",
       Show("/Span <</ActualText <FEFFFE83FEA3FEE4FEAA>>> BDC (abcd) Tj EMC"), "أحمد"},
      {"a letter and its accent as two characters",
       Show("(Jos) Tj /Span <</ActualText <FEFF00650301>>> BDC (e) Tj EMC"), "José"},
      {"the parts of a Korean syllable", Show("/Span <</ActualText <FEFF1112116111AB>>> BDC (a) Tj EMC"), "한"},
      {"letters that Unicode has twice", Show("/Span <</ActualText <FEFF03BA1F7903C803B7F9E4>>> BDC (abcde) Tj EMC"),
       "κόψη理"},
      {"signs in the place of Greek letters, and elsewhere",
       Show("/Span <</ActualText <FEFF220603B903B100B503B5>>> BDC (abcde) Tj EMC 60 0 Td /Span <</ActualText "
            "<FEFF220600780020003500B5006D002000B503A9>>> BDC (abcdefghi) Tj EMC"),
       "Διαμε ∆x 5µm µΩ"},
      {"Chinese letters as parts of others", Show("/Span <</ActualText <FEFF5C712F653002>>> BDC (abc) Tj EMC"),
       "山田。"},
      {"text in the place of glyphs", Show("/Span <</ActualText (Drucker)>> BDC (Druk) Tj 24 0 Td (ker) Tj EMC"),
       "Drucker"},
      {"such text that begins with a blank",
       Show("(in) Tj /Span <</ActualText ( York: 5)>> BDC 18 0 Td (Yorck) Tj EMC"), "in York: 5"},
      {"more text than the glyphs show", Show("(o) Tj /Span <</ActualText (ffi)>> BDC (f) Tj EMC (ce) Tj"), "office"},
      {"a hyphen that such text leaves out", Show("/Span <</ActualText (a re)>> BDC (a re-) Tj EMC 0 -12 Td (mark) Tj"),
       "a remark"},
      {"a break that a word did not need",
       Show("(bare) Tj /Span <</ActualText <FEFF00AD>>> BDC ( ) Tj EMC 24 0 Td (foot) Tj"), "barefoot"},
      {"such a break within the text of a letter",
       Show("(bare) Tj /Span <</ActualText <FEFF00AD0066>>> BDC (f) Tj EMC (oot) Tj"), "barefoot"},
      {"text for a letter of several glyphs", Show("(at) Tj /Span <</ActualText (e)>> BDC (<e) Tj EMC (nd) Tj"),
       "atend"},
      {"a broken word in several that marked content repeats",
       Show("/Span <</ActualText ( for Annabel: 5)>> BDC [(for) -300 (Anna-)] TJ 0 -12 Td (bel) Tj EMC"),
       "for Annabel: 5"},
      {"text that begins with a mark, for a letter",
       Show("/H 10 Tf (S) Tj /Span <</ActualText <FEFF0E490E33>>> BDC [(N) 50 (MT)] TJ EMC (S) Tj"), "น้ำน"},
      {"nothing in the place of glyphs", Show("/Span <</ActualText ()>> BDC (x) Tj EMC 60 0 Td (seen) Tj"), "seen"},
      {"a word that begins beside the page", "BT /F 10 Tf -50 200 Td (not Cropman but) Tj 430 0 Td (Johnson off) Tj ET",
       "Cropman but Johnson"},
      {"nothing off the page", Show("(on) Tj 500 0 Td (off) Tj"), "on"},
      {"no text", "0 0 5 5 re f", ""},
  };
  // Each case gets a page of its own, as words are judged by what else stands there: "McRae" in
  // one line lets "Mc-" and "Rae" lose their hyphen further down, and no other case may supply
  // such a hint. Contents can matter more than places: "columns drawn line by line" and "a table"
  // make the same moves, 150 to the right and 12 down, yet the sentences are read column by column
  // and the names with their ages row by row. EXPECT lets the other cases run on after a failure.
  for (auto const& one : cases) EXPECT_EQ(WordsOf(PageOf(one.content)), one.words) << one.what;
}

TEST(Words, GoOnInTheNextLineWhereLinksSaySo) {
  struct {
    // `addresses` are parted by blanks and become one link each, in this order. `lines` goes
    // through Show, so its first line stands at (20, 200) and the next ones 12 lower each.
    char const *addresses, *lines, *words;
  } const cases[] = {
      {"https://www.example.org/private-files/list/", "(\\(example.org/private-) Tj 0 -12 Td (files/list\\), and) Tj",
       "(example.org/private-files/list), and"},
      {"http://example.org/a_file?page=1", "(http://exam) Tj 0 -12 Td (ple.org/a_) Tj 0 -12 Td (file?page=1.) Tj",
       "http://example.org/a_file?page=1."},
      {"mailto:Ann@example.org?subject=Hello", "(to ann@example.) Tj 0 -12 Td (org) Tj", "to ann@example.org"},
      {"https://example.org/", "(at https://) Tj 0 -12 Td (example.org.) Tj", "at https://example.org."},
      {"https://example.org/files", "(example.org/ ) Tj 0 -12 Td (files) Tj", "example.org/files"},
      {"https://privatefiles.org", "(Private) Tj 0 -12 Td (files) Tj", "Private\nfiles"},
      {"https://example.org/4", "(example.org/) Tj 0 -12 Td (42) Tj", "example.org/\n42"},
      {"https://example.org/a https://example.org/a/File.pdf", "(example.org/a/) Tj 0 -12 Td (File.pdf) Tj",
       "example.org/a/File.pdf"},
      {"https://example.org/1 https://example.org/12",
       "(1 example.org/1) Tj 0 -12 Td (2 example.org/2) Tj 0 -12 Td (example.org/) Tj 0 -12 Td (12) Tj",
       "1 example.org/1\n2 example.org/2\nexample.org/12"},
  };
  for (auto const& one : cases) {
    std::istringstream addresses(one.addresses);
    std::string links;
    // Reading with >> splits at blanks, so no address in the table may contain one.
    for (std::string address; addresses >> address;) {
      // The rectangle lies in the corner, from 0 to 9, away from the text that starts at (20,
      // 200). A match can thus come from the address alone and not from where the link lies.
      links += "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A<</S/URI/URI(" + address + ")>>>>";
    }
    // The links are made anew for each case, so that no address helps to join the lines of another
    // one.
    EXPECT_EQ(WordsOf(PageOf(Show(one.lines), "/Annots[" + links + "]")), one.words);
  }
}

// As headings in several colors are.
TEST(Words, AreFoundInMasks) {
  // The content has no text at all: it chooses the state M and fills two rectangles through it. A
  // word can only come from the mask, which is put together in the lines below.
  TestDocument const document(PageOf("/M gs 0 0 99 99 re f 99 0 99 99 re f"));
  // The test relies on `mask` being the dictionary within `state`: what is put into it next has to
  // be there when the state joins the resources of the page.
  QorObj const state = NewFromText("<</M<</SMask<</S/Alpha>>>>>>"),
               mask = GetEntry(GetEntry(state, MakeAtom("M")), Names::SMask);
  // Object 8 is the form that shows "value". It brings F in resources of its own, so it needs none
  // of the page's fonts.
  PutEntry(mask, Names::G, document.Object(8));
  // The name M, which the content uses with gs, is looked up here. The page has no /ExtGState
  // before, so nothing is replaced.
  PutEntry(GetEntry(document.Object(3), Names::Resources), Names::ExtGState, state);
  // Expected once, although two rectangles are filled through the same mask.
  EXPECT_EQ(WordsOf(document, 0), "value");
}

// Each word of a text with the next one.
std::multiset<std::string> NeighboursIn(std::string const& text) {
  // A multiset, since a pair may occur several times on a page and has to be found as often as it
  // is expected.
  std::multiset<std::string> neighbours;
  std::istringstream words(text);
  // `last` is empty at first, so "a b c" gives " a", "a b" and "b c", and the first word counts as
  // well. Blanks and line ends both part words here, so it makes no difference where lines break.
  // Words that WordsOf joins with "|" stay one, however.
  for (std::string last, word; words >> word; last = word) neighbours.insert(last + ' ' + word);
  return neighbours;
}

// Compares pairs of neighbours instead of whole texts, so a word in the wrong place costs a few
// pairs and not the rest of the page. Where "a b c" is expected and "a c b" found, "a b" and "b c"
// are lost, and " a" is still there.
TEST(Words, AreThoseThatOtherReadersFind) {
  // Each row has the name of a file, a page, the number of pairs that may be lost, and then the
  // words, to the end of the row.
  std::ifstream table(CORPUS "/words.tsv");
  std::string line, file, words;
  // Skips the first row, so that it is neither compared nor counted as a page.
  std::getline(table, line);
  int pages = 0;
  for (; std::getline(table, line); pages++) {
    std::istringstream fields(line);
    int32_t page;
    size_t mayBeLost;
    // These three end at white space, so the name of a file must have none.
    fields >> file >> page >> mayBeLost;
    // Takes all that is left of the row, with the white space before the first word, which does no
    // harm as NeighboursIn skips it. For this the words have to come last.
    std::getline(fields, words);
    TestDocument const document(OpenOnDisk(CORPUS "/" + file));
    // The table counts pages from 1, and WordsOf from 0. Both texts go through the same function,
    // so the pair with the empty first half arises on both sides.
    std::multiset<std::string> const expected = NeighboursIn(words), found = NeighboursIn(WordsOf(document, page - 1));
    std::vector<std::string> lost;
    // Needs both ranges sorted in the same way, as multisets are. Numbers count: a pair that is
    // expected three times and found once is lost twice. Pairs that were found without being
    // expected do not appear here; they show only through those that they replace.
    std::set_difference(expected.begin(), expected.end(), found.begin(), found.end(), std::back_inserter(lost));
    // An upper limit and not an exact number, so better results pass without a change of the
    // table. The message lists the lost pairs, which tells where on the page to look.
    EXPECT_LE(lost.size(), mayBeLost) << file << ": " << testing::PrintToString(lost);
  }
  // Without this, a table that cannot be opened would let the test pass with nothing compared. The
  // number has to follow when rows are added or taken away.
  EXPECT_EQ(pages, 21);
}

// Reads each page twice, with one option and without it. The first reading shows what the option
// does, and the second one that the page is such that it makes a difference.
TEST(Words, FollowTheOptions) {
  struct {
    // Points to a member of WordOptions, so that the loop can set whichever option a case names.
    // The same option may have several cases: noEncodingGuess has one for a sign within a number,
    // one for an accent drawn before its letter, and one for a text that is drawn twice.
    Bool16 WordOptions::*option;
    // `words` is what comes out with the option set. For ignoreCharGaps, -500 moves by 5 at size
    // 10, nearly as much as a letter is wide, and still gives "ab". For preserveRedundantChars, a
    // copy that is only 0.3 further on keeps its letters: "aabb".
    std::string content, words;
  } const cases[] = {
      {&WordOptions::noXYSort, Show("0 -50 Td (last) Tj 0 50 Td (first) Tj"), "last\nfirst"},
      {&WordOptions::preserveSpaces, Show("(a b) Tj"), "a  b"},
      {&WordOptions::noLigatureExp, Show("/H 10 Tf (puXn) Tj"), "pu\xEF\xAC\x83n"},
      {&WordOptions::ignoreCharGaps, Show("[(a) -500 (b)] TJ"), "ab"},
      {&WordOptions::noHyphenDetection, Show("(re-) Tj 0 -12 Td (mark) Tj"), "re-\nmark"},
      {&WordOptions::trustNBSpace, Show("/H 10 Tf (10~km off) Tj"), "10\xC2\xA0km off"},
      {&WordOptions::preserveRedundantChars, Show("(ab) Tj 0.3 0 Td (ab) Tj"), "aabb"},
      {&WordOptions::disableCharReordering, Show("/H 10 Tf (cba) Tj"), "\xD7\x92\xD7\x91\xD7\x90"},
      {&WordOptions::noEncodingGuess, Show("/K 10 Tf (31'34) Tj"), "31 34"},
      {&WordOptions::noEncodingGuess,  // an accent, which is drawn before its letter
       Show("(Simoni) Tj /K 10 Tf 36 .6 Td (') Tj /F 10 Tf .5 -.6 Td (c, Ann) Tj"), "Simonic, Ann"},
      {&WordOptions::noEncodingGuess, Show("/K 10 Tf ('ab cd') Tj 0.3 0 Td ('ab cd') Tj"), "ab cd"},
      {&WordOptions::unknownToStdEnc, Show("/K 10 Tf (a'b) Tj"),
       "a\xE2\x80\x99"
       "b"},
      {&WordOptions::noTextRenderMode3, Show("(seen ) Tj 3 Tr (hidden) Tj"), "seen"},
  };
  for (auto const& one : cases) {
    // New for each case, so that no option is left over from the one before.
    WordOptions options;
    // Sets the member that the case points to, and no other.
    options.*one.option = 1;
    EXPECT_EQ(WordsOf(PageOf(one.content), options), one.words);
    // Fails for a case whose option has no effect on its page. The normal text is not written down
    // in the table, since other tests look after that.
    EXPECT_NE(WordsOf(PageOf(one.content)), one.words);
  }
  // The labels are placed to fit the widget, object 9: its rectangle begins at (100, 300), and its
  // form shows the text 2 above the lower edge, thus at 302, the height of "Name:". "Address:"
  // stands 12 lower and has nothing beside it.
  std::string const field = PageOf("BT /F 10 Tf 20 302 Td (Name:) Tj 0 -12 Td (Address:) Tj ET", "/Annots[9 0 R]");
  EXPECT_EQ(WordsOf(field), "Name: value\nAddress:");
  WordOptions options;
  options.noAnnots = 1;
  // The value goes, as it stands in the look of the widget, while the labels belong to the content
  // of the page and stay.
  EXPECT_EQ(WordsOf(field, options), "Name:\nAddress:");
  // Viewers show such a note although it has no look, unless it is hidden.
  std::string const note = "<</Subtype/FreeText/Rect[20 200 200 230]/DA(/Helv 10 Tf)/Contents(typed here)";
  // `note` is left open: its first copy is closed at once, and the second one gets /F 2, the flag
  // for hidden annotations. A single "typed here" therefore proves both, that the first is read
  // and that the second is not.
  EXPECT_EQ(WordsOf(PageOf("", "/Annots[" + note + ">>" + note + "/F 2>>]")), "typed here");
}

// Programs that recognise text write each word level, at a height of its own.
TEST(Words, AreReadAlongTheLinesOfScansThatLieAskew) {
  // One page rises to the right and one falls, so lines overlap in height at opposite ends.
  for (double const slope : {0.04, -0.06}) {
    // 3 Tr shows text without painting it, which is how recognised text usually lies over the
    // picture of a scan.
    std::string shown = "BT 3 Tr /F 10 Tf ", lines;
    std::vector<double> heights;
    // Three lines of ten words each: i / 10 is the line and i % 10 the place in it.
    for (int i = 0; i < 30; i++) {
      // Word 19 is the last one of the second line: its place is 20 + 9 * 35 = 335, and its height
      // 300 - 12 = 288 before the slope is added.
      int const place = 20 + i % 10 * 35, height = 300 - i / 10 * 12;
      // With the slope 0.04, word 19 gets 288 + 13.4 = 301.4 and stands above word 0 of the first
      // line, which has 300.8. Whoever sorted words by height alone would mix the lines.
      heights.push_back(height + place * slope);
      // Numbers from 10 to 39 make all words four letters long, or 24 units. With its blank a word
      // takes 30, and the next one begins 5 behind that.
      std::string const word = "no" + std::to_string(10 + i);
      // The matrix is level and sets the place anew, so the slope lies in the places alone and no
      // word depends on where the one before it ended.
      shown += "1 0 0 1 " + std::to_string(place) + " " + std::to_string(heights.back()) + " Tm (" + word + " ) Tj ";
      // Nothing stands behind the last word, as WordsOf cuts off what follows it.
      lines += word + (i == 29 ? "" : i % 10 == 9 ? "\n" : " ");
    }
    TestDocument const document(PageOf(shown + "ET"));
    EXPECT_EQ(WordsOf(document, 0), lines) << slope;
    Document& opened = Document::Of(document);
    PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
    // Words are matched with `heights` by their index, which works as they are drawn in the order
    // in which they are to be read. The comparison above has checked that order.
    for (size_t i = 0; i < page.words.size(); i++) {  // they stay where the scan shows them
      Quad const quad = page.QuadsOf(page.words[i])[0];
      // The place is asked for to a hundredth, so the words may not even be shifted a little to
      // the side while lines are made level.
      EXPECT_NEAR(quad.bottomLeft.x, 20 + i % 10 * 35, 0.01);
      // The height at which the word was drawn has to lie within the quad, with more than 5 above
      // it. Places evened out for reading would be off by 13.4 at x = 335 and the slope 0.04.
      EXPECT_TRUE(quad.bottomLeft.y < heights[i] && quad.topLeft.y > heights[i] + 5) << i;
    }
  }
}

TEST(Words, AreReadInOrderWhereLinesOfAScanHaveAnglesOfTheirOwn) {
  std::string shown = "BT 3 Tr /F 10 Tf ", lines;
  // The slopes 0, 0.02 and 0.04 take turns, so no single angle makes the whole page level:
  // neighbouring lines always differ.
  auto const slopeOf = [](int line) { return line % 3 * 0.02; };
  constexpr int kLines = 9;
  for (int i = 0; i < kLines; i++) {
    std::string const slope = std::to_string(slopeOf(i)), word = "line" + std::to_string(i);
    // Here the letters themselves are turned. For such small slopes, the matrix 1 s -s 1 is nearly
    // a pure rotation: at 0.04 it makes letters larger by less than a thousandth. The place, 20
    // and 300 - 12i, stays outside the turn, so all lines start at the same margin.
    shown += "1 " + slope + " -" + slope + " 1 20 " + std::to_string(300 - i * 12) + " Tm (" + word + " ) Tj ";
    // One word for each line, and no line end behind the last one, as WordsOf gives it.
    lines += word + (i + 1 < kLines ? "\n" : "");
  }
  TestDocument const document(PageOf(shown + "ET"));
  EXPECT_EQ(WordsOf(document, 0), lines);
  Document& opened = Document::Of(document);
  PageWords const page = FindWords(opened, opened.Part<Pages>().At(0), {});
  // As there is one word on each line, the index of a word is also the number of its line.
  for (size_t i = 0; i < page.words.size(); i++) {  // they stay where the scan shows them
    Quad const quad = page.QuadsOf(page.words[i])[0];
    // A word such as "line2" has five letters and is 30 wide, so its lower edge rises by 30 times
    // the slope: 1.2 at 0.04. The tolerance of 0.05 is far below 0.6, by which the next smaller
    // slope would differ.
    EXPECT_NEAR(quad.bottomRight.y - quad.bottomLeft.y, 30 * slopeOf(static_cast<int>(i)), 0.05);
    // The text is turned about its start, so the left end of the line is at 300 - 12i whatever the
    // slope. The quad has to reach from below this to more than 5 above it.
    EXPECT_TRUE(quad.bottomLeft.y < 300 - 12.0 * i && quad.topLeft.y > 305 - 12.0 * i) << i;
  }
}

TEST(Words, GoOnFromCellToCellOfAField) {
  // The flag 16777216 is 1 << 24 and means a comb: with /MaxLen 8, the 160 units between 100 and
  // 260 are parted into eight cells of 20. Letters that are 6 wide leave about 14 between them,
  // more than blanks between words usually take. The string ends within /Ff, so that the flags can
  // be added.
  std::string const field =
      "/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/V(IBAN 47)/DA(/F 10 Tf)/Rect[100 300 260 310]/MaxLen 8/Ff ";
  // The value comes out with its own blank and no others: gaps between cells are not to part
  // words.
  EXPECT_EQ(WordsOf(PageOf("", field + "16777216>>]")), "IBAN 47");
  // Also where the field has become content. Its value stays apart from what is printed beside it.
  EXPECT_EQ(WordsOf(PageOf(Show("(No.) Tj /Tx BMC 18 0 Td (A) Tj 16.5 0 Td 50 Tz (I) Tj 13.5 0 Td 100 Tz (B) Tj 30 0 "
                                "Td (7) Tj EMC 6 0 Td (.00) Tj"))),
            "No. AIB 7 .00");
}

// The structure has the element with mark 1 before the one with the marks 0 and 2, while pages
// here draw mark 0 first or place the parts otherwise. Where the parts stand decides whether the
// structure or the place is followed, and the cases collect examples of both.
TEST(Words, AreReadAsTheStructureSaysUnlessItIsIgnored) {
  // `step` is put right before Td, so it is either the two numbers of a move or more marked text
  // that ends with such numbers.
  auto const pageWith = [](std::string const& step) {
    // /StructParents 0 leads from the marks in the content to the parent tree, whose entry 0 lists
    // an element for each mark. "first" has mark 1, and its element is the first one in the
    // structure.
    return PageOf(Show("/P <</MCID 0>> BDC (second) Tj EMC " + step + " Td /P <</MCID 1>> BDC (first) Tj EMC"),
                  "/StructParents 0");
  };
  // "first" stands straight below "second", at the same margin. The structure would turn them
  // round, but the place wins.
  EXPECT_EQ(WordsOf(pageWith("0 -30")), "second\nfirst") << "drawn below it, such as a footnote";
  // Ends with an open move that pageWith completes, so "first" comes 30 below "third" and 99
  // further to the right. Mark 1 appears twice, for "note" and for "first".
  std::string const more =
      "0 -30 Td /P <</MCID 1>> BDC (note) Tj EMC 0 -30 Td /P <</MCID 2>> BDC (third) Tj EMC 99 -30";
  // By the structure, "note" and "first", which have mark 1, would come before "second". The
  // expected order is that from top to bottom.
  EXPECT_EQ(WordsOf(pageWith(more)), "second\nnote\nthird\nfirst") << "several footnotes";
  // The matrix 0 -1 1 0 turns the text so that it runs down the page. In it, 0 -30 Td moves by 30
  // to the left, from x = 300 to 270, while the height stays at 200.
  std::string const turned = PageOf(Show("(upright text) Tj 0 -1 1 0 300 200 Tm /P <</MCID 0>> BDC (second) Tj EMC "
                                         "0 -30 Td /P <</MCID 1>> BDC (first) Tj EMC"),
                                    "/StructParents 0");
  // What stands upright has no mark and comes first. Among the turned texts the structure decides,
  // although "second" was drawn before "first".
  EXPECT_EQ(WordsOf(turned), "upright text\nfirst\nsecond") << "turned headings of columns";
  // "Total" stands at x = 20, "84%" at 220 and "1,710" between them at 120, 1.3 higher than the
  // others, which is too little for a line of its own. The "3" has no mark and stands a line
  // lower.
  std::string const row = PageOf(Show("/P <</MCID 1>> BDC (Total) Tj EMC 200 0 Td /P <</MCID 0>> BDC (84%) Tj EMC "
                                      "-100 1.3 Td /P <</MCID 2>> BDC (1,710) Tj EMC 100 -20 Td (3) Tj"),
                                 "/StructParents 0");
  // The structure has the marks in the order 1, 0, 2, which would give "Total 84% 1,710". Within a
  // row, the places win.
  EXPECT_EQ(WordsOf(row), "Total 1,710 84%\n3") << "cells of a row, and what has no tag behind them";
  // Browsers tag what stands side by side as two columns.
  auto const columns = [](std::string const& names, std::string const& values) {
    // With 12 TL, three names lead down by 24, and the move by 24 brings the values back to the
    // height of the first name, 90 to the right. Names have mark 1 and values mark 0: by the
    // structure, all names would be read before the first value.
    return PageOf(Show("12 TL /P <</MCID 1>> BDC " + names + " EMC 90 24 Td /P <</MCID 0>> BDC " + values + " EMC"),
                  "/StructParents 0");
  };
  // Here the names end with colons; in the next check they do not, but have amounts beside them.
  // Both are to be read row by row.
  EXPECT_EQ(WordsOf(columns("(To:) Tj (Due:) ' (No:) '", "(Ann) Tj (3 May) ' (A7) '")), "To: Ann\nDue: 3 May\nNo: A7");
  EXPECT_EQ(WordsOf(columns("(Net) Tj (Tax) ' (Total) '", "(5.00) Tj (1.00) ' (6.00) '")),
            "Net 5.00\nTax 1.00\nTotal 6.00");
  // The marks 1 and 2 have one cell each of the first row, and mark 0 takes in the two rows below.
  // The structure alone would give "Ann", then "Ben 11" and "Cid 12", and the "10" of the first
  // row last.
  std::string const torn = PageOf(
      Show("/P <</MCID 1>> BDC (Ann) Tj EMC 60 0 Td /P <</MCID 2>> BDC (10) Tj EMC /P <</MCID 0>> BDC -60 -12 Td "
           "(Ben) Tj 60 0 Td (11) Tj -60 -12 Td (Cid) Tj 60 0 Td (12) Tj EMC"),
      "/StructParents 0");
  EXPECT_EQ(WordsOf(torn), "Ann 10\nBen 11\nCid 12") << "a spreadsheet whose columns are tagged as tables of their own";
  // Mark 2 is used for two cells, one in each row. By the structure, both names would come first
  // and then both results.
  std::string const results = PageOf(
      Show("/P <</MCID 1>> BDC (Ann) Tj EMC 60 0 Td /P <</MCID 2>> BDC (163 won) Tj EMC -60 -12 Td /P <</MCID 0>> BDC "
           "(Ben) Tj EMC 60 0 Td /P <</MCID 2>> BDC (88 lost) Tj EMC"),
      "/StructParents 0");
  EXPECT_EQ(WordsOf(results), "Ann 163 won\nBen 88 lost") << "a spreadsheet whose columns are tagged one by one";
  // The structure has "Prices", "Page 1" and "a long pen" in this order, but "Page 1" stands 200
  // below "Prices", at the foot of the page. "cup" and "ink" have no mark: only their heights, 170
  // and 140, tell that they belong between "Prices" at 200 and the pen at 110.
  std::string const sheet =
      PageOf(Show("/P <</MCID 1>> BDC (Prices) Tj EMC 0 -200 Td /P <</MCID 0>> BDC (Page 1) Tj EMC 0 170 Td (cup) Tj 0 "
                  "-30 Td (ink) Tj 0 -30 Td /P <</MCID 2>> BDC (a long pen) Tj EMC"),
             "/StructParents 0");
  EXPECT_EQ(WordsOf(sheet), "Prices\ncup\nink\na long pen\nPage 1") << "a spreadsheet that tags some cells only";
  // Now "first" is drawn below and 99 to the right. In this place it no longer looks like the next
  // line of the same text, and the structure decides. The checks that follow spoil this file step
  // by step.
  std::string file = pageWith("99 -30");
  EXPECT_EQ(WordsOf(file), "first\nsecond");
  WordOptions options;
  options.disableTaggedPdf = 1;
  // Without the structure the order is that of the places, the upper text first.
  EXPECT_EQ(WordsOf(file, options), "second\nfirst");
  std::string const parent = "/P 10 0 R/Pg 3 0 R/K 1";
  // This text occurs in object 12 alone, whose /K is 1; object 11 has /K[0 2] in the same spot.
  // Two characters take the place of two, so nothing behind them moves in the file.
  file.replace(file.find(parent), 2, "/Q");
  EXPECT_EQ(WordsOf(file), "first\nsecond") << "an element that does not name its parent";
  // Blanks out the reference to element 12 with as many characters. Its own /P was spoiled above,
  // so by now neither the parent nor the element names the other.
  file.replace(file.find("[12 0 R"), 7, "[      ");
  // With one element out of the tree, its content has no rank any more, and the places decide
  // again.
  EXPECT_EQ(WordsOf(file), "second\nfirst") << "one that its parent has lost, too";
  // Starts again from the undamaged page, so that the next change is tested by itself.
  file = pageWith("99 -30");
  // The parent tree now gives mark 0 to element 12 and mark 1 to element 11, against the /K
  // entries of both. If it were followed, "second" would come first, as element 12 is the first
  // one in the structure.
  file.replace(file.find("[11 0 R 12 0 R 11 0 R]"), 22, "[12 0 R 11 0 R 11 0 R]");
  EXPECT_EQ(WordsOf(file), "first\nsecond") << "where the way back from content lists elements by another order";
}

// Damage in one part of the file may cost what depends on that part, but not the text beside it,
// and it has to be noted as an error.
TEST(Words, WhatIsDamagedCostsItsOwnTextOnly) {
  // `damaged` is as long as `sound`, so the places of all objects in the file stay right. In both
  // pairs a ")" stands where the array should close: once in the encoding of K, once in the list
  // of the structure's elements.
  struct {
    char const *sound, *damaged;
  } const cases[] = {{"/Differences[39/g39]", "/Differences 39/g39)"}, {"/K[12 0 R 11 0 R]", "/K[12 0 R 11 0 R)"}};
  for (auto const& one : cases) {
    // One page meets both kinds of damage: reading mark 0 in its order needs the structure, and
    // the "'" in K needs the names in /Differences.
    std::string file = PageOf(Show("/P <</MCID 0>> BDC (sound) Tj EMC /K 10 Tf 60 0 Td (') Tj"), "/StructParents 0");
    file.replace(file.find(one.sound), std::strlen(one.sound), one.damaged);
    // Compares the first five letters only, as it is left open what becomes of the sign that K
    // draws 60 further on.
    EXPECT_EQ(WordsOf(file).substr(0, 5), "sound") << one.damaged;
    // Opens the file once more, since WordsOf has a document of its own whose errors cannot be
    // asked for afterwards.
    TestDocument const document(file);
    Document& opened = Document::Of(document);
    // Opening may already have noted errors, so the count is taken after it, and the test looks at
    // what FindWords adds.
    int32_t const before = RARuziv::CountErrors(document);
    // The words are dropped; the call is made for the errors that it notes.
    FindWords(opened, opened.Part<Pages>().At(0), {});
    EXPECT_GT(RARuziv::CountErrors(document), before) << one.damaged;
  }
}

TEST(Words, HaveQuadsForEveryLetterAndLine) {
  // With 6 for each letter, "a" covers 20 to 26, and "ab-" 32 to 50. "cd-" and "ef" start at 20
  // again, each 12 lower. The last matrix makes the line go up from (100, 60), where H draws X, a
  // single glyph that stands for "ffi".
  TestDocument const document(
      PageOf(Show("(a ab-) Tj 0 -12 Td (cd-) Tj 0 -12 Td (ef) Tj /H 10 Tf 0 1 -1 0 100 60 Tm (X) Tj")));
  Document& opened = Document::Of(document);
  QorObj const page = opened.Part<Pages>().At(0);
  // The left and right side of a quad on a level line. Heights are compared apart, as they depend
  // on the font.
  auto const sides = [](Quad const& quad) { return std::pair(quad.bottomLeft.x, quad.topRight.x); };
  WordOptions options;
  PageWords const found = FindWords(opened, page, options);
  // "a", the word that goes over three lines, and the ligature. ASSERT ends the test here if one
  // is missing, since the indices below need all of them.
  ASSERT_EQ(found.words.size(), 3u);
  Word const& word = found.words[1];
  // The hyphens at the ends of lines are no part of the text, so the indices of letters pass over
  // them.
  ASSERT_EQ(Utf16ToUtf8(found.TextOf(word)), "abcdef");
  EXPECT_TRUE(Has(found.AttributesOf(word), WordAttributes::Hyphenated));
  std::vector<Quad> const quads = found.QuadsOf(word);
  // One quad for each line that the word touches, from "ab-" to "ef".
  ASSERT_EQ(quads.size(), 3u);
  EXPECT_EQ(sides(quads[0]), std::pair(32.0, 50.0));  // with the hyphen
  // "cd-" takes three cells from 20 on, thus 18 units, so the hyphen of the middle line belongs to
  // its quad, too.
  EXPECT_EQ(sides(quads[1]), std::pair(20.0, 38.0));
  // The quads follow the order of reading, from the upper line to the lower one, and do not
  // overlap.
  EXPECT_GT(quads[0].bottomLeft.y, quads[1].topLeft.y);
  EXPECT_GT(quads[1].bottomLeft.y, quads[2].topLeft.y);
  // Letter 3 of "abcdef" is "d", the second one in its line: 20 + 6 to 20 + 12. If the hyphen
  // behind "ab" were counted, this would be "c", with 20 to 26.
  EXPECT_EQ(sides(found.QuadOf(word, 3)), std::pair(26.0, 32.0));

  // A ligature shares its place out, also along a line that goes up.
  Quad const last = found.QuadOf(found.words[2], 2);
  // Along the line, the glyph reaches from y = 60 to 66. Shared by three letters, each one gets 2,
  // so the last "i" has 64 to 66.
  EXPECT_NEAR(last.bottomLeft.y, 64, 1e-3);
  EXPECT_NEAR(last.bottomRight.y, 66, 1e-3);
  // Where a line goes up, the tops of its letters point to the left, that is to smaller x.
  EXPECT_LT(last.topLeft.x, last.bottomLeft.x);
  options.noSkewedQuads = 1;
  Quad const upright = FindWords(opened, page, options).QuadOf(found.words[2], 2);
  // The quad is now an upright rectangle although the letter is turned, so both ends of its lower
  // edge have the same height.
  EXPECT_EQ(upright.bottomLeft.y, upright.bottomRight.y);
  options.preciseQuad = 1;
  // The side is now that of the letter as it is drawn and not that of its cell, which begins at
  // 32: an "a" has a little room on its left.
  EXPECT_GT(FindWords(opened, page, options).QuadOf(word, 0).bottomLeft.x, 32);
}

// Two digits that stand side by side in a column of upright letters fill one cell together, and
// each of them is to answer with the quad of the whole cell.
TEST(Words, HaveQuadsAroundAllOfANumberThatStandsInAColumn) {
  // Three letters lead down by 18, from 200 to 182. There, at size 5, a digit is 3 wide, so both
  // together cover 20 to 26, as much as a letter above them.
  TestDocument const document(PageOf(Show(DrawDown({u"山", u"田", u"花"}) + "/F 5 Tf (12) Tj")));
  Document& opened = Document::Of(document);
  PageWords const found = FindWords(opened, opened.Part<Pages>().At(0), {});
  ASSERT_EQ(found.words.size(), 1u);
  // The digits follow three letters in the same word, which gives them the indices 3 and 4.
  for (uint32_t const digit : {3, 4}) {
    Quad const quad = found.QuadOf(found.words[0], digit);
    // Made from two opposite corners, so that the checks do not depend on which way the corners of
    // a quad are turned in text that runs down.
    Box const box = Box::Between(quad.topLeft, quad.bottomRight);
    // Both digits have to give the same sides. With quads of their own they would have 20 to 23
    // and 23 to 26.
    EXPECT_NEAR(box.left, 20, 0.01);
    EXPECT_NEAR(box.right, 26, 0.01);
    // The digits stand at 182, which has to lie within the box, with more than 3 of it above them.
    EXPECT_LT(box.bottom, 182);
    EXPECT_GT(box.top, 182 + 3);
  }
}

TEST(Words, HaveQuadsAroundWhatIsSeenOfThem) {
  // In the last case, nine cells of H take 20 to 74, the first bracket 74 to 80, "Ann" 80 to 98,
  // and the last bracket 122 to 128. In text from right to left, it is the last one that belongs
  // to "Ann", so the first word has two quads far from each other.
  struct {
    char const* what;
    // An initial of size 20 shows how a word gets two quads on one line: "O" is 12 wide and covers
    // 20 to 32, and "ber" in size 10 goes on to 50. The quad of the smaller letters is expected
    // first.
    std::string content;
    // The left and right side of each quad of the first word, in whole units and in the order in
    // which QuadsOf gives them. Three copies of "ab", each 1 further on, cover 20 to 34 together.
    // A clip from 29 to 49 cuts "abcde", which reaches from 20 to 50, on both sides.
    std::vector<std::pair<long, long>> sides;
  } const cases[] = {
      {"all copies of a letter", Show("(ab) Tj 1 0 Td (ab) Tj 1 0 Td (ab) Tj"), {{20, 34}}},
      {"what its cell leaves of a centred word", "q 29 190 20 20 re W n " + Show("(abcde) Tj") + " Q", {{29, 49}}},
      {"the same behind text that another one stands for",
       "q 29 190 20 20 re W n /Span<</ActualText()>>BDC " + Show("(abcde) Tj") + " EMC " + Show("(abcde) Tj") + " Q",
       {{29, 49}}},
      {"one of several whose blanks are in another text alone",
       "/Span<</ActualText(for Ann Lee: 5)>>BDC " + Show("[(for) -300 (Ann)] TJ 0 -12 Td (Lee) Tj") + " EMC",
       {{20, 38}}},
      {"a letter of two glyphs, of which the second one has no text",
       Show("/H 10 Tf (S) Tj /Span<</ActualText<FEFF0E35>>>BDC (MT) Tj EMC"),
       {{20, 32}}},
      {"an initial, and the rest of its word",
       "BT /F 20 Tf 20 200 Td (O) Tj /F 10 Tf 12 0 Td (ber) Tj ET",
       {{32, 50}, {20, 32}}},
      {"the first name alone, and its bracket beyond the others, in text from right to left",
       Show("/H 10 Tf (cb cb cb ) Tj /F 10 Tf (\\(Ann Lee\\)) Tj"),
       {{80, 98}, {122, 128}}},
  };
  for (auto const& [what, content, sides] : cases) {
    TestDocument const document(PageOf(content));
    Document& opened = Document::Of(document);
    PageWords const found = FindWords(opened, opened.Part<Pages>().At(0), {});
    // The first word is used right below, so a page without any ends the test here.
    ASSERT_FALSE(found.words.empty()) << what;
    std::vector<std::pair<long, long>> quads;
    // Only the first word is looked at, so a case has to be laid out such that the word in
    // question is read first.
    for (Quad const& quad : found.QuadsOf(found.words[0])) {
      // Rounded to whole units, so that lists of sides can be compared exactly and small errors of
      // reckoning do not count.
      quads.emplace_back(std::lround(quad.bottomLeft.x), std::lround(quad.topRight.x));
    }
    EXPECT_EQ(quads, sides) << what;
  }
}

// Design programs give one text to all lines of a frame, with other signs here and there.
TEST(Words, HaveQuadsWhereTheyStandInLongTexts) {
  // In all three cases the text differs from what is drawn by its first and last sign and by some
  // "!". The second case adds capitals on the page, and the third no-break spaces in the text.
  struct {
    char const* what;
    bool areCapitals;
    char16_t blank;
  } const cases[] = {{"the same letters", false, u' '},
                     {"small letters drawn as capitals", true, u' '},
                     {"blanks that end no line", false, 0xA0}};
  for (auto const& [what, areCapitals, blank] : cases) {
    // `text` is what the one /ActualText says, and `lines` draws the same words line by line. Both
    // grow from the same `line`, but are altered apart from each other.
    std::string text, lines;
    // Two digits throughout, so the labels L10 to L59 all have the same length, and each occurs
    // once.
    for (int i = 10; i < 60; i++) {
      // Odd and even lines end differently and have different lengths, so places in the text
      // cannot be found by counting letters per line.
      std::string line = "written on line L" + std::to_string(i) + (i % 2 ? " as it comes" : " so");
      text += line + (i % 9 ? " " : "! ");
      // Comes after `text` has taken the line, so that only the drawn letters become capitals. The
      // labels look the same on both sides, as "L" is one already.
      if (areCapitals) std::transform(line.begin(), line.end(), line.begin(), ::toupper);
      // Draws a blank behind each line, even where the text has "! ", and goes 6 down for the next
      // one.
      lines += "(" + line + " ) Tj 0 -6 Td ";
    }
    std::string actual = "FEFF";
    // The text begins and ends with "*" where the page draws "-", so not even its ends agree with
    // what is seen.
    for (char const letter : "* " + text + "*") {
      char code[5];
      // Four hexadecimal digits for each UTF-16 unit. All letters here are ASCII, so each char is
      // one unit; blanks become whatever the case says.
      std::snprintf(code, sizeof code, "%04X", letter == ' ' ? blank : letter);
      actual += code;
    }
    // The whole page is one span with one text. At size 5 a letter is 3 wide; "- " stands before
    // the first line only and moves it from x = 20 to 26.
    TestDocument const document(
        PageOf("/Span<</ActualText<" + actual + ">>>BDC BT /F 5 Tf 20 390 Td (- ) Tj " + lines + "(-) Tj ET EMC"));
    Document& opened = Document::Of(document);
    PageWords const found = FindWords(opened, opened.Part<Pages>().At(0), {});
    int lineNumber = 10;
    for (Word const& word : found.words) {
      // Goes through the words in their order and waits for the next label. One that is missing or
      // comes too early is never met again, and the count stops there.
      if (found.TextOf(word) != Utf8ToUtf16("L" + std::to_string(lineNumber))) continue;
      Quad const quad = found.QuadsOf(word)[0];
      // "written on line " has 16 letters and is 48 wide, so a label begins at 20 + 48 = 68. On
      // the first line, "- " adds 6, which makes 74.
      EXPECT_NEAR(quad.bottomLeft.x, lineNumber == 10 ? 74 : 68, 0.1) << what << lineNumber;
      // Line n stands at 390 - 6 * (n - 10), and the middle of its letters about 1 higher. The
      // tolerance of 2 is less than half of the 6 between lines, so a quad that is one line off
      // fails.
      EXPECT_NEAR((quad.bottomLeft.y + quad.topLeft.y) / 2, 391 - 6 * (lineNumber - 10), 2) << what << lineNumber;
      lineNumber++;
    }
    // Reaches 60 only if all fifty labels were found, so that the loop cannot pass by skipping
    // them.
    EXPECT_EQ(lineNumber, 60) << what;
  }
}

// Letters that old printer drivers made bitmaps of hang below their line, in text that is mirrored. Some fonts of them
// have a box without any height.
TEST(Words, HaveQuadsAroundLettersThatHang) {
  // The first box is as high as the letters may be; the second one is next to nothing and cannot
  // tell how high they are.
  for (std::string const box : {"[0 0 1000 1000]", "[0 0 1 -1]"}) {
    // The matrix mirrors the text from top to bottom, so 0 12 Td moves down on the page, from 200
    // to 188, and "two" is the lower line.
    std::string file = PageOf("BT /T 10 Tf 1 0 0 -1 20 200 Tm (on) Tj 0 12 Td (two) Tj ET");
    // Gives T the box to be tested, and turns its font matrix upside down, which undoes the
    // mirroring of the text. The blank before ".001" matters: it finds the fourth number of the
    // matrix and not the first one, which stands right behind the bracket.
    for (auto const& [from, to] :
         {std::pair<std::string, std::string>("[0 -1000 3000 2000]", box), {" .001 0 0]", " -.001 0 0]"}}) {
      file.replace(file.find(from), from.size(), to);
    }
    EXPECT_EQ(WordsOf(file), "on\ntwo") << box;
    TestDocument const document(file);
    Document& opened = Document::Of(document);
    PageWords const found = FindWords(opened, opened.Part<Pages>().At(0), {});
    Quad const quad = found.QuadsOf(found.words[0])[0];
    // The line is at 200. The quad has to reach above 203 and may not go down to 197, so letters
    // that are mirrored twice count as standing on their line.
    EXPECT_GT(quad.topLeft.y, 203) << box;
    EXPECT_GT(quad.bottomLeft.y, 197) << box;
  }
}

// The letters that are seen are in a picture: "SMITH " has the width that "SMITH" has there, as a widespread program
// writes it, in a font in which all letters have the same shape. In "AB CD", the blank is one.
TEST(Words, HaveQuadsAroundWhatScansShow) {
  std::ifstream file(TEST_DATA "/fonts/variable.ttf", std::ios::binary);
  std::string const program{std::istreambuf_iterator<char>(file), {}};
  // Leads from character numbers to glyphs with two bytes each, the higher one first, so all 128
  // lead to glyph 1.
  std::string sameGlyph;
  // The length is given, as the literal begins with a null and would make an empty string without
  // it.
  for (int i = 0; i < 128; i++) sameGlyph += std::string("\0\1", 2);
  // Each character is 500 wide, or 5 at size 10, blanks included. "SMITH " covers 20 to 50, -1000
  // adds 10, and "JOE " covers 60 to 80. On the line below, "AB" has 20 to 30, the blank 30 to 35,
  // and "CD" 35 to 45.
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
       Stream("BT 3 Tr /F 10 Tf 20 200 Td [<0053004D0049005400480020> -1000 <004A004F00450020>] TJ 0 -20 Td "
              "<00410042002000430044> Tj ET"),
       "<</Type/Font/Subtype/Type0/BaseFont/B/Encoding/Identity-H/ToUnicode 6 0 R/DescendantFonts[7 0 R]>>",
       Stream("1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfrange <0020> <005A> <0020> endbfrange"),
       "<</Type/Font/Subtype/CIDFontType2/BaseFont/B/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"
       "/DW 500/CIDToGIDMap 9 0 R/FontDescriptor 8 0 R>>",
       "<</Type/FontDescriptor/FontName/B/Flags 5/FontBBox[0 0 500 1000]/Ascent 1000/Descent -1/FontFile2 10 0 R>>",
       Stream(sameGlyph), Stream(program)}));
  Document& opened = Document::Of(document);
  PageWords const found = FindWords(opened, opened.Part<Pages>().At(0), {});
  std::vector<std::pair<long, long>> sides;
  for (Word const& word : found.words) {
    Quad const quad = found.QuadsOf(word)[0];
    sides.emplace_back(std::lround(quad.bottomLeft.x), std::lround(quad.topRight.x));
  }
  // On the first line, the blank behind a word counts as part of its width: the words end at 50
  // and 80, not at 45 and 75. In "AB CD" the blank between stays out of both words, which end at
  // 30 and begin at 35.
  EXPECT_EQ(sides, (std::vector<std::pair<long, long>>{{20, 50}, {60, 80}, {20, 30}, {35, 45}}));
  // /Descent is -1, a hundredth of a unit at size 10. By this alone, the lower edge would lie
  // practically at 200, so the quad has to be based on more than what the descriptor says.
  EXPECT_LT(found.QuadsOf(found.words[0])[0].bottomLeft.y, 197.5);  // below a "g" of any font
}

TEST(Words, ArePartedWhereTheFileSaysNoWidths) {
  // Has narrow letters, "i", "l" and "t", beside wider ones, so that no single width fits them all
  // and blanks are not where equal steps would put them.
  std::string const text = "ill at ease";
  for (LeftOut const widths : {LeftOut::AllWidths, LeftOut::SomeWidths}) {
    // The text is both what the page shows and what is expected back: three words on one line, no
    // more and no fewer.
    EXPECT_EQ(WordsOf(TestDocument(PdfWithoutWidths(text, widths)), 0), text);
  }
}

// They are kept for whoever asks again.
TEST(Words, FollowWhatThePageShows) {
  // Turns an error of a slot into an exception, so that a call that fails is not taken for a page
  // without words, which also counts 0.
  ThrowErrors const throws;
  // "a" belongs to the layer and stands at (9, 9), while "b" has no layer and stands at (50, 50).
  // Hiding the layer thus takes away the one, and a small crop box the other.
  std::string const text = "/OC/Layer BDC BT /F 9 Tf 9 9 Td (a) Tj ET EMC BT /F 9 Tf 50 50 Td (b) Tj ET";
  TestDocument const document(MakePdf(
      {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<<>>>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Properties<</Layer 5 0 R>>"
       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
       Stream(text), "<</Type/OCG/Name(Layer)>>"}));
  // Begins with all members zero, so the two options that are set next are the only ones.
  CoreWordFinderRecord contentAlone{};
  contentAlone.noAnnots = contentAlone.disableTaggedPdf = 1;
  // `count` refers to this variable and reads it at each call, so the value that it gets further
  // down changes what later calls ask for.
  CoreWordFinderRecord const* options = nullptr;
  // Makes a finder anew each time, but always for the same open document. Words that the document
  // keeps from an earlier call may be given again only as long as the page still shows the same.
  auto const count = [&] {
    CoreWordFinder const finder = RARuziv::CreateWordFinder(document, 0, 0, options);
    CoreWord const* words = nullptr;
    int32_t found = 0;
    RARuziv::AcquireWords(finder, 0, nullptr, &words, nullptr, &found);
    // Comes after the number has been taken; the words themselves are not used beyond this point.
    RARuziv::DestroyWordFinder(finder);
    return found;
  };
  // Both words, with the layer visible. This first call also gives the document something to keep,
  // without which the next checks would prove little.
  EXPECT_EQ(2, count());
  CoreOCContext const shown = RARuziv::GetDocumentContext(document);
  CoreOCG const layer = RARuziv::GetGroupFromObject(document.Object(5));
  // Changes the state of the layer and nothing in the page or its content. The words have to be
  // found anew all the same.
  RARuziv::SetGroupState(layer, shown, 0);
  EXPECT_EQ(1, count());
  // Back to the first state: the answer has to be 2 again and not the 1 of the last call.
  RARuziv::SetGroupState(layer, shown, 1);
  EXPECT_EQ(2, count());
  // From here on, words are sought in the content alone, without annotations and structure.
  options = &contentAlone;
  QorObj const page = document.Object(3);
  // Gives the page a new, empty list of annotations after each count. Such a change cannot matter
  // to a search that leaves them out, so the number stays 2 in all four rounds.
  for (int marks = 0; marks < 4; marks++) {
    EXPECT_EQ(2, count());
    PutEntry(page, Names::Annots, NewArray({}));
  }
  // The box ends at 30, so "a" at 9 stays inside and "b" at 50 falls outside. This is a change of
  // the page's dictionary that does matter, unlike that of its annotations.
  PutEntry(page, Names::CropBox, NewBox({}, {0, 0, 30, 30}));
  EXPECT_EQ(1, count());
  // Changes the dictionary of the content stream, not that of the page. The plain text can no
  // longer be decoded with this filter, so no word is left, and those found before must not come
  // back.
  PutEntry(document.Object(4), Names::Filter, NewName({}, Names::FlateDecode));  // which it is not
  EXPECT_EQ(0, count());
}

}  // namespace

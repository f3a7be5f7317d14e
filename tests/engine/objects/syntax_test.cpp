// What is read from well-formed and malformed objects.
#include "engine/base/atom.h"
#include "engine/base/number.h"
#include "engine/objects/damage.h"
#include "engine/objects/object.h"
#include "tests/engine/pdf.h"
#include "tests/engine/support.h"

namespace {

char const* const kCatalog = "<</Type/Catalog/Pages 3 0 R>>";

struct RelaxedSyntax {
  RelaxedSyntax() { Part<Switches>().damage = Damage::Guess; }
  ~RelaxedSyntax() { Part<Switches>().damage = Damage::Repair; }
};

TEST(Syntax, ObjectsReadAsWritten) {
  struct {
    char const* text;
    char const* expected;
  } const cases[] = {
      {"<</A 1/B[2 0 R(x)<4142>true false null]>>", "<</A 1/B[2 0 R(x)<4142>true false null]>>"},
      {"[007 +5 -0 4. .5 -.25 0.10 123456789012]", "[007 +5 -0 4. .5 -.25 0.10 123456789012]"},
      {"[0.123456789012345 -2147483648 2147483647]", "[0.123456789012345 -2147483648 2147483647]"},
      {"[(a\\(b\\051 (c) \\\r\n d)<48 6 5>]", "[(a\\(b\\051 (c) \\\r\n d)<48 6 5>]"},
      {"<</A#20b/#4Eame%comment\n/C 1>>", "<</A#20b/Name/C 1>>"},
      {"<</A null/B 1/B 2>>", "<</B 2>>"},
      {"[1 0 R 9 0 R 1 5 R 0 0 R 002 00 R]", "[1 0 R 9 0 R null null 2 0 R]"},
      {"<</ABCDEF+Key/ABCDEF+Name/B/ABCDEF+Name>>", "<</ABCDEF+Key/ABCDEF+Name/B/ABCDEF+Name>>"},
      {"[[[]<<>>]]", "[[[]<<>>]]"},
      {"", "null"},
      {"3 0 R", "<</X 1>>"},
      {"4 0 R", "null"},  // itself
      {"3 0 RG", "3"},
  };
  for (auto const& row : cases) {
    auto const store = OpenPdf(MakePdf({kCatalog, "(two)", "<</X 1>>", *row.text ? row.text : " "}));
    EXPECT_EQ(row.expected, TextOf(store->FindByNumber(4))) << row.text;
    EXPECT_TRUE(store->Errors().empty()) << row.text;
  }
}

TEST(Syntax, ReferencesToFormerObjectsStayNullWhenTheNextOneOfThatNumberChanges) {
  auto const store = OpenPdf(MakePdf({kCatalog, "<</X 1>>", "[2 5 R]"}));
  PutEntry(store->FindByNumber(2), MakeAtom("Y"), NewInteger(store->Handle(), 2));
  EXPECT_EQ("[null]", TextOf(store->FindByNumber(3)));
}

TEST(Syntax, CatalogsMayHaveAGeneration) {
  std::string file = MakePdf({"<</Pages 2 0 R>>", "<<>>"}, "/Root 1 1 R");
  file.replace(file.find("1 0 obj"), 7, "1 1 obj");
  file.replace(file.find("00000 n"), 7, "00001 n");
  EXPECT_TRUE(IsDictionary(OpenPdf(file, Damage::Refuse)->Catalog()));
}

TEST(Syntax, NumbersStayWhatTheyAre) {
  struct {
    char const* text;
    ObjectType type;
    double value;
  } const cases[] = {
      {"12", ObjectType::Integer, 12},
      {"12.", ObjectType::Real, 12},
      {"-0.0", ObjectType::Real, 0},
      {"-2147483648", ObjectType::Integer, INT32_MIN},
      {"3000000000", ObjectType::Real, 3e9},  // beyond all integers
      {"-123456789012345678901234567890.", ObjectType::Real, -123456789012345678901234567890.0},
      {"99999999.5", ObjectType::Real, 99999999.5},
      {"-.123456789", ObjectType::Real, -.123456789},
      {"0.000000001", ObjectType::Real, 1e-9},
  };
  for (auto const& row : cases) {
    auto const store = OpenPdf(MakePdf({kCatalog, "2", std::string("[") + row.text + "]"}));
    QorObj const array = store->FindByNumber(3);
    EXPECT_EQ(row.type, TypeOf(GetItem(array, 0))) << row.text;
    EXPECT_EQ(row.value, GetDouble(GetItem(array, 0))) << row.text;

    // A new real of that value comes back as one.
    PutItem(array, 1, NewReal({}, FormatReal(row.value)));
    auto const next = OpenPdf(MakePdf({kCatalog, "2", TextOf(array)}));
    EXPECT_EQ(TextOf(array), TextOf(next->FindByNumber(3)));
    EXPECT_EQ(ObjectType::Real, TypeOf(GetItem(next->FindByNumber(3), 1))) << row.text;
    EXPECT_EQ(row.value, GetDouble(GetItem(next->FindByNumber(3), 1))) << row.text;
  }
}

TEST(Syntax, MalformedObjectsAreRefusedUnlessSyntaxIsRelaxed) {
  struct {
    char const* text;
    char const* relaxed;
  } const cases[] = {
      {"[--5 1.2.3 5-3 - . 1e5]", "[-5 1.2 5 0 0 1 null]"},
      {"<</A 1/B>>", "<</A 1>>"},
      {"<</A 1 2/B 3>>", "<</A 1/B 3>>"},
      {"[1 2", "[1 2]"},
      {"<</A[1 2>>", "<</A[1 2]>>"},
      {"<</A(open>>", "<</A(open>>\n)>>"},
      {"[1 } 2 foo 3]", "[1 2 null 3]"},
      // What stands behind a slip is not lost.
      {"<</A[1>>2]/B 3>>", "<</A[1 2]/B 3>>"},
      {"[(a)obj(b)3 0 obj(c)]", "[(a)(b)3 0 R(c)]"},
      {"<</A<</B<</Length 2>>stream\n(]\nendstream>>/C 1>>", "<</A<</B<</Length 2>>>>/C 1>>"},
      {"<</A<</B 1/Length 2\nstream\n(]\nendstream", "<</A<</B 1/Length 2>>>>"},
      {"<41 G2>", "<4120>"},
  };
  for (auto const& row : cases) {
    auto const store = OpenPdf(MakePdf({kCatalog, "2", "3", row.text}));
    QorObj const object = store->FindByNumber(4);
    EXPECT_FAILS(Damaged, TypeOf(object)) << row.text;
    RelaxedSyntax const relaxed;
    EXPECT_EQ(0u, TextOf(object).rfind(row.relaxed, 0)) << row.text << " gives " << TextOf(object);
  }
}

TEST(Syntax, OddNumbersAreRefusedOnlyToThoseWhoWantASoundFile) {
  std::string const pdf = MakePdf({kCatalog, "2", "<</Rect[.0001 0.000-2480315 --7 1.2.3]>>"});
  EXPECT_EQ("<</Rect[.0001 0 -7 1.2]>>", TextOf(OpenPdf(pdf)->FindByNumber(3)));
  auto const strict = OpenPdf(pdf, Damage::Refuse);
  EXPECT_FAILS(Damaged, TypeOf(strict->FindByNumber(3)));
}

TEST(Damage, IsRecordedOnceAndRaisesForWhoIsLessLenient) {
  std::string const tooDeep(1000, '[');
  for (Damage const opened : {Damage::Refuse, Damage::Repair}) {
    auto const store = OpenPdf(MakePdf({kCatalog, "[1", "<</Kids[]/Odd<</A[]>>>>", tooDeep}), opened);
    QorObj const malformed = store->FindByNumber(2), lost = store->FindByNumber(4);
    QorObj const direct = GetEntry(GetEntry(store->FindByNumber(3), MakeAtom("Odd")), MakeAtom("A"));
    bool const isStrict = opened == Damage::Refuse;
    // With what the document is read, and how much of this goes on: a sure repair, a guess, a loss.
    auto const count = [&] {
      int known = 0;
      for (Damage const needed : {Damage::Repair, Damage::Guess, Damage::Accept}) {
        known += StatusOf([&] { MeetDamage(direct, needed, "has no items"); }) == EngineError::None;
      }
      return known;
    };
    EXPECT_EQ(isStrict ? 0 : 1, count());
    EXPECT_FAILS(Damaged, TypeOf(malformed));
    {
      Tolerance const tolerance(malformed, Damage::Guess);
      Tolerance const inner(*store, Damage::Repair);  // takes nothing back
      EXPECT_EQ(isStrict ? 0 : 2, count());
      EXPECT_FAILS(Damaged, TypeOf(lost));
      EXPECT_EQ(isStrict, StatusOf([&] { TypeOf(malformed); }) == EngineError::Damaged);
    }
    store->SuppressErrors(true);
    EXPECT_EQ(3, count());
    EXPECT_TRUE(IsNull(lost));
    EXPECT_EQ("[1]", TextOf(malformed));
    store->SuppressErrors(false);
    EXPECT_EQ(isStrict ? 0 : 1, count());
    EXPECT_FAILS(Damaged, TypeOf(lost));

    std::vector<std::string> texts;
    for (auto const& error : store->Errors()) texts.push_back(error.text);
    std::vector<std::string> const expected{"Object 3 has no items.", "Object 2 is malformed.",
                                            "Object 4 is malformed."};
    EXPECT_EQ(expected, texts);
  }
}

TEST(Syntax, NestingIsBounded) {
  std::string const deep = std::string(100000, '[') + std::string(100000, ']');
  std::string const allowed = std::string(400, '[') + std::string(400, ']');
  auto const store = OpenPdf(MakePdf({kCatalog, deep, allowed}));
  EXPECT_EQ(allowed, TextOf(store->FindByNumber(3)));
  RelaxedSyntax const relaxed;
  EXPECT_FAILS(Damaged, TypeOf(store->FindByNumber(2)));

  // Nor can callers build what nobody could read again.
  QorObj outer = NewArray(store->Handle());
  EXPECT_FAILS(
      BadArgument, for (int i = 0; i < 1000; i++) {
        QorObj const next = NewArray(store->Handle());
        PutItem(next, 0, outer);
        outer = next;
      });
}

}  // namespace

/*
 * Calls the exported C functions as the managed side would, and checks what comes back through its
 * callbacks. New objects, texts and failures are not simply returned: the helpers TakeMade,
 * TakeText and TakeFailure collect them after a call. Taking a failure also clears it, so tests
 * end or continue with a check that none is left. Handles are plain pointers to the native
 * objects, and whoever gets an owned one has to delete it through the matching export.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <functional>
#include <thread>

#include "caller.h"
#include "interop/callbacks.h"
#include "tests/failing_memory.h"

namespace {

std::string TextOf(void* rect) { return TakeText(CSharp_Rect_ToString(rect)); }

TEST(Exports, ObjectsAreHandedOver) {
  // The return value is null although the call succeeds, as the new object arrives through a
  // callback. The corners are given in the wrong order and get sorted: 3, 4, 1, 2 becomes lower
  // left 1, 2 and upper right 3, 4.
  EXPECT_EQ(CSharp_new_Rect__SWIG_1(3, 4, 1, 2), nullptr);
  Made const rect = TakeMade();
  EXPECT_EQ(rect.name, "Rect");
  EXPECT_TRUE(rect.owned);
  EXPECT_EQ(TextOf(rect.object), "[ LLx=1, LLy=2, URx=3, URy=4 ]");
  CSharp_delete_Rect(rect.object);

  CSharp_new_Quad__SWIG_0();
  void* quad = TakeMade().object;
  CSharp_Quad_TopLeft_get(quad);
  Made const corner = TakeMade();
  EXPECT_EQ(corner.name, "Point");
  // The handle points into the quad, so it must not be deleted and is of no use once the quad is
  // gone. Setting the coordinate through it changes the quad itself, as the text below shows.
  EXPECT_FALSE(corner.owned);  // a part of the quad
  CSharp_Point_H_set(corner.object, 7);
  EXPECT_EQ(TakeText(CSharp_Quad_ToString(quad)).substr(0, 19), "[ TopLeft=( 7,0 ), ");
  CSharp_delete_Quad(quad);
  EXPECT_EQ(TakeFailure(), "");
}

TEST(Exports, FailuresAreReportedOnceAndAnswerNothing) {
  // A matrix of zeros has the determinant 0 and therefore no inverse.
  CSharp_new_Matrix__SWIG_1(0, 0, 0, 0, 0, 0);
  void* matrix = TakeMade().object;
  // Three numbers, so 3 is the first index out of range. Unlike the constructors, this function
  // returns its new object directly.
  void* numbers = CSharp_DoubleVector_Repeat(1.5, 3);
  void* integers = CSharp_new_Int32Vector__SWIG_0();
  void* truths = CSharp_new_BooleanVector__SWIG_1(1);

  struct {
    std::function<void()> call;
    char const* failure;
  } const rows[] = {
      {[&] { CSharp_Matrix_Invert(matrix); }, "ApplicationException: Uninvertable matrix"},
      {[&] { CSharp_Matrix_Concat(nullptr, nullptr); }, "ArgumentNullException: Attempt to dereference null CMatrix *"},
      {[&] { CSharp_Matrix_Concat(matrix, nullptr); }, "ArgumentNullException: CMatrix const & type is null"},
      {[&] { CSharp_Matrix_SameTypeEquals(nullptr, matrix); },
       "ArgumentNullException: Attempt to dereference null CMatrix const *"},
      {[&] { CSharp_Style_ToString(nullptr); }, "ArgumentNullException: Attempt to dereference null CStyle *"},
      {[&] { CSharp_StyleTransition_ToString(nullptr); },
       "ArgumentNullException: Attempt to dereference null CStyleTransition *"},
      {[&] { CSharp_Page_Content_get(nullptr); }, "ArgumentNullException: Attempt to dereference null CPage *"},
      {[&] { CSharp_Image_Save__SWIG_1(nullptr, nullptr, 1); },
       "ArgumentNullException: Attempt to dereference null CImage *"},
      {[&] { CSharp_PDFOptimizer_GetOption(nullptr, 0); },
       "ArgumentNullException: Attempt to dereference null CPDFOptimizer *"},
      {[&] { CSharp_PDFOptimizer_GetMaxResolution(nullptr, 0); },
       "ArgumentNullException: Attempt to dereference null CPDFOptimizer *"},
      {[&] { CSharp_delete_PageRange(nullptr); }, "ArgumentNullException: Attempt to dereference null PDPageRange *"},
      {[&] { CSharp_LogParams_LogFileName_set(nullptr, nullptr); },
       "ArgumentNullException: Attempt to dereference null CLogParams *"},
      {[&] { CSharp_new_Library__SWIG_2(nullptr); },
       "ArgumentNullException: std::vector<std::wstring > const & type is null"},
      {[&] { CSharp_DoubleVector_size(nullptr); },
       "ArgumentNullException: Attempt to dereference null std::vector<double > const *"},
      {[&] { CSharp_DoubleVector_Add(nullptr, 1); },
       "ArgumentNullException: Attempt to dereference null std::vector<double > *"},
      {[&] { CSharp_Int32Vector_AddRange(integers, nullptr); },
       "ArgumentNullException: std::vector<long > const & type is null"},
      {[&] { CSharp_QuadVector_Repeat(nullptr, -1); },
       "ArgumentNullException: std::vector<CQuad >::value_type const & type is null"},
      {[&] { CSharp_DoubleVector_getitem(numbers, 3); }, "ArgumentOutOfRangeException: (index)"},
      {[&] { CSharp_DoubleVector_Insert(numbers, 4, 0); }, "ArgumentOutOfRangeException: (index)"},
      {[&] { CSharp_DoubleVector_GetRange(numbers, -1, -1); }, "ArgumentOutOfRangeException: (index)"},
      {[&] { CSharp_DoubleVector_GetRange(numbers, 0, -1); }, "ArgumentOutOfRangeException: (count)"},
      {[&] { CSharp_DoubleVector_GetRange(numbers, 1, INT32_MAX); }, "ArgumentException: invalid range()"},
      {[&] { CSharp_DoubleVector_SetRange(numbers, 1, numbers); }, "ArgumentOutOfRangeException: (index)"},
      {[&] { CSharp_new_DoubleVector__SWIG_1(-1); }, "ArgumentOutOfRangeException: (capacity)"},
      {[&] { CSharp_BooleanVector_getBase(truths); },
       "ApplicationException: can't get a base address for a bool vector"},
      {[&] { CSharp_delete_ByteVector(nullptr); }, ""},
  };
  for (auto const& row : rows) {
    row.call();
    // Taking the failure clears it, so each row starts without one. No object may have been made
    // along with it.
    EXPECT_EQ(TakeFailure(), row.failure);
    EXPECT_EQ(TakeMade().object, nullptr);
  }
  // None of the refused changes has touched the vector.
  EXPECT_EQ(CSharp_DoubleVector_size(numbers), 3u);
  CSharp_delete_Matrix(matrix);
  CSharp_delete_DoubleVector(numbers);
  CSharp_delete_Int32Vector(integers);
  CSharp_delete_BooleanVector(truths);
}

TEST(Exports, TextsThatLackMemoryAreNotMissing) {
  Object const rect = CSharp_new_Rect__SWIG_1(1, 2, 3, 4);
  // Repeats the same call until the helper has no further round of failing memory to offer.
  for (FailingMemory memory; memory.Next();) {
    SCOPED_TRACE(memory.Name());
    std::string const text = TakeText(memory.During([&] { return CSharp_Rect_ToString(rect); }));
    // Two outcomes are right: the whole text without a failure, or no text with one. A missing
    // text without a failure would look to the caller like a proper null.
    EXPECT_EQ(text, TakeFailure().empty() ? "[ LLx=1, LLy=2, URx=3, URy=4 ]" : "null");
  }
}

TEST(Exports, VectorsChangeInParts) {
  struct {
    std::function<void(void*)> change;
    std::vector<int32_t> left;
  } const rows[] = {
      {[](void* v) { CSharp_Int32Vector_Reverse__SWIG_0(v); }, {5, 4, 3, 2, 1}},
      {[](void* v) { CSharp_Int32Vector_Reverse__SWIG_1(v, 1, 3); }, {1, 4, 3, 2, 5}},
      {[](void* v) { CSharp_Int32Vector_Reverse__SWIG_1(v, 3, 2); }, {1, 2, 3, 5, 4}},
      {[](void* v) { CSharp_Int32Vector_Reverse__SWIG_1(v, 5, 0); }, {1, 2, 3, 4, 5}},
      {[](void* v) {
         std::vector<int32_t> const values = {7, 8};
         CSharp_Int32Vector_SetRange(v, 3, const_cast<std::vector<int32_t>*>(&values));
       },
       {1, 2, 3, 7, 8}},
      {[](void* v) { CSharp_Int32Vector_SetRange(v, 0, v); }, {1, 2, 3, 4, 5}},
      {[](void* v) { CSharp_Int32Vector_RemoveRange(v, 1, 2); }, {1, 4, 5}},
  };
  for (auto const& [change, left] : rows) {
    // A fresh vector for each row. Its address serves as the handle, as the exports work on the
    // same type.
    std::vector<int32_t> vector = {1, 2, 3, 4, 5};
    change(&vector);
    EXPECT_EQ(vector, left);
    EXPECT_EQ(TakeFailure(), "");
  }
}

TEST(Exports, VectorsSurviveAbsurdSizesAndThemselves) {
  void* texts = CSharp_new_StringVector__SWIG_0();
  // The length is given because the text has a null character inside, which must not end it.
  GivenText const text(WString(u"a\0b", 3));
  CSharp_StringVector_Add(texts, text);
  // The vector is its own source while it grows, so the elements must not be read from storage
  // that was already given up. The size goes from 1 to 2 and then to 4.
  CSharp_StringVector_InsertRange(texts, 0, texts);
  CSharp_StringVector_AddRange(texts, texts);
  EXPECT_EQ(CSharp_StringVector_size(texts), 4u);
  EXPECT_EQ(TakeText(CSharp_StringVector_getitem(texts, 3)), std::string("a\0b", 3));
  EXPECT_EQ(TakeFailure(), "");

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they end the program when memory runs out
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  // Limits the address space to 64 GiB. At 32 bytes a string, the size asked for needs about 128
  // GiB, so the allocation fails at once and does not fill the memory of the machine.
  rlimit const limited{rlim_t{1} << 36, before.rlim_max};
  setrlimit(RLIMIT_AS, &limited);
  CSharp_StringVector_resize(texts, UINT32_MAX);
  EXPECT_EQ(TakeFailure(), "ApplicationException: std::bad_alloc");
  // The limit holds for the whole process, so it is lifted before other tests run.
  setrlimit(RLIMIT_AS, &before);
#endif
  // A resize that fails leaves the old elements in place.
  EXPECT_EQ(CSharp_StringVector_size(texts), 4u);
  CSharp_delete_StringVector(texts);
}

TEST(Exports, LibraryLivesFromItsConstructorToItsEnd) {
  CSharp_new_Library__SWIG_0();
  void* library = TakeMade().object;
  ASSERT_NE(library, nullptr) << TakeFailure();
  EXPECT_EQ(CSharp_Library_Initialized(), 1u);
  EXPECT_EQ(TakeText(CSharp_Library_DefaultTempPath_get(library)), "null");
  // A missing path is accepted, as the check for failures two lines below confirms.
  CSharp_Library_DefaultTempPath_set(library, nullptr);
  EXPECT_STREQ(CSharp_Library_QRVNTVersion_get(), "18.0.0");
  EXPECT_EQ(TakeFailure(), "");
  CSharp_Library_DefaultTempStoreMemLimit_set(library, -1);
  EXPECT_EQ(TakeFailure(), "ApplicationException: Memory limit can't be less than 0");
  GivenText const missing(u"/no/such/profile");
  CSharp_Library_ChangeWorkingSpaceRGB__SWIG_0(library, missing);
  EXPECT_EQ(TakeFailure(), "ApplicationException: The profile could not be loaded from the specified path.\n");

  // Text that is no UTF-8 would end the process there.
  CSharp_new_Image__SWIG_0(GivenText(StringToWString("/no \xFF")));
  // The byte that is no UTF-8 arrives as the replacement character U+FFFD, whose three bytes are
  // these.
  EXPECT_NE(TakeFailure().find("/no \xEF\xBF\xBD"), std::string::npos);

  // The library counts as started just in the thread that made it. Another one sees none, and its
  // attempt to end it is refused, so the deletion below takes place in the first thread.
  std::thread([&] {
    EXPECT_EQ(CSharp_Library_Initialized(), 0u);
    CSharp_Library_Terminate(library);
    EXPECT_NE(TakeFailure(), "");
  }).join();
  CSharp_delete_Library(library);
  EXPECT_EQ(CSharp_Library_Initialized(), 0u);
  EXPECT_EQ(TakeFailure(), "");
}

// The managed side calls this when one of its procedures fails, since its exceptions can't pass
// through native code.
extern "C" uint8_t VXKLCallbackFailed();

TEST(Exports, ProceduresAnswerUntilOneFails) {
  CSharp_new_ProgressMonitor();
  void* monitor = TakeMade().object;
  CSharp_ProgressMonitor_SetDuration(monitor, -5);
  EXPECT_EQ(CSharp_ProgressMonitor_GetDuration(monitor), -5);

  void* getDuration = Delegate([]() -> int { return 7; });
  void* setText = Delegate([](Bstr text) {
    if (TakeText(text) == "stop") VXKLCallbackFailed();
  });
  // The position tells which method a procedure replaces. Null leaves the native one in place.
  CSharp_ProgressMonitor_director_connect(monitor, nullptr, nullptr, nullptr, nullptr, getDuration, nullptr, setText);
  EXPECT_EQ(CSharp_ProgressMonitor_GetDuration(monitor), 7);
  // Goes past the procedure to the native method, which still has the -5 set before. A managed
  // override can call its base this way without calling itself again.
  EXPECT_EQ(CSharp_ProgressMonitor_GetDurationSwigExplicitProgressMonitor(monitor), -5);

  auto& native = *static_cast<CProgressMonitor*>(monitor);
  EXPECT_NO_THROW(native.SetText(u"go on"));
  // The procedure itself returns normally. Its mark of failure is turned into an exception
  // afterwards, which stops the native caller.
  EXPECT_THROW(native.SetText(u"stop"), CallbackFailure);
  // The mark must be gone after one exception, or each later call would fail too.
  EXPECT_NO_THROW(native.SetText(u"go on"));
  GivenText const stop(u"stop");
  CSharp_ProgressMonitor_SetText(monitor, stop);
  EXPECT_EQ(TakeFailure(), "");  // the managed side has it already
  CSharp_delete_ProgressMonitor(monitor);

  CProgressMonitor plain;  // not made for procedures
  // Neither an object of the plain class nor null can take procedures. Both calls must do nothing,
  // so the duration stays 0 and not 7.
  CSharp_ProgressMonitor_director_connect(&plain, nullptr, nullptr, nullptr, nullptr, getDuration, nullptr, nullptr);
  CSharp_ProgressMonitor_director_connect(nullptr, nullptr, nullptr, nullptr, nullptr, getDuration, nullptr, nullptr);
  EXPECT_EQ(plain.GetDuration(), 0);
}

}  // namespace

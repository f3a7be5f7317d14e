/*
 * Tests how errors reach callers: through the innermost handler on a stack, or recorded and
 * answered with an empty result where there is none. The last error is kept with its code and
 * detail until another replaces it, so the tests read it after the call that failed. Handlers that
 * a test pushes must be popped again, since the next one relies on finding none.
 */
#include "engine/base/error.h"

#include "engine/api/brio_support.h"
#include "engine/api/core.h"
#include "engine/api/hx_extra.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "tests/engine/support.h"

namespace {

struct Outer {};
struct Inner {};

TEST(Errors, GoToTheInnermostHandler) {
  Core::PushErrorHandler(nullptr, [] { throw Outer(); });
  Core::PushErrorHandler(nullptr, [] { throw Inner(); });
  // The null text is an error inside the engine, which must leave through the handler just as one
  // raised by a caller does.
  EXPECT_THROW(HXExtra::TextFromString(nullptr, TextFormat::Utf16Machine), Inner);
  EXPECT_THROW(Core::Raise(EngineError::BadIndex), Inner);  // raising has removed nothing
  EXPECT_EQ(EngineError::BadIndex, Core::GetError());
  Core::PopErrorHandler();
  EXPECT_THROW(Core::Raise(EngineError::BadIndex), Outer);
  Core::PopErrorHandler();
  // One more than was pushed: popping from an empty stack must do no harm.
  Core::PopErrorHandler();
}

TEST(Errors, AreRecordedWithoutAHandler) {
  EXPECT_EQ(nullptr, HXExtra::TextFromString(nullptr, TextFormat::Utf16Machine));
  EXPECT_EQ(EngineError::BadArgument, Core::GetError());
  // Raise cannot return a result that says it failed, so without a handler it throws.
  EXPECT_THROW(Core::Raise(EngineError::BadIndex), CoreError);
}

TEST(Errors, OfCallersPassThrough) {
  ThrowErrors const handler;
  CoreReaderRecord procedures;
  // An exception of the caller's own must cross the engine as it is, not turned into an error of
  // the engine.
  procedures.read = [](void*, uint32_t, void*) -> uint32_t { throw Inner(); };
  CoreStream const stream = BrioSupport::OpenReaderStream(&procedures, nullptr);
  char byte;
  EXPECT_THROW(BrioSupport::ReadStream(&byte, 1, 1, stream), Inner);
  BrioSupport::CloseStream(stream);
}

TEST(Errors, UndeclaredSlotsRefuse) {
  // A slot that no function was declared for answers null and records an error instead of calling
  // anything.
  Slot<Table::PDSRead, 1000, void*()> const undeclared;
  EXPECT_EQ(nullptr, undeclared());
  EXPECT_EQ(EngineError::Unsupported, Core::GetError());
}

TEST(Errors, CarryWhatTheirCodeCannotSay) {
  ReportError(CoreError(EngineError::WriteFailed, "No space left on device"));
  EXPECT_STREQ("No space left on device", Core::GetErrorDetail());
  // Raising no error means raising the last one again, with its detail. Raising a code, even the
  // same one, is a new error, so the old detail must go.
  EXPECT_THROW(Core::Raise(EngineError::None), CoreError);  // the same again
  EXPECT_EQ(EngineError::WriteFailed, Core::GetError());
  EXPECT_STREQ("No space left on device", Core::GetErrorDetail());
  EXPECT_THROW(Core::Raise(EngineError::WriteFailed), CoreError);  // another one
  EXPECT_STREQ("", Core::GetErrorDetail());
}

// Six doubles are too large for registers, so a function returns them through memory, where a
// compiler might write straight into the variable that is assigned to.
struct Numbers {
  double first = 1, others[5] = {};
};
// Kept out of line so that the compiler cannot see at the call that this only fails.
[[gnu::noinline]] Numbers FailToMakeNumbers() { Fail(EngineError::Damaged); }
[[gnu::noinline]] double FirstOf(Numbers const& numbers) { return numbers.first; }

// Some compilers forget what a variable held before.
TEST(Errors, LeaveValuesAsTheyWere) {
  Numbers attempted, caught;
  EXPECT_FALSE(Attempt([&] { attempted = FailToMakeNumbers(); }));
  EXPECT_EQ(1, FirstOf(attempted));
  try {
    caught = FailToMakeNumbers();
  } catch (CoreError const&) {
  }
  EXPECT_EQ(1, FirstOf(caught));
}

// Callers double their buffer for as long as the text fills it.
TEST(Errors, TextsReachTheCallerWhole) {
  std::string const what = "the font in /tmp/日本語/統合漢字/한국어 😀.pdf";
  ReportError(CoreError(EngineError::Unsupported, what));
  std::string text;
  // A text that fills its buffer may have been cut, so the loop goes on until there is room to
  // spare. In 16 bytes a cut text has to be 15 long: were it cut to 13 to keep a character whole,
  // 14 < 16 would end the loop with half of the text.
  for (uint32_t size = 8;; size *= 2) {
    std::string buffer(size, '?');
    ASSERT_EQ(buffer.data(), BrioSupport::GetErrorText(EngineError::Unsupported, buffer.data(), size));
    text = buffer.c_str();
    if (text.size() + 1 < size) break;
  }
  EXPECT_EQ(what + " is not supported", text);

  CoreTextHandle const object = HXExtra::CreateText();
  BrioSupport::ReadErrorText(EngineError::Unsupported, object);
  EXPECT_EQ(text, Utf16ToUtf8(HXExtra::ReadText(object)));
  // A code that does not exist must clear the text of the call before, not leave it standing.
  BrioSupport::ReadErrorText(static_cast<EngineError>(12345), object);
  EXPECT_STREQ("", Utf16ToUtf8(HXExtra::ReadText(object)).c_str());
  HXExtra::DestroyText(object);

  char buffer[4] = "???";
  EXPECT_EQ(nullptr, BrioSupport::GetErrorText(static_cast<EngineError>(12345), buffer, sizeof buffer));
  EXPECT_STREQ("", buffer);
}

}  // namespace

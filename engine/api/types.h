// The values that cross between the object model and the engine: handles, numbers, geometry, procedures.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

// A truth value: non-zero is true, answers are 0 or 1.
using Bool16 = uint16_t;

// An interned name (core.h). Equal names have equal atoms on every thread, for the life of the process.
enum class Atom : uint32_t {
  Empty = 0,
  None = 0xFFFFFFFF,  // no name; also ends a list of atoms
};

// A fixed-point number, 16 bits before the point and 16 behind it. BrioSupport::DoubleToFixed makes one.
struct Fixed {
  int32_t raw = 0;

  static constexpr Fixed Whole(int16_t number) { return {number * 0x10000}; }

  friend constexpr bool operator==(Fixed a, Fixed b) { return a.raw == b.raw; }
  friend constexpr bool operator!=(Fixed a, Fixed b) { return a.raw != b.raw; }
  friend constexpr bool operator<(Fixed a, Fixed b) { return a.raw < b.raw; }
};

// A side or zoom that a destination does not give; what DoubleToFixed makes of negative infinity.
inline constexpr Fixed kFixedNotGiven{INT32_MIN};

// ---- Geometry: h runs right, v runs up ------------------------------------------------------------------------------

struct FixedPoint {
  Fixed h, v;
};

struct FixedRect {
  Fixed left, top, right, bottom;

  // Turned inside out, so that uniting it with a box gives that box.
  static constexpr FixedRect Empty() { return {{0x7FFFFFFE}, {-0x7FFFFFFF}, {-0x7FFFFFFF}, {0x7FFFFFFE}}; }
};

struct FixedQuad {
  FixedPoint topLeft, topRight, bottomLeft, bottomRight;
};

// h' = a·h + c·v + the matrix's h; v' = b·h + d·v + the matrix's v.
struct FixedMatrix {
  Fixed a, b, c, d, h, v;

  static constexpr FixedMatrix Identity() { return {Fixed::Whole(1), {}, {}, Fixed::Whole(1), {}, {}}; }
};

struct FloatRect {
  float left = 0, top = 0, right = 0, bottom = 0;
};

struct FloatMatrix {
  float a = 0, b = 0, c = 0, d = 0, h = 0, v = 0;
};

struct DoubleMatrix {
  double a = 0, b = 0, c = 0, d = 0, h = 0, v = 0;

  static constexpr DoubleMatrix Identity() { return {1, 0, 0, 1, 0, 0}; }
};

// ---- Handles --------------------------------------------------------------------------------------------------------

// A handle is an 8-byte value, compared as such. Value-initialised it is null. It may go stale when what it names
// goes away; the engine notices that, so a stale handle is safe to pass.
template <class Self>
struct Handle {
  uint64_t value = 0;

  explicit constexpr operator bool() const { return value != 0; }
  friend constexpr bool operator==(Handle a, Handle b) { return a.value == b.value; }
  friend constexpr bool operator!=(Handle a, Handle b) { return a.value != b.value; }
  friend constexpr bool operator<(Handle a, Handle b) { return a.value < b.value; }
};

// The object store of a document.
struct QorDoc : Handle<QorDoc> {};

// A PDF object (qor.h). Nobody releases it. The null object is the all-zero value, but a null read from a file and a
// stale handle are not: only Qor::TypeOf tells whether an object is null.
struct QorObj : Handle<QorObj> {};

// Names for objects of a known kind. They pass as a QorObj; the other way it takes a CoreAction{object}.
struct CoreAction : QorObj {};             // action dictionary
struct CoreAnnotation : QorObj {};         // annotation dictionary
struct CoreBookmark : QorObj {};           // outline item, or the outline's root
struct CoreFileSpecification : QorObj {};  // file specification, a dictionary or string
struct CoreNameTree : QorObj {};           // root dictionary of a name tree
struct CoreNumberTree : QorObj {};         // root dictionary of a number tree
struct CorePageLabel : QorObj {};          // page label dictionary
struct CoreViewDestination : QorObj {};    // explicit destination, an array

// Documents and what belongs to them. One thing has one value as long as its document is open. Handles with a comment
// "given back" are the caller's to return, the others live with their document.
struct CoreDoc : Handle<CoreDoc> {};                            // given back: RARuziv::ReleaseDocument
struct CorePage : Handle<CorePage> {};                          // given back: RARuziv::ReleasePage
struct CoreDocFont : Handle<CoreDocFont> {};                    // a font as the document has it
struct CoreOCG : Handle<CoreOCG> {};                            // optional-content group
struct CoreOCMD : Handle<CoreOCMD> {};                          // optional-content membership
struct CoreOCConfig : Handle<CoreOCConfig> {};                  // optional-content configuration
struct CoreOCContext : Handle<CoreOCContext> {};                // states of all groups of a document
struct CoreAttachment : Handle<CoreAttachment> {};              // file specification with an embedded file
struct CoreCollection : Handle<CoreCollection> {};              // portfolio
struct CoreCollectionSchema : Handle<CoreCollectionSchema> {};  // its fields
struct CoreWordFinder : Handle<CoreWordFinder> {};              // given back: RARuziv::DestroyWordFinder
struct CoreWord : Handle<CoreWord> {};                          // lives with its finder
struct CoreStyle : Handle<CoreStyle> {};                        // lives with its finder
struct CoreAnnotationCopy : Handle<CoreAnnotationCopy> {};      // given back: RARuziv::FreeAnnotationCopy

// Objects of page content count their references: ZURIdidRead::AddReference and Release take any of them.
struct CoreObject : Handle<CoreObject> {};
struct CoreContent : CoreObject {};  // a list of elements
struct CoreElement : CoreObject {};  // element of every kind, text runs included
struct CoreClip : CoreObject {};
struct CoreFont : CoreObject {};        // font that content is set in
struct CoreSystemFont : CoreObject {};  // font installed on the machine
struct CoreCMap : CoreObject {};        // from character codes to glyphs
struct CoreColorSpace : CoreObject {};
struct CorePattern : CoreObject {};
struct CoreExtGState : CoreObject {};      // extended graphic state
struct CoreDeviceNColors : CoreObject {};  // components of a DeviceN color

static_assert(sizeof(CoreAction) == 8 && std::is_trivially_copyable_v<CoreAction>, "handles travel in a register");

// ---- Things of the engine that one owner holds and gives back -------------------------------------------------------

// The engine defines the structs behind them; callers only hold the pointer.
using CoreTextHandle = struct CoreTextBody*;          // UTF-16 text (hx_extra.h)
using CoreMap = struct CoreMapBody*;                  // settings by name (hx_extra.h)
using CoreStream = struct CoreStreamBody*;            // bytes to read or to write (brio_support.h)
using CoreFile = struct CoreFileBody*;                // an open file (brio_support.h)
using CorePath = struct CorePathBody*;                // where a file system finds a file (brio_support.h)
using CoreBlock = struct CoreBlockBody*;              // the text of a path (brio_support.h)
using CoreProfile = struct CoreProfileBody*;          // color profile (brio_color.h)
using CoreProfileText = struct CoreProfileTextBody*;  // its description (brio_color.h)
using CoreTransform = struct CoreTransformBody*;      // conversion between two profiles (brio_color.h)
using CoreOptimizer = struct CoreOptimizerBody*;      // optimiser settings (kx_extras.h)

struct CoreFileSystemRecord;
using CoreFileSystem = CoreFileSystemRecord;  // where files are (brio_support.h); null means the disk

// ---- Procedures that the engine calls, on the calling thread and during the call ------------------------------------

// They may throw through the engine. The last argument is the pointer that was given along with the procedure.
using CoreProc = void (*)();                    // any procedure; who takes it says which arguments it really has
using CoreCancelProc = Bool16 (*)(void* data);  // non-zero cancels
using CoreEntryProc = Bool16 (*)(QorObj key, QorObj value, void* data);  // 0 stops

// Progress below 1, then a final 1.0; a larger value counts as a percentage. A null name does not reach the caller.
// `stage` is a code of the enumeration that belongs to the name (RenderStage and others). The answer is not used.
using CoreRenderProgressProc = Bool16 (*)(float progress, char const* name, int32_t stage, void* data);

// A procedure wrapped by Core::MakeCallback.
struct CoreCallback {
  CoreProc function = nullptr;

  explicit constexpr operator bool() const { return function != nullptr; }
};

// ---- Records --------------------------------------------------------------------------------------------------------

template <class T>
using FieldType = T;

// One field of a record with a fixed layout. It fails to compile when the field does not lie at its offset. Fields are
// zero unless a default follows the name.
#define FIELD(offset, type, name, ...)                                                          \
  void CheckOffset##offset() const {                                                            \
    static_assert(offsetof(std::decay_t<decltype(*this)>, name) == offset, #name " has moved"); \
  }                                                                                             \
  FieldType<type> name = {__VA_ARGS__}

// Bytes without a meaning, from one offset up to the next. Named so that they are zero in every new record.
#define RESERVED(offset, end) FIELD(offset, uint8_t[end - offset], reserved##offset)

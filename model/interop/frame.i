// The frame of every export, and how each kind of value crosses. README.md tells how to use it.

%{
#include <optional>

#include "engine/api/list_versions.h"
#include "framework/core_errors.h"
#include "interop/boundary.h"
#define SWIG_CSharpSetPendingExceptionArgument(KIND, MESSAGE, PARAMETER) RefuseNullResult(MESSAGE)

// Of a list that the managed side keeps; 0: it must read it anew, which reports what is wrong.
template <class Function>
static uint64_t VersionOf(Function &&function) noexcept {
  try {
    CoreErrorHandlerScope guard;
    return function();
  } catch (...) {
    return 0;
  }
}
%}

%define GUARDED
%feature("except") { CoreErrorHandlerScope guard; $action }
%enddef
%define LIFECYCLE
%feature("except") { ReportWithoutCode([&] { $action }); }
%enddef
GUARDED

// ---- Numbers --------------------------------------------------------------------------------------------------------

typedef signed char int8_t;
typedef unsigned char uint8_t;
typedef short int16_t;
typedef unsigned short uint16_t;
typedef int int32_t;
typedef unsigned int uint32_t;
typedef long long int64_t;
typedef unsigned long long uint64_t;
typedef uint16_t Bool16;

%import "codes.i"  // all of engine/api/codes_*.h

%typemap(ctype, out="unsigned int") unsigned short "unsigned short"
%typemap(ctype, out="int") short "short"

%typemap(csout) void { $imcall; Native.Check(); }
%typemap(csout) bool, signed char, unsigned char, short, unsigned short, int, unsigned int, long long,
                unsigned long long, float, double, void *VOID_INT_PTR { return Native.Result($imcall); }
%typemap(csout) enum SWIGTYPE { return ($csclassname)Native.Result($imcall); }

%apply void *VOID_INT_PTR { void * };

// ---- Text -----------------------------------------------------------------------------------------------------------

typedef std::u16string WString;

%define REQUIRED_TEXT std::u16string, std::u16string const & %enddef
%define WIDE_TEXT REQUIRED_TEXT, std::optional<std::u16string> %enddef

%typemap(ctype) WIDE_TEXT "Bstr"
%typemap(imtype) WIDE_TEXT "global::System.IntPtr"
%typemap(cstype) WIDE_TEXT, std::string, std::string const & "string"
%typemap(csin, pre="    var text_$csinput = Native.GivenText(Native.Required($csinput, nameof($csinput)));",
         post="      Native.FreeText(text_$csinput);") REQUIRED_TEXT "text_$csinput"
%typemap(csin, pre="    var text_$csinput = Native.GivenText($csinput);",
         post="      Native.FreeText(text_$csinput);") std::optional<std::u16string> "text_$csinput"
%typemap(csout) WIDE_TEXT { return Native.Text($imcall); }
%typemap(in) std::u16string "$1 = RequiredText($input);"
%typemap(in) std::u16string const & (std::u16string text) "text = RequiredText($input); $1 = &text;"
%typemap(in) std::optional<std::u16string> "if ($input) $1 = BstrToWString($input);"
%typemap(out) std::u16string "$result = HandOver($1);"
%typemap(out) std::u16string const & "$result = HandOver(*$1);"
%typemap(out) std::optional<std::u16string> "$result = $1 ? HandOver(*$1) : nullptr;"
%typemap(directorin) std::u16string const & "$input = HandOver($1);"
%typemap(csdirectorin, pre="    var text_$iminput = Native.TakeText($iminput);") std::u16string const & "text_$iminput"

%typemap(ctype) std::string, std::string const & "char *"
%typemap(imtype, out="string") std::string, std::string const & "byte[]"
%typemap(csin) std::string, std::string const & "Native.NarrowText(Native.Required($csinput, nameof($csinput)))"
%typemap(csout) std::string, std::string const & { return Native.Result($imcall); }
%typemap(in) std::string "if (!$input) RefuseNullText(); $1 = $input;"
%typemap(in) std::string const & (std::string text) "if (!$input) RefuseNullText(); text = $input; $1 = &text;"
%typemap(out) std::string "$result = HandOver($1);"
%typemap(out) std::string const & "$result = HandOver(*$1);"

namespace std {
%feature("novaluewrapper") unique_ptr;
template <class T> struct unique_ptr {};
%feature("novaluewrapper") optional;
template <class T> struct optional {};
}
%template() std::optional<std::u16string>;

// ---- Objects --------------------------------------------------------------------------------------------------------

%typemap(in) SWIGTYPE *self %{ $1 = Required<$*1_ltype>($input, "$1_type"); %}
%typemap(in) SWIGTYPE %{ $1 = *Required<$1_ltype>($input, "$1_type"); %}
%typemap(in) SWIGTYPE & %{ $1 = Referred<$*1_ltype>($input, "$1_type"); %}
%typemap(out) SWIGTYPE %{ $result = HandOver(new $1_ltype(std::move($1)), true); %}
%typemap(out) SWIGTYPE *, SWIGTYPE & %{ $result = HandOver($1, $owner); %}

%typemap(csin) SWIGTYPE, SWIGTYPE & "NativeObject.Handle(Native.Required($csinput, nameof($csinput)))"
%typemap(csin) SWIGTYPE * "NativeObject.Handle($csinput)"
%typemap(csout) SWIGTYPE { return Native.Made<$&csclassname>($imcall); }
%typemap(csout) SWIGTYPE *, SWIGTYPE & { return Native.View<$csclassname>($imcall, this); }

%typemap(csclassmodifiers) SWIGTYPE "public partial class"
%typemap(csinterfaces) SWIGTYPE "NativeObject"
%typemap(csbody) SWIGTYPE %{
  internal $csclassname(global::System.IntPtr pointer, bool owned) : base(pointer, owned) {}
%}
%typemap(csbody_derived) SWIGTYPE %{
  internal $csclassname(global::System.IntPtr pointer, bool owned) : base(pointer, owned) {}
%}
%typemap(csdispose) SWIGTYPE ""
%typemap(csdisposing, methodname="Delete", methodmodifiers="internal",
         parameters="global::System.Runtime.InteropServices.HandleRef swigCPtr") SWIGTYPE { $imcall; }
%typemap(csdisposing_derived, methodname="Delete", methodmodifiers="internal",
         parameters="global::System.Runtime.InteropServices.HandleRef swigCPtr") SWIGTYPE { $imcall; }
%typemap(csconstruct, directorconnect=" SwigDirectorConnect(); ") SWIGTYPE
  %{: this(Native.New($imcall), true) {$directorconnect}
%}

%pragma(csharp) imclassclassmodifiers="static class"
%pragma(csharp) moduleclassmodifiers="static class"
%pragma(csharp) imclasscode=%{
  static readonly bool isReady = Native.IsReady;  // before the first call
%}
%csmethodmodifiers ToString "public override";

// ---- Procedures of the caller ---------------------------------------------------------------------------------------

// What is passed to one is a copy that it may keep; vectors are lent for the call (vectors.i).
%typemap(directorin) SWIGTYPE const & %{ $input = Copy($1).release(); %}
%typemap(directorin) SWIGTYPE * %{ $input = $1 ? Copy(*$1).release() : nullptr; %}
%typemap(csdirectorin) SWIGTYPE const & "new $csclassname($iminput, true)"
%typemap(csdirectorin) SWIGTYPE * "$csclassname.fromCPtr($iminput)"
%typemap(csdirectorout) void, bool, short, unsigned short, int, unsigned int, long long, unsigned long long, float,
                        double "Native.Run(() => $cscall)"
%typemap(csdirectorout) enum SWIGTYPE "Native.Run(() => (int)$cscall)"
%typemap(csdirectorout) SWIGTYPE "Native.Run(() => Native.Answer($cscall))"

// ---- Declarations ---------------------------------------------------------------------------------------------------

// Results behind a std::unique_ptr. Announced for every exported class before any of them is declared (classes.i is
// collected by the script generate).
%define ANNOUNCE_AS(NAME, CLASS)
%typemap(ctype) std::unique_ptr<CLASS> "void *"
%typemap(imtype) std::unique_ptr<CLASS> "global::System.IntPtr"
%typemap(cstype) std::unique_ptr<CLASS> #NAME
%typemap(out) std::unique_ptr<CLASS> "$result = HandOver(std::move($1));"
%typemap(csout) std::unique_ptr<CLASS> { return Native.Made<NAME>($imcall); }
%template() std::unique_ptr<CLASS>;
%enddef
%define ANNOUNCE(NAME)
ANNOUNCE_AS(NAME, C##NAME)
%enddef
%include "classes.i"

%define EXPORT_AS(NAME, CLASS)
%rename(NAME) CLASS;
%wrapper {
SWIGEXPORT void SWIGSTDCALL SWIGRegister##NAME##ObjectFactoryCallback_VXKL(Factory factory) {
  exportedClass<CLASS>.factory = factory;
}
static bool const added##NAME = AddClass<CLASS>(#NAME, int32_t(ClassNumber::NAME));
}
OBJECT(CLASS)
%enddef
%define EXPORT(NAME)
  EXPORT_AS(NAME, C##NAME)
%enddef

// What every object has.
%define OBJECT(CLASS)
%csmethodmodifiers CLASS::~CLASS "internal override";
%csmethodmodifiers CLASS::DisposeChildren "internal";
%feature("action") CLASS::DisposeChildren "DisposeChildren(*arg1, 0);"
%extend CLASS { void DisposeChildren(); }
%enddef

// A class whose virtual members callers implement.
%define DIRECTOR(CLASS)
%feature("director") CLASS;
// SWIG asks reflection which methods are overridden. Native AOT keeps them for it when it is told to.
%typemap(csattributes) CLASS "[System.Diagnostics.CodeAnalysis.DynamicallyAccessedMembers((System.Diagnostics.CodeAnalysis.DynamicallyAccessedMemberTypes)(8 | 16))]"
%enddef
%define CALLBACK_AS(NAME, CLASS)
DIRECTOR(CLASS)
EXPORT_AS(NAME, CLASS)
%enddef
%define CALLBACK(NAME)
  CALLBACK_AS(NAME, C##NAME)
%enddef

// Properties, inside a class. They call GetRotation and SetRotation.
%define READ_PROPERTY(TYPE, NAME)
  %rename(NAME##_get) Get##NAME;
  %csmethodmodifiers Get##NAME "private";
  TYPE Get##NAME();
%enddef
%define WRITE_PROPERTY(TYPE, NAME)
  %rename(NAME##_set) Set##NAME;
  %csmethodmodifiers Set##NAME "private";
  void Set##NAME(TYPE value);
%enddef
%define PROPERTY_OF(TYPE, GIVEN, NAME)
  READ_PROPERTY(TYPE, NAME)
  WRITE_PROPERTY(GIVEN, NAME)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } set { Change(this, record => record.NAME##_set(value)); } }
  }
%enddef
%define PROPERTY(TYPE, NAME)
  PROPERTY_OF(TYPE, TYPE, NAME)
%enddef

// For a record whose fields callers set: what they change in it reaches this object, too.
%define LIVE_PROPERTY_OF(TYPE, GIVEN, NAME)
  READ_PROPERTY(TYPE, NAME)
  WRITE_PROPERTY(GIVEN, NAME)
  %proxycode {
  public $typemap(cstype, TYPE) NAME {
    get { return Live(NAME##_get(), NAME##_get, NAME##_set); }
    set { Change(this, record => record.NAME##_set(value)); }
  }
  }
%enddef
%define LIVE_PROPERTY(TYPE, NAME)
  LIVE_PROPERTY_OF(TYPE, TYPE, NAME)
%enddef
%define READ_ONLY(TYPE, NAME)
  READ_PROPERTY(TYPE, NAME)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } }
  }
%enddef

// A list that callers may go through by index. It is read anew only when it has changed: LIST_VERSION, before the class,
// says by which number of its `owner` that shows. LIST is read-only, SETTABLE_LIST is not.
%define LIST_VERSION(CLASS, NAME, VERSION)
%wrapper {
SWIGEXPORT uint64_t SWIGSTDCALL VXKLVersionOf##NAME(void *object) {
  auto const &owner = *static_cast<CLASS const *>(object);
  return VersionOf([&] { return VERSION; });
}
}
%enddef
%define KEPT_LIST(TYPE, NAME, READ)
  %proxycode {
  [global::System.Runtime.InteropServices.DllImport("VXKL")]
  static extern ulong VXKLVersionOf##NAME(global::System.Runtime.InteropServices.HandleRef owner);
  KeptList<$typemap(cstype, TYPE)> kept##NAME;
  $typemap(cstype, TYPE) Kept##NAME() { return kept##NAME.Read(VXKLVersionOf##NAME(swigCPtr), READ); }
  }
%enddef
%define LIST(TYPE, NAME)
  READ_PROPERTY(TYPE, NAME)
  KEPT_LIST(TYPE, NAME, NAME##_get)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return Kept##NAME(); } }
  }
%enddef
%define SETTABLE_LIST(TYPE, NAME)
  READ_PROPERTY(TYPE, NAME)
  WRITE_PROPERTY(TYPE, NAME)
  KEPT_LIST(TYPE, NAME, NAME##_get)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return Kept##NAME(); } set { Change(this, record => record.NAME##_set(value)); } }
  }
%enddef

%define STATIC_READ_ONLY(TYPE, NAME)
  %rename(NAME##_get) Get##NAME;
  %csmethodmodifiers Get##NAME "private";
  static TYPE Get##NAME();
  %proxycode {
  public static $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } }
  }
%enddef

// A field of a record, read and written directly. PLACE is where it lies in the object.
%define FIELD_ACCESS_AT(TYPE, PLACE, NAME)
  %csmethodmodifiers NAME##_get "private";
  %csmethodmodifiers NAME##_set "private";
  %feature("except") NAME##_get "$action";
  %feature("except") NAME##_set "$action";
  %feature("action") NAME##_get "result = arg1->" #PLACE ";";
  %feature("action") NAME##_set "arg1->" #PLACE " = arg2;";
  TYPE NAME##_get();
  void NAME##_set(TYPE value);
%enddef
%define FIELD_ACCESS(TYPE, NAME)
  FIELD_ACCESS_AT(TYPE, NAME, NAME)
%enddef
%define FIELD_AT(TYPE, PLACE, NAME)
  FIELD_ACCESS_AT(TYPE, PLACE, NAME)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } set { Change(this, record => record.NAME##_set(value)); } }
  }
%enddef
%define FIELD(TYPE, NAME)
  FIELD_AT(TYPE, NAME, NAME)
%enddef

// The parts of a value, such as a point: in C# only its constructor sets them, so that nobody changes a copy in vain.
%define VALUE_PROPERTY(TYPE, NAME)
  READ_PROPERTY(TYPE, NAME)
  %rename(NAME##_set) Set##NAME;
  %csmethodmodifiers Set##NAME "internal";
  void Set##NAME(TYPE value);
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } }
  }
%enddef
%define VALUE_FIELD(TYPE, NAME)
  FIELD_ACCESS(TYPE, NAME)
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } }
  }
%enddef

// A PROPERTY_OF or LIVE_PROPERTY_OF whose pointer must not be null.
%define NEEDED(KIND, TYPE, GIVEN, NAME)
  %typemap(csin) GIVEN value "NativeObject.Handle(Native.Required($csinput, nameof($csinput)))"
  KIND(TYPE, GIVEN, NAME)
  %clear GIVEN value;
%enddef

// A FIELD or PROPERTY whose values Limits.RULE of C# checks, where the native library stores any.
%define LIMITED(RULE, KIND, TYPE, NAME)
  %typemap(csin) TYPE value "Limits." #RULE "($csinput, \"" #NAME "\")"
  KIND(TYPE, NAME)
  %clear TYPE value;
%enddef

// The same for a text that a parameter of this name gets.
%define LIMITED_TEXT(RULE, NAME)
%typemap(csin, pre="    var text_$csinput = Native.GivenText(Limits." #RULE "(Native.Required($csinput, nameof($csinput))));",
         post="      Native.FreeText(text_$csinput);") WString NAME, WString const& NAME "text_$csinput"
%enddef

// A procedure of the caller that a record keeps: the record's field holds a pointer to it.
%define PROCEDURE_FIELD(CLASS, NAME)
  FIELD_ACCESS(CLASS *, NAME)
  %proxycode {
  $typemap(cstype, CLASS *) kept##NAME;
  public $typemap(cstype, CLASS *) NAME {
    get { return kept##NAME; }
    set {
      if (value != null) value.LeaveToCollector();
      NAME##_set(value);
      kept##NAME = value;
    }
  }
  }
%enddef

%define READ_ONLY_FIELD(TYPE, NAME)
  %feature("action") Get##NAME "result = arg1->" #NAME ";";
  READ_ONLY(TYPE, NAME)
%enddef

// An object inside this one: callers get the object itself, not a copy.
%define PART(TYPE, NAME)
  %csmethodmodifiers NAME##_get "private";
  %feature("action") NAME##_get "result = &arg1->" #NAME ";";
  TYPE *NAME##_get();
  %proxycode {
  public $typemap(cstype, TYPE) NAME { get { return NAME##_get(); } }
  }
%enddef

// What C# callers compare by, also in lists, whose elements are copies. HASH must be the same for all that are equal.
%define EQUALITY(CLASS, HASH)
  %csmethodmodifiers SameTypeEquals "private";
  bool SameTypeEquals(CLASS const& other) const;
  %proxycode {
  internal override bool IsSame(NativeObject other) {
    return other is $typemap(cstype, CLASS) && SameTypeEquals(($typemap(cstype, CLASS))other);
  }
  public override int GetHashCode() { return HASH; }
  }
%enddef

// The same for handles without SameTypeEquals: they stand for the same thing when their PARTs are equal. A PART may have
// gone from its document, as colors of what was redacted.
%define EQUAL_BY(CLASS, PART)
  %proxycode {
  internal override bool IsSame(NativeObject other) {
    return other is $typemap(cstype, CLASS) && Equals(PART, (($typemap(cstype, CLASS))other).PART);
  }
  public override int GetHashCode() { return PART?.GetHashCode() ?? 0; }
  }
%enddef

// For a class whose objects reach procedures of the caller behind a pointer: they arrive as what they really are.
%define FROM_ADDRESS(CLASS)
  %feature("action") fromCPtr "result.reset(static_cast<CLASS *>(arg1));"
  %csmethodmodifiers fromCPtr "internal";
  static std::unique_ptr<CLASS> fromCPtr(void *address);
%enddef

%include "interop/vectors.i"

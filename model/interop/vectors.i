// The vector families. Each is declared in one line, after its element's class:
//
//   VECTOR(Point, CPoint)                // PointVector, a std::vector<CPoint>
//   POINTER_VECTOR(Function, CFunction)  // FunctionPtrVector, a std::vector<boost::shared_ptr<CFunction>>

%{
#include "interop/vectors.h"
%}

namespace boost {
template <class T> class shared_ptr {};
}
namespace std {
template <class T> class vector {};
}

// How C# callers see such a vector.
%define LIST_OF(NAME, ELEMENT, LIST...)
%typemap(cstype) std::vector<ELEMENT>, std::vector<ELEMENT> &, std::vector<ELEMENT> *,
                 std::unique_ptr<std::vector<ELEMENT>> "LIST"
%typemap(csin, pre="    var list_$csinput = NAME.Of(Native.Required($csinput, nameof($csinput)));",
         post="      list_$csinput.Dispose();") std::vector<ELEMENT>, std::vector<ELEMENT> &
  "NativeObject.Handle(list_$csinput)"
%typemap(csin, pre="    var list_$csinput = $csinput == null ? null : NAME.Of($csinput);",
         post="      if (list_$csinput != null) list_$csinput.Dispose();") std::vector<ELEMENT> *
  "NativeObject.Handle(list_$csinput)"
%typemap(csout) std::vector<ELEMENT>, std::vector<ELEMENT> *, std::unique_ptr<std::vector<ELEMENT>> {
    return NAME.Taken(Native.Result($imcall));
  }
%enddef

// Callers know an element as an ITEM and give it as a GIVEN. Reading one answers a RESULT, which CODE makes in C++ and
// MANAGED completes in C#; TAKEN are all of them. There, the vector itself is only the way across: members take any
// list, and answer a copy that offers no changes.
%define VECTOR_FAMILY(NAME, ELEMENT, ITEM, GIVEN, RESULT, CODE, MANAGED, TAKEN, LIST, MORE)
%typemap(csclassmodifiers) std::vector<ELEMENT> "partial class"
%typemap(csinterfaces) std::vector<ELEMENT> "NativeList<$typemap(cstype, ITEM)>"
%typemap(csconstruct) std::vector<ELEMENT> %{: this(Native.Result($imcall), true) {}
%}
LIST_OF(NAME, ELEMENT, global::System.Collections.Generic.IReadOnlyList<$typemap(cstype, ITEM)>)
%typemap(ctype) std::unique_ptr<std::vector<ELEMENT>> "void *"
%typemap(imtype) std::unique_ptr<std::vector<ELEMENT>> "global::System.IntPtr"
%typemap(out) std::unique_ptr<std::vector<ELEMENT>> "$result = $1.release();"
%typemap(directorin) std::vector<ELEMENT>, std::vector<ELEMENT> & "$input = &$1;"
%typemap(csdirectorin, pre="    var lent_$iminput = new NAME($iminput, false);",
         post="    lent_$iminput.Dispose();") std::vector<ELEMENT>, std::vector<ELEMENT> & "lent_$iminput"
%feature("except", "");
namespace std {
template <> class vector<ELEMENT> {
 public:
  typedef ELEMENT value_type;

  vector();
  MORE(ELEMENT)

  %csmethodmodifiers size "private";
  %csmethodmodifiers capacity "private";
  %csmethodmodifiers getBase "internal";
  %csmethodmodifiers getitem "private";
  %csmethodmodifiers getitemcopy "private";
  %csmethodmodifiers setitem "private";
  %csmethodmodifiers ~vector "internal override";
  %csmethodmodifiers Add "public override";

  uint32_t size() const;
  uint32_t capacity() const;
  %feature("action") getBase "result = GetBase(*arg1);"
  void *getBase() const;
  %feature("action") getitem %{ result = CODE; %}
  RESULT getitem(int32_t index);
  %feature("action") getitemcopy %{ result = CODE; %}
  RESULT getitemcopy(int32_t index);
  %feature("action") setitem "SetItem(*arg1, arg2, *arg3);"
  void setitem(int32_t index, GIVEN item);

  %feature("action") Clear "arg1->clear();"
  void Clear();
  %feature("action") Add "arg1->push_back(Stored<ELEMENT>::From(*arg2));"
  void Add(GIVEN item);
  %feature("action") Insert "Insert(*arg1, arg2, *arg3);"
  void Insert(int32_t index, GIVEN item);
  %feature("action") RemoveAt "arg1->erase(arg1->begin() + CheckedItem(*arg1, arg2));"
  void RemoveAt(int32_t index);
  %feature("action") AddRange "AddRange(*arg1, *arg2);"
  void AddRange(std::vector<ELEMENT> const& values);
  %feature("action") GetRange "result = GetRange(*arg1, arg2, arg3);"
  std::vector<ELEMENT> *GetRange(int32_t index, int32_t count);
  %feature("action") InsertRange "InsertRange(*arg1, arg2, *arg3);"
  void InsertRange(int32_t index, std::vector<ELEMENT> const& values);
  %feature("action") RemoveRange "RemoveRange(*arg1, arg2, arg3);"
  void RemoveRange(int32_t index, int32_t count);
  %feature("action") SetRange "SetRange(*arg1, arg2, *arg3);"
  void SetRange(int32_t index, std::vector<ELEMENT> const& values);
  %feature("action") Repeat "result = Repeat<ELEMENT>(*arg1, arg2);"
  static std::vector<ELEMENT> *Repeat(GIVEN item, int32_t count);
  %feature("action") Reverse() "std::reverse(arg1->begin(), arg1->end());"
  void Reverse();
  %feature("action") Reverse(int32_t, int32_t) "Reverse(*arg1, arg2, arg3);"
  void Reverse(int32_t index, int32_t count);

  %proxycode {
  internal static NAME Of(global::System.Collections.Generic.IEnumerable<$typemap(cstype, ITEM)> items) {
    var list = new NAME();
    foreach (var item in items) list.Add(item);
    return list;
  }
  internal static LIST Taken(global::System.IntPtr list) {
    if (list == global::System.IntPtr.Zero) return null;
    var taken = new NAME(list, true);
    return taken.TAKEN;
  }
  public override int Count { get { return (int)size(); } }
  public override $typemap(cstype, ITEM) this[int index] { get { return MANAGED; } }
  }
};
}
%template(NAME) std::vector<ELEMENT>;
GUARDED
%enddef

%define BASIC(ELEMENT)
%enddef

%define FULL(ELEMENT)
  %feature("action") vector(int32_t) "result = NewVector<ELEMENT>(arg1).release();"
  vector(int32_t capacity);
  void reserve(uint32_t n);
  void resize(uint32_t n);
%enddef

%define SCALAR_VECTOR(NAME, ELEMENT)
VECTOR_FAMILY(NAME##Vector, ELEMENT, ELEMENT, value_type const &, ELEMENT, (*arg1)[CheckedItem(*arg1, arg2)],
              getitem(index), Taken(), $typemap(cstype, ELEMENT)[], FULL)
%enddef

%define VECTOR(NAME, ELEMENT)
VECTOR_FAMILY(NAME##Vector, ELEMENT, ELEMENT, value_type const &, void *,
              new ELEMENT((*arg1)[CheckedItem(*arg1, arg2)]), new NAME(getitem(index), true),
              Parts(#NAME, taken.getBase(), pointer => new NAME(pointer, false)),
              global::System.Collections.Generic.IReadOnlyList<NAME>, BASIC)
%enddef

%define POINTER_VECTOR(NAME, CLASS)
VECTOR_FAMILY(NAME##PtrVector, boost::shared_ptr<CLASS>, CLASS, CLASS const &, std::unique_ptr<CLASS>,
              CopyItem(*arg1, arg2), getitem(index), TakenOneByOne(),
              global::System.Collections.Generic.IReadOnlyList<$typemap(cstype, CLASS)>, FULL)
%enddef

SCALAR_VECTOR(Boolean, bool)
SCALAR_VECTOR(Byte, uint8_t)
LIST_OF(ByteVector, uint8_t, byte[])
SCALAR_VECTOR(Double, double)
SCALAR_VECTOR(Int32, int32_t)
SCALAR_VECTOR(String, WString)

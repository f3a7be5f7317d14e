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

// Callers know an element as an ITEM and give it as a GIVEN. Reading one answers a RESULT, which CODE makes in C++ and
// MANAGED completes in C#.
%define VECTOR_FAMILY(NAME, ELEMENT, ITEM, GIVEN, RESULT, CODE, MANAGED, MORE)
%typemap(csinterfaces) std::vector<ELEMENT> "NativeList<$typemap(cstype, ITEM)>"
%typemap(csconstruct) std::vector<ELEMENT> %{: this(Native.Result($imcall), true) {}
%}
%typemap(csout) std::vector<ELEMENT>, std::vector<ELEMENT> * { return new NAME(Native.Result($imcall), true); }
%typemap(ctype) std::unique_ptr<std::vector<ELEMENT>> "void *"
%typemap(imtype) std::unique_ptr<std::vector<ELEMENT>> "global::System.IntPtr"
%typemap(cstype) std::unique_ptr<std::vector<ELEMENT>> #NAME
%typemap(out) std::unique_ptr<std::vector<ELEMENT>> "$result = $1.release();"
%typemap(csout) std::unique_ptr<std::vector<ELEMENT>> {
    var list = Native.Result($imcall);
    return list == global::System.IntPtr.Zero ? null : new NAME(list, true);
  }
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
  %csmethodmodifiers Clear "public override";
  %csmethodmodifiers Add "public override";
  %csmethodmodifiers Insert "public override";
  %csmethodmodifiers RemoveAt "public override";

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
  public NAME(global::System.Collections.Generic.IEnumerable<$typemap(cstype, ITEM)> items) : this() {
    foreach (var item in items) Add(item);
  }
  public int Capacity { get { return (int)capacity(); } }
  public override int Count { get { return (int)size(); } }
  public override $typemap(cstype, ITEM) this[int index] { get { return MANAGED; } set { setitem(index, value); } }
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
              getitem(index), FULL)
%enddef

%define VECTOR(NAME, ELEMENT)
VECTOR_FAMILY(NAME##Vector, ELEMENT, ELEMENT, value_type const &, void *,
              new ELEMENT((*arg1)[CheckedItem(*arg1, arg2)]), new NAME(getitem(index), true), BASIC)
%enddef

%define POINTER_VECTOR(NAME, CLASS)
VECTOR_FAMILY(NAME##PtrVector, boost::shared_ptr<CLASS>, CLASS, CLASS const &, std::unique_ptr<CLASS>,
              CopyItem(*arg1, arg2), getitem(index), FULL)
%enddef

SCALAR_VECTOR(Boolean, bool)
SCALAR_VECTOR(Byte, uint8_t)
SCALAR_VECTOR(Double, double)
SCALAR_VECTOR(Int32, int32_t)
SCALAR_VECTOR(String, WString)

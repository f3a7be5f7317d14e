# Turns the C++ that SWIG writes into the exports: OUT/exports0.cpp and so on, so that they compile side by side and a
# changed class touches one of them only. OUT/exports.h declares them for tests.
BEGIN {
  prelude = OUT "/prelude.h"
  header = OUT "/exports.h"
  printf "" > prelude
  print "#pragma once\n\n#include \"interop/boundary.h\"\n\nextern \"C\" {" > header
  for (i = 0; i < PARTS; i++) print "#include \"prelude.h\"\n\nextern \"C\" {" > file(i)
  letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"
  section = "prelude"
}

function file(part) { return OUT "/exports" part ".cpp" }

# The part in which everything about an export's class lies.
function partOf(name,    i, hash) {
  sub(/^CSharp_(new_|delete_)?|^SWIGRegister/, "", name)
  sub(/(_|Upcast|ObjectFactory).*/, "", name)
  for (i = 1; i <= length(name); i++) hash = (hash * 31 + index(letters, substr(name, i, 1))) % 65521
  return hash % PARTS
}

section == "prelude" {
  print > prelude
  if (/^#include ".*_wrap.h"/) section = "directors"
  next
}
/^#(ifdef __cplusplus|endif)$/ { next }
section == "directors" && /^extern "C" \{$/ {
  section = "exports"
  next
}

# Procedures of the caller may fail.
section == "directors" {
  if (/ swig_callback[A-Za-z]*\(.*\);$/) $0 = "    BeginCallback();\n" $0 "\n    EndCallback();"
  directors = directors $0 "\n"
  next
}

# No exception leaves an export, whatever its policy.
/^SWIGEXPORT .*\) \{$/ {
  if (match($0, /SWIGRegister.*ObjectFactory/)) {
    class = substr($0, RSTART + length("SWIGRegister"), RLENGTH - length("SWIGRegisterObjectFactory"))
    classes = classes " DO(" class ")"
    numbers = numbers " " class ","
  }
  gsub(/_SWIGUpcast/, "Upcast")
  sub(/^SWIGEXPORT /, "")
  sub(/ \{$/, "")
  at = index($0, " SWIGSTDCALL ")
  result = substr($0, 1, at - 1)
  call = substr($0, at + length(" SWIGSTDCALL "))
  part = partOf(substr(call, 1, index(call, "(") - 1))
  print "\nSWIGEXPORT " result " " call " try {" > file(part)
  if (call ~ /^CSharp_delete_(ByteVector|Color)\(/) print "  if (!jarg1) return;  // allowed for these two only" > file(part)

  declaration = result " " call ";"
  gsub(/SwigDirector_[A-Za-z]*::SWIG_Callback[0-9]*_t/, "void *", declaration)
  gsub(/[A-Z][A-Za-z]* \*/, "void *", declaration)
  print declaration > header
  next
}
/^}$/ && result {
  print "} catch (...) {\n  return Failed<" result ">();\n}" > file(part)
  result = ""
  next
}

# Only an object that was made for procedures takes them.
{ sub(/= static_cast<SwigDirector_/, "= dynamic_cast<SwigDirector_") }
{ sub(/^  director->swig_connect_director/, "  if (director) director->swig_connect_director") }

!/^}?$/ || result { print > file(part) }

END {
  print "enum class ClassNumber : int32_t {" numbers " };" > prelude
  print "}\n\n#define EXPORTED_CLASSES(DO)" classes > header
  for (i = 0; i < PARTS; i++) print "\n}" > file(i)
  print directors > file(0)
}

# Puts the documentation of the *.i files into the C# classes: the lines after "///" above a class, a member or the first
# of its overloads. Reads these files, then Classes.cs.

BEGIN { MAY_BE_NULL = "[return: System.Diagnostics.CodeAnalysis.MaybeNull]" }

# What is declared on a line: a member's name; "new" for a constructor.
function nameOf(line, class,    name) {
  if (line ~ /^[A-Z_]+\(/) {  # PROPERTY(int32_t, Rotation)
    sub(/\)[^)]*$/, "", line)
    sub(/^.*[(,] */, "", line)
    return line
  }
  match(line, /[A-Za-z_#]+\(/)
  name = substr(line, RSTART, RLENGTH - 1)
  return name == class || name ~ /##/ ? "new" : name
}

function add(class, name, text) { docs[class, name, ++count[class, name]] = text }

function summary(text,    parts, i, n) {
  gsub(/&/, "\\&amp;", text)
  gsub(/</, "\\&lt;", text)
  gsub(/>/, "\\&gt;", text)
  n = split(text, parts, "`")
  text = parts[1]
  for (i = 2; i <= n; i++) text = text (i % 2 ? "</c>" : "<c>") parts[i]
  return "/// <summary>" text "</summary>"
}

FILENAME ~ /\.i$/ {
  sub(/^ +/, "")
  if (text && !/^\/\//) {  # a declaration over several lines
    if (begun) $0 = begun " " $0
    begun = gsub(/\(/, "(") > gsub(/\)/, ")") ? $0 : ""
    if (begun) next
  }
  if (/^\/\/\//) {
    sub(/^\/\/\/ */, "")
    text = text (text ? " " : "") $0
    next
  }
  if (!NF || /^\/\// || /^%(feature|rename|csm|typemap)/) next
  if (/^%define /) {  # members that several classes have: known by the macro's name
    inMacro = 1
    class = $2
    sub(/\(.*/, "", class)
    next
  }
  if (/^%enddef/) {
    inMacro = 0
    next
  }
  if (/^(EXPORT|CALLBACK|STREAM)(_AS)?\(/ && !inMacro) {
    split($0, word, /[(,)]/)
    announced = word[2]
    if (text) add(announced, "", text)
    text = ""
    next
  }
  if (/^(class|struct) .*\{/ && !inMacro) {
    class = announced
    ownName = $2
    next
  }
  name = nameOf($0, ownName)
  if (text) add(class, name, text)
  else if (name && count[class, name]) add(class, name, docs[class, name, count[class, name]])
  else if (match($0, /^[A-Z_]+/)) uses[class] = uses[class] " " substr($0, 1, RLENGTH)
  text = ""
  next
}

# Of the n-th overload. Those for parameters left out are the last ones.
function documentation(class, name, n,    known, macros, i) {
  known = count[class, name]
  if (known) return docs[class, name, n < known ? n : known]
  split(uses[class], macros, " ")
  for (i in macros) if (count[macros[i], name]) return documentation(macros[i], name, n)
}

/^\[/ {  # an attribute, which comes after the documentation
  attribute = $0
  next
}
/^public .*class / {
  match($0, /class [A-Za-z]+/)
  class = substr($0, RSTART + 6, RLENGTH - 6)
  if (count[class, ""]) print summary(docs[class, "", 1])
}
attribute && /class / {
  print attribute
  attribute = ""
}
/^}/ { class = "" }

class && /^  public / {
  head = $0
  sub(/ *\{.*/, "", head)
  if (head ~ /\(/) {
    match(head, /[A-Za-z]+\(/)
    name = substr(head, RSTART, RLENGTH - 1)
  } else {
    name = head
    sub(/^.* /, "", name)
  }
  if (name == class) name = "new"
  found = documentation(class, name, ++seen[class, name])
  # Callers with nullable reference types are warned of what may be null.
  mayBeNull = found ~ /(^|[^A-Za-z])[Nn]ull (when|for|as long) / && found !~ /damaged/ && head !~ / void /
  if (mayBeNull && head ~ /\(/) $0 = "  " MAY_BE_NULL "\n" $0
  else markGetter = mayBeNull
  if (found) print "  " summary(found)
  else if (name == "ToString") print "  " summary("Describes it, for logs and debuggers.")
  else if (name == "GetHashCode") print "  " summary("A number that all share that are equal to it.")
}
markGetter && sub(/ get \{/, " " MAY_BE_NULL "&") { markGetter = 0 }
{ print }

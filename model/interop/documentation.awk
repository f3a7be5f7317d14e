# Puts the documentation of the *.i files into the C# classes: the lines after "///" above a class, a member or the first
# of its overloads. A sentence that begins with "Returns" or "Throws" describes the result or an exception, and a word such
# as `index` a parameter. Reads parameters.txt, the *.i files, then Classes.cs.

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

function element(tag, text,    parts, i, n, name) {
  gsub(/&/, "\\&amp;", text)
  gsub(/</, "\\&lt;", text)
  gsub(/>/, "\\&gt;", text)
  n = split(text, parts, "`")
  text = parts[1]
  for (i = 2; i <= n; i += 2) {
    name = parts[i] ~ /^[a-z][A-Za-z0-9]*$/ && parts[i] !~ /^(null|true|false)$/
    text = text (name ? "<paramref name=\"" parts[i] "\"/>" : "<c>" parts[i] "</c>") parts[i + 1]
  }
  name = tag
  sub(/ .*/, "", name)
  return "/// <" tag ">" text "</" name ">"
}
function summary(text) { return element("summary", text) }

# All elements, for a member with these parameters.
function described(class, name, text, parameters,    kept, results, thrown, sentences, i, n, line, type, words) {
  n = split(text, sentences, /\. /)
  for (i = 1; i <= n; i++) {
    line = sentences[i] (i < n ? "." : "")
    if (line ~ /^Returns / || (results && line ~ /^Null /)) {
      sub(/^Returns /, "", line)
      results = results (results ? " " : "") toupper(substr(line, 1, 1)) substr(line, 2)
    } else {
      kept = kept (kept ? " " : "") line
      if (line !~ /^Throws /) continue
      type = match(line, /[A-Za-z]+Exception/) ? substr(line, RSTART, RLENGTH) : "LibraryException"
      sub(/^Throws (an? [A-Za-z]+Exception )?/, "", line)
      thrown = thrown "\n  " element("exception cref=\"" type "\"", toupper(substr(line, 1, 1)) substr(line, 2))
    }
  }
  text = summary(kept ? kept : results)
  n = split(parameters, words, " ")
  for (i = 1; i <= n; i++) {
    text = text "\n  " element("param name=\"" words[i] "\"", parameterWords(class, name, words[i]))
  }
  if (results) text = text "\n  " element("returns", results)
  return text thrown
}

function parameterWords(class, name, parameter,    key) {
  key = class "." name "." parameter
  if (!(key in words_)) key = name "." parameter
  if (!(key in words_)) key = class "." parameter
  if (!(key in words_)) key = parameter
  if (!(key in words_)) {
    print "parameters.txt says nothing of " class "." name "." parameter >"/dev/stderr"
    exit 1
  }
  return words_[key]
}

# The names of the parameters in a signature.
function parametersOf(signature,    i, depth, c, list, parts, n, names) {
  for (i = index(signature, "("); i <= length(signature); i++) {
    c = substr(signature, i, 1)
    if (c == "(" && !depth++) continue
    if (c == ")" && !--depth) break
    list = list c
  }
  n = split(list, parts, ",")
  for (i = 1; i <= n; i++) {
    sub(/ *=.*/, "", parts[i])
    sub(/^.* /, "", parts[i])
    names = names " " parts[i]
  }
  return names
}

FILENAME ~ /parameters\.txt$/ {
  if (/^#/ || !NF) next
  match($0, / +/)
  words_[substr($0, 1, RSTART - 1)] = substr($0, RSTART + RLENGTH)
  next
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
  parameters = ""
  if (head ~ /\(/) {
    signature = $0
    rest = ""
    while (gsub(/\(/, "(", signature) > gsub(/\)/, ")", signature) && (getline more) > 0) {
      signature = signature " " more
      rest = rest "\n" more
    }
    parameters = parametersOf(signature)
    $0 = $0 rest
  }
  found = documentation(class, name, ++seen[class, name])
  # Callers with nullable reference types are warned of what may be null.
  mayBeNull = found ~ /(^|[^A-Za-z])[Nn]ull (when|for|as long) / && found !~ /damaged/ && head !~ / void /
  if (mayBeNull && head ~ /\(/) $0 = "  " MAY_BE_NULL "\n" $0
  else markGetter = mayBeNull
  if (found) print "  " described(class, name, found, parameters)
  else if (name == "ToString") print "  " summary("Describes the object, for logs and debuggers.")
  else if (name == "GetHashCode") print "  " summary("A number that equal objects share.")
}
markGetter && sub(/ get \{/, " " MAY_BE_NULL "&") { markGetter = 0 }
{ print }

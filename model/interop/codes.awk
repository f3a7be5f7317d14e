# Turns the enumerations and constants of engine/api/codes_*.h into C#, comments included. Reads the C# sources first:
# enumerations that these do not name are hidden from callers.
function summary(text,    parts, n, i) {
  gsub(/&/, "\\&amp;", text)
  gsub(/</, "\\&lt;", text)
  gsub(/>/, "\\&gt;", text)
  n = split(text, parts, "`")
  text = toupper(substr(text, 1, 1)) substr(parts[1], 2)
  for (i = 2; i <= n; i++) text = text (i % 2 ? "</c>" : "<c>") parts[i]
  if (text !~ /\.$/) text = text "."
  return "/// <summary>" text "</summary>\n"
}

BEGIN {
  types["int16_t"] = "short"
  types["int32_t"] = "int"
  types["uint8_t"] = "byte"
  types["uint16_t"] = "ushort"
  types["uint32_t"] = "uint"
  types["char"] = "string"
  access = "public"
}

FILENAME ~ /\.cs$/ {
  n = split($0, words, /[^A-Za-z]+/)
  for (i = 1; i <= n; i++) isNamed[words[i]] = 1
  next
}

FNR == 1 { access = "public" }
/^\/\/ ---- Engine only/ { access = "internal" }

!block && /^\/\/ / {
  comment = comment (comment ? " " : "") substr($0, 4)
  next
}

!block && /^(enum class|namespace) / {
  if (match($0, /\/\/ /)) comment = substr($0, RSTART + RLENGTH)
  count++
  name[count] = $1 == "enum" ? $3 : $2
  visible = access == "public" && $1 == "enum" && !isNamed[name[count]] ? "internal" : access
  if (name[count] == "EngineError") visible = "public"
  block = (comment ? summary(comment) : "") "FLAGS" visible " " \
          ($1 == "enum" ? "enum " $3 " : " types[$5] : "static class " $2) " {\n"
  comment = ""
  next
}

block && /^}/ {
  code[count] = block "}\n"
  block = ""
  next
}

block && NF {
  line = $0
  note = ""
  if (match(line, / *\/\/ /)) {
    note = summary(substr(line, RSTART + RLENGTH))
    line = substr(line, 1, RSTART - 1)
  }
  if (line !~ /[^ ]/) next
  if (split(line, word, " ") && word[1] == "inline") {
    sub(/^inline constexpr [a-z0-9_]+/, "public const " types[word[3]], line)
    sub(/\[\]/, "", line)
  }
  sub(/^ */, "", line)
  if (match(line, /^(NONE|FLATE|ITALIC|BOLD) /)) line = substr(line, 1, 1) tolower(substr(line, 2, RLENGTH)) substr(line, RLENGTH + 2)
  block = block note line "\n"
  next
}

# What callers read for an error says best what it is.
/^ *case EngineError::/ { error = substr($2, length("EngineError::") + 1, length($2) - length("EngineError::") - 1) }
error && match($0, /return ".*"/) {
  text = summary(substr($0, RSTART + 8, RLENGTH - 9))
  for (i = 1; i <= count; i++) {
    if (name[i] != "EngineError") continue
    at = index(code[i], "\n" error " =")
    before = substr(code[i], 1, at)
    sub(/\/\/\/[^\n]*\n$/, "", before)
    code[i] = before text substr(code[i], at + 1)
  }
  error = ""
}

/^struct IsFlags</ {
  sub(/^struct IsFlags</, "")
  sub(/>.*/, "")
  flags[$0] = 1
}
{ comment = "" }

END {
  print "namespace Kestrion.Vxkl {"
  for (i = 1; i <= count; i++) {
    if (code[i] ~ /FourCharacters/) continue
    if (code[i] ~ /FLAGSinternal /) gsub(/\/\/\/[^\n]*\n/, "", code[i])  # nobody would read them
    sub(/FLAGS/, flags[name[i]] ? "[global::System.Flags] " : "", code[i])
    print code[i]
  }
  print "}"
}

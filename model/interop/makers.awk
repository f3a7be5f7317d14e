# Writes the C# that makes an object of the class with a certain number: its place in EXPORTED_CLASSES, which exports.awk
# writes. In small groups, since runtimes compile a method as a whole.
/^#define EXPORTED_CLASSES/ {
  GROUP = 8
  maker = "global::System.Func<global::System.IntPtr, bool, NativeObject>"
  count = split($0, parts, /[()]/)
  for (i = 4; i < count; i += 2) names[classes++] = parts[i]
  print "static class Makers {"
  print "  public const int Count = " classes ";\n"
  print "  public static " maker " Of(int number) {\n    switch (number / " GROUP ") {"
  for (i = 0; i < classes; i += GROUP) print "      case " i / GROUP ": return In" i / GROUP "(number);"
  print "    }\n    return null;\n  }"
  for (i = 0; i < classes; i++) {
    if (i % GROUP == 0) print "\n  static " maker " In" i / GROUP "(int number) {\n    switch (number) {"
    print "      case " i ": return (pointer, owned) => new " names[i] "(pointer, owned);"
    if (i % GROUP == GROUP - 1 || i == classes - 1) print "    }\n    return null;\n  }"
  }
  print "}"
}

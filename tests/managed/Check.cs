using System;
using System.IO;
using System.Runtime.CompilerServices;

static class Check {
  static int failed;

  // What Main answers.
  public static int Result { get { return failed == 0 ? 0 : 1; } }

  public static void Equal<T>(T expected, T actual, string about = null, [CallerFilePath] string file = "",
                              [CallerLineNumber] int line = 0) {
    if (Equals(expected, actual)) return;
    failed++;
    Console.WriteLine(Path.GetFileName(file) + ":" + line + ": expected <" + expected + ">, got <" + actual + ">" +
                      (about == null ? "" : " for " + about));
  }

  public static string ErrorOf(Action action) {
    try {
      action();
    } catch (Exception error) {
      return error.GetType().Name + ": " + error.Message.Split('\n')[0];
    }
    return "none";
  }
}

// What the C# tests check with. Failures are printed and counted; the program goes on.
using System;
using System.Runtime.CompilerServices;

static class Check {
  public static int Failures;

  public static void Equal<T>(T expected, T actual, [CallerLineNumber] int line = 0, [CallerFilePath] string file = "") {
    if (Equals(expected, actual)) return;
    Failures++;
    Console.WriteLine(System.IO.Path.GetFileName(file) + ":" + line + ": expected <" + expected + ">, got <" + actual + ">");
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

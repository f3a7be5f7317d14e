// What the C# tests check with. Failures are printed and counted; the program goes on.
using System;
using System.Diagnostics;
using System.Runtime.CompilerServices;
using System.Text;
using System.Threading;

static class Check {
  public static int Failures;

  public static void Equal<T>(T expected, T actual, [CallerLineNumber] int line = 0, [CallerFilePath] string file = "") {
    if (Equals(expected, actual)) return;
    Interlocked.Increment(ref Failures);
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

  // What a shell command writes; what it says of errors is left out.
  public static string OutputOf(string command) {
    var start = new ProcessStartInfo("sh") { UseShellExecute = false, RedirectStandardInput = true,
                                             RedirectStandardOutput = true, StandardOutputEncoding = Encoding.UTF8 };
    using (var process = Process.Start(start)) {
      var bytes = Encoding.UTF8.GetBytes("{ " + command + "; } 2>/dev/null");
      process.StandardInput.BaseStream.Write(bytes, 0, bytes.Length);
      process.StandardInput.Close();
      using (var output = process.StandardOutput) return output.ReadToEnd();  // else the pipe stays open for long
    }
  }
}

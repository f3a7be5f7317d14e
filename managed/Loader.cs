using System;
using System.Runtime.InteropServices;
using System.Text.RegularExpressions;

namespace Kestrion.Vxkl {

// Says what is missing when the native library cannot be loaded.
static class Loader {
  [DllImport("VXKL")] static extern uint VXKLFailureCode();
  [DllImport("libdl.so.2")] static extern IntPtr dlopen(string file, int flags);
  [DllImport("libdl.so.2")] static extern IntPtr dlerror();

  // In type initializers, whose exceptions hide their reason: the next call of the library fails anew, and openly.
  public static bool Start(System.Action registration) {
    try {
      registration();
      return true;
    } catch (DllNotFoundException) {
      return false;
    }
  }

  public static IntPtr Load() {
    try {
      VXKLFailureCode();
    } catch (DllNotFoundException exception) {
      throw Explained(exception);
    }
    return IntPtr.Zero;
  }

  // Apart, since compiling it loads an assembly more.
  static DllNotFoundException Explained(DllNotFoundException exception) {
    string reason = exception.Message.Contains("cannot open") ? exception.Message : Reason();
    var missing = Regex.Match(reason, @"(lib(?!VXKL)[^/:\s]+): cannot open shared object file");
    return new DllNotFoundException(
        (missing.Success ? missing.Groups[1].Value + " is missing, which libVXKL.so needs. Install its Debian package; " +
                           "packages.txt names all that are needed. "
                         : "libVXKL.so cannot be loaded. ") + reason, exception);
  }

  // Mono keeps it to itself.
  static string Reason() {
    string file = AppDomain.CurrentDomain.BaseDirectory + "/libVXKL.so";
    return dlopen(file, 1) == IntPtr.Zero ? Marshal.PtrToStringAnsi(dlerror()) : "";
  }
}

}

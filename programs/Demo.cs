// Shows what the library can do.
using System;
using Kestrion.Vxkl;

static class Demo {
  static void Show(string name, object value) { Console.WriteLine("{0,-20} {1}", name, value); }

  static int Main(string[] arguments) {
    using (var library = new Library()) {
      Show("Library", Library.KXEVersion);
      Show("Engine", Library.QRVNTVersion);
      Show("Installed in", Library.InstallLocation);
      Show("Resources", Library.ResourceDirectory);
      Show("Temporary files", library.DefaultTempStore);

      var page = new Rect(0, 0, 595, 842);
      Show("A page", page);
      Show("turned on its side", page.Transform(new Matrix().Rotate(90)));
      try {
        library.ChangeWorkingSpaceRGB("/tmp/報告.icc");
      } catch (ApplicationException error) {
        Show("An error", error.Message);
      }
    }
    if (arguments.Length == 0) return 0;
    Console.Error.WriteLine("\nFiles cannot be opened yet.");
    return 1;
  }
}

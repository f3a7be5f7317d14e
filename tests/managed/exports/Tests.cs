// The exports as another assembly may declare them: texts, truth values and procedures as the runtime marshals them, and
// no word of how long a stream is needed or what became of an exception.
using System;
using System.Runtime.InteropServices;
using static Check;

static class Tests {
  const string Library = "VXKL";
  const UnmanagedType Bstr = UnmanagedType.BStr;

  delegate void Message(string message);
  delegate void ArgumentMessage(string message, string parameter);
  delegate void LibraryMessage(string message, uint code, [MarshalAs(Bstr)] string title, [MarshalAs(Bstr)] string text);
  delegate string Narrow(string text);
  delegate void Factory(IntPtr made, bool owned);
  delegate void Report(int kind, [MarshalAs(Bstr)] string message, [MarshalAs(Bstr)] string detail);
  delegate bool Cancel();

  [DllImport(Library)] static extern void SWIGRegisterExceptionCallbacks_VXKL(
      Message a, Message b, Message c, Message d, Message e, Message f, Message g, Message h, Message i, Message j,
      Message k);
  [DllImport(Library)] static extern void SWIGRegisterExceptionArgumentCallbacks_VXKL(
      ArgumentMessage a, ArgumentMessage b, ArgumentMessage c);
  [DllImport(Library)] static extern void SWIGRegisterStringCallback_VXKL(Narrow narrow);
  [DllImport(Library)] static extern void LibraryExceptionRegisterCallback(LibraryMessage message);
  [DllImport(Library)] static extern void SWIGRegisterLibraryObjectFactoryCallback_VXKL(Factory factory);
  [DllImport(Library)] static extern void SWIGRegisterRectObjectFactoryCallback_VXKL(Factory factory);
  [DllImport(Library)] static extern void SWIGRegisterReportProcObjectFactoryCallback_VXKL(Factory factory);
  [DllImport(Library)] static extern void SWIGRegisterCancelProcObjectFactoryCallback_VXKL(Factory factory);

  [DllImport(Library)] static extern IntPtr CSharp_new_Library__SWIG_0();
  [DllImport(Library)] static extern void CSharp_delete_Library(IntPtr library);
  [DllImport(Library)] static extern string CSharp_Library_QRVNTVersion_get();
  [DllImport(Library)] static extern IntPtr CSharp_new_Document__SWIG_1([MarshalAs(Bstr)] string path);
  [DllImport(Library)] static extern IntPtr CSharp_new_Rect__SWIG_1(double x1, double y1, double x2, double y2);
  [DllImport(Library)] [return: MarshalAs(Bstr)] static extern string CSharp_Rect_ToString(IntPtr rect);
  [DllImport(Library)] static extern bool CSharp_Rect_IsEmpty(IntPtr rect);
  [DllImport(Library)] static extern void CSharp_delete_Rect(IntPtr rect);
  [DllImport(Library)] static extern IntPtr CSharp_new_StringVector__SWIG_0();
  [DllImport(Library)] static extern void CSharp_StringVector_Add(IntPtr vector, [MarshalAs(Bstr)] string text);
  [DllImport(Library)] [return: MarshalAs(Bstr)] static extern string CSharp_StringVector_getitem(IntPtr vector, int index);
  [DllImport(Library)] static extern void CSharp_delete_StringVector(IntPtr vector);
  [DllImport(Library)] static extern IntPtr CSharp_new_ReportProc();
  [DllImport(Library)] static extern void CSharp_ReportProc_director_connect(IntPtr procedure, Report call);
  [DllImport(Library)] static extern void CSharp_ReportProc_Call(IntPtr procedure, int kind, [MarshalAs(Bstr)] string message,
                                                                 [MarshalAs(Bstr)] string detail);
  [DllImport(Library)] static extern void CSharp_delete_ReportProc(IntPtr procedure);
  [DllImport(Library)] static extern IntPtr CSharp_new_CancelProc();
  [DllImport(Library)] static extern void CSharp_CancelProc_director_connect(IntPtr procedure, Cancel call);
  [DllImport(Library)] static extern bool CSharp_CancelProc_Call(IntPtr procedure);
  [DllImport(Library)] static extern void CSharp_delete_CancelProc(IntPtr procedure);

  static string failures = "";  // such an assembly takes one for each call
  static IntPtr made;

  static readonly Message onFailure = message => failures += message + ";";
  static readonly ArgumentMessage onArgument = (message, parameter) => failures += message + "," + parameter + ";";
  static readonly LibraryMessage onLibraryError = (message, code, title, text) =>
      failures += code.ToString("X") + " " + title + "," + text + ";";
  static readonly Narrow onText = text => text;
  static readonly Factory onObject = (pointer, owned) => made = owned ? pointer : IntPtr.Zero;

  static IntPtr New(Func<IntPtr> constructor) {
    Equal(IntPtr.Zero, constructor());
    return made;
  }

  static int Main() {
    var f = onFailure;
    SWIGRegisterExceptionCallbacks_VXKL(f, f, f, f, f, f, f, f, f, f, f);
    SWIGRegisterExceptionArgumentCallbacks_VXKL(onArgument, onArgument, onArgument);
    SWIGRegisterStringCallback_VXKL(onText);
    LibraryExceptionRegisterCallback(onLibraryError);
    SWIGRegisterLibraryObjectFactoryCallback_VXKL(onObject);
    SWIGRegisterRectObjectFactoryCallback_VXKL(onObject);
    SWIGRegisterReportProcObjectFactoryCallback_VXKL(onObject);
    SWIGRegisterCancelProcObjectFactoryCallback_VXKL(onObject);

    var library = New(CSharp_new_Library__SWIG_0);
    Equal("18.0.0", CSharp_Library_QRVNTVersion_get());
    CSharp_new_Document__SWIG_1("/none");
    CSharp_new_Document__SWIG_1(null);
    CSharp_StringVector_getitem(IntPtr.Zero, 0);
    Equal("40010001 /none,;null string,;Attempt to dereference null std::vector<std::wstring > *,;", failures);

    string reported = "";
    Report report = (kind, message, detail) => reported = kind + message + detail;
    var reports = New(CSharp_new_ReportProc);
    CSharp_ReportProc_director_connect(reports, report);
    bool stops = false;
    Cancel cancel = () => stops;
    var cancels = New(CSharp_new_CancelProc);
    CSharp_CancelProc_director_connect(cancels, cancel);
    var texts = CSharp_new_StringVector__SWIG_0();
    const string text = "naïve \U0001F4C4 a\0b";
    CSharp_StringVector_Add(texts, text);
    // Texts are freed by the runtime, which notices after some time when they are not its own.
    for (int i = 1; i < 20000; i++) {
      var rect = New(() => CSharp_new_Rect__SWIG_1(0, 0, i % 2, i));
      Equal("[ LLx=0, LLy=0, URx=" + i % 2 + ", URy=" + i + " ]", CSharp_Rect_ToString(rect));
      Equal(i % 2 == 0, CSharp_Rect_IsEmpty(rect));
      CSharp_delete_Rect(rect);
      Equal(text, CSharp_StringVector_getitem(texts, 0));
      CSharp_ReportProc_Call(reports, i, text, "");
      Equal(i + text, reported);
      stops = !stops;
      Equal(stops, CSharp_CancelProc_Call(cancels));
    }
    CSharp_delete_StringVector(texts);
    CSharp_delete_ReportProc(reports);
    CSharp_delete_CancelProc(cancels);
    CSharp_delete_Library(library);
    GC.KeepAlive(report);
    GC.KeepAlive(cancel);
    return Failures == 0 ? 0 : 1;
  }
}

using System;
using System.Collections.Generic;
using System.Runtime.ExceptionServices;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

namespace Kestrion.Vxkl {

// What every generated method does around its call of the native library. The native side reports a failure by calling
// one of the procedures registered here and returning nothing; the exception is then thrown on this side.
static class Native {
  const string Library = "VXKL";

  // ---- Failures --------------------------------------------------------------------------------------------------

  delegate void ExceptionProc(string message);
  delegate void ArgumentExceptionProc(string message, string parameter);
  delegate void LibraryExceptionProc(string message, uint code, IntPtr title, IntPtr information);
  delegate string TextProc(string text);
  delegate void ObjectProc(IntPtr pointer, byte owned, byte isOfThread, int classNumber);
  delegate void StartProc();

  [DllImport(Library)]
  static extern void SWIGRegisterExceptionCallbacks_VXKL(
      ExceptionProc application, ExceptionProc arithmetic, ExceptionProc divideByZero, ExceptionProc indexOutOfRange,
      ExceptionProc invalidCast, ExceptionProc invalidOperation, ExceptionProc io, ExceptionProc nullReference,
      ExceptionProc outOfMemory, ExceptionProc overflow, ExceptionProc system);
  [DllImport(Library)]
  static extern void SWIGRegisterExceptionArgumentCallbacks_VXKL(
      ArgumentExceptionProc argument, ArgumentExceptionProc argumentNull, ArgumentExceptionProc argumentOutOfRange);
  [DllImport(Library)] static extern void LibraryExceptionRegisterCallback(LibraryExceptionProc proc);
  [DllImport(Library)] static extern void SWIGRegisterStringCallback_VXKL(TextProc proc);
  [DllImport(Library)] static extern void VXKLRegisterCallbacks(ObjectProc objects, StartProc others);
  [DllImport(Library, EntryPoint = "VXKLSizeOf")] public static extern int SizeOf(string className);
  [DllImport(Library)] static extern byte VXKLCallbackFailed();
  [DllImport(Library)] static extern uint VXKLFailureCode();
  [DllImport(Library)] static extern IntPtr VXKLFailureSubject();
  [DllImport(Library)] static extern IntPtr VXKLFailureReason();

  // Registered when native code needs the first of them. Kept, like all that it calls, for as long as the process lives.
  static class Callbacks {
    static readonly ExceptionProc exception = message => Fail(FailureOf(message));
    static readonly ArgumentExceptionProc[] argumentExceptions = {
      (message, parameter) => Fail(new ArgumentException(message, parameter)),
      (message, parameter) => Fail(new ArgumentNullException(parameter, message)),
      (message, parameter) => Fail(message == null ? new ArgumentOutOfRangeException(parameter)
                                                   : new ArgumentOutOfRangeException(parameter, message)),
    };
    static readonly LibraryExceptionProc libraryException = (message, code, title, information) =>
        Fail(LibraryFailure(message, (EngineError)code, Marshal.PtrToStringBSTR(information)));
    static readonly TextProc returnText = text => text;

    static Callbacks() {
      var e = exception;
      SWIGRegisterExceptionCallbacks_VXKL(e, e, e, e, e, e, e, e, e, e, e);
      var a = argumentExceptions;
      SWIGRegisterExceptionArgumentCallbacks_VXKL(a[0], a[1], a[2]);
      LibraryExceptionRegisterCallback(libraryException);
      SWIGRegisterStringCallback_VXKL(returnText);
    }

    public static void Register() {}
  }

  static readonly ObjectProc takeObject = Take;
  static readonly StartProc registerOthers = () => Callbacks.Register();

  static Native() { IsReady = Loader.Start(() => VXKLRegisterCallbacks(takeObject, registerOthers)); }

  public static readonly bool IsReady;

  static Exception FailureOf(string message) {
    var code = (EngineError)VXKLFailureCode();
    switch (code) {
      case EngineError.NoLibrary:
        return new LibraryException("Create a Library first, one per thread: using (new Library()) { ... }", code);
      case EngineError.WrongThread: return WrongThread();
      case EngineError.ResourcesMissing:
        return new LibraryException("The folder Resources, which belongs beside libVXKL.so, is missing or not complete.", code);
      case EngineError.MemoryLimit: return LibraryFailure("there is not enough memory", code, "");
      default: return LibraryFailure(message, code, "");
    }
  }

  public static Exception WrongThread() {
    return new LibraryException("This belongs to the thread that opened the document, and now runs on another one. " +
                                "Code behind an await may do so.", EngineError.WrongThread);
  }

  // Native code tells the parts of what it reports: "report.pdf: the file is damaged (a page is missing)".
  static LibraryException LibraryFailure(string message, EngineError code, string information) {
    message = TakeText(VXKLFailureReason()) ?? message;
    var subject = TakeText(VXKLFailureSubject());
    if (!string.IsNullOrEmpty(subject)) message = subject + ": " + message;
    if (information != "") message += " (" + information + ")";
    if (code == EngineError.XfaNotAccepted) message += "; Library.AllowOpeningXFA lets them in";
    bool isPassword = code == EngineError.PasswordNeeded || code == EngineError.WrongPassword;
    return isPassword ? new PasswordException(message, code) : new LibraryException(message, code);
  }

  // What the call in progress on this thread has to throw.
  [ThreadStatic] static Exception failure;

  static void Fail(Exception exception) {
    if (failure == null) failure = exception;  // what follows a failure is only its consequence
  }

  public static void Check() {
    if (unused != null && running == 0) DeleteUnused();
    if (failure == null) return;
    var thrown = failure;
    failure = null;
    ExceptionDispatchInfo.Capture(thrown).Throw();
  }

  // What a call has to throw, apart from everything else that is in progress.
  public static Exception FailureOf(System.Action call) {
    var outer = failure;
    failure = null;
    call();
    var own = failure;
    failure = outer;
    return own;
  }

  // ---- Arguments -------------------------------------------------------------------------------------------------

  public static T Required<T>(T argument, string name) where T : class {
    if (argument == null) throw new ArgumentNullException(name);
    return argument;
  }

  // A text lasts for the call that it is given to, and leaves no copy behind: it may be a password.
  public static IntPtr GivenText(string text) { return Marshal.StringToBSTR(text); }
  public static void FreeText(IntPtr text) {
    if (text != IntPtr.Zero) Marshal.ZeroFreeBSTR(text);
  }

  // In UTF-8, with a 0 at its end. Names in files may have other bytes, which wide texts have as U+DC80 to U+DCFF.
  public static byte[] NarrowText(string text) {
    var bytes = new List<byte>();
    for (int i = 0; i < text.Length; i++) {
      bool isPair = char.IsSurrogatePair(text, i);
      if (!isPair && text[i] >= '\uDC80' && text[i] <= '\uDCFF') {
        bytes.Add((byte)text[i]);
      } else {
        bytes.AddRange(Encoding.UTF8.GetBytes(text.Substring(i, isPair ? 2 : 1)));
        if (isPair) i++;
      }
    }
    bytes.Add(0);
    return bytes.ToArray();
  }

  // ---- Results ---------------------------------------------------------------------------------------------------

  public static T Result<T>(T result) {
    Check();
    return result;
  }

  public static string Text(IntPtr result) {
    var text = TakeText(result);
    Check();
    return text;
  }

  // A text that native code has given away.
  public static string TakeText(IntPtr text) {
    if (text == IntPtr.Zero) return null;
    var value = Marshal.PtrToStringBSTR(text);
    Marshal.FreeBSTR(text);
    return value;
  }

  // The object that native code handed over during the call just made.
  [ThreadStatic] static IntPtr pointer;
  [ThreadStatic] static bool owned;
  [ThreadStatic] static bool isOfThread;  // only this one may use it
  [ThreadStatic] static int classNumber;

  static void Take(IntPtr given, byte owns, byte ofThread, int number) {
    pointer = given;
    owned = owns != 0;
    isOfThread = owned && ofThread != 0;
    classNumber = number;
  }

  // The only thread that may use the object that is being made; 0 for all.
  public static int ThreadOfTaken() {
    int thread = isOfThread ? Environment.CurrentManagedThreadId : 0;
    isOfThread = false;
    return thread;
  }

  static readonly Func<IntPtr, bool, NativeObject>[] makers = new Func<IntPtr, bool, NativeObject>[Makers.Count];

  static NativeObject Make(IntPtr taken) {
    var maker = makers[classNumber] ?? (makers[classNumber] = Makers.Of(classNumber));
    return maker(taken, owned);
  }

  public static T Made<T>(IntPtr ignored) where T : NativeObject {
    var taken = Taken();
    var result = taken == IntPtr.Zero ? null : Make(taken);
    Check();
    return (T)result;
  }

  // For constructors, which are the object themselves.
  public static IntPtr New(IntPtr ignored) {
    if (failure != null) Made<NativeObject>(ignored);
    return Taken();
  }
  public static IntPtr New(IntPtr doneBefore, IntPtr ignored) { return New(ignored); }

  // An object inside another one, which it keeps alive.
  public static T View<T>(IntPtr ignored, NativeObject owner) where T : NativeObject {
    var view = Made<T>(ignored);
    if (view != null) view.BePartOf(owner);
    return view;
  }

  static IntPtr Taken() {
    var taken = pointer;
    pointer = IntPtr.Zero;
    return taken;
  }

  // ---- Procedures of the caller, called by native code -------------------------------------------------------------

  static long time;  // counts the procedures that have begun: on any thread, since objects may come from another one
  [ThreadStatic] static int running;
  [ThreadStatic] static long begin;  // of the innermost

  public static long Time { get { return time; } }

  // No exception may pass through native code: it waits here, and native code ends what it was doing. One is forgotten: that
  // of a stream whose document others have left, when native code closes it in the course of another call.
  public static T Run<T>(Func<T> procedure) {
    Exception thrown = null;
    if (failure == null) {
      long outer = begin;
      begin = Interlocked.Increment(ref time);
      running++;
      try {
        return procedure();
      } catch (Exception exception) {
        thrown = exception;
      } finally {
        running--;
        begin = outer;
      }
    }
    if (VXKLCallbackFailed() != 0) failure = failure ?? thrown;
    return default(T);
  }

  public static void Run(System.Action procedure) { Run(Answering(procedure)); }

  static Func<bool> Answering(System.Action procedure) {
    return () => {
      procedure();
      return true;
    };
  }

  // One that ends something, or gives back what was there before, is called after a failure, too. The first one is thrown.
  public static T RunInAnyCase<T>(Func<T> procedure) {
    var first = failure;
    failure = null;
    var result = Run(procedure);
    failure = first ?? failure;
    return result;
  }

  public static void RunInAnyCase(System.Action procedure) { RunInAnyCase(Answering(procedure)); }

  // What a procedure disposes of may be in use by the calls around it, unless it was made in the course of that
  // procedure. It is deleted when they have returned.
  public static bool MayBeInUse(long made) { return running > 0 && made < begin; }

  [ThreadStatic] static List<KeyValuePair<NativeObject, HandleRef>> unused;

  public static void DeleteLater(NativeObject disposed, HandleRef pointer) {
    if (unused == null) unused = new List<KeyValuePair<NativeObject, HandleRef>>();
    unused.Add(new KeyValuePair<NativeObject, HandleRef>(disposed, pointer));
  }

  static void DeleteUnused() {
    var objects = unused;
    unused = null;
    foreach (var entry in objects) FailureOf(() => entry.Key.Delete(entry.Value));
  }

  // The answer of a procedure, kept until native code has copied it.
  [ThreadStatic] static NativeObject answer;

  public static IntPtr Answer(NativeObject given) {
    answer = given;
    return NativeObject.Handle(given).Handle;
  }
}

}

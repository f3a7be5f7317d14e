using System;
using System.Runtime.ExceptionServices;
using System.Runtime.InteropServices;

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
  [DllImport(Library)] static extern void VXKLCallbackFailed();

  // Kept, since native code calls them for as long as the process lives.
  static readonly ExceptionProc[] exceptions = {
    message => Fail(new ApplicationException(message)),
    message => Fail(new ArithmeticException(message)),
    message => Fail(new DivideByZeroException(message)),
    message => Fail(new IndexOutOfRangeException(message)),
    message => Fail(new InvalidCastException(message)),
    message => Fail(new InvalidOperationException(message)),
    message => Fail(new System.IO.IOException(message)),
    message => Fail(new NullReferenceException(message)),
    message => Fail(new OutOfMemoryException(message)),
    message => Fail(new OverflowException(message)),
    message => Fail(new SystemException(message)),
  };
  static readonly ArgumentExceptionProc[] argumentExceptions = {
    (message, parameter) => Fail(new ArgumentException(message, parameter)),
    (message, parameter) => Fail(new ArgumentNullException(parameter, message)),
    (message, parameter) => Fail(message == null ? new ArgumentOutOfRangeException(parameter)
                                                 : new ArgumentOutOfRangeException(parameter, message)),
  };
  static readonly LibraryExceptionProc libraryException = (message, code, title, information) =>
      Fail(new LibraryException(message, (EngineError)code, Marshal.PtrToStringBSTR(title),
                                Marshal.PtrToStringBSTR(information)));
  static readonly TextProc returnText = text => text;

  static Native() {
    var e = exceptions;
    SWIGRegisterExceptionCallbacks_VXKL(e[0], e[1], e[2], e[3], e[4], e[5], e[6], e[7], e[8], e[9], e[10]);
    var a = argumentExceptions;
    SWIGRegisterExceptionArgumentCallbacks_VXKL(a[0], a[1], a[2]);
    LibraryExceptionRegisterCallback(libraryException);
    SWIGRegisterStringCallback_VXKL(returnText);
  }

  // What the call in progress on this thread has to throw.
  [ThreadStatic] static Exception failure;

  static void Fail(Exception exception) {
    if (failure == null) failure = exception;  // what follows a failure is only its consequence
  }

  public static void Check() {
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

  public delegate void Factory(IntPtr pointer, byte owned);

  // The object that native code handed over during the call just made.
  [ThreadStatic] static IntPtr pointer;
  [ThreadStatic] static bool owned;
  [ThreadStatic] static Func<IntPtr, bool, NativeObject> make;

  public static Factory Register(Action<Factory> register, Func<IntPtr, bool, NativeObject> maker) {
    Factory factory = (given, owns) => {
      pointer = given;
      owned = owns != 0;
      make = maker;
    };
    register(factory);
    return factory;
  }

  public static T Made<T>(IntPtr ignored) where T : NativeObject {
    var taken = Taken();
    var result = taken == IntPtr.Zero ? null : make(taken, owned);
    Check();
    return (T)result;
  }

  // For constructors, which are the object themselves.
  public static IntPtr New(IntPtr ignored) {
    if (failure != null) Made<NativeObject>(ignored);
    return Taken();
  }

  // An object inside another one, which it keeps alive.
  public static T View<T>(IntPtr ignored, NativeObject owner) where T : NativeObject {
    var view = Made<T>(ignored);
    if (view != null) view.Keep(owner);
    return view;
  }

  static IntPtr Taken() {
    var taken = pointer;
    pointer = IntPtr.Zero;
    return taken;
  }

  // ---- Procedures of the caller, called by native code -------------------------------------------------------------

  // No exception may pass through native code: it waits here, and native code ends what it was doing.
  public static T Run<T>(Func<T> procedure) {
    if (failure == null) {
      try {
        return procedure();
      } catch (Exception exception) {
        failure = exception;
      }
    }
    VXKLCallbackFailed();
    return default(T);
  }

  public static void Run(System.Action procedure) {
    Run(() => {
      procedure();
      return true;
    });
  }

  // The answer of a procedure, kept until native code has copied it.
  [ThreadStatic] static NativeObject answer;

  public static IntPtr Answer(NativeObject given) {
    answer = given;
    return NativeObject.Handle(given).Handle;
  }
}

}

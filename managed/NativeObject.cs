using System;
using System.Runtime.InteropServices;
using System.Threading;

namespace Kestrion.Vxkl {

/// <summary>An object of the native library. Disposing it gives it back at once; the garbage collector does so in its
/// own time.</summary>
public abstract class NativeObject : IDisposable {
  HandleRef pointer;
  int owned;
  object kept;

  internal NativeObject(IntPtr pointer, bool owned) {
    this.pointer = new HandleRef(this, pointer);
    this.owned = owned ? 1 : 0;
  }

  internal bool IsDisposed { get { return pointer.Handle == IntPtr.Zero; } }

  // What the generated classes pass to the library.
  internal HandleRef swigCPtr {
    get {
      if (IsDisposed) throw new ObjectDisposedException(GetType().Name);
      return pointer;
    }
  }

  internal static HandleRef Handle(NativeObject instance) {
    return instance == null ? default(HandleRef) : instance.swigCPtr;
  }

  // Another object lives at least as long as this one, whose native side uses it.
  internal void Keep(object other) { kept = other; }

  ~NativeObject() { Dispose(false); }

  public void Dispose() {
    Dispose(true);
    GC.SuppressFinalize(this);
  }

  protected virtual void Dispose(bool disposing) {
    bool mine = Interlocked.Exchange(ref owned, 0) != 0 && !IsDisposed;
    var failure = mine ? Native.FailureOf(Delete) : null;
    pointer = new HandleRef(this, IntPtr.Zero);
    if (disposing && failure != null) throw failure;  // nobody could catch it on the finaliser's thread
  }

  internal abstract void Delete();
}

}

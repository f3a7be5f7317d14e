using System;
using System.Runtime.InteropServices;
using System.Threading;

namespace Kestrion.Vxkl {

/// <summary>An object of the native library. Disposing it gives it back at once; the garbage collector does so in its
/// own time.</summary>
public abstract class NativeObject : IDisposable {
  internal HandleRef swigCPtr;
  int owned;
  object kept;

  internal NativeObject(IntPtr pointer, bool owned) {
    swigCPtr = new HandleRef(this, pointer);
    this.owned = owned ? 1 : 0;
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
    bool mine = Interlocked.Exchange(ref owned, 0) != 0 && swigCPtr.Handle != IntPtr.Zero;
    var failure = mine ? Native.FailureOf(Delete) : null;
    swigCPtr = new HandleRef(this, IntPtr.Zero);
    if (disposing && failure != null) throw failure;  // nobody could catch it on the finaliser's thread
  }

  internal abstract void Delete();
}

}

using System;
using System.Runtime.InteropServices;
using System.Threading;

namespace Kestrion.Vxkl {

/// <summary>An object of the native library. Disposing it gives its memory back at once; otherwise the garbage
/// collector does so in its own time.</summary>
public abstract class NativeObject : IDisposable {
  readonly long made = Native.Time;
  HandleRef pointer;
  int owned;
  object kept;
  bool isLeftToCollector;
  long weight;
  System.Action store;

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

  // ---- Parts of other objects -------------------------------------------------------------------------------------

  // Another object lives at least as long as this one, whose native side uses it.
  internal void Keep(object other) { kept = other; }

  // A record that a property answers is a copy. What callers change in it is stored again.
  internal static T Live<T>(T record, Action<T> store) where T : NativeObject {
    if (record != null) record.store = () => store(record);
    return record;
  }

  internal void Changed() {
    if (store != null) store();
  }

  // The garbage collector does not see native memory. An object that takes much of it tells how many bytes, and is
  // collected the earlier.
  internal void Weigh(long bytes) {
    GC.AddMemoryPressure(bytes);
    weight = bytes;
  }

  // ---- Its end ----------------------------------------------------------------------------------------------------

  // For an object that others use without keeping it in the native library: Dispose does nothing then.
  internal void LeaveToCollector() { isLeftToCollector = true; }

  /// <summary>Called by the garbage collector.</summary>
  ~NativeObject() { Dispose(false); }

  /// <summary>Gives its memory back. Later uses of it throw an <see cref="ObjectDisposedException"/>.</summary>
  public void Dispose() {
    if (isLeftToCollector) return;
    Dispose(true);
    GC.SuppressFinalize(this);
  }

  /// <summary>Ends the object; called once by Dispose or by the garbage collector.</summary>
  protected virtual void Dispose(bool disposing) {
    bool mine = Interlocked.Exchange(ref owned, 0) != 0 && !IsDisposed;
    var handle = pointer;
    pointer = new HandleRef(this, IntPtr.Zero);
    if (!mine) return;
    if (weight > 0) GC.RemoveMemoryPressure(weight);
    if (disposing && Native.MayBeInUse(made)) {
      Native.DeleteLater(this, handle);
      return;
    }
    var failure = Native.FailureOf(() => Delete(handle));
    if (disposing && failure != null) throw failure;  // nobody could catch it on the finaliser's thread
  }

  internal abstract void Delete(HandleRef pointer);
}

}

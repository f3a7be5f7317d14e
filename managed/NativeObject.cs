using System;
using System.Runtime.InteropServices;
using System.Threading;

namespace Kestrion.Vxkl {

/// <summary>An object of the native library. Disposing of it frees its memory at once; otherwise the garbage collector
/// does so in its own time.</summary>
public abstract class NativeObject : IDisposable {
  IntPtr pointer;
  NativeObject whole;
  Ownership ownership;  // null for a part of another object, of which there may be very many

  internal NativeObject(IntPtr pointer, bool owned) {
    this.pointer = pointer;
    if (owned) ownership = new Ownership(this);
  }

  // Apart from the object, since those that have a finaliser take runtimes long to make.
  sealed class Ownership {
    readonly NativeObject owned;
    public readonly int UsersThread = Native.ThreadOfTaken();  // the only one that may use it; 0: all
    public readonly long Made = Native.Time;
    public Rare Rare;  // null until it is needed

    public Ownership(NativeObject owned) { this.owned = owned; }
    ~Ownership() { owned.Dispose(false); }
    public bool IsOfAnotherThread { get { return UsersThread != 0 && UsersThread != Environment.CurrentManagedThreadId; } }
    public Rare NeedRare() { return Rare ?? (Rare = new Rare()); }
  }

  // What few objects have.
  sealed class Rare {
    public bool IsLeftToCollector;
    public long Weight;
    public Func<NativeObject> Read;  // of a record that a property has answered
    public Action<NativeObject> Store;
  }

  // ---- Equality ---------------------------------------------------------------------------------------------------

  /// <summary>Whether both stand for the same part of a document, or have the same value.</summary>
  /// <param name="one">An object, or null.</param>
  /// <param name="other">Another object, or null.</param>
  public static bool operator ==(NativeObject one, NativeObject other) { return Equals(one, other); }
  /// <summary>Whether they stand for different parts of documents, or have different values.</summary>
  /// <param name="one">An object, or null.</param>
  /// <param name="other">Another object, or null.</param>
  public static bool operator !=(NativeObject one, NativeObject other) { return !Equals(one, other); }

  /// <summary>Whether both stand for the same part of a document, or have the same value. An object that has ended, or
  /// that belongs to another thread, equals itself only. So do content, its elements, fonts and settings: remember an
  /// element's number.</summary>
  /// <param name="other">The object to compare with.</param>
  public override bool Equals(object other) {
    if (ReferenceEquals(this, other)) return true;
    var native = other as NativeObject;
    if (ReferenceEquals(native, null) || IsDisposed || native.IsDisposed) return false;
    try {
      return IsSame(native);
    } catch (LibraryException exception) when (exception.Code == EngineError.BadObject ||
                                               exception.Code == EngineError.WrongThread ||
                                               exception.Code == EngineError.NoLibrary) {
      return false;
    }
  }

  internal virtual bool IsSame(NativeObject other) { return false; }

  /// <summary>A number that equal objects share.</summary>
  public override int GetHashCode() { return System.Runtime.CompilerServices.RuntimeHelpers.GetHashCode(this); }

  // ---- Its pointer ------------------------------------------------------------------------------------------------

  internal bool IsDisposed {
    get { return pointer == IntPtr.Zero || (!ReferenceEquals(whole, null) && whole.IsDisposed); }
  }

  // What the generated classes pass to the library. Nothing that belongs to another thread gets there, since that thread
  // may be ending it.
  internal HandleRef swigCPtr {
    get {
      if (IsOfAnotherThread) throw Native.WrongThread();
      if (IsDisposed) throw new ObjectDisposedException(GetType().Name);
      return new HandleRef(this, pointer);
    }
  }

  internal bool IsOfAnotherThread {
    get {
      var mine = Volatile.Read(ref ownership);
      return mine != null && mine.IsOfAnotherThread;
    }
  }

  internal int UsersThread { get { return ownership == null ? 0 : ownership.UsersThread; } }

  internal static HandleRef Handle(NativeObject instance) {
    return instance == null ? default(HandleRef) : instance.swigCPtr;
  }

  // ---- Parts of other objects -------------------------------------------------------------------------------------

  // This one lies within another, which lives as long, unless it is disposed of: both end then.
  internal void BePartOf(NativeObject other) { whole = other; }

  // A record that a property answers is a copy. What callers set in it is set in a new copy, too, which is stored: so the
  // rest stays as others have made it meanwhile.
  internal static T Live<T>(T record, Func<T> read, Action<T> store) where T : NativeObject {
    if (record == null) return null;
    var rare = record.ownership.NeedRare();
    rare.Read = read;
    rare.Store = changed => store((T)changed);
    return record;
  }

  internal static void Change<T>(T record, Action<T> set) where T : NativeObject {
    set(record);
    var copy = record.ownership == null ? null : record.ownership.Rare;
    if (copy == null || copy.Store == null) return;
    using (var now = copy.Read()) {
      if (now == null) return;  // it has gone meanwhile
      set((T)now);
      copy.Store(now);
    }
  }

  // The garbage collector sees neither native memory nor open files, so objects that take much tell how many bytes. When
  // those that nobody has disposed of weigh much, it is asked to look for those that are left; the library then ends them
  // before it makes another. Most are young, and found in little time.
  const long Some = 16 << 20, Much = 100 << 20;
  static long alive, youngLimit = Some, limit = Much;

  internal void Weigh(long bytes) {
    if (ownership == null) return;
    ownership.NeedRare().Weight += bytes;
    if (Interlocked.Add(ref alive, bytes) <= Interlocked.Read(ref youngLimit)) return;
    Collect(GC.MaxGeneration - 1);
    if (Interlocked.Read(ref alive) > Interlocked.Read(ref limit)) {
      Collect(GC.MaxGeneration);
      Interlocked.Exchange(ref limit, Math.Max(Much, 2 * Interlocked.Read(ref alive)));
    }
    Interlocked.Exchange(ref youngLimit, Interlocked.Read(ref alive) + Some);
  }

  // What was alive once, such as a large picture, must not let many more files stay open later.
  static void Lighten(long bytes) {
    long left = Interlocked.Add(ref alive, -bytes);
    if (Interlocked.Read(ref youngLimit) > left + Much) Interlocked.Exchange(ref youngLimit, left + Much);
    if (Interlocked.Read(ref limit) > 2 * left + 4 * Much) Interlocked.Exchange(ref limit, 2 * left + 4 * Much);
  }

  static Thread stuck;

  // Finalisers of callers may want a lock that this thread holds, so nobody waits long for them, nor twice.
  static void Collect(int generation) {
    GC.Collect(generation);
    var before = stuck;
    if (before != null && before.IsAlive) return;
    var finalisers = new Thread(GC.WaitForPendingFinalizers) { IsBackground = true };
    finalisers.Start();
    stuck = finalisers.Join(1000) ? null : finalisers;
  }

  // ---- Its end ----------------------------------------------------------------------------------------------------

  // For an object that others use without keeping it in the native library: Dispose does nothing then.
  internal void LeaveToCollector() {
    if (ownership != null) ownership.NeedRare().IsLeftToCollector = true;
  }

  /// <summary>Frees the memory of the object. Later uses of the object throw an <see cref="ObjectDisposedException"/>.</summary>
  public void Dispose() {
    var mine = ownership;
    if (mine != null && mine.Rare != null && mine.Rare.IsLeftToCollector) return;
    Dispose(true);
    if (mine != null) GC.SuppressFinalize(mine);
  }

  /// <summary>Ends the object; called once by Dispose or by the garbage collector.</summary>
  /// <param name="disposing">True for a call of Dispose, false for the garbage collector.</param>
  protected virtual void Dispose(bool disposing) {
    bool hasGone = IsDisposed;
    var handle = new HandleRef(this, Interlocked.Exchange(ref pointer, IntPtr.Zero));  // one thread alone gets it
    var mine = ownership;
    if (hasGone || handle.Handle == IntPtr.Zero || mine == null) return;
    ownership = null;
    if (mine.Rare != null) Lighten(mine.Rare.Weight);
    if (disposing && Native.MayBeInUse(mine.Made)) {
      Native.DeleteLater(this, handle);
      return;
    }
    if (disposing) Native.FailureOf(() => EndOthers(handle));
    var failure = Native.FailureOf(() => Delete(handle));
    if (disposing && failure != null) throw failure;  // nobody could catch it on the finaliser's thread
  }

  internal abstract void Delete(HandleRef pointer);

  // What ends when somebody disposes of this one, and only then.
  internal virtual void EndOthers(HandleRef pointer) {}
}

}

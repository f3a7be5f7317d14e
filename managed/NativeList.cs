using System;
using System.Collections;
using System.Collections.Generic;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

// A list on its way to or from the native library.
abstract class NativeList<T> : NativeObject {
  protected NativeList(IntPtr pointer, bool owned) : base(pointer, owned) {}

  public abstract int Count { get; }
  public abstract T this[int index] { get; }
  public abstract void Add(T item);

  // Its items, when nothing else is wanted of it.
  public T[] Taken() {
    using (this) {
      var items = new T[Count];
      for (int i = 0; i < items.Length; i++) items[i] = this[i];
      return items;
    }
  }

  // The same when many may never be looked at, or are looked at again once they were disposed of: each is made when
  // somebody asks for it.
  public IReadOnlyList<T> TakenOneByOne() {
    var thread = Count > 0 ? ((NativeObject)(object)this[0])?.UsersThread ?? 0 : 0;
    return new PartList<T>(Count, index => {
      if (thread != 0 && thread != Environment.CurrentManagedThreadId) throw Native.WrongThread();
      return this[index];
    });
  }

  // The same without a copy of each: they lie in the list, which lives as long as one of them.
  static int size;
  protected IReadOnlyList<T> Parts(string name, IntPtr first, Func<IntPtr, T> make) {
    if (size == 0) size = Native.SizeOf(name);
    Func<int, T> part = index => {
      var item = make(first + index * size);
      ((NativeObject)(object)item).BePartOf(this);
      return item;
    };
    if (Count > PartList<T>.Block) Weigh(Count * 300L);  // more or less, for words
    return new PartList<T>(Count, part);
  }
}

// Parts that are made when somebody asks for them, and again once they were disposed of. In blocks, since what is in large
// arrays lives long under Mono.
sealed class PartList<T> : IReadOnlyList<T> {
  public const int Block = 64;
  readonly Func<int, T> make;
  readonly T[][] blocks;

  public PartList(int count, Func<int, T> make) {
    Count = count;
    this.make = make;
    blocks = new T[(count + Block - 1) / Block][];
  }

  public int Count { get; private set; }

  public T this[int index] {
    get {
      if (index < 0 || index >= Count) throw new IndexOutOfRangeException();
      var block = blocks[index / Block] ?? (blocks[index / Block] = new T[Math.Min(Block, Count - index / Block * Block)]);
      var item = block[index % Block] as NativeObject;
      if (ReferenceEquals(item, null) || item.IsDisposed) block[index % Block] = make(index);
      return block[index % Block];
    }
  }

  public IEnumerator<T> GetEnumerator() {
    for (int i = 0; i < Count; i++) yield return this[i];
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

partial class ByteVector {
  [DllImport("VXKL")] static extern void VXKLCopyBytes(byte[] to, IntPtr from, int count);

  public static ByteVector Of(byte[] bytes) {
    var vector = new ByteVector();
    vector.Assign(bytes, bytes.Length);
    return vector;
  }

  public void Assign(byte[] bytes, int count) {
    resize((uint)count);
    if (count > 0) Marshal.Copy(bytes, 0, getBase(), count);
  }

  public new byte[] Taken() {
    using (this) return ToArray();
  }

  public byte[] ToArray() {
    var bytes = new byte[Count];
    if (bytes.Length > 0) VXKLCopyBytes(bytes, getBase(), bytes.Length);
    return bytes;
  }
}

}

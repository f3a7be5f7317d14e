using System;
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

  // The same without a copy of each: they lie in the list, which lives as long as one of them.
  static int size;
  protected T[] Parts(string name, IntPtr first, Func<IntPtr, T> make) {
    if (size == 0) size = Native.SizeOf(name);
    var items = new T[Count];
    for (int i = 0; i < items.Length; i++) {
      items[i] = make(first + i * size);
      ((NativeObject)(object)items[i]).BePartOf(this);
    }
    return items;
  }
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

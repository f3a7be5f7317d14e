using System;
using System.Collections;
using System.Collections.Generic;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

/// <summary>A list that lives in the native library. Elements go in and come out as copies.</summary>
public abstract class NativeList<T> : NativeObject, IList<T>, IReadOnlyList<T> {
  internal NativeList(IntPtr pointer, bool owned) : base(pointer, owned) {}

  public abstract int Count { get; }
  public abstract T this[int index] { get; set; }
  public abstract void Add(T item);
  public abstract void Clear();
  public abstract void Insert(int index, T item);
  public abstract void RemoveAt(int index);

  public bool IsReadOnly { get { return false; } }
  public bool Contains(T item) { return IndexOf(item) >= 0; }

  public int IndexOf(T item) {
    int count = Count;
    for (int i = 0; i < count; i++) {
      if (EqualityComparer<T>.Default.Equals(this[i], item)) return i;
    }
    return -1;
  }

  public bool Remove(T item) {
    int index = IndexOf(item);
    if (index >= 0) RemoveAt(index);
    return index >= 0;
  }

  public void CopyTo(T[] array, int arrayIndex) {
    foreach (var item in this) array[arrayIndex++] = item;
  }

  public IEnumerator<T> GetEnumerator() {
    for (int i = 0; i < Count; i++) yield return this[i];
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

public partial class ByteVector {
  public ByteVector(byte[] bytes) : this() { Assign(bytes, bytes.Length); }

  internal void Assign(byte[] bytes, int count) {
    resize((uint)count);
    if (count > 0) Marshal.Copy(bytes, 0, getBase(), count);
  }

  public byte[] ToArray() {
    var bytes = new byte[Count];
    if (bytes.Length > 0) Marshal.Copy(getBase(), bytes, 0, bytes.Length);
    return bytes;
  }
}

}

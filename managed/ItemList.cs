using System;
using System.Collections;
using System.Collections.Generic;

namespace Kestrion.Vxkl {

// A list in a document, read item by item. Like any list it does not go on with a foreach once it has changed. Where a
// damaged file has nothing at an index, there is null; a foreach can leave that out.
sealed class ItemList<T> : IReadOnlyList<T> {
  readonly Func<int> count;
  readonly Func<int, T> get;
  readonly bool skipsNull;

  public ItemList(Func<int> count, Func<int, T> get, bool skipsNull = false) {
    this.count = count;
    this.get = get;
    this.skipsNull = skipsNull;
  }

  public int Count { get { return count(); } }
  public T this[int index] { get { return get(index); } }

  public IEnumerator<T> GetEnumerator() {
    int first = Count;
    for (int i = 0; i < first; i++) {
      var item = get(i);
      if (item != null || !skipsNull) yield return item;
      if (Count != first) throw new InvalidOperationException("The list has changed while a foreach went through it.");
    }
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

// The list that a property has answered last. Callers who go through one by index ask for it at each, and get the same as
// long as its version, a number that changes with it, stays; 0 is none.
struct KeptList<T> where T : class {
  WeakReference list;
  ulong version;

  public T Read(ulong now, Func<T> read) {
    var kept = list == null || now == 0 || now != version ? null : (T)list.Target;
    if (kept == null) {
      list = new WeakReference(kept = read());
      version = now;
    }
    return kept;
  }
}

}

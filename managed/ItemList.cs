using System;
using System.Collections;
using System.Collections.Generic;

namespace Kestrion.Vxkl {

// A list in a document, read item by item. Like any list it does not go on with a foreach once it has changed.
sealed class ItemList<T> : IReadOnlyList<T> {
  readonly Func<int> count;
  readonly Func<int, T> get;

  public ItemList(Func<int> count, Func<int, T> get) {
    this.count = count;
    this.get = get;
  }

  public int Count { get { return count(); } }
  public T this[int index] { get { return get(index); } }

  public IEnumerator<T> GetEnumerator() {
    int first = Count;
    for (int i = 0; i < first; i++) {
      yield return get(i);
      if (Count != first) throw new InvalidOperationException("The list has changed while a foreach went through it.");
    }
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

}

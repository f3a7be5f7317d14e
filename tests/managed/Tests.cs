using System;
using System.IO;
using System.Linq;
using System.Runtime.CompilerServices;
using System.Threading;
using Kestrion.Vxkl;
using static Check;

class Watcher : ProgressMonitor {
  public int Value, Ended;
  public int FailAt = -1;
  public string Thrown = "stop here";
  public override void SetCurrentValue(int value) {
    if (value == FailAt) throw new InvalidOperationException(Thrown);
    Value = value;
  }
  public override int GetDuration() { return base.GetDuration() + 1; }
  public override void EndOperation() { Ended++; }
}

class Reports : ReportProc {
  public int Count;
  public string Last;
  public Action Do = () => {};
  public override void Call(ReportKind kind, string message, string detail) {
    Count++;
    Last = kind + ": " + message + "|" + detail;
    Do();
  }
}

class Asked : Ask {
  public string Seen = "";
  public Shape Kept;
  public override bool Call(Shape shape, Shape other) {
    Seen += shape.GetType().Name + " " + shape.Name + ", " + (other == null ? "null" : other.GetType().Name) + "; ";
    Kept = shape;
    return true;
  }
}

class Chunks : BaseInputNozzle {
  public int Left = 3;
  public override ByteVector read(int count) {
    return Left-- > 0 ? ByteVector.Of(Enumerable.Range(0, 10).Select(i => (byte)i).ToArray()) : new ByteVector();
  }
}

class Collected : BaseOutputNozzle {
  public readonly MemoryStream Bytes = new MemoryStream();
  public ByteVector Kept;
  public override void write(ByteVector bytes) {
    Kept = bytes;
    var copy = bytes.ToArray();
    Bytes.Write(copy, 0, copy.Length);
  }
}

class NullSource : BaseInputNozzle {
  public override ByteVector read(int count) { return null; }
}

// Looks as large as it says, goes no further than to its end, and fails when told to.
class OddStream : MemoryStream {
  public long Claimed;
  public bool Broken;
  public override long Position {
    set {
      if (value > Length) throw new ArgumentOutOfRangeException("value");
      base.Position = value;
    }
  }
  public override long Length { get { return Claimed > 0 ? Claimed : base.Length; } }
  public override int Read(byte[] buffer, int offset, int count) {
    if (Broken) throw new IOException("unplugged");
    return base.Read(buffer, offset, Math.Min(count, 1000));
  }
}

// Disposes of itself and of others in the course of its call.
class Disposing : Ask {
  public Func<IDisposable[]> Of = () => new IDisposable[0];
  public int Calls;
  public override bool Call(Shape shape, Shape other) {
    Calls++;
    Dispose();
    foreach (var one in Of()) one.Dispose();
    return true;
  }
}

static class Tests {
  static void ExceptionsArriveByKind(Probe probe) {
    foreach (var row in new[] {
                 new[] { "invalid_argument", "ArgumentOutOfRangeException" },
                 new[] { "domain_error", "ArgumentOutOfRangeException" },
                 new[] { "overflow_error", "LibraryException" },
                 new[] { "out_of_range", "LibraryException" },
                 new[] { "length_error", "LibraryException" },
                 new[] { "an input", "LibraryException" },
             }) {
      Equal(row[1] + ": " + row[0], ErrorOf(() => probe.Throw(row[0])));
    }
    Equal("LibraryException: there is not enough memory", ErrorOf(() => probe.Throw("bad_alloc")));
    Equal("LibraryException: Unknown exception", ErrorOf(() => probe.Throw("number")));

    try {
      probe.Throw("engine");
      Equal("an error", "none");
    } catch (LibraryException error) {
      Equal(EngineError.BadPage, error.Code);
      Equal("there is no such page", error.Message);
    }
    Equal(true, ErrorOf(() => probe.Throw("without code")).StartsWith("LibraryException: there is no such page"));
    Equal("none", ErrorOf(() => { var text = probe.Text; }));  // a failure is thrown once
  }

  static string MissingArgument(Action action) {
    try {
      action();
    } catch (ArgumentNullException error) {
      return error.ParamName;
    }
    return "none";
  }

  static void MissingArgumentsAreNamed(Probe probe) {
    Equal("text", MissingArgument(() => new Probe((string)null)));
    Equal("text", MissingArgument(() => Probe.Narrow(null)));
    Equal("ask", MissingArgument(() => probe.Ask(null)));
    Equal("matrix", MissingArgument(() => new Rect().Transform(null)));
    Equal("texts", MissingArgument(() => probe.Join(null)));
    Equal("item", MissingArgument(() => probe.Join(new[] { "a", null })));
    var disposed = new Rect();
    var disposedMatrix = new Matrix();
    disposedMatrix.Dispose();
    disposed.Dispose();
    disposed.Dispose();
    Equal("ObjectDisposedException", ErrorOf(() => disposed.IsEmpty()).Split(':')[0]);
    Equal("ObjectDisposedException", ErrorOf(() => new Rect().Transform(disposedMatrix)).Split(':')[0]);
    Equal(false, new Rect().Equals(disposed));
    var whole = new Quad();
    var part = whole.TopLeft;
    whole.Dispose();
    Equal("ObjectDisposedException", ErrorOf(() => part.H.ToString()).Split(':')[0]);
  }

  static void TextIsKeptUnitByUnit(Probe probe) {
    foreach (var text in new[] { "", "naïve", "a\0b", "\U0001F4C4 page", "\uD800 alone", new string('x', 100000) }) {
      probe.Text = text;
      Equal(text, probe.Text);
      Equal(text, probe.Join(new[] { text }));
    }
    probe.Text = null;
    Equal(null, probe.Text);
    Equal("naïve \U0001F4C4", Probe.Narrow("naïve \U0001F4C4"));
    Equal(PageMode.UseOutlines, Probe.Next(PageMode.UseNone));
  }

  static void ObjectsArriveAsWhatTheyAre(Probe probe) {
    Equal("Shape, Circle, Shape, null",
          string.Join(", ", Enumerable.Range(0, 4).Select(probe.MakeShape).Select(s => s == null ? "null" : s.GetType().Name)));
    probe.Shapes = new[] { new Circle(), new Shape(), new Circle() };
    Equal("Circle Shape Circle", string.Join(" ", probe.Shapes.Select(shape => shape.GetType().Name)));

    probe.Settings.Count++;  // not lost on a copy
    probe.Settings.Count++;
    Equal(2, probe.Settings.Count);

    var corner = MakeCorner();
    GC.Collect();
    GC.WaitForPendingFinalizers();
    Equal(7.0, corner.H);  // the quad that it is part of is still there
  }

  [MethodImpl(MethodImplOptions.NoInlining)]
  static Point MakeCorner() { return new Quad(new Point(7, 0), new Point(), new Point(), new Point()).TopLeft; }

  static void ProceduresAreCalled(Probe probe) {
    var monitor = new Watcher();
    var reports = new Reports();
    Equal(4, probe.Follow(monitor, reports));
    Equal("3 1 4", monitor.Value + " " + monitor.Ended + " " + reports.Count);
    Equal(true, reports.Last.StartsWith("Warning: ") && reports.Last.EndsWith("|") && reports.Last.Length > 12);
    Equal(0, new ProgressMonitor().GetDuration());  // not derived from: the native side answers

    var asked = new Asked();
    Equal(true, probe.Ask(asked));
    Equal("Shape shape, Circle; Shape shape, null; ", asked.Seen);
    Equal("shape", asked.Kept.Name);
    Equal(false, probe.Ask(new Ask()));
  }

  static void OnThreads(int count, ThreadStart work) {
    var threads = Enumerable.Range(0, count).Select(i => new Thread(work)).ToArray();
    foreach (var thread in threads) thread.Start();
    foreach (var thread in threads) thread.Join();
  }

  // Also on another thread than the one that made it.
  static void ProceduresMayDisposeOfAnything() {
    for (int i = 0; i < 100; i++) {
      var probe = new Probe();
      var asked = new Disposing { Of = () => new IDisposable[] { probe } };
      ThreadStart ask = () => {
        Equal(true, probe.Ask(asked));
        Equal(2, asked.Calls);
      };
      if (i % 2 == 0) ask(); else OnThreads(1, ask);
      Equal("ObjectDisposedException", ErrorOf(() => probe.Ask(null)).Split(':')[0]);
    }
  }

  static void OneThreadAloneEndsAnObject() {
    var errors = 0;
    for (int i = 0; i < 100; i++) {
      var all = Enumerable.Range(0, 1000).Select(number => new Settings()).ToArray();
      OnThreads(2, () => {
        foreach (var one in all) {
          if (ErrorOf(one.Dispose) != "none") Interlocked.Increment(ref errors);
        }
      });
    }
    Equal(0, errors);
  }

  static void RecordsKeepTheirProcedures() {
    var settings = new Settings();
    SetProcedure(settings);
    GC.Collect();
    GC.WaitForPendingFinalizers();
    Equal(true, settings.Run());
    Equal("shape", ((Asked)settings.Asked).Kept.Name);
    settings.Asked = null;
    Equal(false, settings.Run());
  }

  [MethodImpl(MethodImplOptions.NoInlining)]
  static void SetProcedure(Settings settings) {
    using (var asked = new Asked()) settings.Asked = asked;
  }

  static void ExceptionsOfProceduresEndTheCall(Probe probe) {
    var monitor = new Watcher { FailAt = 2 };
    var reports = new Reports();
    Equal("InvalidOperationException: stop here", ErrorOf(() => probe.Follow(monitor, reports)));
    Equal("2 2 1", probe.Steps + " " + reports.Count + " " + monitor.Ended);

    // Calls made by a procedure have failures of their own.
    reports.Do = () => Equal("LibraryException: overflow_error", ErrorOf(() => probe.Throw("overflow_error")));
    Equal(4, probe.Follow(new Watcher(), reports));
    reports.Do = () => probe.Throw("an input");
    Equal("LibraryException: an input", ErrorOf(() => probe.Follow(new Watcher(), reports)));
  }

  static void StreamsAreFilesOfTheEngine() {
    var content = new byte[300000];
    new Random(1).NextBytes(content);
    var source = new OddStream();
    source.Write(content, 0, content.Length);
    var target = new MemoryStream();
    Probe.CopyFile(source, target, 4097);
    Equal(true, target.ToArray().SequenceEqual(content));
    int wrong = 0;
    OnThreads(4, () => {  // which share the stream
      using (new Library()) {
        for (int i = 0; i < 20; i++) {
          var copy = new MemoryStream();
          Probe.CopyFile(source, copy, 4097);
          if (!copy.ToArray().SequenceEqual(content)) Interlocked.Increment(ref wrong);
        }
      }
    });
    Equal(0, wrong);

    var probe = new Probe(source);
    GC.Collect();
    GC.WaitForPendingFinalizers();
    Equal((int)content[5], probe.ReadKept(5));
    foreach (long behind in new[] { 300001, 3L << 30 }) Equal(probe.ReadKept(300000), probe.ReadKept(behind));
    Equal("LibraryException", ErrorOf(() => probe.ReadKept(1L << 32)).Split(':')[0]);
    source.Broken = true;
    Equal("IOException: unplugged", ErrorOf(() => probe.ReadKept(0)));
    Equal("IOException: unplugged", ErrorOf(() => Probe.CopyFile(source, target, 10)));
    source.Broken = false;
    Equal((int)content[5], probe.ReadKept(5));
    Equal(300000L, probe.KeptSize);
    source.Claimed = 1L << 32;
    Equal("LibraryException: A document in a stream may have 4 GB at most.", ErrorOf(() => probe.KeptSize.ToString()));
    probe.CloseKept();
  }

  static void NozzlesDeliverAndTakeBytes() {
    var target = new Collected();
    Probe.CopyNozzle(new Chunks(), target, 7);
    Equal("0123456789 0123456789 0123456789".Replace(" ", ""), string.Concat(target.Bytes.ToArray().Select(b => b.ToString())));
    Equal("ObjectDisposedException", ErrorOf(() => target.Kept.Clear()).Split(':')[0]);  // was lent for the call only
    Equal("LibraryException: The data source has no read function",
          ErrorOf(() => Probe.CopyNozzle(new BaseInputNozzle(), target, 7)));
    Equal("ArgumentNullException: Unexpected null return for type std::vector<unsigned char >",
          ErrorOf(() => Probe.CopyNozzle(new NullSource(), target, 7)));
  }

  // Finalisers run on a thread without a library while two others work.
  static void LeftObjectsDoNotDisturb() {
    var errors = 0;
    ThreadStart work = () => {
      using (new Library()) {
        var probe = new Probe();
        for (int i = 0; i < 20000; i++) {
          var shape = probe.MakeShape(i % 3);
          new Bound().Use();
          probe.Text = shape.Name;
          probe.Join(new[] { shape.Name });
          if (i % 100 == 0 && probe.Follow(new Watcher(), new Reports()) != 4) Interlocked.Increment(ref errors);
          if (i % 5000 == 0) GC.Collect();
        }
      }
    };
    OnThreads(2, work);
    GC.Collect();
    GC.WaitForPendingFinalizers();
    Equal("0 0 0", errors + " " + Bound.Alive + " " + Bound.ReleasedElsewhere);

    var disposed = new Bound();
    disposed.DisposeChildren();
    Equal("LibraryException: Object is no longer valid (perhaps a parent object was already destroyed)",
          ErrorOf(disposed.Use));
  }

  static int Main() {
    Equal(false, Library.Initialized());
    using (var library = new Library()) {
      var probe = new Probe();
      ExceptionsArriveByKind(probe);
      MissingArgumentsAreNamed(probe);
      TextIsKeptUnitByUnit(probe);
      ObjectsArriveAsWhatTheyAre(probe);
      ProceduresAreCalled(probe);
      ProceduresMayDisposeOfAnything();
      OneThreadAloneEndsAnObject();
      RecordsKeepTheirProcedures();
      ExceptionsOfProceduresEndTheCall(probe);
      StreamsAreFilesOfTheEngine();
      NozzlesDeliverAndTakeBytes();
      LeftObjectsDoNotDisturb();
    }
    Equal(false, Library.Initialized());
    return Failures == 0 ? 0 : 1;
  }
}

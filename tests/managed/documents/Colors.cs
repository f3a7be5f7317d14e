// Color spaces, gradients and states made by a program, as another reader paints them.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Text;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

static class Colors {
  static readonly double[] White = { 0.9505, 1, 1.089 };

  static Function Tint(params double[] full) {
    return new ExponentialFunction(new double[] { 0, 1 }, full.Length, new double[full.Length], full, 1);
  }

  // What a page paints in a square of its own: resources to put there, operators, and the RGB that it shall have.
  class Sample {
    public string Category;
    public PDFObject Resource;
    public string Operators;
    public int[] Expected;
  }

  static IEnumerable<Sample> Spaces(Document document) {
    var rgb = NamedColorSpace.MakeDeviceRGB();
    var profile = Path.Combine(Library.ResourceDirectory, "Color/Profiles/sRGB.icc");
    var inks = new PostScriptCalculatorFunction(new double[] { 0, 1, 0, 1 }, new double[] { 0, 1, 0, 1, 0, 1 },
                                                "{1 index}");
    var cases = new Dictionary<ColorSpace, string> {
      { new CalGrayColorSpace(White), "0 sc|0 0 0" },
      { new CalRGBColorSpace(White, new double[3], new double[] { 1, 1, 1 }, new[] { 0.4124, 0.2126, 0.0193, 0.3576,
                                                                                    0.7152, 0.1192, 0.1805, 0.0722,
                                                                                    0.9505 }),
        "0 1 0 sc|0 255 0" },
      { new LabColorSpace(White), "100 0 0 sc|255 255 255" },
      { new ICCBasedColorSpace(new PDFStream(File.OpenRead(profile), document)), "0 0.5 1 sc|0 128 255" },
      { new IndexedColorSpace(rgb, 1, new[] { 0, 0, 0, 10, 200, 30 }), "1 sc|10 200 30" },
      { new SeparationColorSpace("Gold", rgb, Tint(1, 0.8, 0)), "0.5 scn|128 102 0" },
      { new DeviceNColorSpace(new[] { "Gold", "Silver" }, rgb, inks), "0.2 0.6 scn|51 153 51" },
    };
    foreach (var row in cases) {
      var text = row.Value.Split('|');
      yield return new Sample { Category = "ColorSpace", Resource = row.Key.PDFObject, Operators = "/NAME cs " + text[0],
                                Expected = text[1].Split(' ').Select(int.Parse).ToArray() };
    }
  }

  static IEnumerable<Sample> PatternsAndStates() {
    var gradient = new AxialShadingPattern(NamedColorSpace.MakeDeviceRGB(), new[] { new Point(0, 0), new Point(0, 10) },
                                           new[] { Tint(1, 0, 0) });
    gradient.Extend = new[] { true, true };
    Equal(true, new Color(gradient) == new Color(gradient));
    yield return new Sample { Category = "Pattern", Resource = gradient.PDFObject,
                              Operators = "/Pattern cs /NAME scn", Expected = new[] { 255, 0, 0 } };
    var state = new ExtendedGraphicState { OpacityForOtherThanStroking = 0.5 };
    yield return new Sample { Category = "ExtGState", Resource = state.PDFDict, Operators = "/NAME gs 0 g",
                              Expected = new[] { 128, 128, 128 } };
    state = new ExtendedGraphicState { BlendMode = BlendMode.Difference };
    yield return new Sample { Category = "ExtGState", Resource = state.PDFDict, Operators = "/NAME gs 0 1 0 rg",
                              Expected = new[] { 255, 0, 255 } };
  }

  public static void Test() {
    var folder = Path.Combine(Path.GetTempPath(), "colors." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    var file = Path.Combine(folder, "colors.pdf");
    List<Sample> samples;
    using (var document = new Document()) {
      samples = Spaces(document).Concat(PatternsAndStates()).ToList();
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 10 * samples.Count, 20));
      var resources = new PDFDict(document, false);
      page.PDFDict["Resources"] = resources;
      var content = "1 g 0 0 1000 20 re f\n";
      foreach (var sample in samples) {
        int number = samples.IndexOf(sample);
        if (resources[sample.Category] == null) resources[sample.Category] = new PDFDict(document, false);
        ((PDFDict)resources[sample.Category])["R" + number] = sample.Resource;
        content += "q " + sample.Operators.Replace("NAME", "R" + number) + " " + 10 * number + " 0 10 20 re f Q\n";
      }
      page.PDFDict["Contents"] = new PDFStream(new MemoryStream(Encoding.ASCII.GetBytes(content)), document);
      document.Save(file);
    }
    Equal("No syntax or stream encoding errors found", OutputOf("qpdf --check " + file + " | tail -2").Split(';')[0]);
    OutputOf("mutool draw -N -O 0 -F ppm -o " + file + ".ppm " + file);

    var picture = File.ReadAllBytes(file + ".ppm");
    int width = 10 * samples.Count, start = picture.Length - 3 * width * 20;
    foreach (var sample in samples) {
      int middle = start + 3 * (2 * width + 10 * samples.IndexOf(sample) + 5);
      var seen = new[] { 0, 1, 2 }.Select(i => (int)picture[middle + i]).ToArray();
      bool isRight = seen.Zip(sample.Expected, (a, b) => Math.Abs(a - b) <= 2).All(same => same);
      Equal(string.Join(" ", isRight ? seen : sample.Expected), string.Join(" ", seen));
    }
    Directory.Delete(folder, true);
  }
}

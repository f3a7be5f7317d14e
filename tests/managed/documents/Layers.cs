// Layers, as this library and as other readers see them.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Text.RegularExpressions;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

static class Layers {
  static string copy;

  static string Save(Document document) {
    document.Save(SaveFlags.Full | SaveFlags.Copy, copy);
    return copy;
  }

  // As another reader lists them: " Building", "  [x] Walls".
  static IEnumerable<string> Lines(OptionalContentConfig config, OptionalContentOrderArray order, string indent = "") {
    if (order.Title != null) yield return indent.Substring(1) + order.Title;
    foreach (var node in order.Items) {
      if (node is OptionalContentOrderArray) {
        foreach (var line in Lines(config, (OptionalContentOrderArray)node, indent + "  ")) yield return line;
        continue;
      }
      var group = ((OptionalContentOrderLeaf)node).OptionalContentGroup;
      Func<IReadOnlyList<OptionalContentGroup>, bool> isIn = groups => groups != null && groups.Contains(group);
      bool isOn = config.BaseState == BaseState.Off ? isIn(config.OnArray) : !isIn(config.OffArray);
      yield return indent + (isOn ? "[x] " : "[ ] ") + group.Name;
    }
  }

  static void AreListedAsElsewhere(string path) {
    using (var document = new Document(path)) {
      // The other reader lists all configurations but the default one.
      var first = document.DefaultOptionalContentConfig;
      var second = new OptionalContentConfig(document) { Name = "Second", BaseState = first.BaseState,
                                                         OnArray = first.OnArray, OffArray = first.OffArray };
      foreach (var node in first.Order.Items) second.Order.Add(node);
      var floor = new OptionalContentOrderArray(document, "Floor");
      floor.Add(new OptionalContentOrderLeaf(new OptionalContentGroup(document, "New")));
      second.Order.Insert(0, floor);

      Save(document);
      var configs = document.OptionalContentConfigs;
      Equal(3, configs.Count);
      for (int i = 1; i < configs.Count; i++) {
        var output = OutputOf("mutool draw -F txt -y " + (i - 1) + " " + copy + " 2>&1 >/dev/null");
        var lines = output.Split('\n').Select(line => Regex.Match(line, "^ *[0-9]+:  (.*)$")).Where(m => m.Success);
        Equal(string.Join("\n", lines.Select(match => match.Groups[1].Value)),
              string.Join("\n", Lines(configs[i], configs[i].Order)));
      }
    }
  }

  // The file has a line of text "Walls on" in the layer "Walls", and so on.
  static void AreHiddenElsewhereWhenTheyAreOff(string path) {
    var names = new[] { "Walls", "Doors", "Notes" };
    using (var document = new Document(path)) {
      var config = document.DefaultOptionalContentConfig;
      foreach (var name in names) {
        config.OffArray = document.OptionalContentGroups.Where(g => g.Name == name).ToList();
        var text = OutputOf("pdftotext " + Save(document) + " -");
        Equal(string.Join(" ", names.Where(n => n != name)), string.Join(" ", names.Where(n => text.Contains(n + " on"))));
      }
    }
  }

  // The file has a line of text "all on" with the membership "M1", which gives way to ours.
  static void MembershipsHideElsewhereWhatTheyShould(string path) {
    var policies = new Dictionary<VisibilityPolicy, bool> {
      { VisibilityPolicy.AllOn, false }, { VisibilityPolicy.AnyOn, true },
      { VisibilityPolicy.AnyOff, true }, { VisibilityPolicy.AllOff, false },
    };
    using (var document = new Document(path)) {
      var oneOnOneOff = document.OptionalContentGroups.Where(g => g.Name == "Walls" || g.Name == "Hidden");
      foreach (var policy in policies) {
        new OptionalContentMembershipDict(document, oneOnOneOff.ToList(), policy.Key);
        var objects = Enumerable.Range(1, 50).Select(document.FindPDFObjectByID).OfType<PDFDict>();
        var membership = objects.Last(o => o["P"] is PDFName && ((PDFName)o["P"]).Value == policy.Key.ToString());
        var resources = (PDFDict)objects.First(o => o.Contains("Resources"))["Resources"];
        ((PDFDict)resources["Properties"])["M1"] = membership;
        bool isShown = OutputOf("pdftotext " + Save(document) + " -").Contains("all on");
        Equal(policy.ToString(), "[" + policy.Key + ", " + isShown + "]");
      }
    }
  }

  static void DrawingsShowTheirOwnOrThoseOfTheDocument(string path) {
    using (var document = new Document(path)) {
      var page = document.Pages[0];
      var box = page.MediaBox;
      var parameters = new DrawParams { DestRect = box, Matrix = new Matrix(1, 0, 0, -1, 0, box.Height) };
      var shown = page.DrawContents(parameters);
      var walls = document.OptionalContentGroups.Single(g => g.Name == "Walls");
      var context = new OptionalContentContext(document);
      context.SetStateOfOCG(walls, false);
      Equal(true, shown.SequenceEqual(page.DrawContents(parameters)));
      parameters.OptionalContentContext = context;
      var without = page.DrawContents(parameters);
      Equal(false, shown.SequenceEqual(without));
      parameters.OptionalContentContext = null;
      document.OptionalContentContext.SetStateOfOCG(walls, false);
      Equal(true, without.SequenceEqual(page.DrawContents(parameters)));
    }
  }

  // `data` is the folder of the test files.
  public static void Test(string data) {
    copy = Path.Combine(Path.GetTempPath(), "layers." + Guid.NewGuid() + ".pdf");
    var path = Path.Combine(data, "layers-membership-pikepdf.pdf");
    AreListedAsElsewhere(path);
    AreHiddenElsewhereWhenTheyAreOff(path);
    MembershipsHideElsewhereWhatTheyShould(path);
    DrawingsShowTheirOwnOrThoseOfTheDocument(path);
    File.Delete(copy);
  }
}

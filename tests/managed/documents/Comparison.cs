// Compares every object of a document with what qpdf reads of the file.
using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.Globalization;
using System.IO;
using System.Linq;
using System.Text;
using Kestrion.Vxkl;

// Reads JSON piece by piece. Commas and colons are passed over.
sealed class Json {
  readonly string text;
  int at;

  public Json(string text) { this.text = text; }

  public char Next() {
    while (" \n,:".IndexOf(text[at]) >= 0) at++;
    return text[at];
  }

  public bool Take(char expected) {
    if (Next() != expected) return false;
    at++;
    return true;
  }

  // A string, number, true, false or null.
  public string Word() {
    if (!Take('"')) {
      int start = at;
      while (",}] \n".IndexOf(text[at]) < 0) at++;
      return text.Substring(start, at - start);
    }
    var word = new StringBuilder();
    for (; text[at] != '"'; at++) {
      if (text[at] != '\\') {
        word.Append(text[at]);
      } else if (text[++at] == 'u') {
        word.Append((char)int.Parse(text.Substring(at + 1, 4), NumberStyles.HexNumber));
        at += 4;
      } else {
        word.Append("\b\f\n\r\t\"\\/"["bfnrt\"\\/".IndexOf(text[at])]);
      }
    }
    at++;
    return word.ToString();
  }

  // Returns what was passed over.
  public string Skip() {
    int start = at;
    if (Take('{') || Take('[')) {
      while (!Take('}') && !Take(']')) Skip();
    } else {
      Word();
    }
    return text.Substring(start, at - start);
  }
}

sealed class Comparison {
  public readonly List<string> Differences = new List<string>();
  public readonly HashSet<int> Numbers = new HashSet<int>();

  readonly Document document;
  readonly Json json;

  public Comparison(Document document, string path, string password = "") {
    this.document = document;
    var text = Qpdf("--json=2 --json-key=qpdf --json-stream-data=inline --password=" + password + " \"" + path + "\"");
    json = new Json(text.Substring(text.IndexOf("[\n")));
    json.Take('[');
    json.Skip();  // what qpdf says of the file as a whole
    json.Take('{');
    while (!json.Take('}')) CompareObject(json.Word());
  }

  static string Qpdf(string arguments) {
    var start = new ProcessStartInfo("qpdf", arguments) { UseShellExecute = false, RedirectStandardOutput = true,
                                                          StandardOutputEncoding = Encoding.UTF8 };
    using (var process = Process.Start(start)) return process.StandardOutput.ReadToEnd();
  }

  void Expect(string place, object expected, object actual) {
    if (!Equals(expected, actual)) Differences.Add(place + ": " + expected + " is " + actual);
  }

  // "obj:12 0 R", or the trailer.
  void CompareObject(string name) {
    json.Take('{');
    if (name == "trailer") {
      json.Word();
      json.Skip();
    } else {
      int number = int.Parse(name.Split(':', ' ')[1]);
      Numbers.Add(number);
      using (var found = document.FindPDFObjectByID(number)) {
        if (json.Word() == "value") {
          Compare(found, name);
        } else if (!CompareStream(found as PDFStream, name)) {
          Numbers.Remove(number);
        }
      }
    }
    json.Take('}');
  }

  // False for what the file packs its objects in: only qpdf counts it among them.
  bool CompareStream(PDFStream stream, string place) {
    bool isPacking = false;
    json.Take('{');
    json.Word();
    var expected = Convert.FromBase64String(json.Word());
    json.Word();
    if (stream == null) {
      var entries = json.Skip();
      isPacking = entries.Contains("\"/ObjStm\"") || entries.Contains("\"/XRef\"");
      if (!isPacking) Expect(place, "a stream", null);
    } else {
      using (var dictionary = stream.Dict) {
        bool isDecoded = CompareEntries(dictionary, place).All(key => key != "/Filter");
        using (var data = stream.OpenData(isDecoded ? StreamMode.Decoded : StreamMode.Stored)) {
          var actual = new MemoryStream();
          data.CopyTo(actual);
          Expect(place + " data", Convert.ToBase64String(expected), Convert.ToBase64String(actual.ToArray()));
          if (isDecoded) Expect(place + " length", expected.Length, stream.Length);
        }
      }
    }
    json.Take('}');
    return !isPacking;
  }

  List<string> CompareEntries(PDFDict dictionary, string place) {
    var keys = new List<string>();
    json.Take('{');
    while (!json.Take('}')) {
      keys.Add(json.Word());
      using (var value = dictionary[keys.Last().Substring(1)]) Compare(value, place + keys.Last());
    }
    return keys;
  }

  void Compare(PDFObject value, string place) {
    if (json.Next() == '{') {
      if (!(value is PDFDict)) {
        Expect(place, "a dictionary", value);
        json.Skip();
        return;
      }
      var keys = CompareEntries((PDFDict)value, place);
      Expect(place + " entries", keys.Count, ((PDFDict)value).Keys.Count);
    } else if (json.Next() == '[') {
      if (!(value is PDFArray)) {
        Expect(place, "an array", value);
        json.Skip();
        return;
      }
      json.Take('[');
      int count = 0;
      for (; !json.Take(']'); count++) {
        using (var item = ((PDFArray)value)[count]) Compare(item, place + "[" + count + "]");
      }
      Expect(place + " items", count, ((PDFArray)value).Length);
    } else {
      bool isText = json.Next() == '"';
      string word = json.Word();
      Expect(place, word, isText ? TextOf(value, word) : ValueOf(value, word));
    }
  }

  // As qpdf writes it: "/Name", "u:text", "b:0A1B" or "12 0 R".
  static string TextOf(PDFObject value, string word) {
    if (value == null) return word.EndsWith(" R") ? word : "null";  // a reference to nothing
    if (value.Indirect && word.EndsWith(" R")) return value.ID + " " + value.Generation + " R";
    if (value is PDFName) return "/" + ((PDFName)value).Value;
    var text = value as PDFString;
    if (text == null) return value.ToString();
    if (word.StartsWith("u:")) return "u:" + text.Value;
    return "b:" + BitConverter.ToString(text.Bytes).Replace("-", "").ToLower();
  }

  static string ValueOf(PDFObject value, string word) {
    if (value == null) return "null";
    if (value is PDFBoolean) return ((PDFBoolean)value).Value ? "true" : "false";
    if (value is PDFInteger) return ((PDFInteger)value).Value.ToString(CultureInfo.InvariantCulture);
    if (!(value is PDFReal)) return value.ToString();
    double number;
    double.TryParse(word, NumberStyles.Float, CultureInfo.InvariantCulture, out number);
    return ((PDFReal)value).Value == (float)number ? word : value.ToString();
  }
}

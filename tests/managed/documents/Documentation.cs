// What editors show while somebody writes a program: each public member and parameter has a text, and none speaks of a
// parameter that is not there.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Reflection;
using System.Xml;
using Kestrion.Vxkl;
using static Check;
using Path = System.IO.Path;

static class Documentation {
  const BindingFlags Own = BindingFlags.Public | BindingFlags.Instance | BindingFlags.Static | BindingFlags.DeclaredOnly;

  // As compilers write types into the names of members.
  static string NameOf(Type type) {
    if (type.IsByRef) return NameOf(type.GetElementType()) + "@";
    if (type.IsArray) return NameOf(type.GetElementType()) + "[]";
    if (!type.IsGenericType) return type.FullName;
    var name = type.GetGenericTypeDefinition().FullName;
    return name.Remove(name.IndexOf('`')) + "{" + string.Join(",", type.GetGenericArguments().Select(NameOf)) + "}";
  }

  static string NameOf(MemberInfo member, ParameterInfo[] parameters) {
    var kind = member is FieldInfo ? "F:" : member is PropertyInfo ? "P:" : "M:";
    var types = string.Join(",", parameters.Select(parameter => NameOf(parameter.ParameterType)));
    var name = member.Name == ".ctor" ? "#ctor" : member.Name;
    return kind + member.DeclaringType.FullName + "." + name + (types == "" ? "" : "(" + types + ")");
  }

  static ParameterInfo[] ParametersOf(MemberInfo member) {
    var method = member as MethodBase;
    var property = member as PropertyInfo;
    return method != null ? method.GetParameters() : property != null ? property.GetIndexParameters() : new ParameterInfo[0];
  }

  static IEnumerable<string> ParametersIn(XmlNode text, string tags) {
    return text.SelectNodes(tags).Cast<XmlElement>().Select(tag => tag.GetAttribute("name"));
  }

  static readonly Dictionary<string, XmlElement> members = Read();

  static Dictionary<string, XmlElement> Read() {
    var texts = new XmlDocument();
    texts.Load(Path.ChangeExtension(typeof(Document).Assembly.Location, "xml"));
    return texts.SelectNodes("//member").Cast<XmlElement>().ToDictionary(text => text.GetAttribute("name"));
  }

  public static bool SpeaksOfNull(PropertyInfo property) {
    return members[NameOf(property, new ParameterInfo[0])].InnerText.IndexOf("null", StringComparison.OrdinalIgnoreCase) >= 0;
  }

  public static void IsComplete() {
    var faults = new List<string>();
    Action<string, string[]> check = (name, parameters) => {
      XmlElement text;
      if (!members.TryGetValue(name, out text) || text.SelectSingleNode("summary[normalize-space()]") == null) {
        faults.Add("no summary: " + name);
      }
      if (text == null) return;
      foreach (var parameter in parameters.Except(ParametersIn(text, "param[normalize-space()]"))) {
        faults.Add("no text for " + parameter + ": " + name);
      }
      foreach (var parameter in ParametersIn(text, ".//param | .//paramref").Except(parameters)) {
        faults.Add("speaks of " + parameter + ": " + name);
      }
    };
    foreach (var type in typeof(Document).Assembly.GetExportedTypes()) {
      check("T:" + type.FullName, new string[0]);
      foreach (var member in type.GetMembers(Own)) {
        var method = member as MethodInfo;
        if (member.Name == "value__" || (method != null && method.IsSpecialName)) continue;
        var parameters = ParametersOf(member);
        check(NameOf(member, parameters), parameters.Select(parameter => parameter.Name).ToArray());
      }
    }
    Equal("", string.Join("\n", faults));
  }
}

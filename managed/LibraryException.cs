using System;

namespace Kestrion.Vxkl {

/// <summary>An error of the PDF engine.</summary>
public class LibraryException : ApplicationException {
  internal LibraryException(string message, EngineError code, string title, string information) : base(message) {
    Code = code;
    Title = title;
    Information = information;
  }

  public EngineError Code { get; private set; }
  public string Title { get; private set; }

  /// <summary>What is known besides the message; often empty.</summary>
  public string Information { get; private set; }
}

}

using System;

namespace Kestrion.Vxkl {

/// <summary>What the library reports: a file that cannot be read or written, a damaged document, something that is not
/// supported, or an argument that cannot work, with the code <see cref="EngineError.BadArgument"/>. Null where something is
/// needed throws an <see cref="ArgumentNullException"/>.</summary>
public class LibraryException : ApplicationException {
  internal LibraryException(string message, EngineError code = EngineError.None) : base(message) { Code = code; }

  /// <summary>The kind of error; <see cref="EngineError.None"/> for those that only have a message.</summary>
  public EngineError Code { get; private set; }
}

/// <summary>A protected document was opened without a password, or with one that does not permit what was asked
/// for.</summary>
public class PasswordException : LibraryException {
  internal PasswordException(string message, EngineError code = EngineError.None) : base(message, code) {}
}

}

namespace System.Diagnostics.CodeAnalysis {

// Compilers and linkers of .NET know these by their names; .NET Standard does not have them.

[Flags]
enum DynamicallyAccessedMemberTypes { PublicMethods = 8, NonPublicMethods = 16 }

// Native AOT keeps these members of the class and of those derived from it for reflection.
[AttributeUsage(AttributeTargets.Class)]
sealed class DynamicallyAccessedMembersAttribute : Attribute {
  public DynamicallyAccessedMembersAttribute(DynamicallyAccessedMemberTypes types) { MemberTypes = types; }
  public DynamicallyAccessedMemberTypes MemberTypes { get; private set; }
}

[AttributeUsage(AttributeTargets.ReturnValue)]
sealed class MaybeNullAttribute : Attribute {}

}

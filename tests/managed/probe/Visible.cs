// The tests look at what the classes of callers are made of, too.
[assembly: System.Runtime.CompilerServices.InternalsVisibleTo("tests")]

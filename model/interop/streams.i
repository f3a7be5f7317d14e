// Bytes that callers read and write for the library. In C#, members that take a stream file get a System.IO.Stream;
// these classes are how it is done.
%{
#include "interop/streams.h"
%}

// Blocks of bytes cross as they are, without another copy.
%typemap(cstype) std::vector<uint8_t> read, std::vector<uint8_t> bytes, std::vector<uint8_t> & bytes "ByteVector"
%typemap(csin) std::vector<uint8_t> bytes, std::vector<uint8_t> & bytes "NativeObject.Handle($csinput)"
%typemap(csout) std::vector<uint8_t> read { return new ByteVector(Native.Result($imcall), true); }

%define STREAM(CLASS)
%typemap(csclassmodifiers) CLASS "partial class"
CALLBACK_AS(CLASS, CLASS)
%enddef

STREAM(BaseInputNozzle)
class BaseInputNozzle {
 public:
  BaseInputNozzle();
  virtual std::vector<uint8_t> read(int32_t count);
  virtual void close();
  virtual ~BaseInputNozzle();
};

STREAM(BaseOutputNozzle)
class BaseOutputNozzle {
 public:
  BaseOutputNozzle();
  virtual void write(std::vector<uint8_t>& bytes);
  virtual void close();
  virtual ~BaseOutputNozzle();
};

// Comes back as an address. When a save fails, it gets back what it held.
%typemap(csdirectorout) void CDotNetStreamFile::write, void CDotNetStreamFile::seek, uint32_t CDotNetStreamFile::endOfFile,
                        uint32_t CDotNetStreamFile::position "Native.RunInAnyCase(() => $cscall)"
%typemap(csdirectorout) std::vector<uint8_t> CDotNetStreamFile::read "Native.RunInAnyCase(() => Native.Answer($cscall))"
%typemap(csclassmodifiers) CDotNetStreamFile "partial class"
DIRECTOR(CDotNetStreamFile)
OBJECT(CDotNetStreamFile)
%typemap(csconstruct, directorconnect=" SwigDirectorConnect(); ") CDotNetStreamFile
  %{: this(Native.Result($imcall), true) {$directorconnect}
%}
class CDotNetStreamFile {
 public:
  CDotNetStreamFile();
  virtual ~CDotNetStreamFile();
  virtual std::vector<uint8_t> read(int32_t count);
  virtual void write(std::vector<uint8_t> bytes);
  virtual uint32_t endOfFile();
  virtual void seek(uint32_t offset);
  virtual uint32_t position();
  virtual void Call(int32_t value);
};

%typemap(csclassmodifiers) JavaStreamFile "partial class"
EXPORT_AS(JavaStreamFile, JavaStreamFile)
class JavaStreamFile {
 public:
  JavaStreamFile();
  virtual ~JavaStreamFile();
  virtual std::vector<uint8_t> read(int32_t count);
  virtual void write(std::vector<uint8_t> bytes);
  virtual uint32_t endOfFile();
  virtual void seek(uint32_t offset);
  virtual uint32_t position();
};

%clear std::vector<uint8_t> bytes, std::vector<uint8_t> & bytes;

%typemap(cstype) CDotNetStreamFile *, CDotNetStreamFile * target "global::System.IO.Stream"
%typemap(csin, pre="    var file_$csinput = StreamFile.Of(Native.Required($csinput, nameof($csinput)));", post="      StreamFile.LetGo(file_$csinput);")
  CDotNetStreamFile * "file_$csinput.Lend()"

// One that is written to.
%typemap(csin, pre="    var file_$csinput = StreamFile.To(Native.Required($csinput, nameof($csinput)));", post="      StreamFile.LetGo(file_$csinput);")
  CDotNetStreamFile * target "file_$csinput.Lend()"

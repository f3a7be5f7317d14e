%{
#include "interop/streams.h"
%}

CALLBACK_AS(BaseInputNozzle, BaseInputNozzle)
class BaseInputNozzle {
 public:
  BaseInputNozzle();
  virtual std::vector<uint8_t> read(int32_t count);
  virtual void close();
  virtual ~BaseInputNozzle();
};

CALLBACK_AS(BaseOutputNozzle, BaseOutputNozzle)
class BaseOutputNozzle {
 public:
  BaseOutputNozzle();
  virtual void write(std::vector<uint8_t>& bytes);
  virtual void close();
  virtual ~BaseOutputNozzle();
};

// Comes back as an address.
%feature("director") CDotNetStreamFile;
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

// Members that take a stream file get a System.IO.Stream from C# callers.
%typemap(cstype) CDotNetStreamFile * "global::System.IO.Stream"
%typemap(csin, pre="    var file_$csinput = StreamFile.Of($csinput);", post="      StreamFile.LetGo(file_$csinput);")
  CDotNetStreamFile * "NativeObject.Handle(file_$csinput)"

// The frame with a few classes made for the tests.
%module(directors="1") VXKL

%include "interop/frame.i"
%include "framework/geometry.i"
%include "framework/library.i"
%include "interop/callbacks.i"
%include "interop/streams.i"

%{
#include "managed/probe.h"
%}

EXPORT(Shape)
class CShape {
 public:
  CShape();
  virtual ~CShape();
  READ_ONLY(WString, Name)
  FROM_ADDRESS(CShape)
};

EXPORT(Circle)
class CCircle : public CShape {
 public:
  CCircle();
};
POINTER_VECTOR(Shape, CShape)

CALLBACK(Ask)
class CAsk {
 public:
  CAsk();
  virtual ~CAsk();
  virtual bool Call(CShape const& shape, CShape* other);
};

EXPORT(Settings)
struct CSettings {
  CSettings();
  PROCEDURE_FIELD(CAsk, Asked)
  FIELD(int32_t, Count)
  bool Run();
};

EXPORT(Bound)
class CBound {
 public:
  CBound();
  void Use();
  STATIC_READ_ONLY(int32_t, Alive)
  STATIC_READ_ONLY(int32_t, ReleasedElsewhere)
};

EXPORT(Probe)
class CProbe {
 public:
  CProbe();
  CProbe(WString const& text);
  CProbe(CDotNetStreamFile* stream);
  void Throw(std::string const& kind);
  PROPERTY(std::optional<WString>, Text)
  static std::string Narrow(std::string const& text);
  static PageMode Next(PageMode mode);
  std::unique_ptr<CShape> MakeShape(int32_t kind);
  PROPERTY(std::vector<boost::shared_ptr<CShape>>, Shapes)
  LIVE_PROPERTY(CSettings, Settings)
  WString Join(std::vector<WString> const& texts);
  bool Ask(CAsk& ask);
  int32_t Follow(CProgressMonitor* monitor, CReportProc& report);
  READ_ONLY(int32_t, Steps)
  static void CopyFile(CDotNetStreamFile* stream, CDotNetStreamFile* target, int32_t blockSize);
  int32_t ReadKept(int64_t position);
  READ_ONLY(int64_t, KeptSize)
  void CloseKept();
  %csmethodmodifiers CopyNozzle "internal";
  static void CopyNozzle(BaseInputNozzle& source, BaseOutputNozzle& target, int32_t blockSize);
};

// Everything that callers see. Each file stands beside the classes that it describes.
%module(directors="1") VXKL

%include "interop/frame.i"
%include "framework/geometry.i"
%include "framework/library.i"
%include "interop/callbacks.i"
%include "interop/streams.i"
%include "pdfobjects/pdfobjects.i"
%include "services/xps_convert_params.i"
%include "navigation/attachments.i"
%include "navigation/page_label.i"
%include "optionalcontent/optional_content.i"
%include "document/document.i"
%include "page/callbacks.i"
%include "page/page.i"
%include "color/color.i"
%include "content/content.i"
%include "navigation/navigation.i"

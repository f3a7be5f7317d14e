using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

public partial class Document {
  /// <summary>Opens a protected file with one of its passwords. Damage is repaired.</summary>
  /// <param name="path">The path of the file.</param>
  /// <param name="password">The owner's password, or the user's.</param>
  public Document(string path, string password) : this(path, password, PermOperation.Open, true) {}

  /// <summary>Opens a protected document from a stream. Damage is repaired.</summary>
  /// <param name="stream">The stream, which is read from its beginning for as long as the document is open.</param>
  /// <param name="password">The owner's password, or the user's.</param>
  public Document(Stream stream, string password) : this(stream, password, PermOperation.Open, true) {}

  /// <summary>The pages, counted from 0. A foreach throws when one is added or removed during it.</summary>
  public IReadOnlyList<Page> Pages { get { return new ItemList<Page>(() => NumPages, GetPage); } }

  /// <summary>Saves the whole document to a file, from which it reads from then on. An existing file is replaced once
  /// everything has gone well, even the one that the document came from. Signatures do not stay valid: see
  /// <c>HasSignature</c>.</summary>
  /// <param name="path">The path of the file.</param>
  public void Save(string path) { Save(SaveFlags.Full, path); }

  /// <summary>Writes a copy of the whole document to a stream, from the stream's position on. The stream need not be able
  /// to seek or to read. Signatures do not stay valid: see <c>HasSignature</c>.</summary>
  /// <param name="stream">The stream to write to.</param>
  public void Save(Stream stream) { Save(SaveFlags.Full, stream); }

  /// <summary>The embedded files, in the order of their names, except those of annotations. The list is a copy, the files
  /// in it are not.</summary>
  public IReadOnlyList<FileAttachment> Attachments { get { return KeptAttachments(); } }

  IReadOnlyList<FileAttachment> ReadAttachments() {
    var found = new FileAttachmentPtrVector();
    var tree = GetNameTree("EmbeddedFiles");
    if (tree != null) {
      var names = tree.PDFDict["Names"] as PDFArray;
      if (names != null && names.Length > 0) {
        CollectNamesOfTree(names, found);
      } else {
        LookForKidsInNameTree(tree.PDFDict, found);
      }
    }
    return found.TakenOneByOne();
  }

  /// <summary>Creates a copy for archives that follows the standard PDF/A and looks the same. Save it with the flags that
  /// its <c>RetrieveCloneAsPDFADocumentSaveFlags</c> returns.</summary>
  /// <param name="type">The part and level of the standard.</param>
  /// <param name="parameters">What is kept, and what is done where the standard cannot be followed.</param>
  /// <returns>The copy; null when the document cannot comply, for example with attachments that the level forbids: the log
  /// says why (<c>Library.LogParams</c>).</returns>
  [return: System.Diagnostics.CodeAnalysis.MaybeNull]
  public Document CloneAsPDFADocument(PdfAType type, PDFAConvertParams parameters) {
    return CloneAsPDFADocumentInternal(type, parameters);
  }

  /// <summary>Creates a copy for print shops that follows the standard PDF/X and looks the same. Save it with the flags that
  /// its <c>RetrieveCloneAsPDFXDocumentSaveFlags</c> returns.</summary>
  /// <param name="type">The version of the standard.</param>
  /// <param name="parameters">What is kept, and for which press the copy is.</param>
  /// <returns>The copy; null when the document cannot comply: the log says why (<c>Library.LogParams</c>).</returns>
  [return: System.Diagnostics.CodeAnalysis.MaybeNull]
  public Document CloneAsPDFXDocument(PdfXType type, PDFXConvertParams parameters) {
    return CloneAsPDFXDocumentInternal(type, parameters);
  }

  // ---- Its end ----------------------------------------------------------------------------------------------------

  // What PDFObject.Document answers is another view of a document that somebody else has opened.
  internal bool IsView;

  /// <summary>Closes the document and its file. Everything obtained from it ends, disposed of or not, except elements of
  /// its content, for whose images the file may stay open. Changes that were not saved are
  /// lost.</summary>
  /// <param name="disposing">True for a call of Dispose, false for the garbage collector.</param>
  protected override void Dispose(bool disposing) {
    try {
      if (disposing && !IsView && !IsDisposed && !IsOfAnotherThread) DisposeChildren();
    } finally {
      base.Dispose(disposing);
    }
  }

  // Behind an await, a using block may end on another thread. The document's own one closes it when it next opens or makes
  // something.
  internal override void EndOthers(HandleRef pointer) {
    if (!IsView) VXKLPINVOKE.Document_DisposeChildren(pointer);
  }
}

}

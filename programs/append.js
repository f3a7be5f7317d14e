// What `document append` does, for another program.
var file = new PDFDocument(scriptArgs[0]);
file.getTrailer().Root.PageMode = file.newName("UseOutlines");
file.save(scriptArgs[0], "incremental");

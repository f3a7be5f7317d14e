// The printers that this machine knows.
//
//   Printer const printer = FindPrinter("office");
//   for (Paper const& paper : printer.papers) …
#pragma once

#include <string>
#include <vector>

#include "engine/api/codes_printing.h"

struct Paper {
  std::string name;              // as print servers know it: iso_a4_210x297mm
  double width = 0, height = 0;  // points
};

struct Tray {
  std::string name;     // in the language of this process: Fach 2
  std::string keyword;  // as print servers know it: tray-2
  // What the printer's own description says, where the server has one: "Tray 2", "Tray2", and the PostScript that
  // chooses it.
  std::string label, choice, program;
};

// What a printer has, and what it does when it is asked for nothing else.
struct Printer {
  std::string name, model, address;
  bool isDefault = false;  // nobody has named it
  std::vector<Paper> papers;
  std::vector<Tray> trays;
  Paper paper;       // without a name when the printer does not tell
  int32_t tray = 0;  // counted from 1; 0 when the printer does not tell
  Duplex sides = Duplex::PrinterDefault;

  int32_t TrayNamed(std::string const& name) const;  // by any of its names; 0 when there is none
};

// What a printer is asked for. What is left open is as the printer does it.
struct PrintRequest {
  Paper paper;       // without a name: left open
  int32_t tray = 0;  // counted from 1; 0: left open
  Duplex sides = Duplex::PrinterDefault;
  int32_t copies = 1;
  bool collate = false;  // one copy after the other
};

// Each throws with the code NoPrinter or NoPrintServer when there is none.
Printer FindPrinter(std::string const& name);
Printer FindDefaultPrinter();

// Prints a file of PostScript. Throws with the code PrinterRefuses when the print server does not take it.
void PrintFile(Printer const& printer, PrintRequest const& request, std::string const& title, std::string const& path);

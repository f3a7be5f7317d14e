// Digital signatures: those that fields hold, and what the catalog says of them.
#pragma once

#include "engine/document/document.h"

bool IsSigned(QorObj field);            // whether it is a signature field that holds one
bool HasSignature(Document& document);  // or usage rights, which are signatures without a field
bool SignsFile(Document& document);     // whether one fits the file, which may have been written anew since

// Removes signatures from a document that is no more what was signed. What people see of them stays, as stamps.
void RemoveSignatures(Document& document);

// Removes, when fields have gone, what the catalog says of signatures that none holds any more.
void ForgetLostSignatures(Document& document);

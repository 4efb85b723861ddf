#pragma once

#include "QORExport.h"

/// Is told why a run of an overlay operator fails or is doubtful. An operator that tries several ways tells
/// of each that failed, even if another one succeeds. Give it to the operator's options with `SetDiagnosis`.
/// It is called on the thread that runs the operator.
class QOR_EXPORT QORPolyBodyOverlayDiagnosis {
 public:
  enum Error : unsigned {
    eOperand = 0x100,
    eOperandNotWatertight,
    eDetectionContacts_Rules = 0x200,
    eDetectionContacts_Sides,
    eDetectionContacts_Shells,
    eTriangulation = 0x300,
    eResultConstruction = 0x400,
    eResultNonManifoldEdge,
    eResultFullEdge,
    eResultValidity
  };
  enum Warning : unsigned { wOperand = 1, wResultEmpty };

  virtual ~QORPolyBodyOverlayDiagnosis() = default;
  virtual void ReportError(unsigned /*code*/) {}
  virtual void ReportWarning(unsigned /*code*/) {}
};

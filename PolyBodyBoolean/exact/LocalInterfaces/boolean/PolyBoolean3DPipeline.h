#pragma once

#include <iosfwd>

#include "QORPolyExactBoolean3D.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

struct Boundary;
class Operands;

/// The stages of one run, from the operands to the result in their working mesh and, if `result` is not null,
/// in a body. Nothing is written before all is decided. Failures are thrown as ExceptionHR.
class Pipeline {
 public:
  /// Coordinates of the result below `snap` become 0. `timing` receives a line for each stage; null: none.
  Pipeline(Operands& operands, double snap, ThreadMode mode, std::ostream* timing = nullptr)
      : _operands(operands), _snap(snap), _mode(mode), _timing(timing) {}

  void RunOperation(QORPolyBoolean::BooleanOperation operation, zul::SharedPtr<QORPolyBody>* result);
  void ProcessArrangement(QORPolyExactBoolean3D::WindingRule& rule, zul::SharedPtr<QORPolyBody>* result);
  void KeepEnvelope(zul::SharedPtr<QORPolyBody>* result);

 private:
  void KeepArrangement(zul::SharedPtr<QORPolyBody>* result);
  void Round(Boundary& boundary, const QORPolyMeshArrangement& arrangement) const;

  Operands& _operands;
  double _snap;
  ThreadMode _mode;
  std::ostream* _timing;
};

}  // namespace Poly::Boolean3D

#pragma once

#include <functional>
#include <iosfwd>
#include <memory>

#include "QORPolyExactBoolean3D.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

struct Boundary;
class MeshWriter;
class Operands;

/// The stages of one run, from the operands to the result in their working mesh and, if `result` is not null,
/// in a body. Nothing is written before all is decided. Failures are thrown as ExceptionHR.
class Pipeline {
 public:
  using WindingRule = QORPolyExactBoolean3D::WindingRule;
  /// Takes what it needs of a result whose triangles stand in the working mesh.
  using Finish = std::function<void(const Boundary&, const QORPolyMeshArrangement&, const MeshWriter&)>;

  /// Coordinates of the result below `snap` become 0. `timing` receives a line for each stage; null: none.
  Pipeline(Operands& operands, double snap, ThreadMode mode, std::ostream* timing = nullptr)
      : _operands(operands), _snap(snap), _mode(mode), _timing(timing) {}

  void RunOperation(QORPolyBoolean::BooleanOperation operation, zul::SharedPtr<QORPolyBody>* result);
  void ProcessArrangement(WindingRule& rule, zul::SharedPtr<QORPolyBody>* result);
  void KeepEnvelope(zul::SharedPtr<QORPolyBody>* result);

  /// The rule of an operation; E_FAIL for eBooleanNone.
  static std::unique_ptr<WindingRule> NewRule(QORPolyBoolean::BooleanOperation operation);
  /// The rule for what `Operands::CopySolid` has copied. Each solid counts as {1, its number}.
  static std::unique_ptr<WindingRule> NewUnionOfManyRule();
  /// For who makes a body in another way. The working mesh gets no multiplicities.
  void Combine(WindingRule& rule, const Finish& finish);
  /// Takes what lies on one side of the second operand, a sheet, of the first one, a solid. E_FAIL where
  /// a part of the solid is not touched by the sheet, or the sheet ends in it, and where the solid overlaps
  /// itself.
  void Split(bool inFront, const Finish& finish);

 private:
  void KeepArrangement(zul::SharedPtr<QORPolyBody>* result);
  void Write(Boundary& boundary, QORPolyMeshArrangement& arrangement, const Finish& finish) const;
  void Round(Boundary& boundary, const QORPolyMeshArrangement& arrangement) const;

  Operands& _operands;
  double _snap;
  ThreadMode _mode;
  std::ostream* _timing;
};

}  // namespace Poly::Boolean3D

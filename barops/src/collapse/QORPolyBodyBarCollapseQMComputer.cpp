/*
 * Finds where the survivor of a collapse goes, with its quadric error and normal. CalculatePoint
 * loads the quadrics of both ends into the solver, and the placement functions then measure
 * candidates against them. The result stays in `_last` for the cost and the normal, and is used
 * again while the bar, the ratio and the engine's version stay the same.
 */
#include "QORPolyBodyBarCollapseQMComputer.h"

#include "MeshPositions.h"
#include "QORMathConstants.h"

using QMComputer = QORPolyBodyBarCollapseQMComputer;

// The solver's initializer already asks the engine for normals, so `_engine` has to stay declared
// before `_solver`.
QMComputer::QORPolyBodyBarCollapseQMComputer(QORPolyBody& body)
    : _engine(body), _solver(QORPolyQMSolver::New(3, _engine.HasNormals() ? 1 : 0)) {
  if (_engine.HasNormals()) _solver->SetLayerSize(3, 0, 1);
}

void QMComputer::LoadSolver(const QORPolyFace& face, int first, int second) {
  const QORPolyBodyQuadricEngine::Quadric a = _engine.Get(face, first), b = _engine.Get(face, second);
  _solver->SetCoefficients(a.position.data(), b.position.data());
  if (!_engine.HasNormals()) return;
  _solver->SetCoefficientsData(a.data.data(), b.data.data(), 0, 0);
  _solver->SetCoefficientsDataPos(a.cross.data(), b.cross.data(), 0, 0);
}

// The cost is measured against the quadrics loaded last, so LoadSolver must have run for the same
// bar.
QMComputer::Placement QMComputer::PlaceAt(Kind kind, const QORMathPoint& point) const {
  return {kind, point, _solver->Evaluate(point.data())};
}

QMComputer::Placement QMComputer::PlaceAtBestOfThree(const QORMathPoint& first,
                                                     const QORMathPoint& second) const {
  const Placement atFirst = PlaceAt(Kind::FirstEnd, first), atSecond = PlaceAt(Kind::SecondEnd, second);
  const Placement middle = PlaceAt(Kind::Middle, first * 0.5 + second * 0.5);
  // The middle wins when all are equal, and the first end wins a tie with the second below the
  // middle. Costs of 4, 2 and 3 for first, second and middle give the second end.
  if (atSecond.cost >= middle.cost) return atFirst.cost >= middle.cost ? middle : atFirst;
  return atFirst.cost > atSecond.cost ? atSecond : atFirst;
}

QMComputer::Placement QMComputer::PlaceAtOptimum(const QORMathPoint& first,
                                                 const QORMathPoint& second) const {
  double x[3], n[3] = {};
  if (FAILED(_solver->Solve(x, n))) return PlaceAtBestOfThree(first, second);
  Placement optimum = PlaceAt(Kind::Optimal, {x[0], x[1], x[2]});
  optimum.normal = {n[0], n[1], n[2]};
  // For a bar of length 3 this is 4 * 9 = 36, so an optimum more than 6 from either end is
  // dropped. Nearly flat quadrics can put it far away.
  const double squareReach = 4 * first.SquareDistanceTo(second);  // twice the length of the bar
  const bool isNear = optimum.point.SquareDistanceTo(first) <= squareReach &&
                      optimum.point.SquareDistanceTo(second) <= squareReach;
  const bool lacksNormal =
      _engine.HasNormals() && (optimum.normal == QORMathVector() || n[0] == QORdoubleMax);
  return isNear && !lacksNormal ? optimum : PlaceAtBestOfThree(first, second);
}

HRESULT QMComputer::CalculatePoint(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                   const QORIPolySurfaceVertexPositionConstLayer& layer,
                                   QORMathPoint& point) {
  // A bar without a cell is calculated anew each time. The version belongs to the key because the
  // kept cost holds only for the quadrics it was measured with.
  const bool isKnown = bar.cell && bar.cell == _lastBar.cell && bar.first == _lastBar.first &&
                       bar.second == _lastBar.second && ratio == _lastRatio &&
                       _lastVersion == _engine.GetVersion();
  if (!isKnown) {
    int a, b;
    QORMathPoint first, second;
    if (bar.GetFaceVertexIdentifier(face, a, b) != S_OK || FAILED(layer.Get(a, first)) ||
        FAILED(layer.Get(b, second)))
      return E_FAIL;
    LoadSolver(face, a, b);
    if (ratio != 0.5)
      _last = ratio != 0 ? PlaceAt(Kind::SecondEnd, second) : PlaceAt(Kind::FirstEnd, first);
    else
      _last = bar.cell->CastToEdge() ? PlaceAtBestOfThree(first, second) : PlaceAtOptimum(first, second);
    _lastBar = bar;
    _lastRatio = ratio;
    _lastVersion = _engine.GetVersion();
  }
  point = _last.point;
  return S_OK;
}

HRESULT QMComputer::CalculateNormal(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                    const QORIPolySurfaceVertexNormalConstLayer& layer,
                                    QORMathVector& normal) {
  QORMathPoint point;
  const HRESULT result = face.GetMesh()
                             ? CalculatePoint(bar, ratio, face, BarOps::MeshPositions(*face.GetMesh()), point)
                             : E_FAIL;
  if (FAILED(result)) return result;
  if (_last.kind == Kind::Optimal && _engine.HasNormals()) {
    normal = _last.normal;
    return S_OK;
  }
  // The kind counts here, not the ratio: a bar asked for at 0.5 may have settled on its second
  // end, and the normal is then taken at 1.
  const double along = _last.kind == Kind::FirstEnd ? 0 : _last.kind == Kind::SecondEnd ? 1 : 0.5;
  return QORPolyBodyBarVertexDataComputer::CalculateNormal(bar, along, face, layer, normal);
}

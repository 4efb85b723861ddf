/*
 * Looks for a short translation that frees two clashing objects and writes its length and
 * direction into the record. Run takes the main axes of the intersection segments and the moving
 * object's own axes as directions, brackets the way out along each by clash tests, then tries to
 * better the shortest. Each test places the moving tree anew, so Run puts it back at _start
 * afterwards. SetOperands has to come before Run, and a failed test stays in _failure and stops
 * the searches.
 */
#include "QORPolyInterfDepthPenetrationOperator.h"

#include <algorithm>

#include "QORMath3x3SymMatrix.h"
#include "QORPolyBVProperties.h"
#include "QORPolyClashContactInterfBuilder.h"
#include "QORPolyClashInterfBuilder.h"
#include "QORPolyFastMinimalDistance.h"

namespace {

template <class Visit>
void ForEachSegment(const QORPolyClashInterf& record, const Visit& visit) {
  for (auto segment = record.GetSegmentIterator(); !segment.End(); ++segment) {
    QORMathPoint start, end;
    segment.GetSegment(start, end);
    visit((start + end).ToVector() / 2, start.SquareDistanceTo(end));
  }
}

}  // namespace

// Only pointers are kept, so the record and both trees have to outlive the next Run.
void QORPolyInterfDepthPenetrationOperator::SetOperands(
    QORPolyClashInterf& record, QORPolyInterfDecoratedTree& first, QORPolyInterfDecoratedTree& second,
    bool contact, QORPolyInterfClashOper::PenetrationVectorDirection mode, const QORTolerance& tolerance) {
  _record = &record;
  _trees[0] = &first;
  _trees[1] = &second;
  _mode = mode;
  _warnings.Reset();

  // To push one solid wholly into the other is no way out, whether the caller looks for inclusions or not.
  Poly::Interferences::BuilderSettings settings;
  settings.detectsInclusion = true;
  settings.inclusion = _options;
  settings.inclusion.isComplete = false;
  if (!_detectsInclusion)
    settings.inclusion = {.checksWaterTightness = true, .looksInsideOpenObjects = false};
  if (contact)
    _builder = std::make_unique<QORPolyClashContactInterfBuilder>(settings, tolerance, nullptr);
  else
    _builder = std::make_unique<QORPolyClashInterfBuilder>(settings, tolerance, nullptr);
  // The assignment above destroyed any former builder, so the descent must get the new one before
  // it runs again.
  _descent.SetBuilder(*_builder);
}

// Midpoints are weighted by length: lengths 1 and 3 at x = 0 and x = 4 give x = 3. The squared
// lengths are added to squares, 10 here, so the caller has to start it at zero.
HRESULT QORPolyInterfDepthPenetrationOperator::ComputeWeightedCentroid(const QORPolyClashInterf& record,
                                                                       QORMathVector& centroid,
                                                                       double& squares) {
  centroid = {};
  QORMathVector sum;
  double length = 0.0;
  ForEachSegment(record, [&](const QORMathVector& middle, double square) {
    squares += square;
    length += std::sqrt(square);
    sum += middle * std::sqrt(square);
  });
  // Written as a negation, this turns away NaN as well as a record without segments or with only
  // points.
  if (!(length > 0)) return E_FAIL;
  centroid = sum / length;
  return S_OK;
}

// The eigenvectors of the segments' spread about the centroid give the axes; for a flat contour
// one of them is its normal. The weights are squared lengths divided by their sum, so lengths 1
// and 3 count 0.1 and 0.9.
HRESULT QORPolyInterfDepthPenetrationOperator::BuildInertialData(std::array<QORMathVector, 3>& axes) {
  double squares = 0.0;
  if (FAILED(ComputeWeightedCentroid(*_record, _centroid, squares))) return E_FAIL;
  QORMath3x3SymMatrix inertia;
  ForEachSegment(*_record, [&](const QORMathVector& middle, double square) {
    const QORMathVector arm = middle - _centroid;
    for (int i = 1; i <= 3; ++i)
      for (int j = i; j <= 3; ++j)
        inertia.SetCoef(i, j, inertia.GetCoef(i, j) + square / squares * arm[i - 1] * arm[j - 1]);
  });
  double values[3];
  bool valid[3];
  return inertia.EigenVectors(values, valid, axes.data()) == 3 ? S_OK : E_FAIL;
}

HRESULT QORPolyInterfDepthPenetrationOperator::Run() {
  std::array<QORMathVector, 3> axes;
  if (!_record || !_trees[0]->GetTreeRoot() || !_trees[1]->GetTreeRoot() || FAILED(BuildInertialData(axes)))
    return E_FAIL;
  double volumes[2], radii[2];
  for (int side = 0; side < 2; ++side) {
    // The determinant brings in the scale of the position: a factor of 2 along each axis counts 8
    // times. Mirroring makes it negative, hence the absolute value.
    volumes[side] = QORPolyBVProperties::GetVolume(*_trees[side]->GetTreeRoot()->GetBoundingVolume()) *
                    std::abs(_trees[side]->GetCurrentPosition().GetMatrix().Determinant());
    radii[side] = _trees[side]->GetRadius();
  }
  // Of two equal ones it is always the second, however their positions round.
  const double rounding = volumes[1] * _trees[0]->GetTolerance().GetRelativeFactor();
  _moving = volumes[0] < volumes[1] - rounding ? 0 : 1;
  _start = _trees[_moving]->GetCurrentPosition();

  std::vector<Candidate> candidates;
  // Indices 3 to 5 become matrix columns 1 to 3. With both signs, six axes make twelve candidates,
  // whose upper end is untested until a probe there or nearer comes out free.
  for (int i = 0; i < 6; ++i) {
    const QORMathVector axis = (i < 3 ? axes[i] : _start.GetMatrix().GetColumn(i - 2)).Normalized();
    for (const QORMathVector& direction : {axis, -axis})
      candidates.push_back({.direction = direction, .upper = radii[0] + radii[1]});
  }
  // Without a floor, objects that have no accuracy would be searched down to the last bit.
  const double epsilon = std::max(radii[0], radii[1]) * _trees[0]->GetTolerance().GetRelativeFactor();
  _failure = S_OK;
  const double threshold =
      std::max(_record->GetFirstObjectAccuracy() + _record->GetSecondObjectAccuracy(), epsilon);
  Search(candidates, threshold, epsilon);

  Candidate* best = nullptr;
  // An unproven upper end gets its own probe, but only after the cheaper comparison shows that the
  // candidate would win.
  for (Candidate& candidate : candidates)
    if (candidate.isActive && (!best || candidate.upper < best->upper) &&
        (candidate.isProven || !SimpleClashDescent(candidate.direction * candidate.upper)))
      best = &candidate;
  if (best) Improve(*best, threshold);
  _trees[_moving]->SetNewPosition(_start);
  if (FAILED(_failure) || !best) return FirstFailure(_failure, E_FAIL);
  // The caller's own shift rounds in another way, and has to free the objects as well.
  FillInterference(best->upper + epsilon, best->direction);
  return S_OK;
}

// Steps outwards from zero while also halving the brackets from above. With a threshold of 1 the
// growing shifts are 1.4, 3.36 and 6.1, so a short way out is met early. The halving of square
// limits the rounds: from an upper end of 16 it falls from 256 to 1 in eight, unless growth finds
// a free place first.
void QORPolyInterfDepthPenetrationOperator::Search(std::vector<Candidate>& candidates, double threshold,
                                                   double epsilon) {
  constexpr double Growth = 1.4;
  double square = candidates[0].upper * candidates[0].upper, step = threshold, shift = 0.0;
  bool isGrowing = true;
  while (square > threshold * threshold && SUCCEEDED(_failure)) {
    square /= 2;
    step *= Growth;
    shift += step;
    if (isGrowing && Grow(candidates, shift, step)) {
      isGrowing = false;
      square = std::min(square, step * step);
      // The new brackets are to end up as narrow as the threshold, however late they were found.
      square = std::max(square, step * threshold);
    }
    Bisect(candidates, epsilon);
  }
}

// Growth stops at the first free place, so every direction still clashed at the previous shift, or
// the shift was zero. A free one therefore gets the bracket from shift - step to shift, even if
// Bisect had dropped it.
bool QORPolyInterfDepthPenetrationOperator::Grow(std::vector<Candidate>& candidates, double shift,
                                                 double step) {
  bool isAnyFree = false;
  for (Candidate& candidate : candidates) {
    if (SimpleClashDescent(candidate.direction * shift)) continue;
    isAnyFree = true;
    // Bisect may already hold a narrower bracket in the same interval: 2 to 3 is kept against a
    // new 1.4 to 3.36, while 4 to 8 is replaced.
    const bool isKnownBetter = candidate.isProven && candidate.isActive && candidate.upper <= shift &&
                               candidate.lower >= shift - step;
    if (!isKnownBetter)
      candidate = {.direction = candidate.direction, .lower = shift - step, .upper = shift, .isProven = true};
    candidate.isProtected = true;
  }
  return isAnyFree;
}

// A clash at the middle raises the lower end, a free place lowers the upper end and proves it.
// From 0 to 16, a clash at 8 and freedom at 12 leave 8 to 12.
void QORPolyInterfDepthPenetrationOperator::Bisect(std::vector<Candidate>& candidates, double epsilon) {
  double shortest = HUGE_VAL;
  for (Candidate& candidate : candidates) {
    if (candidate.isActive && candidate.upper - candidate.lower > epsilon) {
      const double middle = (candidate.lower + candidate.upper) / 2;
      const bool clashes = SimpleClashDescent(candidate.direction * middle);
      (clashes ? candidate.lower : candidate.upper) = middle;
      candidate.isProven |= !clashes;
    }
    if (candidate.isActive && candidate.isProven) shortest = std::min(shortest, candidate.upper);
  }
  // This needs the final shortest, hence a second loop. If 3 is proven, a bracket from 4 to 8
  // cannot win and is dropped, but one from 2 to 8 stays. Directions that Grow found free are
  // exempt.
  for (Candidate& candidate : candidates)
    if (!candidate.isProtected && candidate.lower >= shortest) candidate.isActive = false;
}

// Each accepted direction shortens the way by at least the threshold, which is what brings the
// loop over contact normals to an end.
void QORPolyInterfDepthPenetrationOperator::Improve(Candidate& best, double threshold) {
  const auto followContacts = [&] {
    while (TryDirection(best, GetContactNormal(best), threshold)) continue;
  };
  followContacts();
  // From the middle of a grid around the object, its points lie in all directions. One test tells whether a
  // direction is worth more.
  for (int i = -2; i <= 2; ++i)
    for (int j = -2; j <= 2; ++j)
      for (int k = -2; k <= 2; ++k) {
        // This leaves 98 of the 125 points, no two of them in the same direction.
        if (i % 2 == 0 && j % 2 == 0 && k % 2 == 0) continue;  // also half as far away, or the middle
        const QORMathVector direction = _start.GetMatrix() * QORMathVector(i, j, k);
        if (TryDirection(best, direction.Normalized(), threshold)) followContacts();
      }
}

// A single probe at best.upper - threshold decides: with 5 and 0.5 it is made at 4.5, and a clash
// there leaves best as it was. Only a free place is worth the further halving. The zero vector,
// which GetContactNormal returns on failure, is refused.
bool QORPolyInterfDepthPenetrationOperator::TryDirection(Candidate& best, const QORMathVector& direction,
                                                         double threshold) {
  std::vector<Candidate> next{{.direction = direction, .upper = best.upper - threshold, .isProven = true}};
  if (direction == QORMathVector() || !(next[0].upper > 0) || FAILED(_failure) ||
      SimpleClashDescent(direction * next[0].upper))
    return false;
  while (next[0].upper - next[0].lower > threshold && SUCCEEDED(_failure)) Bisect(next, threshold);
  best = next[0];
  return true;
}

QORMathVector QORPolyInterfDepthPenetrationOperator::GetContactNormal(const Candidate& wayOut) const {
  // Twice as far as needed, the objects are clearly apart.
  const QORMathTransformation apart = QORMathTransformation(wayOut.direction * (2 * wayOut.upper)) * _start;
  const QORPolyInterfDecoratedTree& other = *_trees[1 - _moving];
  QORPolyFastMinimalDistance measure(other.GetTolerance());
  measure.SetFirstOperand(&other.GetActualTree(), &other.GetCurrentPosition());
  measure.SetSecondOperand(&_trees[_moving]->GetActualTree(), &apart);
  double gap;
  QORMathPoint from, to;
  if (FAILED(measure.Run()) || measure.GetResult(gap, from, to) != S_OK) return {};
  // This points from the object that stays to the one that moves, in the same sense as the shifts.
  return (to - from).Normalized();
}

// The shift counts from _start and not from the last probe, so probes do not add up. After a
// failed descent the answer means nothing, but _failure keeps the error and Run then leaves the
// penetration data unwritten.
bool QORPolyInterfDepthPenetrationOperator::SimpleClashDescent(const QORMathVector& shift) {
  _trees[_moving]->SetNewPosition(QORMathTransformation(shift) * _start);
  _failure = FirstFailure(_failure, _descent.Run(*_trees[0], *_trees[1], HUGE_VAL));
  if (const zul::SharedPtr<QORPolyInterfWarningList> warnings = _builder->GetWarnings();
      warnings && _detectsInclusion) {
    if (!_warnings) _warnings = zul::MakeShared<QORPolyInterfWarningList>();
    _warnings->AddWarnings(*warnings);
  }
  const zul::SharedPtr<QORPolyInterferenceList> found = _builder->GetInterferences();
  return found && QORPolyClashInterfList(*found).Size() > 0;
}

void QORPolyInterfDepthPenetrationOperator::FillInterference(double depth, QORMathVector direction) {
  int moving = _moving;
  if (_mode != QORPolyInterfClashOper::MoveSmallerObject)
    moving = _mode == QORPolyInterfClashOper::MoveFirstObject ? 0 : 1;
  // Moving one object by a vector frees the pair just as moving the other by its opposite: (0, 0,
  // 1) for the first becomes (0, 0, -1) for the second.
  if (moving != _moving) direction = -direction;
  _record->SetPenetrationData(depth, direction.data(), _centroid.data(),
                              moving == 0 ? QORPolyClashInterf::FirstMoves : QORPolyClashInterf::SecondMoves);
}

// A configuration is a row of numbers, such as the place of a part, its turn and the angles of some joints.
// Each kind of them has a space of its own that knows its limits, its distances and its way from one point to
// another: a line, a circle, or the turns in space (SO(3)). These are the factors. The product lays them side
// by side, and nearly every operation below hands each factor its own piece of the row: that of factor i
// starts at `_first[i]`. `_index` leads back, from a coordinate to its factor. Inside, all of them count from
// 0.
//
// There are two distances. The plain one adds up the squares of what the factors say, so that a radian counts
// as much as a millimetre. A problem may bring a distance of its own that knows better, such as how far the
// points of a part or a robot travel. Assemblies and robots do, so the plain one is only what is left to them
// when their own one fails. `useDistance` asks for the problem's own one; without it the plain one answers.
// Everything takes time in proportion to the number of coordinates.

#include "QORPolyPPCartesianProduct.h"

#include <algorithm>
#include <cmath>

#include "QORAssert.h"
#include "QORPolyPPReport.h"

// Builds both tables in one pass. Factors with 3, 4 and 1 coordinates give `_first` = 0, 3, 7 and
// eight entries in `_index`, of which `_index[4]` is {1, 1}: the second coordinate of the second
// factor.
QORPolyPPCartesianProduct::QORPolyPPCartesianProduct(Factors factors,
                                                     zul::SharedPtr<QORPolyPPConfigurationDistance> distance)
    : _factors(std::move(factors)), _distance(std::move(distance)) {
  // Has to come before the tables are built, since they number the factors that are left. A null
  // among those handed in therefore shifts the numbers of the ones behind it.
  std::erase(_factors, nullptr);
  for (unsigned factor = 0; factor < _factors.size(); ++factor) {
    _first.push_back(_index.size());
    for (unsigned local = 0; local < _factors[factor]->Dimension(); ++local)
      _index.push_back({factor, local});
  }
}

// Every factor is cloned with the given generator, while the problem's distance is not cloned: the
// copy holds the same object as this product.
zul::SharedPtr<QORPolyPPCartesianProduct> QORPolyPPCartesianProduct::Clone(
    QORPolyUniformRandomGenerator& generator) const {
  Factors factors;
  for (const auto& factor : _factors) factors.push_back(factor->Clone(generator));
  return zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors), _distance);
}

zul::SharedPtr<QORPolyPPCartesianProduct> QORPolyPPCartesianProduct::Clone() const {
  Factors factors;
  for (const auto& factor : _factors) factors.push_back(factor->Clone());
  return zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors), _distance);
}

// `factor` counts from 1. A number out of range, or a position with another number of coordinates,
// gives an empty result.
std::optional<QORPolyPPTopologicalPoint> QORPolyPPCartesianProduct::GetSubPoint(
    const QORPolyPPPosition& position, int factor) const {
  if (factor < 1 || factor > static_cast<int>(_factors.size()) || position.Dimension() != Dimension())
    return {};
  return QORPolyPPTopologicalPoint(*_factors[factor - 1], &position[_first[factor - 1]]);
}

// `coordinate` counts from 1, and so does the number handed on to the factor. With factors of 3, 4
// and 1 coordinates, 5 leads to `_index[4]` = {1, 1} and so to coordinate 2 of the second factor.
HRESULT QORPolyPPCartesianProduct::SetSpaceLimits(int coordinate, double low, double high) {
  if (coordinate < 1 || coordinate > static_cast<int>(_index.size())) return E_INVALIDARG;
  const Place place = _index[coordinate - 1];
  return _factors[place.factor]->SetLimits(place.local + 1, low, high);
}

HRESULT QORPolyPPCartesianProduct::GetSpaceLimits(int coordinate, double& low, double& high) const {
  if (coordinate < 1 || coordinate > static_cast<int>(_index.size())) return E_INVALIDARG;
  const Place place = _index[coordinate - 1];
  return _factors[place.factor]->GetLimits(place.local + 1, low, high);
}

void QORPolyPPCartesianProduct::GetSpaceLimits(std::vector<double>& low, std::vector<double>& high) const {
  low.resize(_index.size()), high.resize(_index.size());
  for (size_t i = 0; i < _index.size(); ++i) GetSpaceLimits(i + 1, low[i], high[i]);
}

// `limits[0]` takes the lower and `limits[1]` the upper ends. The caller provides both arrays,
// with room for `Dimension()` numbers each.
void QORPolyPPCartesianProduct::GetSpaceLimits(double* const limits[2]) const {
  for (size_t i = 0; i < _index.size(); ++i) GetSpaceLimits(i + 1, limits[0][i], limits[1][i]);
}

// Stops at the first factor that refuses its piece. The dimension is not checked here, so the
// position must have as many coordinates as the product.
bool QORPolyPPCartesianProduct::IsInsideLimits(const QORPolyPPPosition& position) const {
  for (size_t i = 0; i < _factors.size(); ++i)
    if (!_factors[i]->IsInsideLimits(&position[_first[i]])) return false;
  return true;
}

HRESULT QORPolyPPCartesianProduct::ClampToLimits(QORPolyPPPosition& position) const {
  HRESULT result = S_OK;
  // All factors get their turn, even after one has failed. S_OK is 0 and a failure has the top bit
  // set, so the joined value is S_OK only if all said so, and FAILED still recognises a failure.
  // Beyond that the value need not be a code that any factor gave.
  for (size_t i = 0; i < _factors.size(); ++i) result |= _factors[i]->ClampToLimits(&position[_first[i]]);
  return result;
}

// Stops adding once the sum exceeds `limit`, which spares a search for near neighbours the rest of
// the work. What comes back is then only part of the sum and tells no more than "farther than the
// limit": with a limit of 10 and factors that give 9, 4 and 100, it is 13.
double QORPolyPPCartesianProduct::SquareL2Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                   double limit) const {
  QOR_ASSERT(a.Dimension() == Dimension() && b.Dimension() == Dimension());
  double sum = 0;
  for (size_t i = 0; i < _factors.size() && sum <= limit; ++i)
    sum += _factors[i]->SqDistance(&a[_first[i]], &b[_first[i]]);
  return sum;
}

double QORPolyPPCartesianProduct::L2Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b) const {
  return std::sqrt(SquareL2Distance(a, b));
}

// `limit` reaches only the plain distance; the problem's own one is worked out in full. Any answer
// but S_OK counts as a failure, S_FALSE too, and `square` is then not read.
double QORPolyPPCartesianProduct::SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                 bool useDistance, double limit) const {
  double square;
  if (useDistance && _distance && _distance->SquareDistance(a, b, square) == S_OK) return square;
  return SquareL2Distance(a, b, limit);
}

double QORPolyPPCartesianProduct::Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                           bool useDistance) const {
  return std::sqrt(SquareDistance(a, b, useDistance));
}

// Writes the factors' images one behind the other, each as long as its factor says, which need not
// be its number of coordinates. `image` must have room for `GetImageDimension()` numbers. Both
// methods ask `_distance` first whenever there is one, and must go on choosing alike, or the room
// would not match what is written.
void QORPolyPPCartesianProduct::GetImage(const QORPolyPPPosition& position, double* image) const {
  if (_distance) return _distance->GetImage(position, image);
  for (size_t i = 0; i < _factors.size(); ++i) {
    _factors[i]->GetImage(&position[_first[i]], image);
    image += _factors[i]->GetImageDimension();
  }
}

unsigned QORPolyPPCartesianProduct::GetImageDimension() const {
  if (_distance) return _distance->GetImageDimension();
  unsigned dimension = 0;
  for (const auto& factor : _factors) dimension += factor->GetImageDimension();
  return dimension;
}

// Unlike for the limits, `coordinate` counts from 0 here and is not checked.
double QORPolyPPCartesianProduct::SqDistanceInterval(int coordinate, double x, double low,
                                                     double high) const {
  const auto [factor, local] = _index[coordinate];
  return _factors[factor]->SqDistanceInterval(local, x, low, high);
}

// Values beyond the last coordinate are ignored, and with too few the remaining coordinates stay
// as the new position has them. `check` only reports a position outside the limits; it is returned
// all the same.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::CreatePosition(const std::vector<double>& values,
                                                               bool check) const {
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  for (size_t i = 0; i < _index.size() && i < values.size(); ++i) (*position)[i] = values[i];
  if (check && !IsInsideLimits(*position))
    QORPolyPPReport::Write("You try to create an invalid point (not in limit space) !!!\n",
                           position->toJson(), toDump());
  return position;
}

QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition() const {
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  for (size_t i = 0; i < _factors.size(); ++i) _factors[i]->GetRandomPoint(&(*position)[_first[i]]);
  return position;
}

// Gives null if either corner has too few numbers; surplus ones are ignored. The box and `margin`
// go to each factor, which draws its own piece.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition(const std::vector<double>& low,
                                                                  const std::vector<double>& high,
                                                                  double margin) const {
  if (low.size() < Dimension() || high.size() < Dimension()) return {};
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->GetRandomPoint(&low[_first[i]], &high[_first[i]], margin, &(*position)[_first[i]]);
  return position;
}

// Both arrays must hold `Dimension()` numbers. They are copied at that length, so the size test of
// the overload above cannot notice a shorter one.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition(const double* const box[2],
                                                                  double margin) const {
  return GetRandomPosition(std::vector(box[0], box[0] + Dimension()),
                           std::vector(box[1], box[1] + Dimension()), margin);
}

// Each factor gets the whole radius for itself, so the result may lie farther off than that in the
// plain distance: two factors that each move by 1 add up to the square root of 2, about 1.41.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition(const QORPolyPPPosition& center,
                                                                  double radius) const {
  // Written as a negation so that NaN is refused as well, which `radius <= 0` would let through.
  if (!(radius > 0)) return {};
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->GetRandomPoint(&center[_first[i]], radius, &(*position)[_first[i]]);
  return position;
}

// Null unless 0 <= `rMin` < `rMax`, so a shell without thickness is refused. `rotationLength`
// lives outside the loop: the factors are handed the same variable one after the other, in the
// order of the row.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition(const QORPolyPPPosition& center,
                                                                  double rMin, double rMax,
                                                                  double ratio) const {
  if (!(rMin >= 0 && rMax > rMin)) return {};
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  double rotationLength = 0;
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->GetRandomPoint(&center[_first[i]], rMin, rMax, ratio, rotationLength,
                                &(*position)[_first[i]]);
  return position;
}

// As above, but led by an iterator. `rotation` is handed on only along with one; without an
// iterator the factors get null in its place.
QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetRandomPosition(const QORPolyPPPosition& center,
                                                                  double rMin, double rMax,
                                                                  QORPolyConcentricIterator* iterator,
                                                                  double ratio) const {
  if (!(rMin >= 0 && rMax > rMin)) return {};
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  double rotationLength = 0, rotation[4] = {};
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->GetRandomPoint(&center[_first[i]], rMin, rMax, iterator, ratio, rotationLength,
                                iterator ? rotation : nullptr, &(*position)[_first[i]]);
  return position;
}

QORPolyPPPositionPtr QORPolyPPCartesianProduct::GetPosition(const QORPolyPPPosition& center, double radius,
                                                            QORPolyConcentricIterator* iterator,
                                                            double ratio) const {
  // A radius of 0 is allowed here, unlike for the random positions; negative ones and NaN give
  // null.
  if (!(radius >= 0)) return {};
  auto position = zul::MakeShared<QORPolyPPPosition>(*this);
  double rotationLength = 0, rotation[4] = {};
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->GetPoint(&center[_first[i]], radius, iterator, ratio, rotationLength,
                          iterator ? rotation : nullptr, &(*position)[_first[i]]);
  return position;
}

// Counts the positions strictly between the ends, not the pieces. A length of 10 and a step of 3
// give 3 positions and so 4 pieces of 2.5; a length of 9 gives 3 as well, with pieces of 2.25.
// Evenly laid pieces are thus shorter than `step`. The length is the problem's travel length if
// asked for and available, otherwise the distance.
unsigned QORPolyPPCartesianProduct::GetInterpolationStep(const QORPolyPPPosition& a,
                                                         const QORPolyPPPosition& b, double step,
                                                         bool useDistance) const {
  if (a.Dimension() != Dimension() || b.Dimension() != Dimension()) return Uncountable;
  double length;
  if (!useDistance || !_distance || _distance->TravelLength(a, b, length) != S_OK)
    length = Distance(a, b, useDistance);
  const double count = std::floor(length / step);
  // A step of 0 has made the quotient infinite or NaN by now, and both fail this test. It must
  // stand before the cast, which is undefined for values that an unsigned cannot hold.
  if (!(step > 0 && count >= 0 && count <= MaxInterpolationSteps)) return Uncountable;
  return static_cast<unsigned>(count);
}

QORPolyPPPositionPtr QORPolyPPCartesianProduct::Interpolate(const QORPolyPPPosition& a,
                                                            const QORPolyPPPosition& b, double t) const {
  auto result = zul::MakeShared<QORPolyPPPosition>(*this);
  InterpolateStraight(a, b, t, *result);
  return result;
}

// A segment that cannot be counted gives an empty list, just as one shorter than `step` does.
// Callers who must tell them apart have to ask `GetInterpolationStep`.
std::vector<QORPolyPPPositionPtr> QORPolyPPCartesianProduct::Interpolates(const QORPolyPPPosition& a,
                                                                          const QORPolyPPPosition& b,
                                                                          double step,
                                                                          bool useDistance) const {
  const unsigned count = GetInterpolationStep(a, b, step, useDistance);
  return Interpolates(a, b, count == Uncountable ? 0 : count);
}

std::vector<QORPolyPPPositionPtr> QORPolyPPCartesianProduct::Interpolates(const QORPolyPPPosition& a,
                                                                          const QORPolyPPPosition& b,
                                                                          unsigned count) const {
  return Interpolate(a, b, count);
}

// `count` is only an output: what it held before is not read, and it ends up as the size of the
// list, 0 for an uncountable segment.
std::vector<QORPolyPPPositionPtr> QORPolyPPCartesianProduct::Interpolate(const QORPolyPPPosition& a,
                                                                         const QORPolyPPPosition& b,
                                                                         double step, unsigned& count,
                                                                         bool useDistance) const {
  count = GetInterpolationStep(a, b, step, useDistance);
  if (count == Uncountable) count = 0;
  return Interpolate(a, b, count);
}

std::vector<QORPolyPPPositionPtr> QORPolyPPCartesianProduct::Interpolate(const QORPolyPPPosition& a,
                                                                         const QORPolyPPPosition& b,
                                                                         unsigned count) const {
  std::vector<QORPolyPPPositionPtr> positions;
  // `Uncountable` is a mark and not a number; taken as one, it would be the size the list is grown
  // to.
  if (count != Uncountable) InterpolateCached(a, b, count, positions);
  return positions;
}

void QORPolyPPCartesianProduct::InterpolateStraight(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                    double t, QORPolyPPPosition& result) const {
  QOR_ASSERT(a.Dimension() == Dimension() && b.Dimension() == Dimension() &&
             result.Dimension() == Dimension());
  for (size_t i = 0; i < _factors.size(); ++i)
    _factors[i]->Interpolate(&a[_first[i]], &b[_first[i]], t, &result[_first[i]]);
}

// Fills the first `count` entries and reuses positions from earlier calls. The cache grows but
// does not shrink, so entries from `count` on are left over from before, and the caller must go by
// `count` and not by the size.
void QORPolyPPCartesianProduct::InterpolateCached(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                  unsigned count,
                                                  std::vector<QORPolyPPPositionPtr>& cache) const {
  if (cache.size() < count) cache.resize(count);
  for (unsigned k = 0; k < count; ++k) {
    Recycle(cache[k]);
    // Leaves out both ends: a count of 3 gives 0.25, 0.5 and 0.75. The 1.0 makes it a division of
    // doubles; whole numbers would give 0 throughout.
    InterpolateStraight(a, b, (k + 1) / (count + 1.0), *cache[k]);
  }
}

// A position is written over only if the cache is its sole owner. Were it also held elsewhere,
// such as in a path, it would change there too. Spaces are compared by address, so positions of a
// clone are replaced as well.
void QORPolyPPCartesianProduct::Recycle(QORPolyPPPositionPtr& position) const {
  if (!position || position->GetRefCount() > 1 || &position->GetSpace() != this) {
    position = zul::MakeShared<QORPolyPPPosition>(*this);
    return;
  }
  // The coordinates are overwritten by the caller, but these marks would otherwise pass from the
  // former use to the new one.
  position->SetType(QORPolyPPPosition::Ordinary);
  position->SetUserId(0);
  position->SetUserData(nullptr);
}

// True for a product without factors as well.
bool QORPolyPPCartesianProduct::HasStraightSegments() const {
  return std::all_of(_factors.begin(), _factors.end(),
                     [](const auto& factor) { return factor->HasStraightSegments(); });
}

// Looks for a piece much longer than the others, as where a way leaps from one end of a range to
// the other. With a plain distance of 10 and 4 positions between, the mean of the 5 pieces is 2,
// and one above 3 is a jump. Without positions between, the single piece is the mean itself and no
// jump is found.
bool QORPolyPPCartesianProduct::HasJump(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                        double step) const {
  // Ends outside the limits jump to them anyway.
  if (HasStraightSegments() || !IsInsideLimits(a) || !IsInsideLimits(b)) return false;
  // The number of positions follows the problem's own distance, whereas the pieces are measured by
  // the plain one, in which a leap of a single coordinate shows directly.
  const auto between = Interpolates(a, b, step, true);
  constexpr double Uneven = 1.5;  // how much longer than the mean a step may be
  const double longest = Uneven * L2Distance(a, b) / (between.size() + 1);
  const QORPolyPPPosition* last = &a;
  for (const auto& next : between) {
    if (L2Distance(*last, *next) > longest) return true;
    last = next.get();
  }
  // The piece from the last position to `b` is not covered by the loop.
  return L2Distance(*last, b) > longest;
}

// The coordinates are numbered from 0 in this text, one less than `GetSpaceLimits` takes for them.
std::string QORPolyPPCartesianProduct::toDump() const {
  std::string text = "QORPolyPPCartesianProduct( Dim = " + std::to_string(Dimension()) + " ) \n";
  std::vector<double> low, high;
  GetSpaceLimits(low, high);
  for (unsigned i = 0; i < Dimension(); ++i)
    text += "DofLimit[" + std::to_string(i) + "]=[" + QORPolyPPReport::Fixed(low[i]) + "," +
            QORPolyPPReport::Fixed(high[i]) + "]\n";
  return text;
}

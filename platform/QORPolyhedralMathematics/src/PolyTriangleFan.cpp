#include "PolyTriangleFan.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "QORExpShewchuk.h"

// Seen along some direction, each triangle at a point covers a sector. Where all sectors turn
// counter-clockwise and each begins where another one ends, they cover every ray from the point equally
// often; so it is enough to count for one ray. The direction is a guess, all signs are exact.

using namespace Poly;

namespace {

constexpr double Zero[] = {0, 0, 0};

/// A point and the direction along which its triangles are seen.
class View {
 public:
  View(const TriangleFan& fan, std::span<const QORMathPoint> points, const QORMathPoint& middle)
      : _middle(middle) {
    QORMathVector direction;
    for (std::size_t i = 0; i < fan.begins.size(); ++i)
      direction += (points[fan.begins[i]] - middle) ^ (points[fan.ends[i]] - middle);
    _along[0] = direction.x, _along[1] = direction.y, _along[2] = direction.z;
  }

  bool IsFinite() const { return std::isfinite(_along[0] + _along[1] + _along[2]); }
  /// Positive when the way around the middle from one point to the other turns counter-clockwise.
  double GetTurn(const QORMathPoint& from, const QORMathPoint& to) const {
    return QORExpShewchuk::orient3d(from.data(), to.data(), _along, _middle.data(), _middle.data(), Zero);
  }
  /// On which side of one line through the middle a point lies.
  bool IsLeft(const QORMathPoint& p) const {
    // The line lies in the plane of the direction and of an axis that is not parallel to it.
    const int x = std::fabs(_along[0]) < std::fabs(_along[1]) ? 1 : 0, y = 2;
    const double to[] = {p[x], p[y]}, from[] = {_middle[x], _middle[y]}, flat[] = {_along[x], _along[y]};
    return QORExpShewchuk::orient2d(to, flat, from, Zero) > 0;
  }

 private:
  const QORMathPoint& _middle;
  double _along[3];
};

bool IsClosed(TriangleFan& fan) {
  if (fan.begins.size() > 16) {
    std::ranges::sort(fan.begins), std::ranges::sort(fan.ends);
    return fan.begins == fan.ends;
  }
  int unmatched = 0;
  for (int point : fan.begins) {
    int balance = 0;
    for (std::size_t i = 0; i < fan.ends.size(); ++i)
      balance += (fan.begins[i] == point) - (fan.ends[i] == point);
    unmatched |= balance;
  }
  return unmatched == 0;
}

}  // namespace

bool TriangleFan::GoesAroundOnce(std::span<const QORMathPoint> points, const QORMathPoint& middle) {
  const View view(*this, points, middle);
  if (!view.IsFinite()) return false;
  int nbCrossings = 0;
  for (std::size_t i = 0; i < begins.size(); ++i) {
    const QORMathPoint &begin = points[begins[i]], &end = points[ends[i]];
    if (view.GetTurn(begin, end) <= 0) return false;
    nbCrossings += view.IsLeft(begin) != view.IsLeft(end);
  }
  return nbCrossings == 2  // one ray and its opposite
         && IsClosed(*this);
}

std::vector<int> TriangleFan::FindSideBySide(std::span<const QORMathPoint> points,
                                             const QORMathPoint& middle) const {
  const View view(*this, points, middle);
  if (!view.IsFinite()) return {};
  // Beside a flat end there may be a few triangles of a wall, which are seen from behind.
  std::vector<int> chosen, from, to;
  for (std::size_t i = 0; i < begins.size(); ++i) {
    if (view.GetTurn(points[begins[i]], points[ends[i]]) <= 0) continue;
    chosen.push_back(static_cast<int>(i));
    from.push_back(begins[i]), to.push_back(ends[i]);
  }
  if (chosen.empty()) return {};

  // The cover grows only where a sector begins and none ends at the same point. If nothing else touches the
  // rays there, it grows from 0 to 1 and is never more. Without such rays it is the same everywhere, and any
  // ray on which one sector ends and one begins, and which nothing else touches, tells that it is 1.
  std::ranges::sort(from), std::ranges::sort(to);
  std::vector<int> starts;
  std::ranges::set_difference(from, to, std::back_inserter(starts));
  const int nbTouching = starts.empty() ? 2 : 1;
  if (starts.empty()) starts.push_back(from.front());
  constexpr std::size_t ManyStarts = 8;  // each costs a look at all triangles
  if (starts.size() > ManyStarts) return {};
  for (const int start : starts) {
    const auto touches = [&](int i) {
      return (begins[i] == start || view.GetTurn(points[begins[i]], points[start]) >= 0) &&
             (ends[i] == start || view.GetTurn(points[start], points[ends[i]]) >= 0);
    };
    if (std::ranges::count_if(chosen, touches) != nbTouching) return {};
  }
  return chosen;
}

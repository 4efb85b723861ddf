/*
 * Fills a loop of points with triangles so that the bends across their sides, weighted by length,
 * cost as little as possible. Run works from short chords to long ones: the ways to fill what a
 * chord cuts off are joined from those of two shorter chords and the triangle between them. Each
 * chord keeps a short list sorted by cost, and the triangles are read back from the cheapest way
 * of the last side.
 */
#include "BendSearch.h"

#include <algorithm>

namespace Poly::Holes {

namespace {

/// Beside the cheapest way, a few that may fit better to what comes before the chord.
constexpr std::size_t MostWays = 4;
/// Where nothing bends, this angle at each side prefers the patch with the shortest ones.
constexpr double LeastBend = 1e-3;

}  // namespace

// The table takes its size from the member, as the parameter has been moved from; so `_loop` must
// be declared before `_ways`.
BendSearch::BendSearch(std::vector<Node> loop, std::function<bool(int, int)> isFree)
    : _loop(std::move(loop)), _isFree(std::move(isFree)), _ways(_loop.size() * _loop.size()) {}

Patch BendSearch::Run() {
  const int count = static_cast<int>(_loop.size());
  for (int i = 0; i + 1 < count; ++i) At(i, i + 1).push_back({0, _loop[i].beyond});
  for (int length = 2; length < count; ++length)
    for (int i = 0; i + length < count; ++i) FindWays(i, i + length);

  Patch patch;
  if (At(0, count - 1).empty()) return patch;
  struct Chord {
    int i, j, way;
  };
  // Way 0 is the cheapest. A real apex is at least 1, so 0 marks a side of the loop, where the
  // descent ends. In a loop of four, apex 2 gives the triangle 0, 2, 3, and chord 0-2 then gives
  // 0, 1, 2.
  for (std::vector<Chord> chords{{0, count - 1, 0}}; !chords.empty();) {
    const auto [i, j, number] = chords.back();
    chords.pop_back();
    const Way& way = At(i, j)[number];
    if (way.apex == 0) continue;
    patch.push_back({i, way.apex, j});
    chords.push_back({i, way.apex, way.first});
    chords.push_back({way.apex, j, way.second});
  }
  return patch;
}

void BendSearch::FindWays(int i, int j) {
  const bool isLastSide = j - i == std::ssize(_loop) - 1;
  // The last side belongs to the loop and is no chord, so it needs no test.
  if (!isLastSide && !_isFree(i, j)) return;
  const std::vector<Way>& ways = At(i, j);
  for (int k = i + 1; k < j; ++k) {
    const std::vector<Way>&first = At(i, k), &second = At(k, j);
    if (first.empty() || second.empty()) continue;
    // Bends only add to the cost, so when the list is full and even the cheapest pair is no better
    // than its last entry, this apex cannot help.
    if (ways.size() < MostWays || first[0].cost + second[0].cost < ways.back().cost) AddWays(i, k, j);
  }
}

void BendSearch::AddWays(int i, int k, int j) {
  std::vector<Way>& ways = At(i, j);
  const std::vector<Way>&first = At(i, k), &second = At(k, j);
  const QORMathPoint& origin = _loop[i].position;
  const QORMathVector normal = ((_loop[k].position - origin) ^ (_loop[j].position - origin)).Normalized();
  const bool staysAtStart = LiesInFaceToLeave(normal, i), staysAtApex = LiesInFaceToLeave(normal, k),
             staysAtEnd = LiesInFaceToLeave(normal, j);
  const int count = static_cast<int>(_loop.size());
  for (std::size_t a = 0; a < first.size(); ++a)
    for (std::size_t b = 0; b < second.size(); ++b) {
      const bool continuesFirst = normal * first[a].normal > Continuing;
      const bool continuesSecond = normal * second[b].normal > Continuing;
      // The triangle below each side now has all its neighbours. If none goes on in its plane, the
      // way is dropped.
      if (!(first[a].isContinued || continuesFirst) || !(second[b].isContinued || continuesSecond)) continue;
      // From here on, the apex gets no more triangles.
      if (staysAtApex && first[a].staysAtEnd && second[b].staysAtStart) continue;
      Way way;
      way.cost = first[a].cost + second[b].cost + GetBend(i, k, normal, first[a].normal) +
                 GetBend(k, j, normal, second[b].normal);
      way.normal = normal;
      way.isContinued = continuesFirst || continuesSecond;
      way.apex = k;
      // These numbers stay valid because the lists of shorter chords are finished by now.
      way.first = static_cast<int>(a);
      way.second = static_cast<int>(b);
      way.staysAtStart = staysAtStart && first[a].staysAtStart;
      way.staysAtEnd = staysAtEnd && second[b].staysAtEnd;
      if (j - i == count - 1) {
        way.cost += GetBend(i, j, normal, _loop[j].beyond);
        // A single triangle may be a face of its own.
        if (!way.isContinued && normal * _loop[j].beyond <= Continuing && count > 3) continue;
        // No more triangles come to the two ends either, so the rule for the apex applies to them
        // here.
        if (way.staysAtStart || way.staysAtEnd) continue;
      }
      // Of ways that look the same to later triangles only the cheaper stays, which leaves room
      // for different ones.
      const auto alike = std::ranges::find_if(ways, [&](const Way& other) {
        return other.isContinued == way.isContinued && other.staysAtStart == way.staysAtStart &&
               other.staysAtEnd == way.staysAtEnd && other.normal * normal > Continuing;
      });
      if (alike != ways.end()) {
        if (alike->cost <= way.cost) continue;
        ways.erase(alike);
      }
      ways.insert(std::ranges::upper_bound(ways, way.cost, {}, &Way::cost), way);
      if (ways.size() > MostWays) ways.pop_back();
    }
}

// A side of length 2 with an angle of 0.5 costs (0.5 + 0.001) * 2 = 1.002.
double BendSearch::GetBend(int i, int j, const QORMathVector& a, const QORMathVector& b) const {
  return (GetAngle(a, b) + LeastBend) * _loop[i].position.DistanceTo(_loop[j].position);
}

}  // namespace Poly::Holes

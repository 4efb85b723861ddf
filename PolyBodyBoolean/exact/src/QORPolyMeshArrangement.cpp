/*
 * Cuts the triangles of a mesh where others touch them and collects the pieces, all from within
 * the constructor. Contacts between triangles are sorted into rows by triangle; each touched
 * triangle then stays whole, falls into faces or vanishes, and untouched ones are passed on as
 * they are. The steps share one CutTriangles and depend on their order: faces hold pointers to
 * vertices whose numbers are final only after NumberNewPoints, and Assemble and TellFiliation read
 * those numbers. Threads write results to places fixed beforehand, so the pieces are in the order
 * of their triangles.
 */
#include "QORPolyMeshArrangement.h"

#include <algorithm>
#include <memory>
#include <numeric>
#include <tuple>

#include "PolyExactPredicates.h"
#include "PolyForEachRange.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementTriangulator.h"
#include "PolyStageTimer.h"
#include "QORPolyExactArithmetic.h"

using namespace Poly;
using namespace Poly::MeshArrangement;

/// What happens to the triangles that others touch.
struct QORPolyMeshArrangement::CutTriangles {
  explicit CutTriangles(const MeshAccess& triangles, std::vector<Contact> found);

  // Gives an empty span for a triangle without contacts, as its row then starts where the next one
  // does.
  std::span<const Contact* const> ContactsOf(int triangle) const {
    return {rows.data() + firstInRow[triangle], rows.data() + firstInRow[triangle + 1]};
  }

  // `rows` points into this vector, so it must not grow or be replaced once the constructor has
  // filled the rows.
  std::vector<Contact> contacts;
  std::vector<int> firstInRow;  ///< of a triangle in `rows`; one more at the end
  std::vector<const Contact*> rows;

  /// What is left of a triangle: all of it, or faces, or nothing.
  struct Result {
    // False together with empty `faces` means that nothing is left of the triangle.
    bool isWhole = false;
    WindingPair multiplicity;
    std::vector<Triangulator::Face> faces;
    std::vector<Triangulator::Place> places;  ///< for the filiation only
  };
  // The order matters: Assemble finds its place here by binary search and then walks along.
  std::vector<int> touched;     ///< triangles with contacts, ascending
  std::vector<Result> results;  ///< by position in `touched`
  VertexTable vertices;
};

// Sorts the contacts by counting, each one into the rows of both its triangles. With contacts (0,
// 2) and (2, 3) among four triangles the counts are 1, 0, 2, 1, 0 and the rows start at 0, 1, 1,
// 3, 4; triangle 2 gets both contacts.
QORPolyMeshArrangement::CutTriangles::CutTriangles(const MeshAccess& triangles, std::vector<Contact> found)
    : contacts(std::move(found)), firstInRow(triangles.Size() + 1), vertices(triangles) {
  for (const Contact& contact : contacts) ++firstInRow[contact.first], ++firstInRow[contact.second];
  // Has to come before the sum, while the entries still are counts.
  for (int t = 0; t < triangles.Size(); ++t)
    if (firstInRow[t]) touched.push_back(t);
  std::exclusive_scan(firstInRow.begin(), firstInRow.end(), firstInRow.begin(), 0);
  rows.resize(2 * contacts.size());
  // A copy serves as write positions, because `firstInRow` must keep the starts of the rows.
  std::vector<int> next(firstInRow);
  for (const Contact& contact : contacts) {
    rows[next[contact.first]++] = &contact;
    rows[next[contact.second]++] = &contact;
  }
  results.resize(touched.size());
}

namespace {

/// Whether two triangles of one plane have the same normal: +1, else -1.
int CompareNormals(const MeshAccess& triangles, int t, int u) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const auto turn = [&](int triangle, int x, int y) {
    const QORMathPoint &a = triangles.Corner(triangle, 0), &b = triangles.Corner(triangle, 1),
                       &c = triangles.Corner(triangle, 2);
    return arithmetic.Orientation2D(a[x], a[y], b[x], b[y], c[x], c[y]);
  };
  // The projection is chosen by `t` alone; as `u` lies in the same plane, it is not flattened
  // there either unless it is degenerate.
  if (const int inXY = turn(t, 0, 1)) return inXY * turn(u, 0, 1);
  if (const int inXZ = turn(t, 0, 2)) return inXZ * turn(u, 0, 2);
  return turn(t, 1, 2) * turn(u, 1, 2);
}

/// Whether the contacts leave the triangle in one piece; then `multiplicity` is that of all triangles that
/// lie on it, or 0 when it belongs to another one of them.
bool IsWhole(const MeshAccess& triangles, int triangle, std::span<const Contact* const> contacts,
             WindingPair& multiplicity, bool& isCovered) {
  multiplicity = triangles.multiplicities[triangle];
  isCovered = false;
  for (const Contact* contact : contacts) {
    const int side = contact->first == triangle ? 0 : 1;
    // A contact that ends at corners of this triangle is a corner, an edge or all of it, and cuts
    // nothing. One other point is enough to need the triangulator.
    for (int i = 0; i < contact->count; ++i)
      if (contact->points[i].GetKind(side) != QORPolyIntersectionPoint::Corner) return false;
    if (!contact->IsOverlap()) continue;
    const int other = side == 0 ? contact->second : contact->first;  // covers all of the triangle
    // Of triangles that coincide, the one with the least number stands for all. If 3 and 7 do, 3
    // sums up both multiplicities and 7 is covered.
    isCovered |= other < triangle;
    // A triangle that faces the other way counts negatively, so that two equal ones back to back
    // cancel out.
    multiplicity += triangles.multiplicities[other] * CompareNormals(triangles, triangle, other);
  }
  return true;
}

}  // namespace

// CreateBVH reads the triangles, the mode and the timing stream, so these members must be
// initialized before `_tree`.
QORPolyMeshArrangement::QORPolyMeshArrangement(MeshAccess triangles, ThreadMode mode, std::ostream* timing)
    : _triangles(std::move(triangles)), _mode(mode), _timing(timing), _tree(CreateBVH()) {
  CutTriangles cut(_triangles, ComputeIntersections());
  const StageTimer timer("QORPolyMeshArrangement::Triangulate", _timing);
  CutAll(cut);
  NumberNewPoints(cut);
  Assemble(cut);
  if (_triangles.keepsFiliation) TellFiliation(cut);
}

TriangleTree QORPolyMeshArrangement::CreateBVH() const {
  const StageTimer timer("QORPolyMeshArrangement::CreateBVH", _timing);
  return TriangleTree(_triangles, _mode);
}

std::vector<Contact> QORPolyMeshArrangement::ComputeIntersections() const {
  const StageTimer timer("QORPolyMeshArrangement::ComputeIntersections", _timing);
  return FindContacts(_triangles, _tree, _mode);
}

void QORPolyMeshArrangement::CutAll(CutTriangles& cut) {
  // One for each thread, kept from one triangle to the next and made only when that thread first
  // has something to cut.
  std::vector<std::unique_ptr<Triangulator>> triangulators(GetNbThreadsForCPUIntensiveUsage());
  ForEachRange(
      cut.touched.size(), 8,
      [&](std::size_t begin, std::size_t end, unsigned thread) {
        for (std::size_t i = begin; i < end; ++i) {
          const int triangle = cut.touched[i];
          CutTriangles::Result& result = cut.results[i];
          bool isCovered;
          if (IsWhole(_triangles, triangle, cut.ContactsOf(triangle), result.multiplicity, isCovered)) {
            // A covered or cancelled triangle leaves this false and has no faces, which Assemble
            // counts as no piece at all.
            result.isWhole =
                !isCovered && (result.multiplicity != WindingPair() || _triangles.keepsCancelled);
            continue;
          }
          if (!triangulators[thread])
            triangulators[thread] = std::make_unique<Triangulator>(_triangles, cut.vertices);
          result.faces = triangulators[thread]->Cut(triangle, cut.ContactsOf(triangle),
                                                    _triangles.keepsFiliation ? &result.places : nullptr);
        }
      },
      _mode);
}

// Numbers are given twice: first in the order of meeting, to list each vertex once, then for good
// after sorting, when equal points share one.
void QORPolyMeshArrangement::NumberNewPoints(CutTriangles& cut) {
  struct Named {
    VertexTable::Vertex* vertex;
    QORMathPoint position;
  };
  std::vector<Named> named;
  const auto meet = [&](VertexTable::Vertex* vertex) {
    // Skips vertices met before as well as those that already had a number when this step began.
    if (vertex->number >= 0) return;
    vertex->number = static_cast<int>(named.size());
    named.push_back({vertex, {}});
  };
  // Runs on one thread in the order of `touched`, so that the provisional numbers do not depend on
  // how the threads shared the cutting.
  for (const CutTriangles::Result& result : cut.results) {
    for (const Triangulator::Face& face : result.faces)
      for (VertexTable::Vertex* vertex : face.corners) meet(vertex);
    for (const Triangulator::Place& place : result.places) meet(place.vertex);
  }
  // Approximations are computed once and in parallel, so that the sort mostly compares plain
  // numbers and needs the exact comparison only where these are equal.
  ForEachRange(
      named.size(), 64,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i)
          named[i].position = named[i].vertex->point->GetApproximation();
      },
      _mode);

  // Where many triangles meet, a point may have several names: equal points become one.
  std::sort(named.begin(), named.end(), [](const Named& a, const Named& b) {
    if (a.position != b.position)
      return std::tie(a.position.x, a.position.y, a.position.z) <
             std::tie(b.position.x, b.position.y, b.position.z);
    if (const int order = Exact::Compare(*a.vertex->point, *b.vertex->point)) return order < 0;
    // The provisional number settles ties, which makes the vertex that represents equal points the
    // one met first.
    return a.vertex->number < b.vertex->number;
  });
  for (std::size_t i = 0; i < named.size(); ++i) {
    // Looking at the predecessor suffices only if equal points have equal approximations, since
    // otherwise the sort could put others between them.
    const bool isNew = i == 0 || named[i - 1].position != named[i].position ||
                       Exact::Compare(*named[i - 1].vertex->point, *named[i].vertex->point) != 0;
    if (isNew) {
      _newPoints.push_back(named[i].vertex->point);
      _newPositions.push_back(named[i].position);
    }
    // A vertex equal to its predecessor added no point, so it takes the number of the point added
    // last. If the first two of three sorted vertices are equal, they get n, n and n + 1.
    named[i].vertex->number = GetNbPoints() - 1;
  }
}

void QORPolyMeshArrangement::Assemble(const CutTriangles& cut) {
  const int count = _triangles.Size();
  // Counts the pieces of each triangle, then turns the counts into starts. If of four triangles
  // the second has three faces and the third vanishes, 1, 3, 0, 1 become 0, 1, 4, 4 with 5 as the
  // total. The extra entry receives that total; its own 1 is never added.
  _firstPieces.assign(count + 1, 1);
  for (std::size_t i = 0; i < cut.touched.size(); ++i)
    _firstPieces[cut.touched[i]] = cut.results[i].isWhole ? 1 : static_cast<int>(cut.results[i].faces.size());
  std::exclusive_scan(_firstPieces.begin(), _firstPieces.end(), _firstPieces.begin(), 0);
  _pieces.resize(_firstPieces[count]);

  ForEachRange(
      count, 8192,
      [&](std::size_t begin, std::size_t end, unsigned) {
        // Each range finds its own start in `touched`, so that ranges can run in any order.
        auto next = std::lower_bound(cut.touched.begin(), cut.touched.end(), static_cast<int>(begin));
        for (int t = static_cast<int>(begin); t < static_cast<int>(end); ++t) {
          Piece* piece = _pieces.data() + _firstPieces[t];
          if (next == cut.touched.end() || *next != t) {
            *piece = {_triangles.corners[t], _triangles.multiplicities[t], t};
            continue;
          }
          const CutTriangles::Result& result = cut.results[next++ - cut.touched.begin()];
          // A whole triangle has no faces and a cut one is not whole, so at most one of these two
          // statements writes. For a vanished triangle `piece` belongs to a later one and must
          // stay untouched.
          if (result.isWhole) *piece = {_triangles.corners[t], result.multiplicity, t};
          for (const auto& [corners, multiplicity] : result.faces)
            *piece++ = {{corners[0]->number, corners[1]->number, corners[2]->number}, multiplicity, t};
        }
      },
      _mode);
}

// Needs the final vertex numbers, and hands over the arrangement itself, so it comes after all
// other steps.
void QORPolyMeshArrangement::TellFiliation(const CutTriangles& cut) {
  std::vector<PointOnTriangle> points;
  for (std::size_t i = 0; i < cut.touched.size(); ++i)
    for (const Triangulator::Place& place : cut.results[i].places)
      points.push_back({cut.touched[i], place.vertex->number, place.element});
  std::vector<std::pair<int, int>> overlaps;
  for (const Contact& contact : cut.contacts)
    if (contact.IsOverlap()) overlaps.push_back({contact.first, contact.second});
  _filiation.Build(*this, std::move(points), overlaps);
}

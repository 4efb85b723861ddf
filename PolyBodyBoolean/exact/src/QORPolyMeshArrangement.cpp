#include "QORPolyMeshArrangement.h"

#include <algorithm>
#include <memory>
#include <numeric>
#include <tuple>

#include "PolyExactPredicates.h"
#include "PolyForEachRange.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementTriangulator.h"
#include "QORPolyExactArithmetic.h"

using namespace Poly;
using namespace Poly::MeshArrangement;

/// What happens to the triangles that others touch.
struct QORPolyMeshArrangement::CutTriangles {
  explicit CutTriangles(const Triangles& triangles, std::vector<Contact> found);

  std::span<const Contact* const> ContactsOf(int triangle) const {
    return {rows.data() + firstInRow[triangle], rows.data() + firstInRow[triangle + 1]};
  }

  std::vector<Contact> contacts;
  std::vector<int> firstInRow;  ///< of a triangle in `rows`; one more at the end
  std::vector<const Contact*> rows;

  std::vector<int> touched;  ///< triangles with contacts, ascending
  /// By position in `touched`. After `NumberNewPoints`, corners are points of the arrangement.
  std::vector<Triangulator::Result> results;
};

QORPolyMeshArrangement::CutTriangles::CutTriangles(const Triangles& triangles, std::vector<Contact> found)
    : contacts(std::move(found)), firstInRow(triangles.Size() + 1) {
  for (const Contact& contact : contacts) ++firstInRow[contact.first], ++firstInRow[contact.second];
  for (int t = 0; t < triangles.Size(); ++t)
    if (firstInRow[t]) touched.push_back(t);
  std::exclusive_scan(firstInRow.begin(), firstInRow.end(), firstInRow.begin(), 0);
  rows.resize(2 * contacts.size());
  std::vector<int> next(firstInRow);
  for (const Contact& contact : contacts) {
    rows[next[contact.first]++] = &contact;
    rows[next[contact.second]++] = &contact;
  }
  results.resize(touched.size());
}

namespace {

/// Whether two triangles of one plane have the same normal: +1, else -1.
int CompareNormals(const Triangles& triangles, int t, int u) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const auto turn = [&](int triangle, int x, int y) {
    const QORMathPoint &a = triangles.Corner(triangle, 0), &b = triangles.Corner(triangle, 1),
                       &c = triangles.Corner(triangle, 2);
    return arithmetic.Orientation2D(a[x], a[y], b[x], b[y], c[x], c[y]);
  };
  if (const int inXY = turn(t, 0, 1)) return inXY * turn(u, 0, 1);
  if (const int inXZ = turn(t, 0, 2)) return inXZ * turn(u, 0, 2);
  return turn(t, 1, 2) * turn(u, 1, 2);
}

/// Does the work when the contacts leave the triangle in one piece; false when they do not.
bool KeepWhole(const Triangles& triangles, int triangle, std::span<const Contact* const> contacts,
               Triangulator::Result& result) {
  WindingPair multiplicity = triangles.multiplicities[triangle];
  bool isCovered = false;
  for (const Contact* contact : contacts) {
    const int side = contact->first == triangle ? 0 : 1;
    for (int i = 0; i < contact->count; ++i)
      if (contact->points[i].GetKind(side) != QORPolyIntersectionPoint::Corner) return false;
    if (!contact->IsOverlap()) continue;
    const int other = side == 0 ? contact->second : contact->first;  // covers all of the triangle
    isCovered |= other < triangle;
    multiplicity += triangles.multiplicities[other] * CompareNormals(triangles, triangle, other);
  }
  if (isCovered || (multiplicity == WindingPair() && !triangles.keepsCancelled)) return true;
  for (int corner : triangles.corners[triangle]) result.vertices.push_back({VertexName::OfInput(corner), {}});
  result.faces.push_back({{0, 1, 2}, multiplicity});
  return true;
}

}  // namespace

QORPolyMeshArrangement::QORPolyMeshArrangement(Triangles triangles, ThreadMode mode)
    : _triangles(std::move(triangles)), _mode(mode), _tree(_triangles, mode) {
  CutTriangles cut(_triangles, FindContacts(_triangles, _tree, mode));
  CutAll(cut);
  NumberNewPoints(cut);
  Assemble(cut);
}

void QORPolyMeshArrangement::CutAll(CutTriangles& cut) {
  std::vector<std::unique_ptr<Triangulator>> triangulators(GetNbThreadsForCPUIntensiveUsage());
  ForEachRange(
      cut.touched.size(), 8,
      [&](std::size_t begin, std::size_t end, unsigned thread) {
        for (std::size_t i = begin; i < end; ++i) {
          const int triangle = cut.touched[i];
          if (KeepWhole(_triangles, triangle, cut.ContactsOf(triangle), cut.results[i])) continue;
          if (!triangulators[thread]) triangulators[thread] = std::make_unique<Triangulator>(_triangles);
          cut.results[i] = triangulators[thread]->Cut(triangle, cut.ContactsOf(triangle));
        }
      },
      _mode);
}

void QORPolyMeshArrangement::NumberNewPoints(CutTriangles& cut) {
  // Equal names first, which is cheap; then equal points under different names.
  struct Use {
    const VertexName* name;
    int result, vertex;
  };
  std::vector<Use> uses;
  for (std::size_t i = 0; i < cut.results.size(); ++i)
    for (std::size_t v = 0; v < cut.results[i].vertices.size(); ++v)
      if (cut.results[i].vertices[v].name.kind != VertexName::Input)
        uses.push_back({&cut.results[i].vertices[v].name, static_cast<int>(i), static_cast<int>(v)});
  std::sort(uses.begin(), uses.end(), [](const Use& a, const Use& b) {
    if (const auto order = *a.name <=> *b.name; order != 0) return order < 0;
    return std::tie(a.result, a.vertex) < std::tie(b.result, b.vertex);
  });

  struct Named {
    std::size_t firstUse;
    const Exact::Point* point;
    QORMathPoint position;
    int number;
  };
  std::vector<Named> named;
  for (std::size_t i = 0; i < uses.size(); ++i)
    if (i == 0 || *uses[i].name != *uses[i - 1].name)
      named.push_back({i, cut.results[uses[i].result].vertices[uses[i].vertex].point.get(), {}, 0});
  ForEachRange(
      named.size(), 64,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i) named[i].position = named[i].point->GetApproximation();
      },
      _mode);

  std::vector<Named*> sorted(named.size());
  std::transform(named.begin(), named.end(), sorted.begin(), [](Named& n) { return &n; });
  const auto less = [](const QORMathPoint& a, const QORMathPoint& b) {
    return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
  };
  std::sort(sorted.begin(), sorted.end(), [&](const Named* a, const Named* b) {
    if (a->position != b->position) return less(a->position, b->position);
    if (const int order = Exact::Compare(*a->point, *b->point)) return order < 0;
    return a->firstUse < b->firstUse;
  });
  for (std::size_t i = 0; i < sorted.size(); ++i) {
    Named& point = *sorted[i];
    const bool isNew = i == 0 || sorted[i - 1]->position != point.position ||
                       Exact::Compare(*sorted[i - 1]->point, *point.point) != 0;
    if (isNew) {
      _newPoints.push_back(zul::SharedPtr<const Exact::Point>(point.point));
      _newPositions.push_back(point.position);
    }
    point.number = GetNbPoints() - 1;
  }

  for (std::size_t n = 0; n < named.size(); ++n) {
    const std::size_t end = n + 1 < named.size() ? named[n + 1].firstUse : uses.size();
    for (std::size_t i = named[n].firstUse; i < end; ++i)
      cut.results[uses[i].result].vertices[uses[i].vertex].name = VertexName::OfInput(named[n].number);
  }
}

void QORPolyMeshArrangement::Assemble(const CutTriangles& cut) {
  const int count = _triangles.Size();
  _firstPieces.assign(count + 1, 1);
  for (std::size_t i = 0; i < cut.touched.size(); ++i)
    _firstPieces[cut.touched[i]] = static_cast<int>(cut.results[i].faces.size());
  std::exclusive_scan(_firstPieces.begin(), _firstPieces.end(), _firstPieces.begin(), 0);
  _pieces.resize(_firstPieces[count]);

  ForEachRange(
      count, 8192,
      [&](std::size_t begin, std::size_t end, unsigned) {
        std::size_t next = std::lower_bound(cut.touched.begin(), cut.touched.end(), static_cast<int>(begin)) -
                           cut.touched.begin();
        for (int t = static_cast<int>(begin); t < static_cast<int>(end); ++t) {
          Piece* piece = _pieces.data() + _firstPieces[t];
          if (next == cut.touched.size() || cut.touched[next] != t) {
            *piece = {_triangles.corners[t], _triangles.multiplicities[t], t};
            continue;
          }
          const Triangulator::Result& result = cut.results[next++];
          for (const Triangulator::Face& face : result.faces) {
            *piece = {{}, face.multiplicity, t};
            for (int k = 0; k < 3; ++k) piece->corners[k] = result.vertices[face.corners[k]].name.elements[0];
            ++piece;
          }
        }
      },
      _mode);
}

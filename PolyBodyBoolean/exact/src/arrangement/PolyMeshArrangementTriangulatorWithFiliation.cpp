// Numbers count from 1 towards the caller and from 0 in the stages.
#include "PolyMeshArrangementTriangulatorWithFiliation.h"

#include <algorithm>
#include <array>
#include <memory>
#include <tuple>

#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMergedVertices.h"
#include "PolyMeshArrangementTriangulator.h"
#include "PolySortUnique.h"
#include "PolyStageTimer.h"
#include "QORExpRounding.h"
#include "QORIPolyMesh.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::MeshArrangement {

namespace {

using Segment = TriangulatorWithFiliation::Segment;
using Elements = std::vector<MeshElement32>;

void Require(bool fits) {
  if (!fits) ThrowExceptionHR(E_INVALIDARG);
}

/// The caller's mesh, groups and records, checked and in the form that the triangulator reads.
class Input {
 public:
  Input(const QORIPolyMesh& source, std::span<const int> groups) : _groups(groups) {
    const int nbVertices = source.GetMaxVertexIndex(), nbTriangles = source.GetMaxTriangleIndex();
    Require(std::max(nbVertices, nbTriangles) <= MeshElement32::MaxIndex &&
            std::ssize(groups) >= nbTriangles);
    mesh.points.resize(nbVertices);
    mesh.corners.assign(nbTriangles, {-1, -1, -1});
    mesh.multiplicities.assign(nbTriangles, {1, 0});
    for (int t = 0; t < nbTriangles; ++t)
      if (source.IsTriangle(t + 1)) ReadTriangle(source, t);
    _atVertex = IndexGraph::Build(nbTriangles, nbVertices, [this](int t, const auto& name) {
      if (Exists(t))
        for (int vertex : mesh.corners[t]) name(vertex);
    });
    groupMembers = IndexGraph::Build(nbTriangles, nbTriangles, [this](int t, const auto& name) {
      if (IsWanted(t)) name(_groups[t] - 1);
    });
  }

  std::vector<Contact> MakeContacts(std::span<const MeshIntersection64> points,
                                    std::span<const Segment> segments) const {
    std::vector<Contact> contacts;
    contacts.reserve(points.size() + segments.size());
    for (const MeshIntersection64& point : points) AddContact({point}, contacts);
    for (const auto& [from, to] : segments) AddContact({from, to}, contacts);
    return contacts;
  }

  /// The element of the mesh that holds a place on a triangle.
  MeshElement32 GetElement(int t, QORPolyIntersectionPoint where) const {
    if (where.GetKind(0) == QORPolyIntersectionPoint::Inside) return MeshElement32::Triangle(t + 1);
    if (where.GetKind(0) == QORPolyIntersectionPoint::Edge)
      return GetCanonicalEdge(mesh.GetEdge(t, where.GetNumber(0)));
    return MeshElement32::Vertex(mesh.corners[t][where.GetNumber(0)] + 1);
  }

  MeshAccess mesh;
  IndexGraph groupMembers;  ///< under the smallest of each group, which is the first

 private:
  bool Exists(int t) const { return t >= 0 && t < mesh.Size() && mesh.corners[t][0] >= 0; }
  bool IsWanted(int t) const { return Exists(t) && _groups[t] != 0; }

  void ReadTriangle(const QORIPolyMesh& source, int t) {
    ThrowIfFailed(source.GetTriangle(t + 1, mesh.corners[t].data()));
    for (int& vertex : mesh.corners[t]) {
      Require(vertex >= 1 && vertex <= std::ssize(mesh.points));
      QORMathPoint& position = mesh.points[vertex - 1];
      ThrowIfFailed(source.GetVertexPosition(vertex--, position));
      Require(position.IsFinite());
    }
    if (_groups[t] == 0 || _groups[t] == t + 1) return;
    Require(_groups[t] > 0 && Exists(_groups[t] - 1));  // only smaller ones exist so far
    const int smallest = _groups[t] - 1;
    Require(_groups[smallest] == _groups[t] && mesh.AreTrianglesCoplanar(smallest, t));
  }

  /// Returns a mask in which bit k says that the element lies on edge k of its triangle.
  static int EdgesOf(MeshElement32 element) {
    if (element.IsTriangle()) return 0;
    const int k = element.GetKind();
    Require(k < 3);
    return element.IsEdge() ? 1 << k : 1 << k | 1 << (k + 2) % 3;
  }

  void AddContact(std::initializer_list<MeshIntersection64> ends, std::vector<Contact>& contacts) const {
    Contact contact{ends.begin()->first.GetIndex() - 1, ends.begin()->second.GetIndex() - 1, 0, {}};
    Require(Exists(contact.first) && Exists(contact.second) && contact.first != contact.second);
    if (!IsWanted(contact.first) || !IsWanted(contact.second)) return;
    for (auto [first, second] : ends) {
      if (first.GetIndex() - 1 != contact.first) std::swap(first, second);
      Require(first.GetIndex() - 1 == contact.first && second.GetIndex() - 1 == contact.second);
      const QORPolyIntersectionPoint point{static_cast<std::uint8_t>(EdgesOf(first) | EdgesOf(second) << 3)};
      if (contact.count == 0 || point != contact.points[0]) contact.points[contact.count++] = point;
    }
    Require(IsTrue(contact));
    contacts.push_back(contact);
  }

  /// Returns true if the contact is the intersection of its triangles, or a corner or a side of that. A point
  /// that is not where its record says would lead the planar graph astray.
  bool IsTrue(const Contact& contact) const {
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    const auto found = mesh.Intersect(contact.first, contact.second, intersector);
    for (int i = 0; i < contact.count; ++i)
      if (std::ranges::find(found, contact.points[i]) == found.end()) return false;
    return contact.count == 1 || found.size() == 2 || (contact.points[0].code & contact.points[1].code) != 0;
  }

  MeshElement32 GetCanonicalEdge(BarSupport edge) const {
    const std::span<const int> atA = _atVertex[edge.a], atB = _atVertex[edge.b];
    for (int t : atA.size() < atB.size() ? atA : atB)
      for (int k = 0; k < 3; ++k)
        if (mesh.GetEdge(t, k) == edge) return MeshElement32::Edge(t + 1, k);
    ThrowExceptionHR(E_FAIL);
  }

  std::span<const int> _groups;
  IndexGraph _atVertex;
};

/// What a group was cut into. Vertices are places in its own keys.
struct CutGroup {
  std::vector<Piece> pieces;
  std::vector<Triangulator::Place> places;
  std::vector<VertexKey> keys;
  std::size_t firstKey = 0;  ///< among those of all groups
};

std::vector<CutGroup> CutGroups(const Input& input, const ContactGraph& contacts, ThreadMode mode) {
  const auto needsTriangulation = [&](int t) {
    const std::size_t size = input.groupMembers[t].size();
    return size > 1 || (size == 1 && !contacts.GetContacts(t).empty());
  };
  const std::vector<int> smallest = Select(input.mesh.Size(), mode, needsTriangulation);
  std::vector<CutGroup> groups(smallest.size());
  const Seams none;
  std::vector<std::unique_ptr<Triangulator>> triangulators(GetNbThreadsForCPUIntensiveUsage());
  const auto cut = [&](std::size_t i, unsigned thread) {
    const QORExpRounding nearest;  // the shapes of the new triangles hang on rounded positions
    auto& triangulator = triangulators[thread];
    if (!triangulator) triangulator = std::make_unique<Triangulator>(input.mesh, contacts, none);
    triangulator->TriangulateGroup(input.groupMembers[smallest[i]]);
    triangulator->CollectWithPlaces(groups[i].pieces, groups[i].places, groups[i].keys);
  };

  // A few thousand long triangles in disorder cut each other into more pieces than fit into memory. Some of
  // the groups, all over the mesh, tell beforehand.
  constexpr std::size_t NbSamples = 8, OrderlyPieces = 1000, MostPieces = 20'000'000;
  const std::size_t step = groups.size() / NbSamples;
  const auto isSample = [&](std::size_t i) { return step > 1 && i % step == 0 && i / step < NbSamples; };
  if (step > 1) {
    ForEachRange(
        NbSamples, 1, [&](std::size_t i, std::size_t, unsigned thread) { cut(i * step, thread); }, mode);
    // A single group with many pieces, as in a large flat face, says nothing of the others. And a mesh of
    // millions of triangles may have a few pieces of each.
    std::array<std::size_t, NbSamples> nbPieces;
    for (std::size_t i = 0; i < NbSamples; ++i) nbPieces[i] = groups[i * step].pieces.size();
    std::sort(nbPieces.begin(), nbPieces.end());
    const std::size_t usual = nbPieces[NbSamples / 2];
    if (usual > OrderlyPieces && usual * groups.size() > MostPieces) ThrowExceptionHR(E_OUTOFMEMORY);
  }
  ForEachRange(
      groups.size(), 1,
      [&](std::size_t i, std::size_t, unsigned thread) {
        if (!isSample(i)) cut(i, thread);
      },
      mode);
  return groups;
}

MergedVertices MergeVertices(const MeshAccess& mesh, std::vector<CutGroup>& groups, ThreadMode mode) {
  std::vector<VertexKey> keys;
  for (CutGroup& group : groups) {
    group.firstKey = keys.size();
    keys.insert(keys.end(), group.keys.begin(), group.keys.end());
  }
  return MergedVertices(mesh, std::move(keys), mode);
}

/// Gathers for each merged vertex the elements of the mesh on which it lies.
std::vector<Elements> GatherFiliations(const Input& input, const std::vector<CutGroup>& groups,
                                       const MergedVertices& vertices, ThreadMode mode) {
  std::vector<Elements> filiations(vertices.keys.size());
  for (const CutGroup& group : groups)
    for (const auto& [key, triangle, where] : group.places)
      filiations[vertices.numbers[group.firstKey + key]].push_back(input.GetElement(triangle, where));
  ForEachIndex(filiations.size(), mode, [&](int vertex) {
    Elements& elements = filiations[vertex];
    SortUnique(elements);
  });
  return filiations;
}

/// Returns the number by which the caller will know each merged vertex.
std::vector<int> RenumberNewVertices(const std::vector<VertexKey>& keys,
                                     const std::vector<Elements>& filiations, int lastInputVertex) {
  std::vector<int> ids(keys.size()), order;
  for (int vertex = 0; vertex < std::ssize(keys); ++vertex)
    if (keys[vertex].kind == VertexKey::Input)
      ids[vertex] = keys[vertex].elements[0] + 1;
    else
      order.push_back(vertex);
  std::sort(order.begin(), order.end(), [&](int a, int b) {
    if (filiations[a].size() != filiations[b].size()) return filiations[a].size() < filiations[b].size();
    return std::tie(filiations[a], keys[a]) < std::tie(filiations[b], keys[b]);
  });
  for (int vertex : order) ids[vertex] = ++lastInputVertex;
  return ids;
}

}  // namespace

void TriangulatorWithFiliation::Triangulate(std::ostream* timing) {
  const StageTimer timer("QORPolyMeshArrangement::Triangulate", timing);
  const Input input(_mesh, _groups);
  std::vector<CutGroup> groups =
      CutGroups(input, ContactGraph(input.MakeContacts(_points, _segments), input.mesh.Size()), _mode);
  const MergedVertices vertices = MergeVertices(input.mesh, groups, _mode);
  std::vector<Elements> filiations = GatherFiliations(input, groups, vertices, _mode);
  _lastInputVertex = static_cast<int>(input.mesh.points.size());
  const std::vector<int> ids = RenumberNewVertices(vertices.keys, filiations, _lastInputVertex);

  _newPoints.assign(std::ranges::count_if(ids, [this](int id) { return id > _lastInputVertex; }), nullptr);
  _filiations.assign(GetLastVertexId(), {});
  ForEachIndex(ids.size(), _mode, [&](int vertex) {
    _filiations[ids[vertex] - 1] = std::move(filiations[vertex]);
    if (ids[vertex] > _lastInputVertex)
      _newPoints[ids[vertex] - _lastInputVertex - 1] = CreatePoint(input.mesh, vertices.keys[vertex]);
  });

  _records.assign(input.mesh.Size(), {});
  ForEachIndex(groups.size(), _mode, [&](int i) {
    for (Piece piece : groups[i].pieces) {
      for (int& corner : piece.corners) corner = ids[vertices.numbers[groups[i].firstKey + corner]];
      _records[piece.origin].push_back({piece.corners, piece.multiplicity});
    }
  });
}

auto TriangulatorWithFiliation::GetRecords(int triangle) const -> std::span<const Record> {
  if (triangle < 1 || triangle > GetNbInputTriangles()) ThrowExceptionHR(E_FAIL);
  return _records[triangle - 1];
}

const zul::SharedPtr<Exact::Point>& TriangulatorWithFiliation::GetNewVertexPoint(int vertex) const {
  if (vertex <= _lastInputVertex || vertex > GetLastVertexId()) ThrowExceptionHR(E_FAIL);
  return _newPoints[vertex - _lastInputVertex - 1];
}

auto TriangulatorWithFiliation::GetVertexFiliation(int vertex) const -> Filiation {
  if (vertex < 1 || vertex > GetLastVertexId() || _filiations[vertex - 1].empty()) ThrowExceptionHR(E_FAIL);
  return _filiations[vertex - 1];
}

void TriangulatorWithFiliation::ForEachVertexFiliation(
    const std::function<void(int, Filiation)>& visit) const {
  for (int vertex = 1; vertex <= GetLastVertexId(); ++vertex)
    if (!_filiations[vertex - 1].empty()) visit(vertex, _filiations[vertex - 1]);
}

}  // namespace Poly::MeshArrangement

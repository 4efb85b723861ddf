#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyMap.h"
#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementCoordinateInterface.h"
#include "PolyMeshArrangementPiece.h"
#include "PolyMeshArrangementSeams.h"
#include "PolyMeshArrangementTriangulateObserver.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonOverlayOptions2D.h"

namespace Poly::MeshArrangement {

/// Cuts one triangle after the other along its contacts: it draws them into a planar graph, lets that find
/// the crossings and faces, and triangulates these. One object for each thread; they share nothing that
/// changes.
///
/// There are two ways with triangles that overlap in one plane. Cut one by one, with their overlaps among the
/// contacts, they have the same faces where they overlap, because these depend on nothing but where others
/// meet them: such faces belong to the triangle that owns the overlap, which adds up the multiplicities, and
/// the others leave them out. Cut as a group, they are all drawn into one graph.
class Triangulator {
 public:
  Triangulator(const MeshAccess& mesh, const ContactGraph& contacts, const Seams& seams);

  /// Failures are thrown as ExceptionHR.
  void TriangulateTriangle(int triangle) { TriangulateGroup({&triangle, 1}); }
  /// The same for a triangle whose contacts the graph does not hold: these are all of them.
  void TriangulateTriangle(int triangle, std::span<const Contact> contacts);
  /// Triangles of one plane. Each adds its multiplicity to the faces on it, however it turns.
  void TriangulateGroup(std::span<const int> members);

  /// Appends the faces of the last triangle. A corner is an input point, or ~i for the key `keys[i]`.
  void Collect(std::vector<Piece>& pieces, std::vector<VertexKey>& keys);

  /// A vertex on a triangle.
  struct Place {
    int key;
    int triangle;
    QORPolyIntersectionPoint where;  ///< on side 0
  };
  /// Appends the faces and the vertices on each member of the last group; where members overlap, each gets
  /// them. Here all vertices are told by their places in `keys`.
  void CollectWithPlaces(std::vector<Piece>& pieces, std::vector<Place>& places,
                         std::vector<VertexKey>& keys);

 private:
  struct Outline {
    int triangle;
    std::array<int, 3> corners;  ///< vertices of the graph
    int turn;
  };
  struct ByKey {
    static bool Equal(const VertexKey& a, const VertexKey& b) { return a == b; }
    static std::size_t Hash(const VertexKey& key) { return key.GetHash(); }
  };
  class MemberWalk;

  QORPolyVertex2D* AddKeyVertex(const VertexKey& key);
  void AddBar(QORPolyVertex2D* from, QORPolyVertex2D* to, BarSupport support, WindingPair multiplicity = {},
              int cover = 0);
  void AddOutline(int triangle);
  void Start(std::span<const int> members);
  void AddConstraints(int triangle, const Contact& contact);
  void AddKnotsOfSeams(int triangle);
  void AddOverlap(int triangle, const Contact& contact, std::span<QORPolyVertex2D* const> corners);
  void AddKnots(int triangle, std::span<const Seams::Knot> knots);
  void FindFaces();
  void MarkHoles();
  void MarkCoveredFaces();

  /// The place of a vertex's key in `keys`, where it is put once for each graph.
  int VertexIdOf(int vertex, std::vector<VertexKey>& keys);
  static Piece MakePiece(const QORPolyFace2D& face, const Outline& outline);

  const MeshAccess& _mesh;
  const ContactGraph& _contacts;
  const Seams& _seams;
  QORPolyPolygon2D _polygon;
  CoordinateInterface _coordinates;
  TriangulateObserver _observer;
  QORPolyExactArithmetic _arithmetic;
  QORPolyPolygonOverlayOptions2D _options;

  Map<VertexKey, QORPolyVertex2D*, ByKey> _vertices;
  std::vector<Outline> _outlines;
  std::vector<std::pair<int, int>> _seamsMet;  ///< triangle and edge
  std::vector<QORPolyFace2D*> _faces;
  std::vector<int> _ids;  ///< by vertex; -1: its key was not handed out yet
};

}  // namespace Poly::MeshArrangement

#pragma once

#include <map>

#include "PolyMap.h"
#include "PolyMeshArrangementTriangulatorWithFiliation.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayTriangleJumps.h"
#include "PolySmallVector.h"
#include "QORPolyCellPoint.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORRawColl.h"

/// Takes the ids of an arrangement to cells and vertices of the overlay, and rebuilds the overlay from them.
///
/// An id has at most one image inside each face, so places of one face that coincide become one vertex. On
/// edges and body vertices every place is an image of its own. The constructor only reads the overlay; then
/// come `Subdivide` and `MergeImages`. Failures are thrown as ExceptionHR.
class QORPolyOverlayExactConformity::IdToCV {
 public:
  using Triangulator = Poly::MeshArrangement::TriangulatorWithFiliation;

  IdToCV(QORPolyBodyOverlay& overlay, const QORPolyOverlayPermanentMesh& mesh,
         const Triangulator& triangulator, const std::vector<std::shared_ptr<Observer>>& observers);

  /// Gives every image its vertex, and replaces the cut triangles by their pieces.
  void Subdivide();
  /// Ties the tips of each id, and then the bars and triangles between them.
  void MergeImages();

 private:
  struct Image {
    QORPolyOverlayCell* cell = nullptr;
    int vertex = 0;  ///< 0 in a face until the vertex is made
  };
  /// Where an id lies inside a bar or a triangle of a face.
  struct FacePlace {
    int id;
    QORPolyOverlayFace* face;
    QORPolyCellPoint point;
  };
  struct CutTriangle {
    QORPolyOverlayFace* face;
    int triangle;
    int meshTriangle;
    int sign;  ///< -1 when the two turn against each other
  };
  /// A side of a face's triangle that lies on an edge, and an id inside it.
  using BorderKey = std::pair<PolyOverlay::Bar, int>;

  bool IsNew(int id) const { return id >= _firstNewId; }
  const QORMathPoint& GetPosition(int id) const { return _positions[id]; }
  Image* FindImage(int id, const QORPolyOverlayFace* face);
  template <class Event, class... Arguments>
  void Tell(Event event, const Arguments&... arguments) const {
    for (const auto& observer : _observers) ((*observer).*event)(arguments...);
  }

  void RegisterElement(int id, Poly::MeshElement32 element);
  void Register(int id, QORPolyOverlayCell* cell, int vertex);
  void RegisterOnBar(int id, QORPolyOverlayCell* cell, int a, int b);
  void RegisterInTriangle(int id, QORPolyOverlayFace* face, int triangle);
  QORPolyCellPoint LocateOnBar(int id, const QORPolyOverlayCell* cell, int a, int b) const;

  std::vector<CutTriangle> CollectCutTriangles() const;
  void SortAlongBar(const QORPolyOverlayEdge* edge, int a, int b, std::vector<int>& ids) const;
  void SplitEdgeBar(const PolyOverlay::Bar& bar, std::vector<int>& ids);
  void AddFaceVertex(const FacePlace& place);
  void SetExactPoint(int id, QORPolyOverlayFace* face, int vertex) const;
  int GetFaceVertex(const CutTriangle& cut, const int corners[3], const int cornerIds[3], int id);
  bool ReplaceTriangle(const CutTriangle& cut);
  int AddPiece(const CutTriangle& cut, const int vertices[3], const PolyOverlay::OperandJumps& jumps);

  QORPolyBodyOverlay& _overlay;
  const QORPolyOverlayPermanentMesh& _mesh;
  const Triangulator& _triangulator;
  const std::vector<std::shared_ptr<Observer>>& _observers;
  int _firstNewId;
  std::vector<QORMathPoint> _positions;              ///< by id; rounded for a new one
  std::vector<Poly::SmallVector<Image, 2>> _images;  ///< by id
  std::vector<int> _idOfVertex;        ///< by vertex of the mesh: the smallest one at its position
  std::vector<FacePlace> _facePlaces;  ///< by ascending id
  PolyOverlay::KeySet<PolyOverlay::Bar> _barsToSplit;
  std::map<PolyOverlay::Bar, std::vector<int>> _idsOnEdgeBars;
  Poly::Map<BorderKey, int> _borderVertices;
  QORRawCollint _around;  ///< scratch
};

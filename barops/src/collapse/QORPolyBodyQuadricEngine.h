#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "QORIPolyCurveObserver.h"
#include "QORIPolyMeshObserver.h"
#include "QORPolyBody.h"

/// Keeps an error quadric for each point of a body: the sum of those of the triangles around it, and of
/// planes that stand upright on the borders of faces. When points merge, the survivor gets the sum of both,
/// so it remembers the shape that the body had at first.
class QORPolyBodyQuadricEngine {
 public:
  /// In the blocks of QORPolyQMSolver.
  struct Quadric {
    std::array<double, 10> position{};
    std::array<double, 9> data{}, cross{};  ///< for the normals
  };

  /// Listens to the body's editable meshes and to its edges, as long as it lives.
  explicit QORPolyBodyQuadricEngine(QORPolyBody& body);
  ~QORPolyBodyQuadricEngine();
  QORPolyBodyQuadricEngine(const QORPolyBodyQuadricEngine&) = delete;
  QORPolyBodyQuadricEngine& operator=(const QORPolyBodyQuadricEngine&) = delete;

  /// Whether all faces had normals at first.
  bool HasNormals() const { return _hasNormals; }
  /// That of a vertex of a face's mesh. One that is met for the first time gets that of its triangles.
  Quadric Get(const QORPolyFace& face, int vertex);
  /// Changes whenever a point of the body moves or merges.
  unsigned GetVersion() const { return _version; }

 private:
  class SurfaceObserver;
  class CurveObserver;

  /// A point in the lowest cell that has it; a body vertex has the number 0.
  struct Point {
    QORPolyCell* cell;
    int number;
  };
  static Point Locate(const QORPolyFace& face, int vertex);

  /// Where the index of the point's record is kept; it is 0 while there is none.
  int& IndexOf(const Point& point);
  int NewRecord();
  /// The index of the point's record, which is computed if there is none.
  int Read(const Point& point);
  Quadric GetRecord(int index) const;
  void AddToRecord(int index, const Quadric& quadric);
  /// What the triangle adds to each of its corners. Returns false for a triangle without area.
  bool Compute(const QORIPolyMesh& mesh, const QORIPolySurfaceVertexNormalLayer* normals, int triangle,
               Quadric quadrics[3]) const;
  void AddTrianglesAround(const QORPolyFace& face, int vertex, int index);

  void Merge(const Point& kept, const Point& removed);
  void Remove(const Point& point) { IndexOf(point) = 0; }

  zul::SharedPtr<QORPolyBody> _body;
  bool _hasNormals;
  unsigned _version = 0;
  std::unordered_map<const QORPolyCell*, std::vector<int>> _indices;  ///< by cell and number
  std::vector<std::array<double, 10>> _positions;                     ///< record i at i-1
  std::vector<std::array<std::array<double, 9>, 2>> _normalParts;     ///< likewise; empty without normals
  std::vector<zul::SharedPtr<SurfaceObserver>> _surfaceObservers;
  std::vector<zul::SharedPtr<CurveObserver>> _curveObservers;
};

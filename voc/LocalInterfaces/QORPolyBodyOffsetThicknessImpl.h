#pragma once

#include <array>
#include <unordered_map>

#include "NormalSum.h"
#include "QORPolyBodyThicknessOperator.h"
#include "QORPolySurfaceVertexLine.h"

class QORPolyCellPoint;

/// Offsets a body or gives it a thickness, cell by cell; one object serves one run.
///
/// The operand is copied into the *work body*, which is cleaned, gets the edges that it lacks, and never
/// moves. One or two copies of that, the *sheets*, are put into the *moving body*; all three number the
/// vertices and triangles of a face alike. The sheets' points move, and border faces close the gap between
/// them. Only when that is done is the moving body copied into the result, and then the observers hear where
/// its cells come from.
/// Stages throw `Poly::ExceptionHR`.
class QORPolyBodyOffsetThicknessImpl {
 public:
  using AdvancedGeoObserver = QORPolyBodyThicknessOperator::AdvancedGeoObserver;

  void SetOutputBody(QORPolyBody* body) { _result = body; }
  void SetOffsetValue(double offset) { _distances = {offset, 0}, _nbSheets = 1; }
  void SetThicknessValues(double first, double second) { _distances = {first, second}, _nbSheets = 2; }
  void SetHeterogeneousMode(bool heterogeneous) { _heterogeneous = heterogeneous; }
  void SetVolumeThickness(int side, double thickness) {
    _volumeSide = side, _volumeThickness = thickness, _heterogeneous = true;
  }
  void SetOrthogonalBorderShift(bool shift) { _borderShift = shift; }
  void CleanInvalidityInput(bool clean) { _cleanInput = clean; }

  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation,
              QORPolyBodyUnaryObserver* observer, AdvancedGeoObserver* advancedObserver);
  zul::SharedPtr<QORPolyBody> GetResult() const { return _result; }

 private:
  /// The copies of one cell on both sheets; the second is null in an offset.
  template <class Cell>
  using Pair = std::array<Cell*, 2>;

  /// What is known about a face of the work body.
  struct WorkFace {
    QORPolyFace* face = nullptr;
    Pair<QORPolyFace> copies{};
    std::vector<int> inputVertices, inputTriangles;  ///< of number i at i-1
    bool isReversed = false;                         ///< it was turned over, to face out of its only volume
    std::vector<Poly::Offsets::NormalSum> sums;      ///< of its triangles, by vertex
    zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> normals;  ///< may be null
  };
  /// A vertex of the mesh of a work face, and of its copies.
  struct Place {
    WorkFace* face;
    int vertex;
  };
  /// What one face says about a point.
  struct NormalRecord {
    bool isSingleVolume;
    QORMathVector normal;
    double weight;
  };
  /// A face of the work body and its line along an edge.
  struct OrbitEntry {
    WorkFace* face;
    const QORIPolySurfaceVertexLine* line;
  };
  /// A border face has two triangles for each bar of its edge.
  struct BorderFace {
    struct Quad {
      int curveVertex;  ///< of the work edge, where the bar starts
      int triangle;     ///< of the work face, on the bar
      bool isCutFromFirstSheet;
    };
    QORPolyFace* face;
    QORPolyEdge* workEdge;
    WorkFace* workFace;
    int orientation;
    std::vector<Quad> quads;
  };

  // ---- the road, the input and the sheets: QORPolyBodyOffsetThicknessImpl.cpp ----
  HRESULT Build(const QORMathTransformation* transformation);
  void PrepareInput();
  void DeleteInvalidCells();
  void BuildSheets();
  void CopySheet(int sheet);
  static void FlipFace(QORPolyFace& face);
  HRESULT SetDomainDimension();
  /// Of a face of the work body or of a sheet.
  WorkFace& GetWorkFace(const QORPolyFace* face);
  static const QORIPolySurfaceVertexLine& GetLine(QORIPolyCurve* curve);
  static QORMathPoint GetPosition(const QORPolyFace& face, int vertex);

  // ---- edges and vertices of the heterogeneous mode: SheetEdges.cpp ----
  void RebuildEdgesAndVertices();
  void RebuildEdgeOrbit(QORPolyEdge& edge, std::span<const QORPolyEdge::Use> orbit);
  void RebuildIsolatedVertex(const QORPolyVertex& vertex);
  /// One edge on each sheet, for one face or two.
  void MakeSharedEdge(QORPolyEdge& workEdge, std::span<const OrbitEntry> entries);
  /// The one vertex that lies at all these places of a sheet from now on.
  QORPolyVertex* GetOrCreateSharedSideVertex(std::span<const Place> places, int sheet);
  /// Null where the work body has none.
  QORPolyVertex* FindWorkVertex(const QORPolyVertex& vertex);

  // ---- moving the points: SheetPoints.cpp ----
  static NormalRecord ComputeFaceVertexRecord(const Place& place, Poly::Offsets::NormalSum& sum);
  void DisplaceVertices();
  void DisplaceEdgePoints();
  void DisplaceFacePoints();
  /// Moves the point that lies at these places. It is a vertex of the first sheet, or the vertex `index` of
  /// the curve of one of its edges, or, without a cell, lies inside a face.
  void DisplacePoint(std::span<const Place> places, QORPolyCell* cell, int index);
  QORMathVector ComputeBorderShift(const QORPolyVertex& vertex, const QORMathVector& normal);
  QORMathVector ComputeBorderShift(const QORPolyEdge& edge, int index, const QORMathVector& normal);

  // ---- closing the gap between the sheets: BorderFaces.cpp ----
  void BuildBorderFaces();
  void BuildBorderFace(const Pair<QORPolyEdge>& edges, const Pair<QORPolyFace>& faces,
                       const Pair<QORIPolyCurve>& curves);
  /// +1: the line runs along the one triangle on its first bar, -1: against it, 0: there is no such one.
  static int GetBorderOrientation(const QORIPolySurfaceVertexLine& line);
  void AddCapEdge(const Pair<QORPolyVertex>& vertices, QORPolyFace& face, const std::array<int, 2>& ends);
  static void SmoothCapEdgeNormals(const QORPolyEdge& edge);

  // ---- telling the observers: SheetFiliation.cpp ----
  void ReportFiliation(bool isMirrored);
  void ReportVertex(QORPolyVertex& vertex);
  void ReportEdge(QORPolyEdge& edge);
  void ReportSheetFace(const WorkFace& face, int sheet);
  void ReportBorderFace(const BorderFace& border, bool isMirrored);
  /// The operand's cell for one of the work body; for an edge or vertex that it lacks, the face that it lies
  /// on.
  QORPolyCell* GetOriginCell(QORPolyCell* workCell) const;
  /// The lowest cell of the operand that has the point, and its number there.
  QORPolyCellPoint GetOriginPoint(const WorkFace& face, int vertex) const;
  /// The result's copy of a cell of the moving body.
  template <class Cell>
  static Cell* GetResultCell(const Cell& cell, std::span<Cell* const> moving, std::span<Cell* const> result) {
    return result[result.size() - moving.size() + cell.GetIndex() - 1];
  }

  // Settings.
  zul::SharedPtr<QORPolyBody> _result;
  std::array<double, 2> _distances{};
  int _nbSheets = 0, _volumeSide = 0;
  double _volumeThickness = 0;
  bool _heterogeneous = false, _borderShift = false, _cleanInput = true;

  // Of the run.
  const QORPolyBody* _input = nullptr;
  QORPolyBodyUnaryObserver* _observer = nullptr;
  AdvancedGeoObserver* _advancedObserver = nullptr;
  zul::SharedPtr<QORPolyBody> _work, _moving;
  std::vector<WorkFace> _faces;  ///< in the order of the work body, and of each sheet in the moving body
  std::vector<Pair<QORPolyEdge>> _edgePairs;
  std::unordered_map<const QORPolyCell*, QORPolyCell*> _workCells;   ///< of the sheets' edges and vertices
  std::unordered_map<const QORPolyVertex*, QORPolyEdge*> _capEdges;  ///< by their vertex on the first sheet
  std::vector<BorderFace> _borderFaces;
  std::vector<NormalRecord> _records;  ///< of the point that is moving
};

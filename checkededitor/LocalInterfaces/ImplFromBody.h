#pragma once

#include <map>

#include "CheckedEditorImpl.h"
#include "PolyMap.h"

namespace Poly::CheckedEditor {

/// The back-end over a working copy of a body.
///
/// A handle has the number of a cell in its low half, and in its high half the number of a triangle or vertex
/// of a face, of a vertex of an edge's curve, or 0 for a body vertex. A point that several cells share is
/// named by the one of the lowest dimension. Cells are numbered from 1 as they are registered.
class ImplFromBody final : public Editor {
 public:
  ImplFromBody(QORPolyBody& body, const QORTolerance& tolerance, QORPolyBodyUnaryObserver* observer,
               QORPolyExactArithmetic::Mode mode);

  Place GetFaceAndIndex(Triangle triangle) const override;
  Triangle GetTriangle(const Place& place) const override { return MakeHandle(place.face, place.index); }
  void GetPointPlaces(Point point, std::vector<Place>& places) const override;
  Point GetFacePoint(const Place& place) const override;
  Point GetPoint(QORPolyCell& cell, int index) const override;
  HRESULT GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const override;
  IteratorPtr<Point> GetPointIterator() const override;
  Place GetWorkingTriangle(const Place& place) const override;

  std::unique_ptr<QPBCEFillHolesData> PrepareToFillHole(const std::vector<Point>& points) override;
  HRESULT FixTopologyAfterFillingLoop(QPBCEFillHolesData& data,
                                      const std::vector<std::vector<Point>>& loops) override;

 private:
  struct FillData;
  struct SeamBar;

  bool CanMerge(Point gone, Point kept) const override;
  void TakeOffEdge(Point point) override;

  /// Returns 0 for a cell that is not registered.
  std::uint64_t MakeHandle(const QORPolyCell* cell, int index) const;
  QORPolyCell* GetCell(std::uint64_t handle) const;
  void Register(QORPolyCell& cell);

  // The working copy.
  HRESULT MakeEditableBody(QORPolyBody& input, QORPolyBodyUnaryObserver* observer);
  HRESULT MakeEditableBodyWithVolumes(QORPolyBody& input, QORPolyBodyUnaryObserver* observer);
  HRESULT MakeFacesEditable(const QORPolyBody& input);

  // Holes between faces.
  std::vector<SeamBar> FindSeam(const FillData& data, const std::vector<Point>& loop) const;
  void DeleteBorderEdge(const SeamBar& bar);
  QORPolyVertex* GetVertexAt(const Place& place);
  QORPolyVertex* JoinSurfaceVertices(const Place& first, const Place& second);
  HRESULT JoinRun(std::span<const SeamBar> run);

  std::vector<QORPolyCell*> _cells;                    ///< number k at k - 1; null once the cell is deleted
  std::vector<std::uint32_t> _cellNumbers;             ///< by tag
  Poly::Map<const void*, QORPolyFace*> _workingFaces;  ///< by face of the input
  /// For faces that were parts of a larger mesh: the ascending former numbers of their triangles, by tag.
  std::map<unsigned, std::vector<int>> _formerTriangles;

  // While a hole is filled: the vertices that its points have got on the fill face.
  QORPolyFace* _fillFace = nullptr;
  std::map<Point, int> _copies;
  std::map<int, Point> _copiedPoints;
};

}  // namespace Poly::CheckedEditor

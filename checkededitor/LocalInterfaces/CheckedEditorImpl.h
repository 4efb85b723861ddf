#pragma once

#include <functional>
#include <set>
#include <span>

#include "CheckedEditorSpatialIndex.h"
#include "OpenBarCache.h"
#include "QORPolyBody.h"
#include "QORTolerance.h"

class QORMathPlane;

namespace Poly::CheckedEditor {

/// What is held while a hole is filled whose points lie on several faces. Destroying it takes back what was
/// prepared and not used.
struct QPBCEFillHolesData {
  virtual ~QPBCEFillHolesData() = default;
  QORPolyFace* fillFace = nullptr;  ///< gets all triangles of the hole
};

}  // namespace Poly::CheckedEditor

/// The checked editor proper. A back-end, over a mesh or over a body, makes the working copy and says where
/// the points and triangles of the handles lie; all questions and edits stand on that.
///
/// Edits come in two forms. Without a `count` an edit stands alone: it refuses clashes, and commits the
/// intersection cache. With one it is a step of something larger: it accepts clashes, tells how many the
/// triangle has or had, and leaves the cache's records pending.
///
/// Questions about a handle that names nothing answer E_FAIL, or give an empty list.
class QORPolyBodyCheckedEditor::Impl {
 public:
  using Point = Handle<0>;
  using Triangle = Handle<2>;
  using Place = Poly::CheckedEditor::Place;
  using Triple = Poly::CheckedEditor::Triple;
  using Positions = Poly::CheckedEditor::Positions;
  using TriangleRecord = Poly::CheckedEditor::TriangleRecord;
  using QPBCEFillHolesData = Poly::CheckedEditor::QPBCEFillHolesData;

  /// The rules of one flip or merge, and what came of it.
  struct OperationOptions {
    OperationOptions() = default;
    OperationOptions(bool intersections, bool unchanged, bool folding)
        : checkIntersections(intersections), acceptUnchanged(unchanged), checkFolding(folding) {}

    int intersectionChange = 0;      ///< out: clashes of the new triangles minus those of the old ones
    bool checkIntersections = true;  ///< without it any merge that can be made is kept; flips always check
    bool acceptUnchanged = true;     ///< the number of clashes may stay as it is
    bool checkFolding = true;        ///< the two triangles of a flip must not face away from each other
    /// Unless null, is asked once the observers have heard of the edit. If it answers false, the edit is
    /// taken back by removals and additions, of which they hear as well; the code is then S_FALSE.
    std::function<bool(std::span<const TriangleRecord> removed, std::span<const TriangleRecord> added)> judge;
  };

  /// The groups of `GetCobarsSorted`.
  enum CobarKind { OpenCobars = 1, ManifoldCobars = 2, NonManifoldCobars = 4 };

  Impl(QORPolyExactArithmetic::Mode mode, const QORTolerance& tolerance);
  virtual ~Impl();

  // ---- the back-end ----

  /// The face is null when the handle names none; the triangle need not exist.
  virtual Place GetFaceAndIndex(Triangle triangle) const = 0;
  virtual Triangle GetTriangle(const Place& place) const = 0;
  /// Empty for a point on no face.
  virtual void GetPointPlaces(Point point, std::vector<Place>& places) const = 0;
  /// Returns the one handle of the point at a vertex of a face's mesh.
  virtual Point GetFacePoint(const Place& place) const = 0;
  virtual Point GetPoint(QORPolyCell& cell, int index) const = 0;
  virtual HRESULT GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const = 0;
  virtual IteratorPtr<Point> GetPointIterator() const = 0;
  virtual IteratorPtr<Triangle> GetTriangleIterator() const;
  /// Returns the place in the working copy of a triangle of the input body or of the copy itself.
  virtual Place GetWorkingTriangle(const Place& place) const { return place; }

  /// Makes sure that one face has a place for every point of a hole. Null when there is nothing to prepare.
  virtual std::unique_ptr<QPBCEFillHolesData> PrepareToFillHole(const std::vector<Point>&) { return nullptr; }
  /// Joins the fill face to its neighbours along the loops that were filled. Their points may get new
  /// handles.
  virtual HRESULT FixTopologyAfterFillingLoop(QPBCEFillHolesData&, const std::vector<std::vector<Point>>&) {
    return S_OK;
  }

  // ---- members ----

  QORPolyBody* GetBody() const { return _body.get(); }
  const QORTolerance& GetTolerance() const { return _tolerance; }
  Poly::CheckedEditor::CheckedEditorSpatialIndex& GetSpatialIndex() { return _index; }

  void RegisterObserver(Observer& observer) { _observers.emplace_back(&observer); }
  void UnRegisterObserver(Observer& observer);
  /// Calls `tell(observer)` for each, in the order of their registration.
  template <class Tell>
  void TellObservers(const Tell& tell) const {
    const auto observers = _observers;  // one of them may unregister
    for (const auto& observer : observers) tell(*observer);
  }

  // ---- points and triangles ----

  std::size_t GetNbTriangles() const;
  /// Face by face, each in ascending number.
  std::vector<Triangle> GetTriangles() const;
  HRESULT GetPointPosition(Point point, QORMathPoint& position) const;
  HRESULT GetTriangleRecord(Triangle triangle, TriangleRecord& record) const;
  HRESULT GetTrianglePoints(Triangle triangle, Triple& points) const;
  HRESULT GetTrianglePositions(Triangle triangle, Positions& positions) const;
  /// A unit vector; E_FAIL for a triangle without area.
  HRESULT GetTriangleNormal(Triangle triangle, QORMathVector& normal) const;
  /// As long as twice the area.
  QORMathVector GetScaledNormal(Triangle triangle) const;
  /// In radians.
  double GetMinAngle(Triangle triangle) const;
  /// The three weights travel as x, y and z.
  QORMathPoint EvaluateBarycentricCoordinate(Triangle triangle, const QORMathPoint& weights) const;
  QORMathPoint2D ProjectPointOntoPlane(Point point, const QORMathPlane& plane) const;
  double GetBarLength(const Bar& bar) const;

  // ---- neighbours ----

  /// In ascending order.
  std::vector<Triangle> GetTriangleNeighbors(Point point) const;
  std::vector<Triangle> GetTriangleNbrsOfBar(const Bar& bar) const;
  std::vector<Point> GetPointNeighbors(Point point) const;
  /// The triangles around each of its points, with the triangle itself and with repeats.
  std::vector<Triangle> GetTriangleNeighbors(Triangle triangle) const;
  /// The other triangles on each of its bars.
  std::vector<Triangle> GetTriangleBarNeighbors(Triangle triangle) const;
  /// The first triangle on these points, whichever way it turns, or 0.
  Triangle GetTriangleFromPoints(const Triple& points) const;
  bool TriangleExists(const Triple& points) const { return GetTriangleFromPoints(points) != Triangle(); }
  /// The triangle's point opposite the bar.
  Point GetNonBarPoint(Triangle triangle, const Bar& bar) const;
  /// Returns 0 when they have none.
  static Point GetCommonPointOfBars(const Bar& a, const Bar& b);
  /// Adds the seed to the region, then ring by ring the neighbours by a point that `accept(triangle,
  /// neighbor, ring)` admits; the first ring is 0.
  void RegionGrowTriangles(Triangle seed, const std::function<bool(Triangle, Triangle, int)>& accept,
                           std::set<Triangle>& region) const;

  // ---- bars; a cobar is a bar as it lies in one triangle ----

  std::vector<Bar> GetTriangleBars(Triangle triangle, bool keepOrientation = false) const;
  /// The bars of all triangles, triangle by triangle, or sorted and each once.
  std::vector<Bar> ComputeBars(bool keepOrientation, bool distinct) const;
  std::vector<Bar> GetBars() const { return ComputeBars(false, true); }
  std::vector<Bar> GetCobars() const { return ComputeBars(true, false); }
  std::vector<Bar> GetCobars(const Bar& bar) const;
  /// The cobars of the kinds asked for, kind after kind and sorted by their bars. `ends` gets the size of the
  /// list after the open and after the manifold ones.
  std::vector<Bar> GetCobarsSorted(int kinds, std::size_t ends[2]) const;
  /// The bars that exactly one of the triangles has, normalised and ascending.
  std::vector<Bar> ComputeBoundary(const std::vector<Triangle>& triangles) const;
  /// The same for all triangles, without the cache.
  std::vector<Bar> FindOpenBars() const;
  /// In the same order; as cobars if `oriented`.
  std::vector<Bar> GetOpenBars(bool oriented);
  void CacheOpenBars(bool on);

  // ---- edits of which the observers do not hear ----

  HRESULT AddPoint(QORPolyFace& face, const QORMathPoint& position, Point& point);
  /// Without a face the triangle goes to the first that has all three points.
  HRESULT AddTriangle(const Triple& points, Triangle& triangle, int* count = nullptr,
                      QORPolyFace* face = nullptr);
  /// Without a count, a triangle that touches an edge or a vertex of the body stays.
  HRESULT RemoveTriangle(Triangle triangle, int* count = nullptr);
  void CommitCache() { _index.CommitIndex(); }

  // ---- edits of which they hear ----

  HRESULT AddTriangleNotifyObservers(const Triple& points, Triangle& triangle, int* count);
  HRESULT RemoveTriangleNotifyObservers(Triangle triangle);
  /// The count is that of all clashing pairs with a triangle around the point. The cache is committed either
  /// way.
  HRESULT SetPointPositionNotifyObservers(Point point, const QORMathPoint& position, int* count);
  HRESULT FlipBar(const Bar& bar, OperationOptions& options);
  HRESULT MergePoints(Point gone, Point kept, OperationOptions& options);
  HRESULT RemoveDuplicateMicroTopology();

  // ---- what an edit would do to the shape ----

  /// The distance between the lines of the two diagonals; the largest double when there are none.
  double GetFlipBarDeformation(const Bar& bar) const;
  /// How far `kept` lies from the planes of the triangles around `gone`, looking through slivers. Near a
  /// border, or among many slivers, it is the distance of the points.
  double GetMergePointsDeformation(Point gone, Point kept) const;
  /// Whether merging the ends would pinch or glue the surface.
  bool MergeChangesTopology(const Bar& bar) const;

 protected:
  /// Whether a point lies on an edge or a vertex of the body.
  bool IsShared(Point point) const;
  /// Whether the cells of the body can follow a merge.
  virtual bool CanMerge(Point /*gone*/, Point /*kept*/) const { return true; }
  /// Takes a point that a merge has left without triangles out of the lines of its edge, if it lies on one.
  virtual void TakeOffEdge(Point) {}

  zul::SharedPtr<QORPolyBody> _body;  ///< set by the back-end; all its meshes are editable

 private:
  /// The steps of a flip or merge so far.
  struct Replacement {
    std::vector<TriangleRecord> removed, added;
    int change = 0;  ///< of the number of clashes
  };

  /// Finds the face, unless the record names one, and the corners there.
  HRESULT ChooseCorners(TriangleRecord& record) const;
  Positions GetPositions(const TriangleRecord& record) const;
  /// Adds the triangle of the record's face and corners, and writes its handle there.
  HRESULT Add(TriangleRecord& record, int* count);
  HRESULT Remove(const TriangleRecord& record, int* count);
  HRESULT RemoveAlone(Triangle triangle, TriangleRecord& record);
  HRESULT SetPointPosition(Point point, const QORMathPoint& position, int* count);

  void RemoveStep(const TriangleRecord& record, Replacement& steps);
  HRESULT AddStep(TriangleRecord record, Replacement& steps);
  HRESULT UnremoveTriangle(TriangleRecord record);
  /// Puts everything back, rolls the cache back, and returns E_FAIL or the code of a step that fails.
  HRESULT Refuse(const Replacement& steps);
  void Tell(const Replacement& steps) const;
  /// Commits the cache, and returns S_FALSE when the judge of the options has had the edit taken back.
  HRESULT Keep(const Replacement& steps, const OperationOptions& options);

  HRESULT GetFlipRecords(const Bar& bar, TriangleRecord& first, TriangleRecord& second) const;
  /// 0.01 radians by default. Smaller angles tell more about the noise in the points than about the surface.
  double GetNoiseAngle() const;
  /// The bound on how far a flip may lower the dot product of the two normals.
  double GetMaxDotProductChange() const;
  HRESULT PlanMerge(Point gone, Point kept, std::vector<TriangleRecord>& removed,
                    std::vector<TriangleRecord>& added) const;
  /// Deletes the point that a merge has left without triangles, which a sound body must not have.
  void RetirePoint(Point point);
  bool CollectSupportPlanes(const std::vector<Triangle>& triangles, int depth, std::vector<Triangle>& visited,
                            std::vector<QORMathPlane>& planes) const;
  HRESULT RemoveDuplicateMicroTopology(QORPolyFace& face);

  const QORTolerance _tolerance;
  Poly::CheckedEditor::CheckedEditorSpatialIndex _index;
  std::vector<zul::SharedPtr<Observer>> _observers;
  bool _cachesOpenBars = true;
  Poly::CheckedEditor::OpenBarCache* _openBars = nullptr;  ///< one of the observers, once it is asked for
};

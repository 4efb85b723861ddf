#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "Answer.h"
#include "BuilderSettings.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterfWarningList.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORPolyTriangleIntersector.h"
#include "QORTolerance.h"

class QORIPolyInterfInputCoupleFilter;
class QORPolyInterfBVHDescent;

/// Turns what a descent meets into records. The descent announces each pair of trees, of bodies, of faces, of
/// leaves (surfaces) and of triangles, from the outside in, and obeys the answers. A builder belongs to one
/// thread and one run. Side 0 is the first object and side 1 the second.
class QORIPolyInterfBuilder {
 public:
  using Answer = Poly::Interferences::Answer;
  using Settings = Poly::Interferences::BuilderSettings;
  using Tree = QORPolyInterfDecoratedTree;
  using Body = QORPolyInterfDecoratedPolyBody;
  using Surface = QORPolyInterferenceDecoratedSurface;
  using Mesh = QORPolyInterferenceDecoratedMesh;
  using Canonic = QORPolyInterferenceDecoratedCanonic;
  using Triangle = QORPolyInterfDecoratedTriangle;
  using Segment = std::array<QORMathPoint, 2>;

  virtual ~QORIPolyInterfBuilder();
  QORIPolyInterfBuilder(const QORIPolyInterfBuilder&) = delete;
  QORIPolyInterfBuilder& operator=(const QORIPolyInterfBuilder&) = delete;

  // ---- for its owner ----

  /// The observers to tell and, where that is an operator, the filters to ask. May be null.
  virtual void SetInterferenceCallBacks(QORPolyInterferenceObservable* callbacks);
  /// The descent whose tolerances the builder sets.
  virtual void SetDescentToUpdate(QORPolyInterfBVHDescent* descent) { _descent = descent; }
  /// For a builder whose records and warnings another one takes over and announces.
  void KeepQuiet() { _isQuiet = true; }
  /// Both hand over what has been found since the last call; null for nothing.
  zul::SharedPtr<QORPolyInterferenceList> GetInterferences() { return std::move(_interferences); }
  zul::SharedPtr<QORPolyInterfWarningList> GetWarnings() { return std::move(_warnings); }
  /// Why it has answered `Stop`; S_OK when that was the caller's wish.
  HRESULT GetFailure() const { return _failure; }

  // ---- for the descent ----

  Answer ProcessDecoratedTrees(Tree& first, Tree& second);
  Answer ProcessDecoratedPolyBodies(Body& first, Body& second);
  virtual Answer ProcessBaseSurfaces(const QORPolyFace&, const QORPolyFace&) { return Answer::Enter; }
  virtual Answer ProcessSurfaces(Surface&, Surface&) { return Answer::Enter; }
  // Analytic surfaces that may meet each other or a triangle. No builder makes records of these.
  virtual Answer ProcessCanonicCanonic(Canonic&, Canonic&) { return Answer::Continue; }
  virtual Answer ProcessCanonicMesh(Canonic&, Triangle&) { return Answer::Continue; }
  virtual Answer ProcessMeshCanonic(Triangle&, Canonic&) { return Answer::Continue; }
  Answer ProcessTriangles(Triangle& first, Triangle& second) {
    return IsFilteredByCoupleFilters(first, second) ? Answer::Continue : DoProcessTriangles(first, second);
  }
  /// The same for a pair that the filters have let through.
  virtual Answer DoProcessTriangles(Triangle& first, Triangle& second) = 0;
  virtual Answer EndProcessSurfaces() { return Answer::Continue; }
  virtual Answer EndProcessPolyBodies() = 0;
  virtual Answer EndProcessInputs() = 0;

  /// The nodes above the bodies that the descent has met, and those of them that came near the other side.
  virtual void RegisterNode(const QORBVHNodeConst& node, int side);
  virtual void RegisterOverlappingNode(const QORBVHNodeConst& node, int side);

  /// Whether the descent is to announce the pairs of faces.
  virtual bool ProcessBaseSurfacesPair() const { return false; }
  /// Whether the vertices of a pair of triangles need their accurate normals.
  virtual bool ComputeAccurateNormals() const { return false; }
  /// Whether these are to come from clusters.
  virtual bool ComputeInterfNormals() const { return false; }
  virtual bool NeedsPermanentAccurateNormals() const { return false; }

 protected:
  /// The corners of two triangles in the world.
  struct TrianglePair {
    std::array<QORMathPoint, 3> corners[2];

    TrianglePair(const Triangle& first, const Triangle& second)
        : corners{first.mesh->GetCorners(first), second.mesh->GetCorners(second)} {}
  };
  /// Where two triangles are closest.
  struct Approach {
    double square;  ///< of the distance
    Segment points;
  };
  /// What the pairs of triangles in one contact have shown so far. All of it together makes a clash.
  struct OffsetFlags {
    static constexpr unsigned Meet = 1, All = 31;
    unsigned bits = 0;  ///< the other four: they still cross after each of the four offsets

    bool AreAllSet() const { return bits == All; }
  };

  QORIPolyInterfBuilder(const Settings& settings, const QORTolerance& tolerance);

  virtual Answer ProcessInputs(Tree& first, Tree& second) = 0;
  virtual Answer ProcessPolyBodies(Body& first, Body& second) = 0;

  /// Returns `Stop` when the run is to end with this record, else `Continue`.
  Answer AddInterference(std::unique_ptr<QORIPolyInterference> record);
  void AddWarning(const QORPolyInterferenceWarning& warning);
  void AddWarning(QORPolyInterferenceWarning::WarningType first,
                  QORPolyInterferenceWarning::WarningType second) {
    AddWarning({GetFirstInputId(), first, GetSecondInputId(), second});
  }
  Answer Fail(HRESULT code);

  int GetFirstInputId() const { return _trees[0]->GetInputId(); }
  int GetSecondInputId() const { return _trees[1]->GetInputId(); }
  /// A record of the two current objects with the current accuracies.
  template <class Record>
  std::unique_ptr<Record> NewRecord() const {
    return std::make_unique<Record>(GetFirstInputId(), GetSecondInputId(), _accuracies[0], _accuracies[1]);
  }
  /// Makes both accuracies at least the scaled epsilon, and returns their sum.
  double RaiseAccuracies();
  /// How far beyond their boxes the two current trees can touch.
  double GetContactMargin() const;

  /// Whether one of the current bodies has leaves without triangles, which the search kernels do not know.
  bool HasAnalyticFaces() const { return _bodies[0]->HasAnalyticFaces() || _bodies[1]->HasAnalyticFaces(); }
  bool HasCoupleFilters() const { return !_filters.empty(); }
  bool IsFilteredByCoupleFilters(Triangle& first, Triangle& second) const;
  bool HasTriangleObservers() const { return _callbacks && _callbacks->HasInterferenceObservers(); }

  /// Ends the inclusion test of the current bodies, with a warning where it is doubtful.
  QORPolyClashInterf::InclusionStatus IsInclusion();
  /// The same; but with complete inclusion the answer is only noted, for `GetCompleteInclusion`.
  QORPolyClashInterf::InclusionStatus NoteInclusion();
  /// What has been noted so far.
  bool IsInclusionFound() const { return _isInclusionFound; }
  bool IsNeitherInside() const { return _isNotInside[0] && _isNotInside[1]; }
  /// What all pairs of bodies of the two trees say together.
  QORPolyClashInterf::InclusionStatus GetCompleteInclusion(bool isClashFound) const;

  /// Returns true if the triangles meet; the segment is there when they cross along one.
  bool GetTriangleIntersectionSegment(const TrianglePair& pair, std::optional<Segment>& segment);
  /// None when the squared distance is above the threshold.
  static std::optional<Approach> FastTriangleContact(const TrianglePair& pair, double squareThreshold);
  static Segment GetClosestPoints(const TrianglePair& pair);
  /// Tests the pair with its corners pulled back along their accurate normals, by the accuracies of the
  /// bodies, and adds to `flags` what it shows; the contact is a clash once all are set. `square` is the
  /// squared distance of the two, where that has been measured.
  void IsOffsetTrianglePairClashing(Triangle& first, Triangle& second, std::optional<double> square,
                                    OffsetFlags& flags);

  /// Gives a clash record its way out, if that is asked for. With `contact`, touching counts as free. A
  /// failure leaves the record as it was.
  HRESULT ComputeDepthPenetration(QORPolyClashInterf& record, bool contact);
  /// Gives the record the positions of the current bodies.
  void SetPositions(QORPolyInterferenceImpl& record) const;
  /// The triangles that take part, by object, and the positions.
  void SetFullResult(QORPolyInterferenceImpl& record, const Poly::Set<const Triangle*> (&triangles)[2]) const;

  const Settings _settings;
  const QORTolerance _tolerance;
  QORPolyInterferenceObservable* _callbacks = nullptr;
  QORPolyInterfBVHDescent* _descent = nullptr;
  QORPolyInterfInclusionTester _tester;
  Tree* _trees[2] = {};
  Body* _bodies[2] = {};        ///< the last pair that was begun
  double _accuracies[2] = {};   ///< of these
  double _scaledEpsilon = 0.0;  ///< a length that is nothing beside the size of the trees

 private:
  /// Whether they cross along a segment that is longer than that.
  bool IsTrianglePairClashing(const TrianglePair& pair, double length);
  HRESULT RunPenetration(QORPolyClashInterf& record, Tree& first, Tree& second, bool contact);
  HRESULT ComputeRegionPenetration(QORPolyClashInterf& record, bool contact);

  std::vector<QORIPolyInterfInputCoupleFilter*> _filters;
  QORPolyTriangleIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  zul::SharedPtr<QORPolyInterferenceList> _interferences;
  zul::SharedPtr<QORPolyInterfWarningList> _warnings;
  bool _isQuiet = false, _hasStopped = false;
  HRESULT _failure = S_OK;

  // What is known of inclusions in the current pair of trees.
  Poly::Set<const QORBVHNodeConst*> _metNodes[2], _overlappingNodes[2];
  bool _isNotInside[2] = {}, _isInclusionFound = false;
};

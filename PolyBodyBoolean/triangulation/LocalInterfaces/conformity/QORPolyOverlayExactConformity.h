#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "QORSharedPtr.h"

class QORBVHNodeConst;
class QORBVHTree;
class QORPolyOverlayDebug;
class QORPolyOverlayPermanentMesh;
namespace Poly::Overlay {
struct NonTolerantContactInfo;
}

/// Makes an overlay conformal in one run, on exact points.
///
/// All triangles that cross or touch are cut by one exact arrangement. Every vertex of it becomes a vertex of
/// the faces and edges that hold it, its tips are tied permanently, and so are the bars and triangles that
/// then coincide. The faces keep the exact points of the new vertices beside the rounded positions; only on
/// the former is the overlay free of crossings. The operands must not have exact points yet. One object
/// serves one run.
class QORPolyOverlayExactConformity {
 public:
  /// Follows the vertices of the arrangement, which are told by *ids* from 1: first those that existed, then
  /// the new ones. An *image* of an id is a place in the overlay that stands for it.
  class Observer {
   public:
    virtual ~Observer() = default;

    virtual void ReactToNbIds(int /*count*/) {}
    /// The images of one id come between these two, before anything is cut.
    virtual void ReactToBeginId(int /*id*/) {}
    virtual void ReactToIdxFromVertex(const QORPolyOverlayCell&, int /*vertex*/) {}
    virtual void ReactToIdxFromBar(const QORPolyOverlayCell&, int /*a*/, int /*b*/) {}
    virtual void ReactToIdxFromTriangle(const QORPolyOverlayCell& /*face*/, int /*triangle*/) {}
    virtual void ReactToEndId() {}

    /// One of these two comes for each id at the end.
    virtual void ReactToMergedTips(int /*id*/, const PolyOverlay::KeySet<QORPolyOverlayTip*>&) {}
    virtual void ReactToSingleImage(int /*id*/, const QORPolyOverlayCell&, int /*vertex*/) {}

    /// A piece of a cut triangle was added to its face, or was there already and turns the same way (+1) or
    /// not.
    virtual void ReactToNewTriangle(const QORPolyOverlayCell& /*face*/, int /*triangle*/, int /*replaced*/,
                                    int /*orientation*/) {}
    virtual void ReactToReusedTriangle(const QORPolyOverlayCell& /*face*/, int /*triangle*/, int /*replaced*/,
                                       int /*orientation*/) {}
  };
  class IdToCV;

  /// The debug context may be null.
  explicit QORPolyOverlayExactConformity(QORPolyBodyOverlay& overlay,
                                         std::shared_ptr<QORPolyOverlayDebug> debug = nullptr)
      : _overlay(overlay), _debug(std::move(debug)) {}

  /// Gets the indices of two operands, from several threads at once; false leaves their triangles untested.
  void SetOperandFilter(std::function<bool(int, int)> filter) { _operandFilter = std::move(filter); }
  /// While this is on, triangles that overlap in one plane are cut only along the border of their common
  /// region, and so do not get the same pieces inside it.
  void SetCoplanarConstraintMode(bool on) { _cutsBordersOnly = on; }
  /// Gets all contacts before anything is cut, and may take some out. There the triangles stay crossed.
  void SetContactFilter(std::function<void(std::vector<Poly::Overlay::NonTolerantContactInfo>&)> filter) {
    _contactFilter = std::move(filter);
  }
  void AddObserver(const std::shared_ptr<Observer>& observer) {
    if (observer) _observers.push_back(observer);
  }

  /// Cuts every operand along every operand, also along itself. After a failure the overlay may be partly
  /// cut.
  HRESULT Run();
  /// Cuts the two operands along each other; E_FAIL when there are more or fewer. Trees over their faces that
  /// are null are built, and left with the caller.
  HRESULT Run(zul::SharedPtr<QORBVHTree>& first, zul::SharedPtr<QORBVHTree>& second);

 private:
  using Contacts = std::span<const Poly::Overlay::NonTolerantContactInfo>;

  HRESULT Run(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  void RunArrangement(Contacts contacts, const QORPolyOverlayPermanentMesh& mesh);

  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<QORPolyOverlayDebug> _debug;
  bool _cutsBordersOnly = false;
  std::function<bool(int, int)> _operandFilter = [](int, int) { return true; };
  std::function<void(std::vector<Poly::Overlay::NonTolerantContactInfo>&)> _contactFilter;  ///< may be empty
  std::vector<std::shared_ptr<Observer>> _observers;
};

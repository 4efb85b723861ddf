#pragma once

#include <array>
#include <memory>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyMap.h"
#include "PolyOverlayElementObserver.h"
#include "QORPolyOverlayClusterManager.h"

namespace Poly::Overlay {

/// Remembers which bars and triangles were one and the same, while cutting takes their permanent contacts
/// away.
///
/// A cluster is recorded at the moment when its first contact goes; until then the contacts themselves
/// answer. As long as the manager observes the overlay, a tip that is put on a member of a cluster is
/// repeated on the others.
class PermanentClusterManager : private PolyOverlay::ElementObserver {
 public:
  /// For each vertex j of a member: the vertex of the element that was asked about which coincides with it.
  using Mapping = std::array<int, 3>;
  struct Member {
    QORPolyOverlayElement* element;
    Mapping mapping;

    /// +1 if the member runs or turns as the element that was asked about, else -1.
    int GetOrientation() const;
  };

  /// The pointer to the manager of tip clusters is read at each use, and must outlive this object.
  PermanentClusterManager(QORPolyBodyOverlay& overlay,
                          const std::shared_ptr<QORPolyOverlayClusterManager>* tipClusters);
  PermanentClusterManager(const PermanentClusterManager&) = delete;
  PermanentClusterManager& operator=(const PermanentClusterManager&) = delete;
  ~PermanentClusterManager() override { StopObserving(); }

  /// What has been recorded stays.
  void StopObserving();
  /// The first failure of a repetition.
  HRESULT GetResult() const { return _result; }

  bool IsInPermanentCluster(QORPolyOverlayElement* element) const;
  /// Visits the other members of the cluster of a bar or a triangle, up to the first failure. S_FALSE for a
  /// tip.
  HRESULT IterateOnCluster(QORPolyOverlayElement* element,
                           FunctionRef<HRESULT(QORPolyOverlayElement*, const int* mapping)> visitor) const;
  /// Returns the members of the triangle's cluster, itself first.
  std::vector<Member> GetTriangleCluster(QORPolyOverlayTriangle* triangle) const;
  /// Fails, and writes nothing, unless b is in the cluster of a. For tips and for different kinds it does
  /// nothing.
  HRESULT GetMapping(QORPolyOverlayElement* a, QORPolyOverlayElement* b, int mapping[3]) const;
  /// Returns the tip that lies on `to` where the given one lies on `from`, or null.
  QORPolyOverlayTip* FindMappedTip(QORPolyOverlayTip* tip, QORPolyOverlayElement* from,
                                   QORPolyOverlayElement* to) const;

 private:
  void AddPoint(QORPolyOverlayPoint* point) override;
  void RemoveSegment(QORPolyOverlaySegment* segment) override;
  void RemovePatch(QORPolyOverlayPatch* patch) override;

  std::vector<Member> GetOtherMembers(QORPolyOverlayElement* element) const;
  void Record(const QORPolyOverlayContact* leaving);
  HRESULT Repeat(QORPolyOverlayTip* tip, QORPolyCopoint* place);
  HRESULT RepeatOnImplicitBar(QORPolyOverlayTip* tip, QORPolyCopoint* place, const Member& member);

  QORPolyBodyOverlay& _overlay;
  const std::shared_ptr<QORPolyOverlayClusterManager>* _tipClusters;
  std::vector<std::vector<Member>> _clusters;  ///< each mapped to the member from which it was recorded
  Map<unsigned, std::size_t> _clusterOf;       ///< by the serial number of a member
  bool _isBusy = false;                        ///< the copies are not repeated in their turn
  HRESULT _result = S_OK;
};

}  // namespace Poly::Overlay

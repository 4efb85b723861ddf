#pragma once

#include "PolyHWONormalGeoLayer.h"
#include "PolyHWOTolerantContactFilter.h"
#include "PolyOverlayContactOperator.h"

namespace Poly::HWO {

/// Enters the first tolerant contacts into an overlay whose triangles are parted into patches: first the
/// points between tips, then all others. Only triangles that the `TolerantContactFilter` takes for touching
/// get any. Each patch is searched against the larger ones, so the largest is never walked. One object serves
/// one run.
class OffsetFirstContactDetection {
 public:
  using ContactCallback = Poly::Overlay::TriangleContactOperator::ContactCallback;
  using DegenerateCallback = Poly::Overlay::TriangleContactOperator::DegenerateCallback;

  OffsetFirstContactDetection(QORPolyBodyOverlay& overlay, std::shared_ptr<const IPatchInfo> patches)
      : _overlay(overlay), _patches(std::move(patches)), _filter(overlay, _patches, {}) {}

  void SetOffsetSign(int sign) { _filter.SetOffsetSign(sign); }
  /// The callback gets each contact of two triangles, and has to register it. By default nothing happens.
  void SetContactCallback(const ContactCallback& callback) { _onContact = callback; }

  /// E_FAIL for the id of a patch that is out of range.
  HRESULT Run(double distance);

  DegenerateCallback onDegenerate = [](QORPolyBodyOverlay&, const PolyOverlay::Triangle&) { return S_OK; };
  bool skipsVertexProximity = false;  ///< see the contact detector
  bool excludesSameCell = false;      ///< two triangles of one face never touch

 private:
  HRESULT InitializePatchRecords();
  HRESULT InitiliazeNormalAndGeoLayer();
  HRESULT GetElementsInRangeAndBuildTipsKDTree();
  HRESULT AddTipContacts();
  HRESULT AddOtherContacts();
  int GetRank(const PolyOverlay::Triangle& triangle) const {
    return _ranks[_patches->GetPatchId({triangle.cellId, triangle.triangle}) + 1];
  }
  bool IsSearched(const PolyOverlay::Triangle& a, const PolyOverlay::Triangle& b) const;

  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<const IPatchInfo> _patches;
  TolerantContactFilter _filter;
  ContactCallback _onContact = [](PolyOverlay::ContactRecord&) { return S_OK; };
  double _distance = 0;
  /// The place of each patch by size; the triangles without a patch stand first in the list.
  std::vector<int> _ranks;
  std::vector<PolyOverlay::Triangle> _searchers;
  PolyOverlay::KeySet<PolyOverlay::Triangle> _trianglesInRange;
  PolyOverlay::KeySet<PolyOverlay::Tip> _tipsInRange;
};

}  // namespace Poly::HWO

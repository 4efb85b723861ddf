#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "PolyHWOPassTracking.h"
#include "PolyHWOTolerantContactFilter.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"

namespace Poly::HWO {

/// The first pass of the iterative builder for healing with the offset filter. It cuts along the contacts
/// between the tolerant patches, and then looks again where that has disturbed the triangles, until nothing
/// new turns up.
class OffsetFirstPassProcessor final : public QORPolyBodyOverlayIterativeBuilder::PassProcessor {
 public:
  OffsetFirstPassProcessor(QORPolyBodyOverlay& overlay, std::shared_ptr<const IPatchInfo> patches)
      : _overlay(overlay), _patches(std::move(patches)), _filter(overlay, {}, {}) {}

  /// May be called once.
  HRESULT Run(PolyOverlay::ContactCondition condition, Poly::Overlay::ElementsList& elements) override;

 private:
  using ElementsList = Poly::Overlay::ElementsList;

  HRESULT RunFirstOffsetTolerantPass(ElementsList& elements);
  HRESULT RunOtherOffsetTolerantPass(ElementsList& elements, bool& isDone);
  HRESULT UpdateFilter(ElementsList& elements);
  HRESULT InitFilterAndElementsToProcess(ElementsList& elements);
  HRESULT MergeCloseTips(ElementsList& elements);
  HRESULT GetContacts(ElementsList& elements);
  HRESULT AddContact(PolyOverlay::ContactRecord& contact);
  QORPolyOverlayTriangulatorN::Options GetTriangulatorOptions() const;
  HRESULT Triangulate(ElementsList& elements);
  HRESULT PostProcess(ElementsList& elements);
  bool IsInPlay(const PolyOverlay::Triangle& triangle) const;

  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<const IPatchInfo> _patches;  ///< until the end of the first pass
  PolyOverlay::ContactCondition _condition;    ///< always with a cluster manager
  TolerantContactFilter _filter;
  double _distance = 0;
  std::optional<PassTracker> _tracker;
  std::optional<ContactPolygonStore> _polygons;
  unsigned _pass = 0;
  std::int64_t _nbPoints = INT64_MAX;  ///< of the overlay, after the search of the last further pass
};

}  // namespace Poly::HWO

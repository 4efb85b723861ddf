#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <tuple>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORPolyBodyCellContactOptions;
class QORPolyCellContactTriangleOverlap;

namespace PolyOverlay {
struct ContactRecord;
}

namespace PolyOverlay::CellContact {

/// Makes the tips for places on bars and triangles, one for each place, however many there are on an element.
class TipMaker {
 public:
  explicit TipMaker(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Returns the tip at the place of a side, which is the support itself when that is a tip. Null after a
  /// failure.
  QORPolyOverlayTip* GetOrAddTip(const QORPolyCopoint& side);

 private:
  /// The number of the support, and the first two weights in steps.
  using Place = std::tuple<unsigned, std::int64_t, std::int64_t>;

  QORPolyOverlayTip* Find(const QORPolyCopoint& side) const;
  void Insert(const QORPolyCopoint& side, QORPolyOverlayTip* tip);

  QORPolyBodyOverlay& _overlay;
  std::map<Place, QORPolyOverlayTip*> _tips;
  std::set<unsigned> _knownSupports;
};

/// Takes the intersection of two triangles into the overlay, as points between tips, and tells the collector
/// which part of each triangle touches which cell.
class IntersectionReader {
 public:
  IntersectionReader(QORPolyBodyOverlay& overlay, const QORPolyBodyCellContactOptions& options,
                     QORPolyCellContactTriangleOverlap& collector)
      : _overlay(overlay), _options(options), _collector(collector), _tips(overlay) {}

  HRESULT Read(const ContactRecord& intersection);

 private:
  /// One of the two triangles. Bar k runs between the tips k and k+1.
  struct Side {
    QORPolyOverlayTriangle* triangle = nullptr;
    QORPolyOverlayTip* corners[3] = {};
    QORPolyOverlayBar* bars[3] = {};
    bool hasEdges = false;                         ///< a bar lies on an edge of the body
    QORPolyOverlayElement* common = nullptr;       ///< the smallest element that holds all points
    std::vector<QORPolyOverlayTip*> tips;          ///< by id, each once
    std::vector<QORPolyCopoint*> pointsOnBars[3];  ///< for the bars on edges
  };

  HRESULT SetTriangle(const ContactRecord& intersection, int side);
  void AddCopoint(QORPolyCopoint* copoint, Side& side) const;
  void AddContactsOfBars(int side);

  QORPolyBodyOverlay& _overlay;
  const QORPolyBodyCellContactOptions& _options;
  QORPolyCellContactTriangleOverlap& _collector;
  TipMaker _tips;
  Side _sides[2];
};

}  // namespace PolyOverlay::CellContact

#pragma once

#include "PolyMap.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBodyCellContactOperatorImpl.h"

namespace PolyOverlay::CellContact {

/// Cuts the faces of an overlay along the curves and borders of the contacts on them.
///
/// First the contacts become tips. Those that lie close together or close to a vertex of the mesh are merged,
/// so that no slivers arise. Then bars are laid between them, and the triangles are cut.
class ContactImprinter {
 public:
  using ContactMap = QORPolyBodyCellContactOperator::Impl::ContactMap;

  ContactImprinter(QORPolyBodyOverlay& overlay, ContactMap& contacts, double resolution)
      : _overlay(overlay),
        _contacts(contacts),
        _squareDistanceOnBars(MergingFactor * resolution),
        _distanceInTriangles(MergingFactor * resolution) {}

  /// Afterwards the contacts know where on the caller's bodies their merged points lie, and have no tips.
  HRESULT Run();
  /// The bars of the cut meshes that lie on borders and curves, with the numbers that the face gives to their
  /// ends.
  const KeySet<Bar>& GetBorders() const { return _borderBars; }

 private:
  /// Tips are merged within so many times the resolution in triangles, and within the root of that on bars.
  static constexpr double MergingFactor = 100;

  HRESULT KeepPoints();
  HRESULT RemoveOtherElements();
  void MergeTip(QORPolyOverlayTip* tip, QORPolyOverlayTip* into);
  void MergeTipsOnBar(QORPolyOverlayBar* bar);
  HRESULT MergeTipsInTriangle(QORPolyOverlayTriangle* triangle);
  QORPolyOverlayTip* GetReplacement(QORPolyOverlayTip* tip) const;
  void FixPoints();
  HRESULT AddBars(const OverlapContactGeo& side, QORPolyOverlayCell* cell);
  HRESULT Triangulate();
  HRESULT FindBorderBars();
  HRESULT AddBorderBars(const QORPolyOverlayFace& face, int start, int end);

  /// A stretch that shall part a face.
  struct Border {
    QORPolyOverlayFace* face;
    QORMathPoint ends[2];
  };

  QORPolyBodyOverlay& _overlay;
  ContactMap& _contacts;
  double _squareDistanceOnBars, _distanceInTriangles;  ///< within which tips are merged
  Marks _kept;
  Poly::Map<QORPolyOverlayTip*, QORPolyOverlayTip*> _replacements;
  std::vector<Border> _borders;
  KeySet<Bar> _borderBars;
};

/// Takes the winding numbers and the volumes on both sides of each face from the bodies as they were given.
HRESULT SetWNInfoFromInput(QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay::CellContact

#pragma once

#include "QORPolyOverlayContact.h"

/// One of the two sides of a contact. It lies on its support, and is once in that element's list for its
/// kind; of a single-sided contact only side 0 is.
class QORPolyOverlayCoelement {
 public:
  QORPolyOverlayContact* owner = nullptr;
  QORPolyOverlayCoelement* next = nullptr;      ///< null at the end of the support's list
  QORPolyOverlayCoelement* previous = nullptr;  ///< null at its head
  /// In a stored contact it changes only through QORPolyBodyOverlay::MoveSide.
  QORPolyOverlayElement* support = nullptr;

  QORPolyOverlayCoelement(const QORPolyOverlayCoelement&) = delete;
  QORPolyOverlayCoelement& operator=(const QORPolyOverlayCoelement&) = delete;

  /// The other side of the same contact.
  QORPolyOverlayCoelement* GetMate() const { return owner->GetOtherSide(this); }
  bool IsSecondSide() const { return owner->GetSide(0) != this; }
  bool IsPermanent() const { return owner->IsPermanent(); }
  /// True for the side of a point on a tip, and for the side of a segment on a bar whose ends lie on tips.
  bool IsConformal() const;

  /// Sets the support in a prototype. The side of a point forgets its weights, unless the support is a tip.
  void SetSupport(QORPolyOverlayElement* element);

  // The bare list operations, which leave the head of the list alone. The first two return the neighbour that
  // `anchor` had before; with a null anchor they only clear the links.
  QORPolyOverlayCoelement* LinkAfter(QORPolyOverlayCoelement* anchor);
  QORPolyOverlayCoelement* LinkBefore(QORPolyOverlayCoelement* anchor);
  void Unlink();

 protected:
  QORPolyOverlayCoelement() = default;
  ~QORPolyOverlayCoelement() = default;
};

#pragma once

#include "PolyOverlayContactClusters.h"
#include "PolyOverlayElementWalks.h"

/// Strings the bars of a conformal overlay together into chains, each cluster of coinciding bars once.
class QORPolyOverlayClusterBarConcatenator {
 public:
  /// Is told the chains.
  class Receiver {
   public:
    virtual ~Receiver() = default;
    /// Returns +1 if the chain through the bar shall run along it, -1 if against it, and 0 if it shall not be
    /// reported.
    virtual int GetDirection(QORPolyOverlayBar* bar) = 0;
    /// Returns true if a chain that has come to the tip may go on with the bar.
    virtual bool CanContinue(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) = 0;
    /// The next tip of the chain and the bar that leaves it. With the last tip comes the bar at which the
    /// chain stopped, or null.
    virtual void AddTipAndBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) = 0;
    virtual void EndChain() = 0;
  };

  explicit QORPolyOverlayClusterBarConcatenator(Receiver* receiver) : _receiver(receiver) {}

  /// `elementFilter` restricts the clusters of tips and bars, `barFilter` chooses the bars of the chains.
  HRESULT Run(const QORPolyBodyOverlay& overlay, PolyOverlay::ElementFilter elementFilter,
              PolyOverlay::BarFilter barFilter);

 private:
  Receiver* _receiver;
};

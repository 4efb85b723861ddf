#pragma once

#include <array>

#include "QORMathBox2D.h"
#include "QORResult.h"

class QORPoly2DRoutingConnector;
class QORZULProgressBar;

/// Draws connectors between ports on the sides of boxes in a plane. Everything is named by the caller's ids;
/// y grows upwards, so the top side of a box is the one at its largest y.
class QOR_EXPORT QORPoly2DRouting {
 public:
  enum BoxSide {
    Left = 0,    ///< at xmin
    Right = 1,   ///< at xmax
    Top = 2,     ///< at ymax
    Bottom = 3,  ///< at ymin
    AnySide = 4  ///< wherever the connector is shortest
  };
  enum PortBehavior {
    Fixed = 0,      ///< connectors end exactly at the port's point; any number of them
    Preferred = 1,  ///< the connector ends near the point; one only
    Free = 2        ///< the connector ends anywhere between the side's corner limits; one only
  };
  enum ConnectorComputeMode {
    CrossBoxes = 0,   ///< connectors may run through boxes
    AroundBoxes = 1,  ///< connectors avoid boxes, but not each other
    /// Connectors keep their distances from boxes and from each other; they are short, and may cross. Begin
    /// with this mode: it draws most plans best.
    SpacedConnectors = 2,
    /// As before, and connectors go around each other, up to five times as far as the shortest way. From the
    /// first one on that finds no such way, all are only spaced, and say so when they are asked for their
    /// mode. For plans that can do without crossings.
    GroupedConnectors = 3
  };
  /// Clearances at the two ends of each side: left side from its bottom and its top end, right side likewise,
  /// top side from its left and its right end, bottom side likewise.
  using CornerLimits = std::array<double, 8>;

  virtual HRESULT AddBox(unsigned id, const QORMathBox2D& box, CornerLimits corners) = 0;
  virtual HRESULT RemoveBox(unsigned id) = 0;
  virtual HRESULT MoveBox(unsigned id, const QORMathBox2D& box) = 0;
  virtual HRESULT ChangeBoxCorners(unsigned id, const CornerLimits& corners) = 0;
  /// A box that is not activated is no obstacle.
  virtual HRESULT ActivateBox(unsigned id, unsigned char activate) = 0;
  virtual HRESULT ActivateAllBoxes(unsigned char activate) = 0;
  virtual unsigned char IsBoxActivated(unsigned id) = 0;

  /// `width` is the thickness reserved for a connector at its port; its first bend stays 2 x `height` away
  /// from the side. `point` runs from 0 to 1 along the side, counter-clockwise around the box. One that lies
  /// beyond an end by no more than the tolerance counts as that end, and any other is refused. It means
  /// nothing for `Free` and `AnySide`, which take any finite number.
  virtual HRESULT AddPort(unsigned id, int boxId, BoxSide side, PortBehavior behavior, double width,
                          double height, double point) = 0;
  /// Refuses a port whose point has meant nothing so far, if that is none of the side: give it one before. So
  /// does `ModifyPortBoxSide`.
  virtual HRESULT ModifyPortBehavior(unsigned id, PortBehavior behavior) = 0;
  virtual HRESULT ModifyPortPoint(unsigned id, double point) = 0;
  virtual HRESULT ModifyPortBoxSide(unsigned id, BoxSide side) = 0;
  /// Where the port's connector was attached by the last `Compute`.
  virtual HRESULT GetPortLocation(unsigned id, double& point, BoxSide& side) = 0;
  virtual HRESULT RemovePort(unsigned id) = 0;

  virtual HRESULT AddConnector(unsigned id, int portId1, int portId2) = 0;
  virtual HRESULT RemoveConnector(unsigned id) = 0;

  virtual HRESULT Compute(ConnectorComputeMode mode) = 0;
  /// The connector comes with a reference that the caller has to release.
  virtual HRESULT GetConnector(unsigned id, QORPoly2DRoutingConnector*& connector) = 0;
  virtual HRESULT GetOneShotConnector(unsigned id, QORPoly2DRoutingConnector*& connector,
                                      ConnectorComputeMode mode) = 0;

  /// Lengths and edges that differ by less count as equal.
  virtual void SetTolerance(double tolerance) = 0;
  virtual void SetMinimalDistanceBetweenConnectors(double distance) = 0;
  /// Parallel connectors are packed in the middle of their channel instead of being spread over it.
  virtual void GroupTogetherParallelConnections(unsigned char group) = 0;
  /// In the spaced modes a connector comes nearer to a box where the way around is much longer, and goes
  /// further by up to this distance to save a bend.
  virtual void SetMinimalDistanceBetweenConnectorsAndBoxes(double distance) = 0;
  virtual void SetProgressBar(QORZULProgressBar* progressBar) = 0;

 protected:
  QORPoly2DRouting() = default;
  QORPoly2DRouting(const QORPoly2DRouting&) = default;
  QORPoly2DRouting& operator=(const QORPoly2DRouting&) = default;
  virtual ~QORPoly2DRouting() = default;
};

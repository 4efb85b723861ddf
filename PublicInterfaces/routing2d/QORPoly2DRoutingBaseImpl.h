/*
 * Serves as a base that a router can build on: it keeps the tolerance, the two distances, the
 * grouping flag and the progress bar, and gives every geometry operation a default answer. A
 * derived router overrides the operations that it carries out and reads the settings from the
 * protected fields. No boxes, ports or connectors are stored here, so a derived class has to keep
 * its own.
 */
#pragma once

#include "QORPoly2DRouting.h"
#include "QORSharedPtr.h"
#include "QORechHandle.h"

/// The settings that all routers share. Its geometry operations answer E_NOTIMPL.
class QOR_EXPORT QORPoly2DRoutingBaseImpl : public QORPoly2DRouting {
 public:
  // A negative version stands for the default and becomes 1; 0 and above are kept, so -1 gives 1
  // but 0 stays 0.
  explicit QORPoly2DRoutingBaseImpl(int version = -1) : _version(version < 0 ? 1 : version) {}
  ~QORPoly2DRoutingBaseImpl() override;

  HRESULT AddBox(unsigned, const QORMathBox2D&, CornerLimits) override { return E_NOTIMPL; }
  HRESULT RemoveBox(unsigned) override { return E_NOTIMPL; }
  HRESULT MoveBox(unsigned, const QORMathBox2D&) override { return E_NOTIMPL; }
  HRESULT ChangeBoxCorners(unsigned, const CornerLimits&) override { return E_NOTIMPL; }
  HRESULT ActivateBox(unsigned, unsigned char) override { return E_NOTIMPL; }
  HRESULT ActivateAllBoxes(unsigned char) override { return E_NOTIMPL; }
  // The return type has no room for an error code, so each box counts as not activated, whatever
  // its number.
  unsigned char IsBoxActivated(unsigned) override { return 0; }
  HRESULT AddPort(unsigned, int, BoxSide, PortBehavior, double, double, double) override { return E_NOTIMPL; }
  HRESULT ModifyPortBehavior(unsigned, PortBehavior) override { return E_NOTIMPL; }
  HRESULT ModifyPortPoint(unsigned, double) override { return E_NOTIMPL; }
  HRESULT ModifyPortBoxSide(unsigned, BoxSide) override { return E_NOTIMPL; }
  // Location and side are left untouched, so a caller has to test the result before it reads them.
  HRESULT GetPortLocation(unsigned, double&, BoxSide&) override { return E_NOTIMPL; }
  HRESULT RemovePort(unsigned) override { return E_NOTIMPL; }
  HRESULT AddConnector(unsigned, int, int) override { return E_NOTIMPL; }
  HRESULT RemoveConnector(unsigned) override { return E_NOTIMPL; }
  HRESULT Compute(ConnectorComputeMode) override { return E_NOTIMPL; }
  HRESULT GetConnector(unsigned, QORPoly2DRoutingConnector*&) override { return E_NOTIMPL; }
  HRESULT GetOneShotConnector(unsigned, QORPoly2DRoutingConnector*&, ConnectorComputeMode) override {
    return E_NOTIMPL;
  }

  void SetTolerance(double tolerance) override;
  void SetMinimalDistanceBetweenConnectors(double distance) override;
  void GroupTogetherParallelConnections(unsigned char group) override;
  void SetMinimalDistanceBetweenConnectorsAndBoxes(double distance) override;
  void SetProgressBar(QORZULProgressBar* progressBar) override;

  int GetVersion() const { return _version; }
  unsigned char GetGroupedTogether() const { return _groupedTogether; }
  double GetTolerance() const { return _tolerance; }
  double GetMinimalDistanceBetweenConnectorsAndBoxes() const { return _boxDistance; }
  double GetMinimalDistanceBetweenConnectors() const { return _connectorDistance; }

  /// A second router that receives every call that this one receives, before it is carried out. Not owned.
  void SetRecorder(QORPoly2DRouting* recorder) { _recorder = recorder; }
  // Held through a shared pointer, unlike the recorder, which has to live for as long as it is set
  // here.
  void SetKestruneExtension(QORechExt* extension) { _extension = extension; }

 protected:
  QORZULProgressBar* _progressBar = nullptr;  ///< not owned
  double _tolerance = 1e-5;
  double _boxDistance = 0.1;
  double _connectorDistance = 0.1;
  // Has no initializer because the constructor sets it; a further constructor would have to do so,
  // too.
  int _version;
  unsigned char _groupedTogether = 0;
  zul::SharedPtr<QORechExt> _extension;
  QORPoly2DRouting* _recorder = nullptr;  ///< not owned
};

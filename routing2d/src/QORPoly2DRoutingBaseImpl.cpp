/*
 * Stores the settings shared by routers and passes each to the recorder first, if there is one.
 * Values are not checked here; the orthogonal router does that when it computes, and compares them
 * with those of its last result.
 */
#include "QORPoly2DRoutingBaseImpl.h"

QORPoly2DRoutingBaseImpl::~QORPoly2DRoutingBaseImpl() {
  if (_extension) _extension->OverloadInvokeChangeComponentState(0, 2, nullptr);
}

void QORPoly2DRoutingBaseImpl::SetTolerance(double tolerance) {
  if (_recorder) _recorder->SetTolerance(tolerance);
  _tolerance = tolerance;
}

void QORPoly2DRoutingBaseImpl::SetMinimalDistanceBetweenConnectors(double distance) {
  if (_recorder) _recorder->SetMinimalDistanceBetweenConnectors(distance);
  _connectorDistance = distance;
}

void QORPoly2DRoutingBaseImpl::GroupTogetherParallelConnections(unsigned char group) {
  if (_recorder) _recorder->GroupTogetherParallelConnections(group);
  _groupedTogether = group;
}

void QORPoly2DRoutingBaseImpl::SetMinimalDistanceBetweenConnectorsAndBoxes(double distance) {
  if (_recorder) _recorder->SetMinimalDistanceBetweenConnectorsAndBoxes(distance);
  _boxDistance = distance;
}

// The orthogonal router does not count this among its conditions, so another bar alone causes no
// new computation.
void QORPoly2DRoutingBaseImpl::SetProgressBar(QORZULProgressBar* progressBar) {
  if (_recorder) _recorder->SetProgressBar(progressBar);
  _progressBar = progressBar;
}

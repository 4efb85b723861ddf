/*
 * Holds the rules by which healing options depend on each other, and the defaults for surfacic and
 * volumic healing. Both kinds of default differ in whether external faces are kept: surfacic
 * healing keeps them, volumic healing does not. The touching volumes mode has no field of its own
 * but is read from and written to the volumes ratio.
 */
#include "QORPolyBodyHealingWithOverlayOptions.h"

#include <algorithm>

namespace {
constexpr int FaceDimension = 2;
}

void QORPolyOverlayFillHoleOptions::SetOrderAndActifMethodPriv(Method method) {
  // A method that is already listed keeps its place, so the order is that of the first calls.
  if (std::find(_methodOrder.begin(), _methodOrder.end(), method) == _methodOrder.end())
    _methodOrder.push_back(method);
}

void QORPolyBodyHealingWithOverlayOptions::DefaultAttInit() {
  SetDoTolerant(true);
  SetRemoveNonManifoldInnerFaceBar(true);
  SetAcceptNonManifoldElement(true);
}

bool QORPolyBodyHealingWithOverlayOptions::IsFromClassID(const QORPolyClassId& id) const {
  return CompareClassID(id, GetClassID()) == 0 || QORPolyBodyOverlayOptions::IsFromClassID(id);
}

void QORPolyBodyHealingWithOverlayOptions::SetContactMode(ContactMode mode) {
  _contactMode = mode;
  // Going back to `ContactBasic` does not restore the flag, so an open hull has to be allowed
  // after the mode is set.
  if (mode != ContactBasic) _allowOpenExternalHull = false;
}

void QORPolyBodyHealingWithOverlayOptions::SetVolumesRatio(double ratio, bool connexityGroup) {
  _volumesRatio = ratio;
  _volumesConnexityGroup = connexityGroup;
}

void QORPolyBodyHealingWithOverlayOptions::SetTouchingVolumesMode(TouchingVolumesMode mode) {
  constexpr double RatioOfLargestAlone = 100;
  SetVolumesRatio(mode == KeepLargestTouchingVolume ? RatioOfLargestAlone : 0, true);
}

auto QORPolyBodyHealingWithOverlayOptions::GetTouchingVolumesMode() const -> TouchingVolumesMode {
  // Any ratio but 0 counts as keeping the largest: after `SetVolumesRatio(5, false)` this returns
  // `KeepLargestTouchingVolume`.
  return _volumesRatio == 0 ? KeepAllTouchingVolumes : KeepLargestTouchingVolume;
}

void QORPolyBodyHealingWithOverlayOptions::RegisterObserver(Observer* observer) {
  // Null is ignored, and an observer registered twice is listed once.
  if (observer && std::find(_observers.begin(), _observers.end(), observer) == _observers.end())
    _observers.push_back(observer);
}

void QORPolyBodyHealingWithOverlayOptions::UnregisterObserver(Observer* observer) {
  std::erase(_observers, observer);
}

void QORPolyBodyHealingWithOverlaySurfacicOptions::DefaultAttSurfacicInit() {
  SetKeepExternal(FaceDimension, true);
}

void QORPolyBodyHealingWithOverlayVolumicOptions::BuildDefaultVolumicAtt() {
  SetFillTheHoles(true);
  SetBuildExternalHullVolumes(true);
  SetAllowOpenExternalHull(true);
  SetKeepExternal(FaceDimension, false);
}

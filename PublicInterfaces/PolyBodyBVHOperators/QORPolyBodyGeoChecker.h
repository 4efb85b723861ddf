#pragma once

#include "QORPolyBodyGeoCheckerObserver.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

/// Checks the shape of a body: degenerate triangles, needles and caps, vertices that are too close, places
/// where the body meets itself or nearly does, and normals that do not fit.
///
/// Every defect goes to the observers and, as one of the codes below, to the body's geometric diagnosis. A
/// check answers 0 when it found nothing, 1 when it found something and a negative code when it could not be
/// finished. Degenerate triangles, needles and caps are reported, but the answer stays 0: they are no reason
/// to refuse a body.
class QOR_EXPORT QORPolyBodyGeoChecker {
 public:
  enum ErrorCode {
    DegenerateTriangles = 0x10042,  ///< on a face
    NeedleOrCap = 0x20044,          ///< on a face, once for each triangle
    IntersectionInFace = 0x40042,   ///< once for each pair of triangles
    Intersection = 0x40102,         ///< between two faces for each pair of triangles; without cells: at all
    ContactInFace = 0x80044,        ///< closer than the tolerance, the same way
    Contact = 0x80104,
    NonMatchingNormals = 0x100042,  ///< on a face
    CloseVertices = 0x400104        ///< a vertex and the nearest other one
  };

  /// Null and observers that are there already are ignored.
  void RegisterObserver(QORPolyBodyGeoCheckerObserver* observer) const { _observers.Register(observer); }
  void UnregisterObserver(const QORPolyBodyGeoCheckerObserver* observer) const {
    _observers.Unregister(observer);
  }
  /// Faces that an earlier check found valid are tested against themselves all the same.
  void SetForceCheck(bool force) { _force = force; }
  /// Whether the search for intersections joins them to curves, as at first. Findings do not depend on it.
  void SetComputeCurves(bool compute) { _computeCurves = compute; }
  /// The checks run on so many threads at most; below 1, as at first, on all. Results do not depend on it.
  void ForceNumberOfThreads(int count) { _nbThreads = count; }
  /// When it refuses, the check ends with E_ABORT.
  void SetProgressCallback(QORProgressCallback* callback) { _progress = callback; }

  /// All checks; without a positive tolerance only those that need none. Starts a new diagnosis and, when it
  /// gets to its end, notes on the surfaces of the faces and on the body whether they are valid. However it
  /// ends, the body's QORPolyBodyFlags tell how.
  HRESULT FullCheck(QORPolyBody& body, double tolerance,
                    const QORTolerance& toleranceSet = QORGetDefaultTolerance()) const;

  /// Passes over faces that were found valid before.
  HRESULT CheckDegenerateTriangles(QORPolyBody& body) const;
  HRESULT CheckSelfIntersecting(QORPolyBody& body,
                                const QORTolerance& toleranceSet = QORGetDefaultTolerance()) const;
  /// These need a tolerance above 0, else they answer E_INVALIDARG. Only the last one reads the set. It
  /// records every pair of triangles within the tolerance, which takes minutes if that is as large as the
  /// body.
  HRESULT CheckNeedlesAndCaps(QORPolyBody& body, double tolerance,
                              const QORTolerance& toleranceSet = QORGetDefaultTolerance()) const;
  HRESULT CheckPolyVertices(QORPolyBody& body, double tolerance,
                            const QORTolerance& toleranceSet = QORGetDefaultTolerance()) const;
  HRESULT CheckSelfIntersectingAndContact(QORPolyBody& body, double tolerance,
                                          const QORTolerance& toleranceSet = QORGetDefaultTolerance()) const;

 private:
  /// The checks of `FullCheck`, until one fails.
  HRESULT RunAll(QORPolyBody& body, double tolerance, const QORTolerance& toleranceSet,
                 bool& meetsItself) const;
  HRESULT EndProgress(HRESULT result) const;

  mutable QORPolyBodyGeoCheckerObserver::List _observers;
  zul::SharedPtr<QORProgressCallback> _progress;
  bool _force = false, _computeCurves = true;
  int _nbThreads = -1;
};

/// Whether the body's shape is valid: what the last check with that tolerance found or, when nothing is known
/// any more, what a new one finds. A negative tolerance means any. A new check leaves its findings on the
/// body, so that only one thread at a time may ask.
QOR_EXPORT HRESULT QORPolyIsGeoValid(const QORPolyBody& body, double tolerance);

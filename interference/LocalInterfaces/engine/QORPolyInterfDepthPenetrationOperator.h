#pragma once

#include <array>
#include <memory>
#include <vector>

#include "QORIPolyInterfBuilder.h"
#include "QORPolyInterfBVHDescent.h"

/// Measures how deep two objects clash: a short shift of one of them after which they no longer do.
///
/// It is first looked for along the principal axes of the intersection segments and the axes of the object
/// that moves, each in both senses. Each direction is bisected between no shift and one that surely frees the
/// objects, and drops out as soon as it still clashes where another one is free. Bisection can jump over a
/// narrow free place, so a second search goes outwards from no shift in growing steps until it first comes
/// free.
///
/// The best way out is then made shorter. Objects come apart soonest along the normal of the place where they
/// last touch; and where a shift of that length in another direction frees them, that one is better.
class QORPolyInterfDepthPenetrationOperator {
 public:
  /// The settings of the run that has found the clash.
  QORPolyInterfDepthPenetrationOperator(bool detectsInclusion,
                                        const QORPolyInterfInclusionTester::Options& options)
      : _detectsInclusion(detectsInclusion), _options(options) {}

  /// With `contact`, objects that only touch are free.
  void SetOperands(QORPolyClashInterf& record, QORPolyInterfDecoratedTree& first,
                   QORPolyInterfDecoratedTree& second, bool contact,
                   QORPolyInterfClashOper::PenetrationVectorDirection mode, const QORTolerance& tolerance);
  /// Writes the penetration data of the record and puts the trees back. E_FAIL, with nothing written, when
  /// the record has no segment or no direction frees the objects.
  HRESULT Run();
  /// Handed over; null for none.
  zul::SharedPtr<QORPolyInterfWarningList> GetWarnings() { return std::move(_warnings); }

  /// The mean of the midpoints of the record's segments, weighted by length. Adds their squared lengths to
  /// `squares`. E_FAIL, with the zero vector, when they have no length.
  static HRESULT ComputeWeightedCentroid(const QORPolyClashInterf& record, QORMathVector& centroid,
                                         double& squares);

 private:
  /// One sense of one direction: the objects clash after the shift `lower` and are free after `upper`.
  struct Candidate {
    QORMathVector direction;
    double lower = 0.0, upper = 0.0;
    bool isActive = true;
    bool isProven = false;     ///< `upper` has been tested
    bool isProtected = false;  ///< the growing search has found it, so that it never drops out
  };

  HRESULT BuildInertialData(std::array<QORMathVector, 3>& axes);
  void Search(std::vector<Candidate>& candidates, double threshold, double epsilon);
  /// Returns true if some direction is free after that shift; those get the last step as their bracket.
  bool Grow(std::vector<Candidate>& candidates, double shift, double step);
  void Bisect(std::vector<Candidate>& candidates, double epsilon);
  /// Looks for shorter ways out, along the normals of contacts and in all directions around.
  void Improve(Candidate& best, double threshold);
  /// Returns true if the direction leads out on a way that is shorter by more than the threshold: this is the
  /// best one then.
  bool TryDirection(Candidate& best, const QORMathVector& direction, double threshold);
  /// Of the place where the objects last touch on that way; the zero vector if it cannot be told.
  QORMathVector GetContactNormal(const Candidate& wayOut) const;
  /// Returns true if the objects clash after that shift of the moving one.
  bool SimpleClashDescent(const QORMathVector& shift);
  void FillInterference(double depth, QORMathVector direction);

  bool _detectsInclusion;
  QORPolyInterfInclusionTester::Options _options;
  QORPolyClashInterf* _record = nullptr;
  QORPolyInterfDecoratedTree* _trees[2] = {};
  QORPolyInterfClashOper::PenetrationVectorDirection _mode = QORPolyInterfClashOper::MoveSmallerObject;
  int _moving = 0;               ///< the side
  QORMathTransformation _start;  ///< of that one
  QORMathVector _centroid;
  std::unique_ptr<QORIPolyInterfBuilder> _builder;
  QORPolyInterfBVHDescent _descent;
  HRESULT _failure = S_OK;
  zul::SharedPtr<QORPolyInterfWarningList> _warnings;
};

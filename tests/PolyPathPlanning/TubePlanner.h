/*
 * Supplies a planner in which no shapes are compared: a configuration is converted to a placement,
 * and the checker's filters alone decide between Free and Filtered.
 */
#pragma once

#include "QORPolyPPGuidingPlanner.h"

namespace test {

/// A free body that may go wherever the filters of its checker let it.
class TubePlanner : public QORPolyPPGuidingPlanner {
 public:
  TubePlanner() : QORPolyPPGuidingPlanner({}, {}, QORPolyPPTopologicalSpaceSO3::EulerZYX) {}
  QORPolyPPConfigurationChecker& GetChecker() const override { return *_checker; }

  static QORMathTransformation At(const QORMathPoint& p) { return QORMathTransformation(p.ToVector()); }

 private:
  class Checker : public QORPolyPPConfigurationChecker {
   public:
    explicit Checker(const TubePlanner& planner) : _planner(planner) {}
    Collision TestConfiguration(const QORPolyPPPosition& p, unsigned char) override {
      return FilterConfiguration(_planner.ConvertTo3D(p)) ? Free : Filtered;
    }
    zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
      return zul::MakeShared<Checker>(*this);
    }

   private:
    const TubePlanner& _planner;
  };

  // The checker and its clones refer back to this planner, so it has to outlive them. Passing the
  // unfinished object is possible because the constructor just stores the reference.
  zul::SharedPtr<Checker> _checker = zul::MakeShared<Checker>(*this);
};

}  // namespace test

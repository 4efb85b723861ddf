#pragma once

#include <memory>

#include "PositionnedTreeCoupleList.h"
#include "QORIPolyInterfBuilder.h"
#include "QORPolyInterfBVHDescent.h"
#include "QORTolerance.h"

/// What one thread needs to work on couples: a descent, a builder and decorated trees of its own.
class QORPolyInterfDescentThread {
 public:
  using MemoryConsumption = QORPolyInterferenceOper::MemoryConsumption;
  using AccuracyChooser = QORPolyInterfDecoratedTree::AccuracyChooser;

  QORPolyInterfDescentThread(const PositionnedTreeCoupleList& couples, const QORTolerance& tolerance)
      : _couples(couples), _tolerance(tolerance) {}

  void BeginRun(std::unique_ptr<QORIPolyInterfBuilder> builder, AccuracyChooser* chooser,
                MemoryConsumption hint);
  bool IsRunning() const { return _builder != nullptr; }
  /// Writes the code, the records and the warnings into the couple.
  void FindInterferencesBWInputNodes(PositionnedTreeCouple& couple);
  /// Shows the visitor, which may be null, the trees that were used, and returns the number of box tests.
  std::int64_t EndRun(QORPolyInterfDecoratedObjectsVisitor* visitor);
  /// Forgets a run that has ended with an exception.
  void Reset();

 private:
  using QORPolyInterfDecoratedTreeMap =
      Poly::Map<const QORBVHTree*, std::unique_ptr<QORPolyInterfDecoratedTree>>;
  struct InUse {
    QORPolyInterfDecoratedTree* tree = nullptr;
    int countIndex = 0;
  };

  QORPolyInterfDecoratedTree& GetCorrespondingTree(const PositionnedTreeCouple::Object& object,
                                                   QORPolyInterfDecoratedTreeMap& map);
  /// Drops what the memory hint does not allow to keep of the last couple, unless the next one needs it.
  void FinishTreatment(const QORPolyInterfDecoratedTree* nextFirst,
                       const QORPolyInterfDecoratedTree* nextSecond);

  const PositionnedTreeCoupleList& _couples;
  const QORTolerance _tolerance;
  AccuracyChooser* _chooser = nullptr;
  MemoryConsumption _hint = QORPolyInterferenceOper::MINIMUM;
  std::unique_ptr<QORIPolyInterfBuilder> _builder;
  QORPolyInterfBVHDescent _descent;
  /// The second map serves the second object when both have the same tree.
  QORPolyInterfDecoratedTreeMap _maps[2];
  Poly::Set<QORPolyInterfDecoratedTree*> _touched;  ///< in this run
  InUse _last[2];
};

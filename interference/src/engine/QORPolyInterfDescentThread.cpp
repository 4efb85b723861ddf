/*
 * Examines couples of trees one after another with a single descent and stores the results in each
 * couple. BeginRun has to supply a builder before the first couple, and EndRun closes the run and
 * returns its number of tests. Decorated trees are reused between couples, and the memory hint
 * decides how long they and their caches last.
 */
#include "QORPolyInterfDescentThread.h"

void QORPolyInterfDescentThread::BeginRun(std::unique_ptr<QORIPolyInterfBuilder> builder,
                                          AccuracyChooser* chooser, MemoryConsumption hint) {
  // Decorated bodies keep the accuracy that a chooser gave them, and it may answer otherwise by now.
  if (chooser || _chooser)
    for (QORPolyInterfDecoratedTreeMap& map : _maps) map.RemoveAll();
  _chooser = chooser;
  _hint = hint;
  _builder = std::move(builder);
  _descent = {};
  _descent.SetBuilder(*_builder);
}

// The map is keyed by the tree alone, so identifier and position are set on every call: the same
// tree may come back elsewhere in the next couple.
QORPolyInterfDecoratedTree& QORPolyInterfDescentThread::GetCorrespondingTree(
    const PositionnedTreeCouple::Object& object, QORPolyInterfDecoratedTreeMap& map) {
  if (!map.Contains(object.tree)) {
    auto made = std::make_unique<QORPolyInterfDecoratedTree>(*object.tree, object.id, _chooser, _tolerance);
    map.Insert(object.tree, std::move(made));
  }
  QORPolyInterfDecoratedTree& tree = **map.Find(object.tree);
  tree.SetInputId(object.id);
  tree.SetNewPosition(object.position);
  _touched.Insert(&tree);
  return tree;
}

void QORPolyInterfDescentThread::FindInterferencesBWInputNodes(PositionnedTreeCouple& couple) {
  const auto &a = couple.objects[0], &b = couple.objects[1];
  QORPolyInterfDecoratedTree& first = GetCorrespondingTree(a, _maps[0]);
  // A decorated tree holds one position at a time. When a tree is tested against itself at another
  // place, the second map supplies a separate one, or both operands would end up at the second
  // position.
  QORPolyInterfDecoratedTree& second = GetCorrespondingTree(b, _maps[a.tree == b.tree ? 1 : 0]);
  FinishTreatment(&first, &second);
  _last[0] = {&first, a.countIndex};
  _last[1] = {&second, b.countIndex};

  couple.code = _descent.Run(first, second, couple.tolerance);
  couple.interferences = _builder->GetInterferences();
  couple.warnings = _builder->GetWarnings();
}

// HIGH keeps every cache, MEDIUM keeps those that a pending couple still needs, and other hints
// flush at once. Trees of the next couple are spared in any case.
void QORPolyInterfDescentThread::FinishTreatment(const QORPolyInterfDecoratedTree* nextFirst,
                                                 const QORPolyInterfDecoratedTree* nextSecond) {
  for (InUse& last : _last) {
    QORPolyInterfDecoratedTree* const tree = std::exchange(last.tree, nullptr);
    if (!tree || tree == nextFirst || tree == nextSecond || _hint == QORPolyInterferenceOper::HIGH) continue;
    if (_hint != QORPolyInterferenceOper::MEDIUM || !_couples.IsPending(last.countIndex))
      tree->FlushInterferenceCache();
  }
}

// The visitor comes before the removal, since _touched points to trees that the maps own. Only
// HIGH carries the trees of this run over to the next. Counting down keeps the remaining indices
// valid during removal.
std::int64_t QORPolyInterfDescentThread::EndRun(QORPolyInterfDecoratedObjectsVisitor* visitor) {
  _builder.reset();
  FinishTreatment(nullptr, nullptr);
  if (visitor)
    for (QORPolyInterfDecoratedTree* const tree : _touched) tree->Accept(*visitor);
  // A tree that this run did not use may have left the scene, and is not kept alive for ever.
  for (QORPolyInterfDecoratedTreeMap& map : _maps)
    for (unsigned i = map.Size(); i-- > 0;)
      if (const QORBVHTree* const tree = map.GetKey(i);
          _hint != QORPolyInterferenceOper::HIGH || !_touched.Contains(map.GetValue(i).get()))
        map.Remove(tree);
  _touched.RemoveAll();
  return _descent.GetNbTests();
}

// Drops a run that never reached EndRun, without visiting its trees. The maps stay, so their
// decorated trees can serve the next run.
void QORPolyInterfDescentThread::Reset() {
  _builder.reset();
  _last[0] = _last[1] = {};
  _touched.RemoveAll();
}

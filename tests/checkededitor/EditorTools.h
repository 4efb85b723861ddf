/*
 * Builds checked editors with the default tolerance and floating arithmetic, and turns what they
 * hold into plain values that tests can compare. Iterators go through ToVector, which List feeds
 * from a getter of the editor, while the body goes through GetSoup.
 */
#pragma once

#include <gtest/gtest.h>

#include "Bodies.h"
#include "CheckedEditorTypes.h"
#include "Holes.h"
#include "QORTolerance.h"

namespace test {

using Poly::CheckedEditor::Bar;
using Poly::CheckedEditor::IteratorPtr;
using Poly::CheckedEditor::Point;
using Poly::CheckedEditor::Triple;
using TriangleHandle = Poly::CheckedEditor::Triangle;
using EditorPtr = std::unique_ptr<QORPolyBodyCheckedEditor>;

inline EditorPtr MakeEditor(const Soup& soup) {
  return std::make_unique<QORPolyBodyCheckedEditor>(*MakeMesh(soup), QORGetDefaultTolerance(),
                                                    QORPolyExactArithmetic::Floating);
}

inline EditorPtr MakeEditor(QORPolyBody& body, QORPolyBodyUnaryObserver* observer = nullptr) {
  return std::make_unique<QORPolyBodyCheckedEditor>(body, QORGetDefaultTolerance(), observer,
                                                    QORPolyExactArithmetic::Floating);
}

template <class Element>
std::vector<Element> ToVector(const IteratorPtr<Element>& walk) {
  std::vector<Element> elements;
  // The increment moves the iterator that the pointer holds, not the pointer itself, so walk must
  // not be null.
  for (walk->Begin(); !walk->End(); ++*walk) elements.push_back(walk->Get());
  return elements;
}

/// Calls one of the editor's operations that hand out an iterator.
template <class Element>
std::vector<Element> List(const QORPolyBodyCheckedEditor& editor,
                          void (QORPolyBodyCheckedEditor::*get)(IteratorPtr<Element>&) const) {
  IteratorPtr<Element> walk;
  (editor.*get)(walk);
  return ToVector(walk);
}

inline std::vector<Bar> GetOpenBars(const QORPolyBodyCheckedEditor& editor) {
  return List(editor, &QORPolyBodyCheckedEditor::GetOpenBarIterator);
}

// Faces can hold their own copies of border points; welding merges these, so that checks for
// closed or manifold results see across faces.
inline Soup GetSoup(const QORPolyBodyCheckedEditor& editor) { return Welded(ToSoup(*editor.GetBody())); }

}  // namespace test

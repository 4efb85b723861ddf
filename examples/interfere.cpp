/*
 * Finds the clashes, contacts and small clearances between the parts of an assembly, one part for
 * each file. FindInterferences builds a tree for each part, several at a time, then adds them one
 * by one to a set, under numbers that start at 1. A single run of the operator compares the parts
 * in that set. Run prints a line for each record and uses the numbers to get back to the file
 * names.
 */
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "MeshBody.h"
#include "PolyForEachRange.h"
#include "Program.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyInterfClashContactClearanceOper.h"

namespace {

constexpr char Help[] = R"(interfere [--depth] [--clearance D] FILE...

Tells which parts of an assembly clash, which touch, and which of the others are closer than D to
each other. With --depth it also says how far one of two clashing parts has to move to come free. A
part that lies inside the material of another one clashes with it. What is no deeper than the
rounding of the files only touches. Each file, OBJ or OFF, is one part; they are numbered from 1.)";

/// The mesh may be open or cross itself.
zul::SharedPtr<QORBVHTree> MakeTree(const Mesh& mesh) {
  // The sag belongs to the body from which the tree is built, so it has to be set before the
  // builder runs.
  const auto body = MakePart(mesh);
  // Parts that only touch would cross by the rounding of their files.
  body->GetAttributes()->sag = GetRounding(mesh);
  return QORPolyBodyBVHTreeBuilder().Run(body.get());
}

zul::SharedPtr<QORPolyInterferenceList> FindInterferences(const std::vector<Mesh>& parts, double clearance,
                                                          bool withDepths) {
  // All elements exist before the threads start, and each call writes only the one with its own
  // index. So no lock is needed, and the order in which the trees are finished does not matter.
  std::vector<zul::SharedPtr<QORBVHTree>> trees(parts.size());
  Poly::ForEachRange(parts.size(), 1,
                     [&](std::size_t i, std::size_t, unsigned) { trees[i] = MakeTree(parts[i]); });
  // Filled after the parallel part and by one thread, in the order of the files, which also gives
  // the records their order.
  QORBVHTreeSet assembly;
  for (std::size_t i = 0; i < trees.size(); ++i)
    Check(assembly.AddTree(static_cast<int>(i) + 1, trees[i].get()), "adding part " + std::to_string(i + 1));

  // One tolerance is worked out from all parts together, so that each pair is judged alike.
  QORPolyInterfClashContactClearanceOper oper(GetTolerance(parts));
  oper.SetFirstOperand(&assembly);
  oper.DetectInclusion(true);
  oper.ComputeCompleteInclusion(true);
  oper.SetClearanceTolerance(clearance);
  oper.ComputeMinDistance(true);
  oper.ComputePenetrationVectors(withDepths);
  Check(oper.Run(), "the search for interferences");
  return oper.GetResult();
}

void PrintDepth(const QORPolyClashInterf& clash) {
  double depth, direction[3], center[3];
  clash.GetPenetrationData(depth, direction, center);
  if (depth > 0) std::printf(" %.6g deep", depth);  // unknown where a part lies wholly inside
}

void Run(Arguments& arguments) {
  // Both options have to be taken out before the arguments are counted and read: what is left is
  // then files only, and the index of a file is the number of its part less 1.
  const bool withDepths = arguments.TakeFlag("--depth");
  // Without the option the clearance is 0.
  const double clearance = ToNumber(arguments.TakeOption("--clearance").value_or("0"));
  if (clearance < 0) throw std::runtime_error("the clearance must not be negative");
  arguments.Expect(1);
  std::vector<Mesh> parts;
  for (std::size_t i = 0; i < arguments.size(); ++i) parts.push_back(ReadMesh(arguments[i]));

  Stopwatch watch;
  const auto found = watch.Time([&] { return FindInterferences(parts, clearance, withDepths); });
  // Records come in the order in which the parts were added.
  for (auto iterator = found->GetIterator(); !iterator.End(); ++iterator) {
    const QORIPolyInterference& record = **iterator;
    // These are the numbers given to AddTree. With the files a, b and c, a record for 1 and 3
    // leads to arguments 0 and 2 and is printed with the names a and c.
    const int first = record.GetFirstInterferingObjectId(), second = record.GetSecondInterferingObjectId();
    std::printf("%d %d ", first, second);
    // The type decides which class the record may be cast to, so each cast has to stay in the
    // branch of its type.
    if (record.GetInterferenceType() == QORIPolyInterference::Clash) {
      std::printf("clash");
      if (withDepths) PrintDepth(static_cast<const QORPolyClashInterf&>(record));
    } else if (record.GetInterferenceType() == QORIPolyInterference::Contact) {
      std::printf("contact");
    } else {
      std::printf("clearance %.12g", static_cast<const QORPolyClearanceInterf&>(record).GetMinDistance());
    }
    std::printf(": %s, %s\n", arguments[first - 1].c_str(), arguments[second - 1].c_str());
  }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }

/*
 * Makes a cradle for a scanned part by a chain of body operators: the scan is repaired to a solid,
 * decimated, grown by the gap and subtracted from a block around its lower half. The distance from
 * the cradle to the repaired solid then decides whether the result will do; if not, the chain is
 * repeated from the growing on with the solid that was not decimated. The file is written only
 * after that test has passed.
 */
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyDistanceMin.h"
#include "QORPolyBodyFPOffset.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyQueries.h"

namespace {

constexpr char Help[] = R"(cradle SCAN RESULT GAP

Makes a block in which a scanned part lies with a gap all around, up to half its height. GAP is a
length above 0 in the unit of the file; in places the gap is narrower, by three tenths at most.

Each operator works on the result of the one before: the scan is healed, decimated and grown by the
gap, that is cut out of a block, and the cradle is checked against the part and measured.)";

using Body = zul::SharedPtr<QORPolyBody>;

/// Decimation and offset may each deviate by this share of the gap.
constexpr double Accuracy = 0.1;

Body MakeSolidOfScan(const Mesh& scan, double accuracy) {
  for (const double gap : {0.0, accuracy})  // without gaps, no tolerance is needed
    if (const Body solid = Repair(scan, gap)) return solid;
  throw std::runtime_error("repairing gave no solid");
}

Body Decimate(const QORPolyBody& body, double deviation) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.SetChordalDeviation(deviation, deviation);
  Check(builder.AddPolyBody(body), "reading the body");
  const Body result = builder.Run();
  if (!result) throw std::runtime_error("decimating failed");
  return result;
}

Body Grow(const Body& body, double distance) {
  QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
  options.SetOffsetValue(distance);
  // The deviation allowed grows with the distance: for a gap of 2 it is 0.2.
  options.SetSAG(Accuracy * distance);
  QORPolyBodyFPOffset offset(options);
  Check(offset.Run({body.get()}), "the offset");
  return offset.GetResult();
}

/// Around the lower half of the body.
Body MakeBlockAround(const QORPolyBody& body, double wall) {
  QORMathBox box;
  Check(QORPolyGetBoundingBox(body, nullptr, box), "measuring the body");
  // The block ends at half the height of the body, at 5 for one from z 0 to 10, so that the cavity
  // is open at the top.
  const double middle = box.GetBoxCenter().z;
  box.Inflate(wall);
  return MakeBlock(box.GetLow(), {box.GetHigh().x, box.GetHigh().y, middle});
}

Body Subtract(const QORPolyBody& body, const QORPolyBody& tool) {
  QORPolyBody* result = nullptr;
  Check(QORPolyBodyBoolean().Run(body, nullptr, tool, nullptr, QORPolyBoolean::eBooleanSubtraction, result),
        "the boolean");
  // Attach takes over the reference that the boolean handed out, without adding one.
  return Body::Attach(result);
}

double GetDistance(const Body& first, const Body& second) {
  QORPolyBodyDistanceMin measure;
  Check(measure.Initialize(first.get(), second.get()), "measuring the distance");
  Check(measure.Run(), "measuring the distance");
  return measure.GetMinimalDistance();
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double gap = arguments.Number(2);
  if (gap <= 0) throw std::runtime_error("the gap has to be above 0");
  const Mesh scan = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Body part = watch.Time([&] { return MakeSolidOfScan(scan, Accuracy * gap); });
  const Body light = watch.Time([&] { return Decimate(*part, Accuracy * gap); });
  Body grown, cradle;
  double clearance = 0;
  // For a gap of 2 the cradle must stay more than 1.4 away from the part, as three shares of 0.1
  // are given up to the deviations of the steps.
  const double leastClearance = (1 - 3 * Accuracy) * gap;
  // Decimation can shorten a part that ends in a thin edge. Then the part itself is grown.
  for (const Body& shape : {light, part}) {
    grown = watch.Time([&] { return Grow(shape, gap); });
    cradle = watch.Time([&] { return Subtract(*MakeBlockAround(*grown, 2 * gap), *grown); });
    // Measured against the repaired part and not the shape that was grown, so that what decimation
    // has moved counts as well.
    clearance = watch.Time([&] { return GetDistance(part, cradle); });
    if (clearance > leastClearance) break;
  }
  // Here grown, cradle and clearance are those of the last shape tried; if that one fails too,
  // nothing is written.
  if (clearance <= leastClearance) throw std::runtime_error("the cradle would come too near to the part");
  const Mesh result = GetMesh(*cradle);
  WriteMesh(arguments[1], result);
  std::printf("%d triangles healed, %d decimated, %d grown\n", Poly::GetNbFacets(*part),
              Poly::GetNbFacets(*light), Poly::GetNbFacets(*grown));
  std::printf("the cradle has %.6g mm3 and clears the part by %.3g mm\n", GetVolume(result), clearance);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }

/*
 * Colours each point of a measured mesh by its signed distance from a model and writes the outcome
 * as a PLY text file. Run unites the model and turns it outwards before it makes a body of it. A
 * tree over that body and a tree over the measured points are what the comparison works on. The
 * map that comes back has one value for each measured point, in the same order, so the mesh must
 * stay as it is until Write has paired the two.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyVolume.h"
#include "QORPolyDeviation.h"

namespace {

constexpr char Help[] = R"(deviation MEASURED MODEL PICTURE.ply

Compares a measured part with its model: each point of the first mesh is coloured by how far it is
from the body of the second one, blue inside, white on the surface, red outside. The files are OBJ
or OFF, in the same unit.)";

// Needs deviations with the same indices as the points of the mesh, and largest at least as great
// as any deviation on either side. Otherwise a channel would leave the range from 0 to 255 that
// uchar can hold.
void Write(const Mesh& mesh, const QORPolyDeviationMap& deviations, double largest,
           const std::string& fileName) {
  std::ostringstream out;
  // The coordinates are declared as float, and nine significant digits are enough to get any float
  // back exactly.
  out.precision(9);
  out << "ply\nformat ascii 1.0\nelement vertex " << mesh.points.size()
      << "\nproperty float x\nproperty float y\nproperty float z\n"
         "property uchar red\nproperty uchar green\nproperty uchar blue\n"
         "element face "
      << mesh.triangles.size() << "\nproperty list uchar int vertex_indices\nend_header\n";
  for (std::size_t i = 0; i < mesh.points.size(); ++i) {
    const QORMathPoint& p = mesh.points[i];
    // If nothing deviates, largest is 0 and every point stays white, without a division by zero.
    const double share = largest > 0 ? deviations[i] / largest : 0;
    // Two channels fade and the third stays full. With largest 2, a deviation of -1 gives share
    // -0.5 and faded 128, so the point becomes 128 128 255, a light blue; a deviation of 2 gives
    // faded 0 and the full red 255 0 0.
    const int faded = static_cast<int>(std::lround(255 * (1 - std::abs(share))));
    out << p.x << ' ' << p.y << ' ' << p.z << ' ' << (share < 0 ? faded : 255) << ' ' << faded << ' '
        << (share > 0 ? faded : 255) << '\n';
  }
  for (const auto& [a, b, c] : mesh.triangles) out << "3 " << a << ' ' << b << ' ' << c << '\n';
  WriteText(fileName, out.str());
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  Mesh measured = ReadMesh(arguments[0]);
  // Points that no triangle uses are not part of the surface, but a file of points alone is a scan.
  if (!measured.triangles.empty()) measured = GetMesh(*ToPolyMesh(measured));
  Mesh modelMesh = ReadMesh(arguments[1]);

  Stopwatch watch;
  watch.Time([&] {
    // Where solids touch or overlap, no wall within the material is a surface of the model.
    modelMesh = Unite(modelMesh);
    // The triangles of a solid may all face inwards.
    if (IsNearlyClosed(modelMesh) && GetVolume(modelMesh) < 0)
      for (auto& corners : modelMesh.triangles) std::swap(corners[1], corners[2]);
  });
  const auto model = watch.Time([&] { return MakeBody(modelMesh); });
  QORMathPoint center;
  double volume;
  // Only a warning: the comparison goes on, but the signs, and so red and blue, may be wrong in
  // places.
  if (QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*model, center, volume) != S_OK)
    std::fprintf(stderr, "the model is no sound solid: in places, inside and outside may be exchanged\n");
  const auto map = watch.Time([&] {
    const QOR3DPointSetKDTree points(measured.points);
    const auto surface = QORPolyBodyBVHTreeBuilder().Run(model.get());
    QORPolyDeviation deviation;
    if (deviation.Initialize(&points, surface.get()) != S_OK || deviation.Run() != S_OK)
      throw std::runtime_error("there is nothing to compare");
    return deviation.GetDeviationMap();
  });

  const auto statistics = map->GetStatisticalData(true);
  // One scale serves both sides, so that equal distances inside and outside look equally strong.
  // With -0.3 to 0.1 it is 0.3, and the points at 0.1 get only a third of the full red.
  Write(measured, *map, std::max(-statistics.minimum, statistics.maximum), arguments[2]);
  std::printf("%zu points, deviation %.6g to %.6g mm, mean %.6g, standard deviation %.6g\n",
              measured.points.size(), statistics.minimum, statistics.maximum, statistics.average,
              statistics.standardDeviation);
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }

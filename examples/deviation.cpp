// Compares a measured part with its model: each point of the first mesh is coloured by how far it is from the
// body of the second one, blue inside, white on the surface, red outside.
//
//   deviation MEASURED MODEL PICTURE.ply

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <exception>
#include <fstream>

#include "MeshBody.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyDeviation.h"

namespace {

void Write(const Mesh& mesh, const QORPolyDeviationMap& deviations, double largest, const char* fileName) {
  std::ofstream out(fileName);
  out.precision(9);
  out << "ply\nformat ascii 1.0\nelement vertex " << mesh.points.size()
      << "\nproperty float x\nproperty float y\nproperty float z\n"
         "property uchar red\nproperty uchar green\nproperty uchar blue\n"
         "element face "
      << mesh.triangles.size() << "\nproperty list uchar int vertex_indices\nend_header\n";
  for (std::size_t i = 0; i < mesh.points.size(); ++i) {
    const QORMathPoint& p = mesh.points[i];
    const double share = largest > 0 ? deviations[i] / largest : 0;
    const int faded = static_cast<int>(std::lround(255 * (1 - std::abs(share))));
    out << p.x << ' ' << p.y << ' ' << p.z << ' ' << (share < 0 ? faded : 255) << ' ' << faded << ' '
        << (share > 0 ? faded : 255) << '\n';
  }
  for (const auto& [a, b, c] : mesh.triangles) out << "3 " << a << ' ' << b << ' ' << c << '\n';
  if (!out.flush()) throw std::runtime_error(std::string("cannot write ") + fileName);
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 4) {
    std::fprintf(stderr, "usage: deviation MEASURED MODEL PICTURE.ply   (.obj or .off)\n");
    return 2;
  }
  try {
    const Mesh measured = ReadMesh(arguments[1]);
    const auto model = MakeBody(ReadMesh(arguments[2]));
    const QOR3DPointSetKDTree points(measured.points);
    const auto surface = QORPolyBodyBVHTreeBuilder().Run(model.get());

    QORPolyDeviation deviation;
    if (deviation.Initialize(&points, surface.get()) != S_OK || deviation.Run() != S_OK)
      throw std::runtime_error("nothing to compare");
    const auto map = deviation.GetDeviationMap();
    const auto statistics = map->GetStatisticalData(true);
    std::printf("%zu points, deviation %.6g to %.6g mm, mean %.6g, standard deviation %.6g\n",
                measured.points.size(), statistics.minimum, statistics.maximum, statistics.average,
                statistics.standardDeviation);
    Write(measured, *map, std::max(-statistics.minimum, statistics.maximum), arguments[3]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}

#pragma once

/// The classes of the library that edit bodies from within, and so are friends of the cells and their
/// geometry.
namespace Poly::Bodies {
class BodySurgery;
class SharedBar;
class SharedMerge;
class SharedPoint;
}  // namespace Poly::Bodies

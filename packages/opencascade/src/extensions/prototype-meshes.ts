/*
 * Meshes a shape's faces and edges with the shared extractors, in the form of the native prototype
 * mesh extractor. Faces pass through as they come, while edge groups are converted.
 */
import type { Bindings, NativeExtensions } from '../instance.ts';
import { extractShapeEdges } from '../shape-edges.ts';
import { extractShapeFaces } from '../shape-faces.ts';

export function createPrototypeMeshExtractor(
  oc: Bindings,
): NativeExtensions['ReplicadPrototypeMeshExtractor'] {
  return {
    ExtractFaces: (shape, linearTolerance, angularTolerance) =>
      extractShapeFaces(oc, shape, { linearTolerance, angularTolerance }),
    ExtractEdges(shape, linearTolerance, angularTolerance) {
      const tolerances = { linearTolerance, angularTolerance };
      // These groups count single coordinates, three to a point: a start of 6 and a count of 9
      // become point 2 and 3 points.
      const { lines, edgeGroups } = extractShapeEdges(oc, shape, tolerances);
      // The library counts edges in points.
      return {
        lines,
        edgeGroups: edgeGroups.map((group) => ({
          ...group,
          start: group.start / 3,
          count: group.count / 3,
        })),
      };
    },
  };
}

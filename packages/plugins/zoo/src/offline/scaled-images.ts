import type { Vector } from '@zorlen/kinematics/vectors';
import { subtract } from './frames.ts';
import type { Edge, OpenCascadeInstance, Shape } from './native-types.ts';
import { typed } from './native-values.ts';
import { ShapeMap } from './shape-map.ts';
import { edgePoint } from './sketch/segments.ts';
import { subShapes } from './subshapes.ts';

/** Finds the faces and edges of a shape in its scaled copy. `pointAfter` tells where the scaling takes a point. */
export function imagesWithin(
  oc: OpenCascadeInstance,
  original: Shape,
  copy: Shape,
  pointAfter: (point: Vector) => Vector,
): <Part extends Shape>(part: Part) => Part | undefined {
  const images = new ShapeMap<Shape, Shape>(oc);
  const [faces, newFaces] = [original, copy].map((shape) => subShapes(oc, shape, 'TopAbs_FACE'));
  if (faces!.length === newFaces!.length) {
    for (const [index, face] of faces!.entries()) {
      images.getOrInsertComputed(face, () => newFaces![index]!);
    }
  }
  // A repair of the copy may have reordered the edges, so each is found by its middle.
  const left = new Set(curvesOf(oc, copy));
  for (const { edge, middle } of curvesOf(oc, original)) {
    const place = pointAfter(middle);
    const image = left.values().find((one) => Math.hypot(...subtract(one.middle, place)) < NEAR);
    if (!image) continue; // a seam was mended
    left.delete(image);
    images.getOrInsertComputed(edge, () => image.edge);
  }
  // In the copy, an edge may be used the other way round, but it leads on where the original does.
  return (part) => {
    const image = images.get(part)?.Oriented(part.Orientation());
    return image && (typed(oc, image) as typeof part);
  };
}

const NEAR = 1e-4;

function curvesOf(oc: OpenCascadeInstance, shape: Shape): { edge: Edge; middle: Vector }[] {
  return subShapes(oc, shape, 'TopAbs_EDGE')
    .filter((edge) => !oc.BRep_Tool.Degenerated(edge))
    .map((edge) => ({ edge, middle: edgePoint(oc, edge, 0.5).point }));
}

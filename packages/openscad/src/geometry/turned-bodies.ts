import type { Manifold } from 'manifold-3d';
import { moveCorners, type GeometryKernel } from './kernel.ts';

/**
 * Turns bodies whose faces all look inwards, as many programs write what they have mirrored. Hollows look so, too, but
 * lie within another body. Takes the solid over.
 */
export function turnBodiesOutward({ Manifold }: GeometryKernel, solid: Manifold): Manifold {
  const bodies = solid.decompose();
  const boxes = bodies.filter((body) => body.volume() > 0).map((body) => body.boundingBox());
  const isTurned = (body: Manifold) => {
    const { min, max } = body.boundingBox();
    const isWithin = boxes.some((box) =>
      min.every((least, axis) => least >= box.min[axis]! && max[axis]! <= box.max[axis]!),
    );
    return body.volume() < 0 && !isWithin;
  };
  const turned = bodies.map((body) => (isTurned(body) ? turnInsideOut(body) : body));
  const hasChanged = turned.some((body, at) => body !== bodies[at]);
  const result = hasChanged ? Manifold.compose(turned) : solid;
  if (hasChanged) solid.delete();
  for (const body of turned) body.delete();
  return result;
}

/** Mirrors only the corners, and then corners and faces. */
function turnInsideOut(body: Manifold): Manifold {
  const mirrored = moveCorners(body, (coordinates) => {
    for (let at = 0; at < coordinates.length; at += 3) coordinates[at]! *= -1;
  });
  const turned = mirrored.mirror([1, 0, 0]);
  mirrored.delete();
  return turned;
}

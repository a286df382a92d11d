import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { distance } from '../vectors.ts';
import { boxOfBody } from './boxes.ts';
import { Body, createBody } from './body.ts';
import { matchByPlace, repairFace } from './build.ts';
import { seamCrossing } from './face-integral.ts';
import { compoundOf, isSound } from './native-shapes.ts';
import { Prototype } from './prototype.ts';
import { enclose, sew, SEWING_TOLERANCE } from './sew.ts';

/** Gaps larger than this part of the body are meant. */
const LARGEST_GAP = 1e-4;

/**
 * A copy of the body whose faces are repaired one by one, joined where gaps lie between them, and filled where they
 * close around a volume. What is sound stays as it is.
 */
export function heal(oc: OpenCascadeInstance, body: Body): Body {
  const { shells, faces } = body.data;
  const isWhole =
    shells.every(({ solid }) => solid >= 0) &&
    faces.every((face) => seamCrossing(face) === undefined) && // which OpenCascade doesn't look for
    isSound(oc, body.shape);
  if (isWhole) return body.copy();
  using stack = new DisposableStack();
  const owned = (made: Body) => stack.adopt(made, (unused) => unused.release());
  const repaired = owned(repairFaces(oc, body));
  const [low, high] = boxOfBody(body.data);
  const largest = LARGEST_GAP * distance(low, high);
  let sewn = sew(oc, repaired);
  // Small gaps first: a wide tolerance could swallow small edges.
  for (let gap = 10 * SEWING_TOLERANCE; gap <= largest && !sewn.result[1]; gap *= 10) {
    owned(sewn.body);
    sewn = sew(oc, repaired, gap);
  }
  return enclose(oc, owned(sewn.body));
}

function repairFaces(oc: OpenCascadeInstance, { prototype, placement, marks, tags }: Body): Body {
  using stack = new DisposableStack();
  // Repairs change edges where they are, so they need edges that no other body has.
  const apart = createBody(oc, oc.BRepToolsWrapper.Read(prototype.text));
  const { nativeFaces } = stack.adopt(apart, (made) => made.release()).prototype;
  const faces = prototype.data.faces.map((_, face) =>
    stack.adopt(repairFace(oc, nativeFaces.FindKey(face + 1)), (made) => made.delete()),
  );
  const repaired = new Prototype(oc, compoundOf(oc, faces));
  const curves = repaired.data.edges.flatMap(({ curve }) => curve ?? []);
  const old = prototype.data.edges.map(({ curve }) => curve);
  const edges = matchByPlace(curves, old).map((edge) => tags.edges[edge] ?? []);
  const isComplete = repaired.data.faces.length === faces.length; // a face may fall into several
  return new Body(repaired, placement, {
    tags: { faces: isComplete ? tags.faces : repaired.data.faces.map(() => []), edges },
    attributes: isComplete ? marks.attributes : null,
  });
}

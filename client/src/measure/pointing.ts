import type { ViewPick } from '@zorlen/workbench';
import { LineSegments, Mesh, Vector3, type Object3D } from 'three';
import type { CutFaceHit } from '../geometry/cut-face-hit.ts';
import type { ModelView } from '../geometry/model-view.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import { describeEdge, describeFace, type Feature } from './features.ts';
import { edgeAt, edgeWithId, faceAt, faceWithId, type Outline } from './outlines.ts';

/** A corner, an edge or a face of the model that is shown. */
export interface Pointed {
  /** What finds the same place again in the next build of the model. */
  readonly pick: ViewPick;
  readonly feature: Feature;
  /** What marks it: the points of an edge, or three corners for each triangle of a face. */
  readonly outline: readonly Vector3[];
}

const CORNER_PIXELS = 9; // within which a corner is meant rather than its edge
const BEHIND = 0.004; // of the distance: how far an edge may lie behind the face in front of it

/** Finds what the pointer means: a corner rather than an edge, and an edge rather than a face. */
export function pointAt(view: ModelView, event: MouseEvent): Pointed | undefined {
  const { hits, cutFace } = view.hits(event);
  const surface = hits.find(({ object }) => object instanceof Mesh);
  const nearest = Math.min(surface?.distance ?? Infinity, cutFace?.distance ?? Infinity);
  const depth = nearest * (1 + BEHIND);
  const line = hits.find(
    ({ object, distance }) => object instanceof LineSegments && distance <= depth,
  );
  if (line) {
    const part = partOf(line.object);
    const outline = edgeAt(line.object as LineSegments, line.index! >> 1);
    const end = [0, -1].find((index) => {
      const { x, y } = view.placeOf(outline.points.at(index)!);
      return Math.hypot(x - event.offsetX, y - event.offsetY) <= CORNER_PIXELS;
    });
    return toPointed(
      part,
      outline,
      end === undefined || isClosed(outline) ? 'edge' : 'corner',
      end,
    );
  }
  if (cutFace?.distance === nearest) return cutFaceAt(cutFace);
  if (!surface) return undefined;
  const outline = faceAt(surface.object as Mesh, surface.faceIndex!);
  return toPointed(partOf(surface.object), outline, 'face');
}

/** What a cut has opened belongs to no part, and isn't found again in another build. */
function cutFaceAt({ plane, point }: CutFaceHit): Pointed {
  const pick: ViewPick = { part: '', kind: 'face', index: 0, at: point.toArray() };
  return { pick, feature: { kind: 'plane', at: point, normal: plane.normal.clone() }, outline: [] };
}

/** Finds the same place in another build of the model, if it is there for sure. */
export function findAgain(model: ShownModel, pick: ViewPick): Pointed | undefined {
  const part = model.parts.find(({ id }) => id === pick.part);
  if (!part) return undefined;
  const shapes: Object3D[] = [];
  part.node.traverse((node) => void shapes.push(node));
  for (const shape of shapes) {
    const outline =
      pick.kind === 'face'
        ? shape instanceof Mesh && faceWithId(shape, pick.index)
        : shape instanceof LineSegments && edgeWithId(shape, pick.index);
    if (!outline) continue;
    const found = toPointed(part.id, outline, pick.kind, pick.end);
    // A part whose edges and faces have no names may have others in their places.
    const isSame = outline.isNamed || isNear(found.pick.at, pick.at);
    return isSame ? found : undefined;
  }
  return undefined;
}

function toPointed(
  part: string,
  { id, points, normals }: Outline,
  kind: ViewPick['kind'],
  end?: number,
): Pointed {
  const at = points.at(end ?? 0)!;
  const pick: ViewPick = {
    part,
    kind,
    index: id,
    at: at.toArray(),
    ...(kind === 'corner' && { end }),
  };
  if (kind === 'corner') return { pick, feature: { kind: 'corner', at }, outline: [at] };
  const feature = kind === 'edge' ? describeEdge(points) : describeFace(points, at, normals);
  return { pick, feature, outline: points };
}

function partOf(object: Object3D): string {
  const { qivComponentId, name } = object.userData as Record<string, unknown>;
  if (typeof name === 'string') return typeof qivComponentId === 'string' ? qivComponentId : name;
  return object.parent ? partOf(object.parent) : '';
}

function isClosed({ points }: Outline): boolean {
  return isNear(points[0]!.toArray(), points.at(-1)!.toArray());
}

function isNear(one: readonly number[], other: readonly number[]): boolean {
  return one.every((value, axis) => Math.abs(value - other[axis]!) < 1e-7); // a tenth of a micrometre
}

import type { ViewPick } from '@zorlen/workbench';
import { LineSegments, Mesh, Vector3, type Intersection, type Object3D } from 'three';
import type { CanvasPlace } from '../geometry/clicks.ts';
import type { CutFaceHit } from '../geometry/cut-face-hit.ts';
import type { ModelView } from '../geometry/model-view.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import { edgeAt, edgesThrough, edgeWithId, isNear } from './edges.ts';
import { describeEdge, describeFace, type Feature } from './features.ts';
import { faceAt, faceWithId, type Outline } from './outlines.ts';
import { endsOf, followRound, rimAt } from './rounds.ts';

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
const ON_FACE = 0.0001; // of the distance: how far a face may seem to lie in front of its own edge

/** Finds what the pointer means: a corner rather than an edge, and an edge rather than a face. */
export function pointAt(view: ModelView, place: CanvasPlace): Pointed | undefined {
  const { hits, cutFace } = view.hits(place);
  const surface = hits.find(({ object }) => object instanceof Mesh);
  const nearest = Math.min(surface?.distance ?? Infinity, cutFace?.distance ?? Infinity);
  const depth = nearest * (1 + BEHIND);
  const lines = hits.filter(
    ({ object, distance }) => object instanceof LineSegments && distance <= depth,
  );
  const line = lineAt(view, place, lines);
  if (line) {
    const shape = line.object as LineSegments;
    const edge = edgeAt(shape, line.index! >> 1);
    const points = followRound(shape, edge);
    const corner = endsOf(points).find((end) => {
      const { x, y } = view.placeOf(end);
      return Math.hypot(x - place.offsetX, y - place.offsetY) <= CORNER_PIXELS;
    });
    if (!corner) return toEdge(partOf(shape), edge, points);
    const rim = rimAt(shape, corner);
    return rim
      ? toEdge(partOf(shape), rim, followRound(shape, rim))
      : toCorner(partOf(shape), edgeThrough(shape, corner, edge.id)!, corner);
  }
  if (cutFace?.distance === nearest) return cutFaceAt(cutFace);
  if (!surface) return undefined;
  return toFace(partOf(surface.object), faceAt(surface.object as Mesh, surface.faceIndex!));
}

/**
 * Of the lines near the pointer, the one that lies nearest to it in the picture. Where two are equally near, or something
 * hides that one, it is the one in front.
 */
function lineAt(
  view: ModelView,
  place: CanvasPlace,
  lines: readonly Intersection[],
): Intersection | undefined {
  const [front] = lines;
  if (!front) return undefined;
  const pixelsTo = ({ point }: Intersection) => {
    const { x, y } = view.placeOf(point);
    return Math.hypot(x - place.offsetX, y - place.offsetY);
  };
  const closest = lines.reduce((one, other) => (pixelsTo(other) < pixelsTo(one) ? other : one));
  if (pixelsTo(closest) > pixelsTo(front) - 1) return front;
  const { x, y } = view.placeOf(closest.point);
  const { hits, cutFace } = view.hits({ offsetX: x, offsetY: y });
  const surface = hits.find(({ object }) => object instanceof Mesh);
  const nearest = Math.min(surface?.distance ?? Infinity, cutFace?.distance ?? Infinity);
  return nearest < closest.distance * (1 - ON_FACE) ? front : closest;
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
    const found =
      pick.kind === 'face'
        ? shape instanceof Mesh && findFace(shape, pick)
        : shape instanceof LineSegments && findEdge(shape, pick, model.isPosed);
    if (found) return found;
  }
  return undefined;
}

function findFace(shape: Mesh, { part, index, at }: ViewPick): Pointed | undefined {
  const face = faceWithId(shape, index);
  // A part whose faces have no names may have others in their places.
  const isSame = face && (face.isNamed || isNear(face.points[0]!, new Vector3().fromArray(at)));
  return isSame ? toFace(part, face) : undefined;
}

/** One more hole gives other edges other numbers, so what is in the same place comes before what has the same number. */
function findEdge(
  shape: LineSegments,
  { part, kind, index, end, at }: ViewPick,
  isPosed: boolean,
): Pointed | undefined {
  const place = new Vector3().fromArray(at);
  const there = edgeThrough(shape, place, index);
  const isThere = there && (there.id === index || !isPosed); // joints that are moved take edges elsewhere
  const edge = isThere ? there : edgeWithId(shape, index);
  if (!edge || !(isThere || edge.isNamed)) return undefined;
  if (kind === 'edge') return toEdge(part, edge, followRound(shape, edge));
  return toCorner(part, edge, isThere ? place : edge.points.at(end ?? 0)!);
}

/**
 * The edge that goes through a place. Of several, it is one that begins there, as a pinned one does, and then the one with
 * this id, or with the nearest one.
 */
function edgeThrough(shape: LineSegments, place: Vector3, id: number): Outline | undefined {
  const own = edgeWithId(shape, id);
  if (own && isNear(own.points[0]!, place)) return own;
  const leaves = (edge: Outline) => Number(isNear(edge.points[0]!, place));
  return edgesThrough(shape, place).toSorted(
    (one, other) => leaves(other) - leaves(one) || Math.abs(one.id - id) - Math.abs(other.id - id),
  )[0];
}

function toEdge(part: string, { id, points }: Outline, outline: readonly Vector3[]): Pointed {
  const pick: ViewPick = { part, kind: 'edge', index: id, at: points[0]!.toArray() };
  return { pick, feature: describeEdge(outline), outline };
}

function toCorner(part: string, { id, points }: Outline, at: Vector3): Pointed {
  const end = isNear(points[0]!, at) ? 0 : -1;
  const pick: ViewPick = { part, kind: 'corner', index: id, end, at: at.toArray() };
  return { pick, feature: { kind: 'corner', at }, outline: [at] };
}

function toFace(part: string, { id, points, normals }: Outline): Pointed {
  const at = points[0]!;
  const pick: ViewPick = { part, kind: 'face', index: id, at: at.toArray() };
  return { pick, feature: describeFace(points, at, normals), outline: points };
}

function partOf(object: Object3D): string {
  const { qivComponentId, name } = object.userData as Record<string, unknown>;
  if (typeof name === 'string') return typeof qivComponentId === 'string' ? qivComponentId : name;
  return object.parent ? partOf(object.parent) : '';
}

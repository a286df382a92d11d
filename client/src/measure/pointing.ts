import type { ViewPick } from '@zorlen/workbench';
import { LineSegments, Mesh, Vector3, type Intersection, type Object3D } from 'three';
import type { CanvasPlace } from '../geometry/clicks.ts';
import type { CutFaceHit } from '../geometry/cut-face-hit.ts';
import type { ModelView } from '../geometry/model-view.ts';
import { edgeAt, edgesThrough, isNear } from './edges.ts';
import { describeEdge, describeFace, type Feature } from './features.ts';
import { faceAt, type Outline } from './outlines.ts';
import { endsOf, followRound, rimAt } from './rounds.ts';

/** A corner, an edge or a face of the model that is shown. */
export interface Pointed {
  /** What finds the same place again in the next build of the model. */
  readonly pick: ViewPick;
  readonly feature: Feature;
  /** What marks it: the points of an edge, or three corners for each triangle of a face. */
  readonly outline: readonly Vector3[];
  /** What it belongs to, unless a cut has opened it. The shapes of a part may each count their faces from 0. */
  readonly shape?: LineSegments | Mesh;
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
    if (!corner) return measuredFrom(line.point, toEdge(shape, edge, points));
    const rim = rimAt(shape, corner);
    return rim ? toEdge(shape, rim, followRound(shape, rim)) : toCorner(shape, corner);
  }
  if (cutFace?.distance === nearest) return cutFaceAt(cutFace);
  if (!surface) return undefined;
  const shape = surface.object as Mesh;
  return toFace(shape, faceAt(shape, surface.faceIndex!), surface.point);
}

/**
 * Curves have no one place to measure from, except where they were clicked. Only those in a cut keep it: pins couldn't find
 * it again on one of the model (`findAgain`).
 */
function measuredFrom(place: Vector3, pointed: Pointed): Pointed {
  const { feature } = pointed;
  return feature.kind === 'curve' ? { ...pointed, feature: { ...feature, place } } : pointed;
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

/**
 * What a cut has opened belongs to no part, and isn't found again in another build. All of it lies in one plane, so distances
 * are told from the place that was clicked.
 */
function cutFaceAt({ point }: CutFaceHit): Pointed {
  const pick: ViewPick = { part: '', kind: 'face', index: 0, at: point.toArray() };
  return { pick, feature: placeOn(point), outline: [point] };
}

export function toEdge(
  shape: LineSegments,
  { id, points }: Outline,
  outline: readonly Vector3[],
): Pointed {
  const at = points[0]!.toArray();
  const pick: ViewPick = { part: partOf(shape), kind: 'edge', index: id, at };
  return { pick, feature: describeEdge(outline), outline, shape };
}

export function toCorner(shape: LineSegments, at: Vector3): Pointed {
  const ends = edgesThrough(shape, at).flatMap(({ id, points }) => [
    { id, end: 0, point: points[0]! },
    { id, end: -1, point: points.at(-1)! },
  ]);
  const { id, end } = ends.find(({ point }) => isNear(point, at))!;
  const pick: ViewPick = { part: partOf(shape), kind: 'corner', index: id, end, at: at.toArray() };
  return { pick, feature: { kind: 'corner', at }, outline: [at], shape };
}

/** The place is where the face was clicked. */
export function toFace(
  shape: Mesh,
  { id, points, normals, isOfScan, isOfRound }: Outline,
  place: Vector3,
): Pointed {
  const at = points[0]!;
  const pick: ViewPick = { part: partOf(shape), kind: 'face', index: id, at: at.toArray() };
  if (isOfScan) return { pick, feature: placeOn(place), outline: [place], shape };
  const side = describeFace(points, at, normals);
  const feature = isOfRound && side.kind === 'plane' ? { ...side, place, corners: points } : side;
  return { pick, feature, outline: points, shape };
}

function placeOn(place: Vector3): Feature {
  return { kind: 'corner', at: place, place };
}

function partOf(object: Object3D): string {
  const { qivComponentId, name } = object.userData as Record<string, unknown>;
  if (typeof name === 'string') return typeof qivComponentId === 'string' ? qivComponentId : name;
  return object.parent ? partOf(object.parent) : '';
}

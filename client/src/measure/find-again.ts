import { isEqual } from '@zorlen/core';
import type { Vector, ViewMeasurement, ViewPick } from '@zorlen/workbench';
import { Line3, LineSegments, Mesh, Vector3 } from 'three';
import type { CanvasPlace } from '../geometry/clicks.ts';
import type { ModelView } from '../geometry/model-view.ts';
import type { Part, ShownModel } from '../geometry/shown-model.ts';
import { edgeWithId, isNear } from './edges.ts';
import { UNEVEN } from './features.ts';
import {
  frameOf,
  isSameOrder,
  numberedFacesOf,
  numberingOf,
  placesOn,
  shapesOf,
  type Numbering,
} from './numbering.ts';
import { faceThrough, faceWithId, isOnFace, largestTriangle, type Outline } from './outlines.ts';
import { pointAt, toCorner, toEdge, toFace, type Pointed } from './pointing.ts';
import { endsOf, followRound } from './rounds.ts';

/** Finds what a click means, with all that finds it again. That takes too long wherever the pointer only rests. */
export function pickAt(view: ModelView, place: CanvasPlace): Pointed | undefined {
  const pointed = pointAt(view, place);
  return pointed && (findAgain(view.model!, pointed.pick, pointed) ?? pointed);
}

/**
 * The pins as this build has them, so that the next one is compared with it. A pin that isn't found stays as it was, and is
 * back when the model has its old form again.
 */
export function renewPins(
  model: ShownModel,
  pins: readonly ViewMeasurement[],
): readonly ViewMeasurement[] {
  return pins.map((pin) => {
    const picks = findPin(model, pin).map(({ pick }) => pick);
    return picks.length > 0 ? { picks, first: pin.first ?? picks } : pin;
  });
}

/** Finds all that a pin was set to, or else nothing. */
export function findPin(
  model: ShownModel,
  { picks, first = [] }: ViewMeasurement,
): readonly Pointed[] {
  const found = picks.flatMap((pick, index) => {
    // Several sizes may be reset at once, and then the latest places are those of other edges.
    const reset = first[index] && findAgain(model, first[index]);
    const isReset = reset && isEqual(reset.pick.inPart, first[index]!.inPart);
    return (isReset ? reset : findAgain(model, pick)) ?? [];
  });
  return found.length === picks.length ? found : [];
}

/**
 * Finds the same corner, edge or face in another build, if it is there for sure: by its number while only sizes have changed,
 * and else where it was.
 */
export function findAgain(
  model: ShownModel,
  pick: ViewPick,
  clicked?: Pointed,
): Pointed | undefined {
  // In OpenSCAD, the solid of a module has the name of the group that it is in. Copies in files of slicers have one, too.
  const alike = model.parts.filter(({ id, node }) => id === pick.part && shapesOf(node).length > 0);
  const shape = clicked?.shape;
  const copy = shape
    ? alike.findIndex(({ node }) => shapesOf(node).includes(shape))
    : (pick.inPart?.copy ?? 0);
  const part = alike[copy];
  const find = { corner: findCorner, edge: findEdge, face: findFace }[pick.kind];
  const found =
    part && find(model, part, pick, shape ? [shape] : shapesOf(part.node), clicked?.feature.place);
  return found && copy > 0 ? keep(found, { ...found.pick.inPart!, copy }) : found;
}

/** Those of the part, or the one that was clicked. */
type Shapes = ReturnType<typeof shapesOf>;

/** The number of what was picked, if that holds for this order. */
function numberIn(sign: string, { inPart }: ViewPick): number | undefined {
  return inPart?.sign !== undefined && isSameOrder(inPart.sign, sign) ? inPart.number : undefined;
}

function findCorner(model: ShownModel, part: Part, pick: ViewPick): Pointed | undefined {
  const { sign, corners, edges } = numberingOf(part, model);
  const frame = frameOf(part);
  const place = pick.inPart
    ? vectorOf(pick.inPart.through[0]!)
    : vectorOf(pick.at).applyMatrix4(frame.clone().invert());
  const number =
    numberIn(sign, pick) ?? corners.findIndex((corner) => corner.distanceTo(place) < UNEVEN);
  const corner = corners[number];
  const edge =
    corner && edges.find(({ points }) => endsOf(points).some((end) => end.equals(corner)));
  if (!edge) return undefined; // a ring begins there, and has no corner
  const found = toCorner(edge.shape, corner.clone().applyMatrix4(frame));
  return keep(found, { sign, number, through: [corner.toArray()] });
}

function findEdge(
  model: ShownModel,
  part: Part,
  pick: ViewPick,
  shapes: Shapes,
): Pointed | undefined {
  const { sign, edges } = numberingOf(part, model);
  const number = numberIn(sign, pick) ?? findNumber(edges, pick, shapes);
  const edge = edges[number];
  if (!edge) return undefined;
  const outline = edgeWithId(edge.shape, edge.id)!;
  const found = toEdge(edge.shape, outline, followRound(edge.shape, outline));
  const through = placesOn(edge).map((place) => place.toArray());
  return keep(found, { sign, number, through });
}

/** The number of the one edge that lies where the picked one did, or else -1. */
function findNumber(
  edges: Numbering['edges'],
  { index, at, inPart }: ViewPick,
  shapes: Shapes,
): number {
  if (inPart) {
    const places = inPart.through.map(vectorOf);
    const there = edges.filter(({ points }) => places.every((place) => goThrough(points, place)));
    return there.length === 1 ? edges.indexOf(there[0]!) : -1;
  }
  for (const shape of shapes) {
    const own = shape instanceof LineSegments && edgeWithId(shape, index);
    if (own && isNear(own.points[0]!, vectorOf(at))) {
      return edges.findIndex((edge) => edge.shape === shape && edge.id === own.id);
    }
  }
  return -1;
}

function goThrough(points: readonly Vector3[], place: Vector3): boolean {
  const foot = new Vector3();
  return points.slice(1).some((end, before) => {
    new Line3(points[before], end).closestPointToPoint(place, true, foot);
    return foot.distanceTo(place) < UNEVEN;
  });
}

function findFace(
  model: ShownModel,
  part: Part,
  pick: ViewPick,
  shapes: Shapes,
  clicked?: Vector3,
): Pointed | undefined {
  const faces = numberedFacesOf(part);
  const sign = faces.length > 0 ? numberingOf(part, model).sign : undefined;
  const same = sign !== undefined && faces[numberIn(sign, pick) ?? -1];
  const found = same
    ? { shape: same.shape, face: faceWithId(same.shape, same.id)! }
    : findFaceThere(part, pick, shapes);
  if (!found) return undefined;
  const { shape, face } = found;
  const number = faces.findIndex((one) => one.shape === shape && one.id === face.id);
  const frame = frameOf(part);
  const toPart = frame.clone().invert();
  const inside = largestTriangle(face);
  const middle = inside.getMidpoint(new Vector3()).applyMatrix4(toPart);
  const { inPart } = pick;
  const pinned = inPart && vectorOf(inPart.through.at(-1)!);
  // A rod may have become too short for it.
  const isThere = pinned && isOnFace(face.points, pinned.clone().applyMatrix4(frame));
  const place = clicked?.clone().applyMatrix4(toPart) ?? (isThere ? pinned : middle);
  const places = face.isOfScan ? [place] : [middle];
  // A facet is found by its middle, which stays on it longer than a place near its end. Earlier versions kept only that.
  if (face.isOfRound && !places[0]!.equals(place)) places.push(place);
  return keep(toFace(shape, face, place.clone().applyMatrix4(frame)), {
    ...(number >= 0 && { sign, number }),
    through: places.map((one) => one.toArray()),
    normal: inside.getNormal(new Vector3()).transformDirection(toPart).toArray(),
  });
}

function findFaceThere(
  part: Part,
  { index, at, inPart }: ViewPick,
  shapes: Shapes,
): { readonly shape: Mesh; readonly face: Outline } | undefined {
  const frame = frameOf(part);
  for (const shape of shapes) {
    if (!(shape instanceof Mesh)) continue;
    if (inPart?.normal) {
      const place = vectorOf(inPart.through[0]!).applyMatrix4(frame);
      const normal = vectorOf(inPart.normal).transformDirection(frame);
      const face = faceThrough(shape, place, normal);
      if (face) return { shape, face };
    } else {
      const face = faceWithId(shape, index);
      if (face && isNear(face.points[0]!, vectorOf(at))) return { shape, face };
    }
  }
  return undefined;
}

function keep({ pick, ...found }: Pointed, inPart: ViewPick['inPart']): Pointed {
  return { ...found, pick: { ...pick, inPart } };
}

function vectorOf(place: Vector): Vector3 {
  return new Vector3().fromArray(place);
}

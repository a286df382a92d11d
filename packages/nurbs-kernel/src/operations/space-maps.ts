import type { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import { type BodyPlan, buildBody } from '../bodies/build.ts';
import type { BodyData, CoEdge, EdgeData, FaceData } from '../bodies/data.ts';
import type { DeformationReport, DeformationSpec, DeformCalls } from '../contract.ts';
import type { BsplineCurve, Circle, Curve, Line } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import type { Kernel } from '../objects.ts';
import { movedCurve } from '../placements.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import type { BsplineSurface, Surface } from '../surfaces/data.ts';
import { normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { fitSurface } from '../surfaces/fit.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { planeThrough, type SpaceMap, spaceMapOf } from './bend-maps.ts';

/**
 * Bodies sent through maps of space. Each face follows the formula of one piece, also a little past its rim, and is
 * fitted over the same u and v, so that its edges keep their places on it. What becomes flat or round again is written
 * as planes, cylinders, lines and arcs.
 */
export function deformCalls({ oc, bodies }: Kernel): DeformCalls {
  return {
    deform_brep(id, spec) {
      const body = bodies.get(id);
      const { plan, report } = planDeformed(body, spec);
      return [bodies.add(buildBody(oc, plan, { ...body.marks, tags: body.tags })), report];
    },
  };
}

interface Deformed {
  readonly plan: BodyPlan;
  readonly report: DeformationReport;
}

function planDeformed({ data }: Body, { pieces, faces, tolerance }: DeformationSpec): Deformed {
  const maps = pieces.map(spaceMapOf);
  const mapOfFace = data.faces.map((_, face) => {
    const map = maps[faces[face] ?? -1];
    if (!map) throw invalidInput(`face ${face} follows no piece`);
    return map;
  });
  const mapOfEdge = mapsOfEdges(data, mapOfFace);
  const mapOfVertex = data.vertices.map((): SpaceMap | undefined => undefined);
  for (const [edge, { start, end }] of data.edges.entries()) {
    for (const vertex of [start, end]) {
      if (vertex >= 0) mapOfVertex[vertex] = moreExact(mapOfVertex[vertex], mapOfEdge[edge]);
    }
  }

  let faces_approximated = false;
  let edges_approximated = false;
  let max_error = 0;
  const edges = data.edges.map((edge, index): EdgeData => {
    const map = mapOfEdge[index];
    if (!edge.curve || !map) return edge; // Booleans may leave edges behind that no face has
    if (map.placement) return { ...edge, curve: movedCurve(edge.curve, map.placement) };
    const image = imageOfCurve(edge.curve, map, tolerance);
    if (image.kind === 'bspline') {
      edges_approximated = true;
      max_error = Math.max(max_error, deviationOf(image, edge.curve, map));
    }
    return { ...edge, curve: image, tolerance: Math.max(edge.tolerance, 2 * tolerance) };
  });
  const images = data.faces.map((face, index) => {
    const image = imageOfFace(data, face, mapOfFace[index]!, tolerance);
    faces_approximated ||= image.surface.kind === 'bspline' && !mapOfFace[index]!.placement;
    return image;
  });
  const natural = data.faces.map((face, index) => face.natural !== images[index]!.isTurned);
  const plan: BodyPlan = {
    vertices: data.vertices.map((vertex, index) => ({
      point: mapOfVertex[index]?.pointAt(vertex.point) ?? vertex.point,
      tolerance: Math.max(vertex.tolerance, 2 * tolerance),
    })),
    edges,
    faces: data.faces.map((face, index) => {
      const { surface, isTurned, uvOf } = images[index]!;
      const loops = face.loops.map((loop) =>
        loop
          .filter(({ edge }) => surface.kind !== 'plane' || edges[edge]!.curve)
          .map((use) => ({
            edge: use.edge,
            forward: use.forward !== isTurned,
            ...(surface.kind !== 'plane' && {
              uv: uvOf
                ? placeOnSurface(data.edges[use.edge]!, edges[use.edge]!, uvOf)
                : sameStretch(use, data.edges[use.edge]!, edges[use.edge]!),
            }),
          })),
      );
      return {
        surface,
        tolerance: face.tolerance,
        loops: loops
          .filter((loop) => loop.length > 0)
          .map((loop) => (isTurned ? loop.toReversed() : loop)),
      };
    }),
    shells: data.shells.map((shell) => ({
      ...shell,
      faces: shell.faces.map(({ face }) => ({ face, natural: natural[face]! })),
    })),
  };
  return { plan, report: { faces_approximated, edges_approximated, max_error } };
}

/** Where pieces meet, their maps agree, but one that only turns and shifts keeps curves as they are. */
const moreExact = (one: SpaceMap | undefined, other: SpaceMap | undefined) =>
  one && (one.placement || !other?.placement) ? one : other;

function mapsOfEdges(data: BodyData, mapOfFace: readonly SpaceMap[]): (SpaceMap | undefined)[] {
  const maps: (SpaceMap | undefined)[] = data.edges.map(() => undefined);
  for (const [face, { loops }] of data.faces.entries()) {
    for (const { edge } of loops.flat()) maps[edge] = moreExact(maps[edge], mapOfFace[face]!);
  }
  return maps;
}

interface FaceImage {
  readonly surface: Surface;
  readonly isTurned: boolean;
  readonly uvOf?: (point: Vector) => Vector;
}

function imageOfFace(data: BodyData, face: FaceData, map: SpaceMap, tolerance: number): FaceImage {
  const { surface } = face;
  const exact = map.exactImage(surface, pointOfRim(data, face));
  if (exact) return exact;
  const { u, v } = uvBoxOf(face);
  const fitted = fitSurface(
    (atU, atV) => map.pointAt(pointOnSurface(surface, atU, atV)),
    surfaceKinks(surface, 'u', u),
    surfaceKinks(surface, 'v', v),
    tolerance,
  );
  if (!fitted) throw noResult('a face is bent too sharply to be followed within the tolerance');
  return flattened(fitted, tolerance) ?? { surface: fitted, isTurned: false };
}

function pointOfRim({ edges }: BodyData, { loops }: FaceData): Vector {
  const curve = loops.flat().flatMap(({ edge }) => edges[edge]!.curve ?? [])[0];
  if (!curve) throw noResult('a face has no rim');
  return pointOn(curve, (curve.from + curve.to) / 2);
}

/** The plane that a fitted surface lies in, if there is one. */
function flattened(surface: BsplineSurface, tolerance: number): FaceImage | null {
  const { poles, knotsV, degreeV, u, v } = surface;
  const row = knotsV.length - degreeV - 1;
  const corners = [0, row - 1, poles.length - row, poles.length - 1].map((at) => poles[at]!);
  const [a, b, c, d] = corners as [Vector, Vector, Vector, Vector];
  const across = cross(subtract(d, a), subtract(b, c));
  if (norm(across) <= tolerance) return null; // closed, or without width
  const normal = unit(across);
  if (poles.some((pole) => Math.abs(dot(subtract(pole, a), normal)) > tolerance)) return null;
  const own = normalOfSurface(surface, (u[0] + u[1]) / 2, (v[0] + v[1]) / 2);
  return planeThrough(a, dot(own, normal) < 0 ? scaled(normal, -1) : normal);
}

/** A line or an arc if the image is one and runs evenly, else a spline with the curve's own parameter. */
function imageOfCurve(curve: Curve, map: SpaceMap, tolerance: number): Curve {
  const pointAt = (t: number) => map.pointAt(pointOn(curve, t));
  const samples = SHARES.map((share) => pointAt(curve.from + share * (curve.to - curve.from)));
  const image = lineThrough(samples, tolerance) ?? arcThrough(samples, tolerance);
  if (image) return image;
  const fitted = fitCurve(pointAt, curveKinks(curve), tolerance);
  if (!fitted) throw noResult('an edge is bent too sharply to be followed within the tolerance');
  return fitted;
}

const SHARES = Array.from({ length: 17 }, (_, at) => at / 16);
const MIDDLE = 8;

function lineThrough(samples: readonly Vector[], tolerance: number): Line | null {
  const start = samples[0]!;
  const chord = subtract(samples.at(-1)!, start);
  const length = norm(chord);
  if (length <= tolerance) return null;
  const isEven = samples.every(
    (sample, at) => distance(sample, add(start, scaled(chord, SHARES[at]!))) <= tolerance,
  );
  return isEven
    ? { kind: 'line', origin: start, direction: scaled(chord, 1 / length), from: 0, to: length }
    : null;
}

function arcThrough(samples: readonly Vector[], tolerance: number): Circle | null {
  const [start, middle, end] = [samples[0]!, samples[MIDDLE]!, samples.at(-1)!];
  const [toEnd, toMiddle] = [subtract(end, start), subtract(middle, start)];
  const normal = cross(toMiddle, toEnd);
  const square = dot(normal, normal);
  if (Math.sqrt(square) <= tolerance * norm(toEnd)) return null; // straight, or closed
  const toCentre = scaled(
    add(
      scaled(cross(normal, toMiddle), dot(toEnd, toEnd)),
      scaled(cross(toEnd, normal), dot(toMiddle, toMiddle)),
    ),
    1 / (2 * square),
  );
  const centre = add(start, toCentre);
  const radius = norm(toCentre);
  const x = scaled(toCentre, -1 / radius);
  const y = cross(unit(normal), x);
  const offset = subtract(middle, centre);
  const half = Math.atan2(dot(offset, y), dot(offset, x));
  const to = 2 * (half < 0 ? half + 2 * Math.PI : half);
  const arc: Circle = { kind: 'circle', centre, x, y, radius, from: 0, to };
  const isEven = samples.every(
    (sample, at) => distance(sample, pointOn(arc, to * SHARES[at]!)) <= tolerance,
  );
  return isEven ? arc : null;
}

const deviationOf = (image: Curve, curve: Curve, map: SpaceMap): number =>
  Math.max(
    ...SHARES.map((share) => {
      const t = curve.from + share * (curve.to - curve.from);
      return distance(pointOn(image, t), map.pointAt(pointOn(curve, t)));
    }),
  );

/** The edge in u and v, over the parameter that its image has now. */
function sameStretch({ uv }: CoEdge, before: EdgeData, after: EdgeData): Curve {
  if (!before.curve || !after.curve) return uv;
  const { from, to } = after.curve;
  if (before.curve.from === from && before.curve.to === to) return uv;
  const ratio = (to - from) / (uv.to - uv.from);
  if (uv.kind === 'bspline' && !uv.periodic) {
    const knots = uv.knots.map((knot) => from + (knot - uv.from) * ratio);
    return { ...uv, knots, from, to };
  }
  return curveThrough((t) => pointOn(uv, uv.from + (t - from) / ratio), from, to);
}

/** The edge in the u and v of a surface that has a formula for them. */
function placeOnSurface(
  { curve: before }: EdgeData,
  { curve: after }: EdgeData,
  uvOf: (point: Vector) => Vector,
): Curve {
  if (!before || !after) throw noResult('a rounded face has an edge without length');
  const ratio = (before.to - before.from) / (after.to - after.from);
  const pointAt = (t: number) => uvOf(pointOn(before, before.from + (t - after.from) * ratio));
  return curveThrough(pointAt, after.from, after.to);
}

const FLAT_TOLERANCE = 1e-9; // u and v are millimetres and radians here

function curveThrough(pointAt: (t: number) => Vector, from: number, to: number): BsplineCurve {
  const poles = [pointAt(from), pointAt(to)] as const;
  const isStraight = SHARES.every((share) => {
    const even = add(scaled(poles[0], 1 - share), scaled(poles[1], share));
    return distance(pointAt(from + share * (to - from)), even) <= FLAT_TOLERANCE;
  });
  if (isStraight) {
    const knots = [from, from, to, to];
    return { kind: 'bspline', degree: 1, knots, poles, weights: null, periodic: false, from, to };
  }
  const fitted = fitCurve(pointAt, [from, to], FLAT_TOLERANCE);
  if (!fitted) throw noResult('an edge can not be followed on its face');
  return fitted;
}

const curveKinks = (curve: Curve): number[] =>
  curve.kind === 'bspline'
    ? kinksOf(curve.knots, curve.degree, curve.from, curve.to)
    : [curve.from, curve.to];

function surfaceKinks(surface: Surface, axis: 'u' | 'v', [from, to]: readonly [number, number]) {
  if (surface.kind !== 'bspline') return [from, to];
  return axis === 'u'
    ? kinksOf(surface.knotsU, surface.degreeU, from, to)
    : kinksOf(surface.knotsV, surface.degreeV, from, to);
}

/**
 * The ends, and the knots where the third derivative may jump. Other knots don't keep a fit from being close, and with a
 * break at each of them every further bend would double the poles.
 */
function kinksOf(knots: readonly number[], degree: number, from: number, to: number): number[] {
  const margin = 1e-9 * (to - from);
  const inner = [...Map.groupBy(knots, (knot) => knot)].flatMap(([knot, times]) =>
    degree - times.length < 3 && knot > from + margin && knot < to - margin ? knot : [],
  );
  return [from, ...inner, to];
}

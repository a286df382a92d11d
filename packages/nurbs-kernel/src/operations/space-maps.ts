import type { Body } from '../bodies/body.ts';
import { type BodyPlan, buildBody } from '../bodies/build.ts';
import type { BodyData, CoEdge, EdgeData } from '../bodies/data.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { BrepId, CurveId, Point } from '../records.ts';
import { breaksBetween } from '../curves/breaks.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { add, distance, dot, scaled, subtract, type Vector } from '../vectors.ts';
import {
  curveKinks,
  type CurveImage,
  type Exactness,
  imageOfCurve,
  piecesOfCurve,
} from './curve-images.ts';
import {
  type ExactImage,
  heightAlong,
  pieceAt,
  type SpaceMap,
  spaceMapOf,
  type SpaceMapSpec,
} from './piece-maps.ts';
import { stillFaces } from './still-faces.ts';
import { imageOfSurface } from './surface-images.ts';

/** The group `deform`: bodies, curves and points sent through maps of space. */
export interface DeformCalls {
  /**
   * Faces must end where a piece does. Where the pieces don't lie along an axis, `faces` tells for each face of the body
   * which one it follows.
   */
  deform_brep(
    brep: BrepId,
    spec: DeformationSpec & { readonly faces?: readonly number[] },
  ): readonly [brep: BrepId, report: DeformationReport];
  /** New curves that follow each other, one for each piece that the curve runs through. */
  deform_curve(
    curve: CurveId,
    spec: DeformationSpec,
  ): readonly [curves: readonly CurveId[], report: DeformationReport];
  map_points(spec: SpaceMapSpec, points: readonly Point[]): readonly Point[];
}

export interface DeformationSpec extends SpaceMapSpec {
  /** How close fitted faces and curves follow the map. */
  readonly tolerance: number;
  /** The highest degree that faces and curves may get to be exact, 12 by default. Others are fitted. */
  readonly max_degree?: number;
}

export interface DeformationReport {
  /** Whether some faces were fitted to the map, so that they lie off it by up to `max_error`. */
  readonly faces_approximated: boolean;
  readonly edges_approximated: boolean;
  readonly max_error: number;
}

/**
 * Each face follows the formula of one piece, also a little past its rim, and is fitted over the same u and v, so that
 * its edges keep their places on it. What becomes flat or round again is written as planes, cylinders, cones, lines and
 * arcs.
 */
export function deformCalls({ oc, bodies, curves }: Kernel): DeformCalls {
  return {
    deform_brep(id, spec) {
      const body = bodies.get(id);
      const { plan, report } = planDeformed(body, spec);
      return [bodies.add(buildBody(oc, plan, { ...body.marks, tags: body.tags })), report];
    },
    deform_curve(id, spec) {
      const curve = curves.get(id);
      const exactness = exactnessOf(spec);
      const maps = spec.pieces.map(spaceMapOf);
      const images = piecesOfCurve(curve, crossingsWithEnds(curve, spec)).map((piece) => {
        const middle = pointOn(piece, (piece.from + piece.to) / 2);
        return imageOfCurve(piece, maps[pieceAt(spec, middle)]!, exactness);
      });
      return [images.map((image) => curves.add(image.curve)), reportOn(images, false)];
    },
    map_points(spec, points) {
      const maps = spec.pieces.map(spaceMapOf);
      return points.map((point) => maps[pieceAt(spec, point)]!.pointAt(point));
    },
  };
}

const exactnessOf = ({ tolerance, max_degree: maxDegree = 12 }: DeformationSpec): Exactness => ({
  tolerance,
  maxDegree,
});

const reportOn = (
  edges: readonly CurveImage[],
  faces_approximated: boolean,
): DeformationReport => ({
  faces_approximated,
  edges_approximated: edges.some(({ isFitted }) => isFitted),
  max_error: Math.max(0, ...edges.map(({ error }) => error)),
});

/** Parameters of a curve where it goes over from one piece to the next. */
function crossingsWithEnds(curve: Curve, { axis, pieces }: SpaceMapSpec): number[] {
  if (!axis) return [];
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const places = breaks.slice(1).flatMap((to, at) => {
    const from = breaks[at]!;
    return Array.from({ length: SAMPLES }, (_, i) => from + ((to - from) * i) / SAMPLES);
  });
  places.push(curve.to);
  return pieces.slice(0, -1).flatMap(({ hi = Infinity }) => {
    const isBeyond = (t: number) => heightAlong(axis, pointOn(curve, t)) > hi;
    return places.slice(1).flatMap((after, at) => {
      let [low, high] = [places[at]!, after];
      const starts = isBeyond(low);
      if (starts === isBeyond(high)) return [];
      for (let step = 0; step < BISECTIONS; step += 1) {
        const middle = (low + high) / 2;
        if (isBeyond(middle) === starts) low = middle;
        else high = middle;
      }
      return (low + high) / 2;
    });
  });
}

const SAMPLES = 32;
const BISECTIONS = 50;

interface Deformed {
  readonly plan: BodyPlan;
  readonly report: DeformationReport;
}

function planDeformed(
  { data }: Body,
  spec: DeformationSpec & { readonly faces?: readonly number[] },
): Deformed {
  const exactness = exactnessOf(spec);
  const { tolerance } = exactness;
  const maps = spec.pieces.map(spaceMapOf);
  const insideOf = data.faces.map((face) => pointOnSurface(face.surface, ...regionOf(face).middle));
  const mapOfFace = insideOf.map((point, face) => {
    const map = maps[spec.faces ? (spec.faces[face] ?? -1) : pieceAt(spec, point)];
    if (!map) throw invalidInput(`face ${face} follows no piece`);
    return map;
  });
  const mapOfEdge = mapsOfEdges(data, mapOfFace);
  const staying = spaceMapOf({ kind: 'identity' });
  for (const face of stillFaces(data, spec.pieces, mapOfFace)) {
    mapOfFace[face] = staying;
    for (const { edge } of data.faces[face]!.loops.flat()) mapOfEdge[edge] = staying;
  }
  const mapOfVertex = data.vertices.map((): SpaceMap | undefined => undefined);
  const toleranceOfVertex = data.vertices.map((vertex) => vertex.tolerance);

  // Also where the edge itself is exact, a fitted face beside it isn't.
  const isNearFit = new Set(
    data.faces.flatMap(({ loops }, face) =>
      mapOfFace[face]!.placement ? [] : loops.flat().map(({ edge }) => edge),
    ),
  );
  const curveImages: CurveImage[] = [];
  const edges = data.edges.map((edge, index): EdgeData => {
    const map = mapOfEdge[index];
    if (!map) return edge; // Booleans may leave edges behind that no face has
    const image = edge.curve && imageOfCurve(edge.curve, map, exactness);
    if (image) curveImages.push(image);
    const after = {
      ...edge,
      curve: image && image.curve,
      tolerance: isNearFit.has(index) ? Math.max(edge.tolerance, 2 * tolerance) : edge.tolerance,
    };
    for (const vertex of [edge.start, edge.end]) {
      if (vertex < 0) continue;
      mapOfVertex[vertex] = moreExact(mapOfVertex[vertex], map);
      toleranceOfVertex[vertex] = Math.max(toleranceOfVertex[vertex]!, after.tolerance);
    }
    return after;
  });
  const images = data.faces.map((face, index) =>
    imageOfSurface(face, insideOf[index]!, mapOfFace[index]!, exactness),
  );
  const natural = data.faces.map((face, index) => face.natural !== images[index]!.isTurned);
  const plan: BodyPlan = {
    vertices: data.vertices.map(({ point }, index) => ({
      point: mapOfVertex[index]?.pointAt(point) ?? point,
      tolerance: toleranceOfVertex[index]!,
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
                ? placeOnSurface(
                    use,
                    data.edges[use.edge]!,
                    edges[use.edge]!,
                    uvOf,
                    // u is an angle here, and v a length.
                    tolerance / 2 / Math.max(1, 'radius' in surface ? surface.radius : 1),
                  )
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
  const report = reportOn(
    curveImages,
    images.some((image) => image.isFitted),
  );
  // Where an edge and a face lie apart, one of them is off the map by half of that at least.
  return {
    plan,
    report: { ...report, max_error: Math.max(report.max_error, widestGap(plan, data) / 2) },
  };
}

/** How far edges lie off the faces that they bound, beyond what they did before. */
function widestGap({ edges, faces }: BodyPlan, before: BodyData): number {
  let widest = 0;
  for (const { surface, loops } of faces) {
    for (const { edge, uv } of loops.flat()) {
      const { curve } = edges[edge]!;
      if (!curve) continue;
      const known = 2 * before.edges[edge]!.tolerance; // the map may have stretched it
      for (const share of [0.1, 0.35, 0.6, 0.85]) {
        const t = curve.from + share * (curve.to - curve.from);
        const point = pointOn(curve, t);
        const gap = uv
          ? distance(point, pointOnSurface(surface, ...placeOn(uv, t)))
          : surface.kind === 'plane'
            ? Math.abs(dot(subtract(point, surface.frame.origin), surface.frame.z))
            : 0;
        widest = Math.max(widest, gap - known);
      }
    }
  }
  return widest;
}

function placeOn(uv: Curve, t: number): [u: number, v: number] {
  const [u, v] = pointOn(uv, t);
  return [u, v];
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
  return curveThrough((t) => pointOn(uv, uv.from + (t - from) / ratio), [from, to], CLOSENESS);
}

/** The edge in the u and v of a surface that has a formula for them. */
function placeOnSurface(
  { uv }: CoEdge,
  { curve: before }: EdgeData,
  { curve: after }: EdgeData,
  uvOf: NonNullable<ExactImage['uvOf']>,
  closeness: number,
): Curve {
  if (!before || !after) throw noResult('a rounded face has an edge without length');
  const ratio = (before.to - before.from) / (after.to - after.from);
  const pointAt = (t: number) => {
    const at = before.from + (t - after.from) * ratio;
    return uvOf(pointOn(before, at), pointOn(uv, at));
  };
  const breaks = curveKinks(before).map((at) => after.from + (at - before.from) / ratio);
  return curveThrough(pointAt, breaks, closeness);
}

const SHARES = Array.from({ length: 17 }, (_, at) => at / 16);
const CLOSENESS = 1e-9; // for curves that keep their place in u and v, whatever those are

function curveThrough(
  pointAt: (t: number) => Vector,
  breaks: readonly number[],
  closeness: number,
): BsplineCurve {
  const [from, to] = [breaks[0]!, breaks.at(-1)!];
  const poles = [pointAt(from), pointAt(to)] as const;
  const isStraight = SHARES.every((share) => {
    const even = add(scaled(poles[0], 1 - share), scaled(poles[1], share));
    return distance(pointAt(from + share * (to - from)), even) <= closeness;
  });
  if (isStraight) {
    const knots = [from, from, to, to];
    return { kind: 'bspline', degree: 1, knots, poles, weights: null, periodic: false, from, to };
  }
  const fitted = fitCurve(pointAt, breaks, closeness);
  if (!fitted) throw noResult('an edge can not be followed on its face');
  return fitted;
}

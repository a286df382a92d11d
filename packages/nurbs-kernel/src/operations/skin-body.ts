import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { buildBody, type BodyPlan } from '../bodies/build.ts';
import type { CoEdgePlan } from '../bodies/text/write-shape.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { enclose, sew } from '../bodies/sew.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { lineBetween } from '../curves/make.ts';
import { fromWeighted, type Weighted } from '../curves/refine.ts';
import { noResult } from '../runtime/failures.ts';
import type { BsplineSurface, Plane } from '../surfaces/data.ts';
import { cross, distance, dot, norm, perpendicular, subtract, unit } from '../vectors.ts';
import { liesInPlane, planPlanarFaces } from './planar-faces.ts';
import { roundWall } from './skin-cones.ts';
import { evenly, type SectionEdge, sectionEdge } from './skin-edges.ts';
import { sizeOf, spanGapOf, spanOutline } from './span-outline.ts';

/** A section that bounds faces. Each curve has the spline that the surfaces have there, over 0 to 1. */
export interface Level {
  readonly curves: readonly Curve[];
  readonly forms: readonly BsplineCurve[];
}

/** What lies between two levels: a face for each curve, smooth within. */
export interface Band {
  readonly degree: number;
  /** Each knot as often as its multiplicity: the splines end with them. */
  readonly knots: readonly number[];
  /** For each curve, for each pole of its form a row of poles across. */
  readonly columns: readonly (readonly (readonly Weighted[])[])[];
}

/** Where a curve of the sections starts and ends: curves that join have a number in common. */
export interface Ends {
  readonly start: number;
  readonly end: number;
}

const TOLERANCE = 1e-7;
const MAX_GAP = 1e-5; // between curves that belong together

/**
 * The sheet of all bands, or with `cap` a solid, with flat ends where the sections are. Without a last level of their
 * own, the bands run on to the first one.
 */
export function bodyOfBands(
  oc: OpenCascadeInstance,
  levels: readonly Level[],
  bands: readonly Band[],
  nodes: readonly Ends[],
  cap: boolean,
): Body {
  const ends = levels.length > bands.length ? [levels[0]!, levels.at(-1)!] : [];
  if (cap && !ends.every(({ curves }) => liesInPlane(curves))) {
    return closedUp(oc, buildBody(oc, planBands(levels, bands, nodes, false)), ends);
  }
  const sheet = buildBody(oc, planBands(levels, bands, nodes, cap));
  if (!cap) return sheet;
  try {
    return enclose(oc, sheet);
  } finally {
    sheet.release();
  }
}

/** The solid of a skin, which it takes over, and of faces that span its ends. */
function closedUp(oc: OpenCascadeInstance, skin: Body, ends: readonly Level[]): Body {
  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  owned(skin);
  const caps = ends.map(({ curves }) =>
    owned(liesInPlane(curves) ? buildBody(oc, planPlanarFaces(curves)) : spanOutline(oc, curves)),
  );
  const shapes = [skin, ...caps].map(({ shape }) => shape);
  const size = Math.max(...ends.map(({ curves }) => sizeOf(curves)));
  const pieces = owned(createBody(oc, compoundOf(oc, shapes)));
  return enclose(oc, owned(sew(oc, pieces, spanGapOf(size)).body));
}

/** Finds curves that run end to end in all sections, and lets them do so exactly. */
export function linkColumns<Column extends readonly BsplineCurve[]>(
  columns: readonly Column[],
): { columns: BsplineCurve[][]; nodes: Ends[] } {
  const meets = (one: Column, other: Column) =>
    one.every(
      ({ poles }, section) => distance(poles.at(-1)!, other[section]!.poles[0]!) <= MAX_GAP,
    );
  const nodes: Ends[] = [];
  const followers: number[] = [];
  let count = 0;
  let first = 0;
  for (const [at, column] of columns.entries()) {
    const start = at > first ? nodes[at - 1]!.end : count++;
    const next = columns[at + 1];
    if (meets(column, columns[first]!)) {
      nodes.push({ start, end: nodes[first]?.start ?? start });
      followers.push(first);
      first = at + 1;
    } else {
      nodes.push({ start, end: count++ });
      const goesOn = next !== undefined && meets(column, next);
      followers.push(goesOn ? at + 1 : -1);
      if (!goesOn) first = at + 1;
    }
  }
  const joined = columns.map((column, at) => {
    const follower = columns[followers[at]!];
    return column.map((curve, section) =>
      follower
        ? { ...curve, poles: [...curve.poles.slice(0, -1), follower[section]!.poles[0]!] }
        : curve,
    );
  });
  return { columns: joined, nodes };
}

function planBands(
  levels: readonly Level[],
  bands: readonly Band[],
  nodes: readonly Ends[],
  cap: boolean,
): BodyPlan {
  const draft: Draft = { vertices: [], edges: [], faces: [], shell: [] };
  const rims = levels.map((level) => addRim(draft, level, nodes));
  const isOpen = levels.length > bands.length;
  const [startCap, endCap] =
    cap && isOpen ? [levels[0]!, levels.at(-1)!].map(({ curves }) => planPlanarFaces(curves)) : [];
  // The cap at the start looks back along the skin. A wall looks outward where it runs along an edge as the cap does.
  const areNatural = nodes.map(
    (_, at) =>
      startCap?.faces.some(({ loops }) =>
        loops.flat().some(({ edge, forward }) => edge === at && forward),
      ) ?? true,
  );
  for (const [index, band] of bands.entries()) {
    const surfaces = levels[0]!.forms.map((form, at) => surfaceOf(band, form, at));
    const [low, high] = [rims[index]!, rims[(index + 1) % rims.length]!];
    addWalls(draft, surfaces, nodes, low, high, areNatural);
  }
  if (startCap) addCap(draft, startCap, rims[0]!, () => false);
  if (endCap) {
    addCap(draft, endCap, rims.at(-1)!, ({ edge, forward }) => forward === areNatural[edge]!);
  }
  const { shell, ...plan } = draft;
  return { ...plan, shells: [{ faces: shell, solid: -1 }] };
}

/** A plan that grows. */
interface Draft {
  readonly vertices: BodyPlan['vertices'][number][];
  readonly edges: BodyPlan['edges'][number][];
  readonly faces: BodyPlan['faces'][number][];
  readonly shell: { readonly face: number; readonly natural: boolean }[];
}

/** The edges along a level, and the corners between them, by the numbers of the first ones. */
interface Rim {
  readonly firstVertex: number;
  readonly firstEdge: number;
  readonly sections: readonly SectionEdge[];
}

function addRim({ vertices, edges }: Draft, { curves, forms }: Level, nodes: readonly Ends[]): Rim {
  const [firstVertex, firstEdge] = [vertices.length, edges.length];
  for (let node = 0; node < countOf(nodes); node += 1) {
    const [at, isStart] = curveAt(nodes, node);
    vertices.push({ point: forms[at]!.poles.at(isStart ? 0 : -1)!, tolerance: TOLERANCE });
  }
  const sections = curves.map((curve, at) => sectionEdge(curve, forms[at]!));
  for (const [at, { curve }] of sections.entries()) {
    const [start, end] = [firstVertex + nodes[at]!.start, firstVertex + nodes[at]!.end];
    edges.push({ curve, start, end, tolerance: TOLERANCE });
  }
  return { firstVertex, firstEdge, sections };
}

/** The faces between two rims, and the edges across. */
function addWalls(
  { edges, faces, shell }: Draft,
  surfaces: readonly BsplineSurface[],
  nodes: readonly Ends[],
  low: Rim,
  high: Rim,
  areNatural: readonly boolean[],
): void {
  const firstAcross = edges.length;
  for (let node = 0; node < countOf(nodes); node += 1) {
    const [at, isStart] = curveAt(nodes, node);
    const [start, end] = [low.firstVertex + node, high.firstVertex + node];
    edges.push({ curve: sideOf(surfaces[at]!, isStart), start, end, tolerance: TOLERANCE });
  }
  for (const [at, surface] of surfaces.entries()) {
    const { start, end } = nodes[at]!;
    const [from, to] = surface.v;
    const across = (node: number, u: number, forward: boolean) => {
      const edge = firstAcross + node;
      const { curve } = edges[edge]!;
      return { edge, forward, uv: evenly(curve!.from, curve!.to, [u, from, 0], [u, to, 0]) };
    };
    const loop = [
      { edge: low.firstEdge + at, forward: true, uv: low.sections[at]!.onSurface(from) },
      across(end, 1, true),
      { edge: high.firstEdge + at, forward: false, uv: high.sections[at]!.onSurface(to) },
      across(start, 0, false),
    ];
    const [below, above] = [low.sections[at]!.curve, high.sections[at]!.curve];
    const round = surface.degreeV === 1 ? roundWall(below, above) : null;
    const plane = start !== end && low !== high ? planeOf(surface) : null;
    const sides = loop.map(({ edge, forward, uv }, side) => {
      if (round) return { edge, forward, uv: round.sides[side]! };
      return plane ? { edge, forward } : { edge, forward, uv };
    });
    // Against the other normal the loop runs the other way.
    const isTurned = round?.isTurned ?? false;
    const turned = sides.toReversed().map((side) => ({ ...side, forward: !side.forward }));
    shell.push({ face: faces.length, natural: areNatural[at]! !== isTurned });
    faces.push({
      surface: round ? round.surface : (plane ?? surface),
      tolerance: TOLERANCE,
      loops: [isTurned ? turned : sides],
    });
  }
}

function addCap(
  { faces, shell }: Draft,
  cap: BodyPlan,
  { firstEdge }: Rim,
  isNatural: (use: CoEdgePlan) => boolean,
): void {
  for (const { loops, ...face } of cap.faces) {
    shell.push({ face: faces.length, natural: isNatural(loops[0]![0]!) });
    faces.push({
      ...face,
      loops: loops.map((loop) => loop.map((use) => ({ ...use, edge: firstEdge + use.edge }))),
    });
  }
}

const countOf = (nodes: readonly Ends[]): number =>
  1 + Math.max(...nodes.flatMap(({ start, end }) => [start, end]));

/** A curve that starts at a node, or else one that ends there. */
function curveAt(nodes: readonly Ends[], node: number): [curve: number, isStart: boolean] {
  const starting = nodes.findIndex(({ start }) => start === node);
  return starting >= 0 ? [starting, true] : [nodes.findIndex(({ end }) => end === node), false];
}

/** The surface of the face that a band has at one of the curves. */
export function surfaceOf(
  { degree, knots, columns }: Band,
  form: BsplineCurve,
  at: number,
): BsplineSurface {
  const { poles, weights } = fromWeighted(columns[at]!.flat());
  if (weights?.some((weight) => !(weight > 1e-3))) {
    throw noResult('the sections differ too much for a smooth skin: add sections between them');
  }
  return {
    kind: 'bspline',
    degreeU: form.degree,
    degreeV: degree,
    knotsU: form.knots,
    knotsV: knots,
    poles,
    weights,
    periodicU: false,
    periodicV: false,
    u: [0, 1],
    v: [knots[0]!, knots.at(-1)!],
  };
}

/** The edge across the sections where a surface begins or ends: its neighbour has the same one. */
function sideOf(
  { degreeV: degree, knotsV: knots, poles }: BsplineSurface,
  isStart: boolean,
): Curve {
  const count = knots.length - degree - 1;
  const rim = isStart ? poles.slice(0, count) : poles.slice(-count);
  if (degree === 1 && distance(rim[0]!, rim[1]!) > MAX_GAP) return lineBetween(rim[0]!, rim[1]!);
  const [from, to] = [knots[0]!, knots.at(-1)!];
  return { kind: 'bspline', degree, knots, poles: rim, weights: null, periodic: false, from, to };
}

/** The plane that a face with four sides lies in, if it does. */
function planeOf({ poles, weights, knotsV, degreeV }: BsplineSurface): Plane | null {
  if (weights) return null;
  const count = knotsV.length - degreeV - 1;
  const [origin, left, right, far] = [
    poles[0]!,
    poles[count - 1]!,
    poles[poles.length - count]!,
    poles.at(-1)!,
  ];
  const z = unit(cross(subtract(far, origin), subtract(left, right)));
  const size = distance(origin, far) + distance(left, right);
  const isFlat =
    norm(z) > 0 && poles.every((pole) => Math.abs(dot(subtract(pole, origin), z)) <= 1e-10 * size);
  // A skin that turns back covers part of the plane twice.
  const goesOn = poles.every((pole, i) => {
    const isLast = i % count === count - 1;
    return isLast || dot(subtract(poles[i + 1]!, pole), subtract(left, origin)) > 0;
  });
  if (!isFlat || !goesOn) return null;
  const x = perpendicular(z);
  return { kind: 'plane', frame: { origin, x, y: cross(z, x), z }, u: endless, v: endless };
}

const endless = [-Infinity, Infinity] as const;

import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { buildBody, type BodyPlan } from '../bodies/build.ts';
import { enclose } from '../bodies/sew.ts';
import type { RawCalls, SkinCalls } from '../contract.ts';
import type { Curve } from '../curves/data.ts';
import { lineBetween } from '../curves/make.ts';
import type { Kernel } from '../objects.ts';
import { notSupported } from '../runtime/failures.ts';
import type { BsplineSurface, Plane } from '../surfaces/data.ts';
import {
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { longestAxisFirst, planPlanarFaces } from './planar-faces.ts';
import { evenly, sectionEdge } from './skin-edges.ts';
import {
  columnOf,
  meshThrough,
  placesOf,
  surfaceOf,
  type Column,
  type EndSpeeds,
  type Mesh,
} from './skin-surfaces.ts';

/** Faces through rows of sections. */
export interface SkinPlan {
  /**
   * Each a row of curves: the curves at one place in all sections make one face. Curves that run end to end have faces
   * that share an edge; several outlines follow one another.
   */
  readonly sections: readonly (readonly Curve[])[];
  /** Of the surfaces across the sections, at most. With 1 there are faces of their own between two sections. */
  readonly degree: number;
  /**
   * The surfaces' parameter at each section, rising; of a closed skin also the one at its end. By default it rises as
   * the sections lie apart.
   */
  readonly at?: readonly number[];
  /** Whether the skin runs on from the last section to the first. */
  readonly closed?: boolean;
  /** Whether a solid comes out: the ends get flat faces, unless the skin is closed. */
  readonly cap?: boolean;
  /** How the skin leaves the first section and reaches the last one. */
  readonly startSpeeds?: EndSpeeds;
  readonly endSpeeds?: EndSpeeds;
}

const TOLERANCE = 1e-7;
const MAX_GAP = 1e-5; // between curves that belong together

/** The body of a skin. Operations that lay sections along something of their own make them and call this. */
export function skinBody(oc: OpenCascadeInstance, plan: SkinPlan): Body {
  const sections = plan.sections.map((section) => section.map(longestAxisFirst));
  const { columns, nodes } = linkColumns(
    sections[0]!.map((_, place) => columnOf(sections.map((section) => section[place]!))),
  );
  const { closed = false, cap = false, startSpeeds, endSpeeds } = plan;
  const places = plan.at ?? placesOf(columns, closed);
  const mesh = meshThrough(columns, places, plan.degree, closed, startSpeeds, endSpeeds);
  const body = buildBody(oc, planFaces(sections, columns, nodes, mesh, places, closed, cap));
  if (!cap) return body;
  try {
    return enclose(oc, body);
  } finally {
    body.release();
  }
}

/** Where a curve of the sections starts and ends: curves that join have a number in common. */
interface Ends {
  readonly start: number;
  readonly end: number;
}

/** Finds curves that run end to end in all sections, and lets them do so exactly. */
function linkColumns(columns: readonly Column[]): { columns: Column[]; nodes: Ends[] } {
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
    if (meets(column, columns[first]!)) {
      nodes.push({ start, end: nodes[first]?.start ?? start });
      followers.push(first);
      first = at + 1;
      continue;
    }
    nodes.push({ start, end: count++ });
    const next = columns[at + 1];
    if (next && meets(column, next)) {
      followers.push(at + 1);
    } else {
      followers.push(-1);
      first = at + 1;
    }
  }
  const joined = columns.map((column, at) => {
    const follower = columns[followers[at]!];
    if (!follower) return column;
    return column.map((curve, section) => ({
      ...curve,
      poles: [...curve.poles.slice(0, -1), follower[section]!.poles[0]!],
    }));
  });
  return { columns: joined, nodes };
}

/** The stretch of a skin between two of its edges across: all of it, or one step of a ruled one. */
interface Band {
  readonly from: number;
  readonly to: number;
  readonly firstPole: number;
  readonly knots: readonly number[];
}

function planFaces(
  sections: readonly (readonly Curve[])[],
  columns: readonly Column[],
  nodes: readonly Ends[],
  mesh: Mesh,
  places: readonly number[],
  closed: boolean,
  cap: boolean,
): BodyPlan {
  const last = closed ? 0 : sections.length - 1;
  const bands: Band[] =
    mesh.degree > 1
      ? [{ from: 0, to: last, firstPole: 0, knots: mesh.knots }]
      : places.slice(1).map((end, from) => ({
          from,
          to: (from + 1) % sections.length,
          firstPole: from,
          knots: [places[from]!, places[from]!, end, end],
        }));

  const vertices: BodyPlan['vertices'][number][] = [];
  const edges: BodyPlan['edges'][number][] = [];
  const faces: BodyPlan['faces'][number][] = [];
  const uses: { face: number; natural: boolean }[] = [];
  const nodeCount = 1 + Math.max(...nodes.flatMap(({ start, end }) => [start, end]));

  // Edges along the sections that bound faces.
  const levels = new Map<
    number,
    { vertex: number; edge: number; along: ReturnType<typeof sectionEdge>[] }
  >();
  for (const section of new Set(bands.flatMap(({ from, to }) => [from, to]))) {
    const vertex = vertices.length;
    for (let node = 0; node < nodeCount; node += 1) {
      vertices.push({
        point: pointAtNode(columns, nodes, section, node),
        tolerance: MAX_GAP / 100,
      });
    }
    const along = sections[section]!.map((curve, at) => sectionEdge(curve, columns[at]![section]!));
    levels.set(section, { vertex, edge: edges.length, along });
    for (const [at, { curve }] of along.entries()) {
      const { start, end } = nodes[at]!;
      edges.push({ curve, start: vertex + start, end: vertex + end, tolerance: TOLERANCE });
    }
  }
  const startCap = cap && !closed ? planPlanarFaces(sections[0]!) : null;
  const endCap = cap && !closed ? planPlanarFaces(sections[last]!) : null;
  const isForward = (caps: BodyPlan | null, at: number) =>
    caps?.faces.some(({ loops }) => loops.flat().some((use) => use.edge === at && use.forward)) ??
    true;
  // A cap at the start looks back along the skin where its walls look outward.
  const naturalWalls = columns.map((_, at) => isForward(startCap, at));

  for (const band of bands) {
    const low = levels.get(band.from)!;
    const high = levels.get(band.to)!;
    const [vLow, vHigh] = [band.knots[0]!, band.knots.at(-1)!];
    const surfaces = columns.map((column, at) =>
      surfaceOf(mesh, at, column[0]!, band.knots, band.firstPole),
    );
    const firstAcross = edges.length;
    for (let node = 0; node < nodeCount; node += 1) {
      const curve = curveAtNode(surfaces, nodes, node);
      const [start, end] = [low.vertex + node, high.vertex + node];
      edges.push({ curve, start, end, tolerance: TOLERANCE });
    }
    for (const [at, surface] of surfaces.entries()) {
      const { start, end } = nodes[at]!;
      const side = (node: number, u: number, forward: boolean) => {
        const edge = firstAcross + node;
        const { from, to } = edges[edge]!.curve!;
        return { edge, forward, uv: evenly(from, to, [u, vLow, 0], [u, vHigh, 0]) };
      };
      const loop = [
        { edge: low.edge + at, forward: true, uv: low.along[at]!.onSurface(vLow) },
        side(end, 1, true),
        { edge: high.edge + at, forward: false, uv: high.along[at]!.onSurface(vHigh) },
        side(start, 0, false),
      ];
      const flat = start !== end && low !== high ? planeOf(surface) : null;
      uses.push({ face: faces.length, natural: naturalWalls[at]! });
      faces.push({
        surface: flat ?? surface,
        tolerance: TOLERANCE,
        loops: [flat ? loop.map(({ edge, forward }) => ({ edge, forward })) : loop],
      });
    }
  }
  const addCaps = (
    caps: BodyPlan,
    section: number,
    naturalOf: (edge: number, forward: boolean) => boolean,
  ) => {
    const { edge: firstEdge } = levels.get(section)!;
    for (const { surface, tolerance, loops } of caps.faces) {
      const { edge, forward } = loops[0]![0]!;
      uses.push({ face: faces.length, natural: naturalOf(edge, forward) });
      faces.push({
        surface,
        tolerance,
        loops: loops.map((loop) => loop.map((use) => ({ ...use, edge: firstEdge + use.edge }))),
      });
    }
  };
  if (startCap) addCaps(startCap, 0, () => false);
  if (endCap) addCaps(endCap, last, (edge, forward) => forward === naturalWalls[edge]!);
  return { vertices, edges, faces, shells: [{ faces: uses, solid: -1 }] };
}

function pointAtNode(
  columns: readonly Column[],
  nodes: readonly Ends[],
  section: number,
  node: number,
): Vector {
  const starting = nodes.findIndex(({ start }) => start === node);
  if (starting >= 0) return columns[starting]![section]!.poles[0]!;
  return columns[nodes.findIndex(({ end }) => end === node)]![section]!.poles.at(-1)!;
}

/** The edge across the sections that two faces have in common: the rim of either surface. */
function curveAtNode(
  surfaces: readonly BsplineSurface[],
  nodes: readonly Ends[],
  node: number,
): Curve {
  const starting = nodes.findIndex(({ start }) => start === node);
  const surface = surfaces[starting >= 0 ? starting : nodes.findIndex(({ end }) => end === node)]!;
  const { degreeV: degree, knotsV: knots } = surface;
  const count = knots.length - degree - 1;
  const poles = starting >= 0 ? surface.poles.slice(0, count) : surface.poles.slice(-count);
  if (degree === 1 && distance(poles[0]!, poles[1]!) > MAX_GAP)
    return lineBetween(poles[0]!, poles[1]!);
  const [from, to] = [knots[0]!, knots.at(-1)!];
  return { kind: 'bspline', degree, knots, poles, weights: null, periodic: false, from, to };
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
  if (!isFlat) return null;
  const x = perpendicular(z);
  return { kind: 'plane', frame: { origin, x, y: cross(z, x), z }, u: endless, v: endless };
}

const endless = [-Infinity, Infinity] as const;

export function skinCalls({ oc, bodies, curves }: Kernel): Pick<RawCalls, keyof SkinCalls> {
  const sectionsOf = (ids: readonly number[], counts: readonly number[]) => {
    let first = 0;
    return counts.map((count) => ids.slice(first, (first += count)).map(curves.get));
  };
  return {
    create_skin_primitive: (counts, ids, degree, cap) =>
      bodies.add(skinBody(oc, { sections: sectionsOf(ids, counts), degree, cap })),
    skin(ids, counts, degree, start, end, closed, cap, startFace, endFace) {
      if (start.length || end.length || startFace || endFace)
        throw notSupported('tangents at the ends of a skin', 'add a section near the end');
      const sections = sectionsOf(ids, counts);
      return [bodies.add(skinBody(oc, { sections, degree, closed, cap })), 0, 0];
    },
    gordon() {
      throw notSupported('networks of curves', 'skin the sections alone');
    },
  };
}

import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { closestOnCurve } from '../curves/closest.ts';
import { pointOn } from '../curves/evaluate.ts';
import { noResult } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';
import { Body } from './body.ts';
import type { BodyData, EdgeData } from './data.ts';
import { bodyOfPieces, descendedMarks } from './descent.ts';
import { compoundOf, isInside, shellOf, solidOf } from './native-shapes.ts';
import { Prototype } from './prototype.ts';
import { regionsOf } from './regions.ts';

/** How far apart edges may lie when nobody says: what models and files of other programs leave open. */
export const SEWING_TOLERANCE = 1e-6;

export interface Sewn {
  readonly body: Body;
  readonly result: StitchResult;
  /** How many faces were turned over, so that they look to the same side as those next to them. */
  readonly turned: number;
}

/** What sewing did: whether it worked, whether a closed solid came out, edges sewn, largest vertex and edge gap. */
export type StitchResult = readonly [
  done: boolean,
  closed: boolean,
  edges: number,
  vertexGap: number,
  edgeGap: number,
];

/** What `stitch_faces` did: edges sewn and left open, the largest gaps, faces turned over, and the distance that was enough. */
export interface SewingRecord {
  readonly sewn: number;
  readonly open: number;
  readonly vertex_gap: number;
  readonly edge_gap: number;
  readonly turned: number;
  readonly tolerance: number;
}

/** A copy of the body whose faces share the edges that lie within the tolerance of each other. */
export function sew(oc: OpenCascadeInstance, body: Body, tolerance = SEWING_TOLERANCE): Sewn {
  const { prototype, placement } = body;
  if (openEdgesOf(prototype.data).length < 2) {
    return { body: body.copy(), result: [true, isClosed(prototype.data), 0, 0, 0], turned: 0 };
  }
  using sewing = new oc.BRepBuilderAPI_Sewing(tolerance, true, true, true, false);
  for (const [face] of prototype.data.faces.entries()) {
    sewing.Add(prototype.nativeFaces.FindKey(face + 1));
  }
  using progress = new oc.Message_ProgressRange();
  sewing.Perform(progress);
  const shape = sewing.SewedShape();
  if (shape.IsNull()) throw noResult('nothing is left of the faces after sewing them');

  const sewn = new Prototype(oc, shape);
  const follow = (old: TopoDS_Shape, items: typeof sewn.nativeFaces): number => {
    using now = sewing.ModifiedSubShape(old);
    return items.FindIndex(now) - 1;
  };
  const faces = prototype.data.faces.map((_, face) =>
    follow(prototype.nativeFaces.FindKey(face + 1), sewn.nativeFaces),
  );
  const nativeEdges = new Map(sewn.data.edges.map(({ nativeIndex }, edge) => [nativeIndex, edge]));
  const edges = prototype.data.edges.map(({ nativeIndex }) =>
    nativeEdges.get(follow(prototype.nativeEdges.FindKey(nativeIndex + 1), sewn.nativeEdges)),
  );
  const [oldFaces, oldEdges] = [ancestorsOf(faces), ancestorsOf(edges)];
  const marks = descendedMarks(sewn, [
    {
      body,
      faces: (face) => oldFaces.get(face) ?? [],
      edges: (edge) => oldEdges.get(edge) ?? [],
    },
  ]);
  const gaps = gapsBetween(prototype.data.edges, edges, tolerance);
  return {
    body: new Body(sewn, placement, marks),
    result: [true, isClosed(sewn.data), gaps.edges, gaps.vertexGap, gaps.edgeGap],
    turned: faces.filter(
      (now, old) =>
        sewn.data.faces[now] && sewn.data.faces[now].natural !== prototype.data.faces[old]!.natural,
    ).length,
  };
}

/**
 * A copy of the body that is sewn as by `sew`, with a solid where the faces close. What touches already is sewn first,
 * so that small edges aren't lost to a wide tolerance without need.
 */
export function sewInSteps(
  oc: OpenCascadeInstance,
  given: Body,
  tolerance: number,
): { readonly body: Body; readonly record: SewingRecord } {
  let body = given.copy();
  const record = { sewn: 0, vertex_gap: 0, edge_gap: 0, turned: 0, tolerance };
  for (const step of [Math.min(SEWING_TOLERANCE, tolerance), tolerance]) {
    const before = body;
    const { body: after, result, turned } = sew(oc, before, step);
    before.release();
    body = after;
    const [, isClosed, edges, vertexGap, edgeGap] = result;
    record.sewn += edges;
    record.vertex_gap = Math.max(record.vertex_gap, vertexGap);
    record.edge_gap = Math.max(record.edge_gap, edgeGap);
    record.turned += turned;
    record.tolerance = step;
    if (isClosed) break;
  }
  const open = openEdgesOf(body.prototype.data).length;
  const whole = enclose(oc, body);
  body.release();
  return { body: whole, record: { ...record, open } };
}

/** A copy of the body in which each closed sheet is a solid, and a closed sheet inside another its cavity. */
export function enclose(oc: OpenCascadeInstance, body: Body): Body {
  const { prototype } = body;
  const { data } = prototype;
  const sheets = sheetsOf(data);
  const closed = sheets.filter((faces) => openEdgesOf(data, faces).length === 0);
  if (closed.length === 0) return body.copy();
  using stack = new DisposableStack();
  const shellFrom = (faces: readonly number[]) => {
    const natives = faces.map((face) => prototype.nativeFaces.FindKey(face + 1));
    return stack.adopt(shellOf(oc, natives), (shell) => shell.delete());
  };
  const shells = closed.map((faces) => ({
    ...withSide(oc, shellFrom(faces), data, faces),
    corner: data.vertices[data.edges[data.faces[faces[0]!]!.loops[0]![0]!.edge]!.start]!.point,
  }));
  const filled = shells.map(({ shell, side }) =>
    stack.adopt(solidOf(oc, [shell], [side]), (solid) => solid.delete()),
  );
  // Each shell inside an odd number of others is a wall of the smallest of them.
  const outsides = shells.map(({ corner }, index) =>
    filled.flatMap((solid, other) =>
      other !== index && isInside(oc, solid, corner) ? [other] : [],
    ),
  );
  const solids = outsides.flatMap((around, index) => {
    if (around.length % 2 === 1) return [];
    const cavities = outsides.flatMap((outer, inner) =>
      outer.length === around.length + 1 && outer.includes(index) ? [shells[inner]!] : [],
    );
    if (cavities.length === 0) return [filled[index]!];
    const bounds = [shells[index]!, ...cavities];
    const solid = solidOf(
      oc,
      bounds.map(({ shell }) => shell),
      bounds.map(({ side }) => side),
    );
    return [stack.adopt(solid, (made) => made.delete())];
  });
  const rest = sheets.filter((faces) => !closed.includes(faces)).map(shellFrom);
  return bodyOfPieces(body, compoundOf(oc, [...solids, ...rest]));
}

/**
 * A closed shell, and whether its faces look away from what they enclose. Null where OpenCascade can tell: it counts how
 * often a ray leaves, and misses some crossings with free-form faces, so that tubes along a helix came out inside out.
 */
function withSide(
  oc: OpenCascadeInstance,
  shell: TopoDS_Shape,
  { faces }: BodyData,
  among: readonly number[],
): { readonly shell: TopoDS_Shape; readonly side: boolean | null } {
  if (!among.some((face) => faces[face]!.surface.kind === 'bspline')) return { shell, side: null };
  using properties = new oc.GProp_GProps();
  // A rough measure, but only its sign counts: an exact one took 12 s for the linkage of 37 faces in OpenCascade's samples.
  oc.BRepGProp.VolumeProperties(shell, properties, false, false, false);
  return { shell, side: properties.Mass() > 0 };
}

/** Edges that only one face uses, once. */
function openEdgesOf({ faces, edges }: BodyData, among = [...faces.keys()]): number[] {
  const uses = new Map<number, number>();
  for (const { edge } of among.flatMap((face) => faces[face]!.loops.flat())) {
    if (edges[edge]!.curve) uses.set(edge, (uses.get(edge) ?? 0) + 1);
  }
  return [...uses].flatMap(([edge, count]) => (count === 1 ? [edge] : []));
}

const isClosed = (data: BodyData): boolean =>
  data.faces.length > 0 && openEdgesOf(data).length === 0;

/** The faces of each connected sheet. */
function sheetsOf(data: BodyData): number[][] {
  return regionsOf(data)
    .shells.filter(({ closed }) => !closed)
    .map(({ sides }) => [...new Set(sides.map(({ face }) => face))]);
}

/** For each item the old ones that it follows. */
const ancestorsOf = (followers: readonly (number | undefined)[]) =>
  Map.groupBy(followers.keys(), (old) => followers[old]);

/** How many edges became one with others, and how far those lay apart. */
function gapsBetween(
  old: readonly EdgeData[],
  followers: readonly (number | undefined)[],
  tolerance: number,
) {
  // An edge that several shorter ones were sewn to fell into pieces, so that nothing follows it.
  const divided = old.flatMap(({ curve }, edge) =>
    curve && followers[edge] === undefined ? [curve] : [],
  );
  const groups = Map.groupBy(old.keys(), (edge) => followers[edge]);
  let edges = 0;
  let vertexGap = 0;
  let edgeGap = 0;
  for (const [follower, members] of groups) {
    const curves = members.flatMap((edge) => old[edge]!.curve ?? []);
    const [first, ...others] = curves;
    if (follower === undefined || !first) continue;
    if (others.length === 0) {
      const between = pointOn(first, (first.from + first.to) / 2);
      const gap = Math.min(...divided.map((curve) => closestOnCurve(curve, between).distance));
      if (gap <= tolerance) {
        edges += 1;
        edgeGap = Math.max(edgeGap, gap);
      }
      continue;
    }
    edges += 1;
    const placesOn = ({ from, to }: typeof first) => [from, (from + to) / 2, to];
    const [start, middle, end] = placesOn(first).map((t) => pointOn(first, t));
    for (const other of others) {
      const [a, between, b] = placesOn(other).map((t) => pointOn(other, t));
      const along = Math.max(distance(start!, a!), distance(end!, b!));
      const against = Math.max(distance(start!, b!), distance(end!, a!));
      vertexGap = Math.max(vertexGap, Math.min(along, against));
      edgeGap = Math.max(edgeGap, distance(middle!, between!));
    }
  }
  return { edges, vertexGap, edgeGap };
}

/*
 * Removes groups of faces from a body by building solid cells around them and combining these with
 * the body. For a feature, a box is split by its faces and by lids, which are grown neighbours or
 * planes on the rims, and the closed cells are sorted by the side of the body on which they lie.
 * Outside cells are added first, and inside cells are then taken away only for features that still
 * show. Intermediate bodies belong to one stack, which releases them when the work ends.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { boxesMeet, boxOfBody, boxOfFace, faceBoxesOf, joinBoxes } from '../bodies/boxes.ts';
import { patchOf } from '../bodies/patch.ts';
import type { BodyData } from '../bodies/data.ts';
import { bodyOfPieces } from '../bodies/descent.ts';
import { nearestOf } from '../bodies/distance.ts';
import { facesAfter } from '../bodies/history.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import { regionOf } from '../bodies/uv-region.ts';
import { enumerations, type Tag } from '../records.ts';
import type { Box } from '../curves/box.ts';
import { pointOn } from '../curves/evaluate.ts';
import { checkTime } from '../runtime/deadline.ts';
import { noResult } from '../runtime/failures.ts';
import type { Plane, Surface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import {
  add,
  cross,
  distance,
  dot,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { combine } from './booleans.ts';
import { everySide, extend } from './extend-face.ts';
import { frontAt } from './slice.ts';

/** How the gap closes that a feature leaves: its neighbours grow over it, or planes lie on its rims. */
export type Closing = 'extend' | 'planar_cap';

/**
 * The body without features, each a set of faces that hang together. A box around each is divided by the feature's faces
 * and by what closes the gap. Cells that the faces bound are filled where they lie outside the body, as in a pocket. Where
 * some of the faces are left then, as on a boss, the cells inside the body are cut off. Null where that doesn't take all
 * of them out.
 */
export function withoutFeatures(
  oc: OpenCascadeInstance,
  body: Body,
  features: readonly ReadonlySet<number>[],
  closing: Closing,
): Body | null {
  // Releases what was made on the way, also when a step throws. What is returned must therefore
  // not be held by it.
  using stack = new DisposableStack();
  const owned = (made: Body) => stack.adopt(made, (one) => one.release());
  // Face numbers refer to the body as it came in, so the cells of all features are found before
  // anything is combined.
  const found = features.map((feature) => {
    checkTime();
    return cellsAround(oc, body, feature, closing, owned);
  });
  // Without cells the target itself comes back, so the filled body and the result may both be the
  // body that was passed in.
  const apply = (target: Body, cells: readonly (Body | null)[], operation: number): Body => {
    const shapes = cells.flatMap((cell) => cell?.shape ?? []);
    if (shapes.length === 0) return target;
    const tool = owned(createBody(oc, compoundOf(oc, shapes)));
    const result = owned(combine(oc, target, tool, operation));
    // What closes a gap belongs to the faces that grow over it.
    const foreign = new Set([tool.tags.faces, tool.tags.edges].flat(2));
    const [faces, edges] = [result.tags.faces, result.tags.edges].map((items) =>
      items.map((tags) => tags.filter((tag) => !foreign.has(tag))),
    ) as [Tag[][], Tag[][]];
    result.marks = { ...result.marks, tags: { faces, edges } };
    return result;
  };
  const filled = apply(
    body,
    found.map(({ outside }) => outside),
    enumerations.BooleanOp.UNION,
  );
  // A filled pocket has lost its walls and drops out here. A boss keeps them, and its inside cells
  // are cut off next.
  const left = found.filter(({ walls }) => hasFacesOn(filled, walls));
  const result = apply(
    filled,
    left.map(({ inside }) => inside),
    enumerations.BooleanOp.DIFFERENCE,
  );
  // The copy outlives the stack, and it also keeps the caller from getting the very body passed in
  // when nothing was combined.
  return left.some(({ walls }) => hasFacesOn(result, walls)) ? null : result.copy();
}

/** Whether some face of a body lies on one of these walls. */
function hasFacesOn({ data }: Body, walls: Body): boolean {
  // Where neighbours continue the whole feature, no wall is left to look for, and the feature
  // counts as gone.
  if (walls.data.faces.length === 0) return false;
  const around = boxOfBody(walls.data);
  const boxes = faceBoxesOf(data);
  return data.faces.some((face, index) => {
    // Comparing boxes first spares the costlier distance search for faces that are far away.
    if (!boxesMeet(boxes[index]!, around)) return false;
    const middle = pointOnSurface(face.surface, ...regionOf(face).middle);
    return nearestOf(walls.data, middle).distance <= TOUCHING;
  });
}

const TOUCHING = 1e-6;

/**
 * The bodies in here are owned by the caller's stack, so they last only as long as it does.
 */
interface Cells {
  /** The feature's faces, without those that some neighbour continues: it grows over their place. */
  readonly walls: Body;
  readonly outside: Body | null;
  readonly inside: Body | null;
}

function cellsAround(
  oc: OpenCascadeInstance,
  body: Body,
  feature: ReadonlySet<number>,
  closing: Closing,
  owned: (made: Body) => Body,
): Cells {
  const { data, prototype } = body;
  // The diagonal of the feature's box sets the scale. For a box of 3 by 4 by 0 it is 5, so the
  // room grows by 5 on each side to 13 by 14 by 10.
  const [low, high] = joinBoxes([...feature].map((face) => boxOfFace(data, face)));
  const size = distance(low, high);
  const room = owned(boxAround(oc, [low, high], size));
  const sheetOf = (faces: readonly number[]) => {
    // Faces are numbered from 0 in the data, but native maps count from 1.
    const natives = faces.map((face) => prototype.nativeFaces.FindKey(face + 1));
    return owned(bodyOfPieces(body, compoundOf(oc, natives)));
  };
  const walls = sheetOf([...feature]);
  const neighbours = neighboursOf(data, feature);
  const lids =
    closing === 'extend'
      ? neighbours.map((face) => extend(oc, data.faces[face]!, 4 * size, everySide, 1))
      : rimPlanes(data, feature).map((plane) => {
          // The plane's origin lies within the feature's box, and no place in the room is farther
          // from there than about 2.74 diagonals. A reach of 4 therefore cuts right through the
          // room.
          const reach = [-4 * size, 4 * size] as const;
          return patchOf(oc, plane, reach, reach);
        });
  for (const lid of lids) owned(lid);

  using splitter = new oc.BRepAlgoAPI_Splitter();
  // The room alone is the argument, so the result consists of its pieces; walls and lids merely
  // divide it.
  withShapeList(oc, [room.shape], (targets) => splitter.SetArguments(targets));
  const tools = [walls, ...lids].map(({ shape }) => shape);
  withShapeList(oc, tools, (list) => splitter.SetTools(list));
  splitter.SetNonDestructive(true); // copies of a body have their solid in common
  using progress = new oc.Message_ProgressRange();
  splitter.Build(progress);
  if (!splitter.IsDone() || splitter.HasErrors())
    throw noResult('the faces around do not close the gap');
  const pieces = owned(createBody(oc, splitter.Shape()));
  // Faces that stem from the room's border mark cells that are open towards the surroundings, and
  // those from the walls mark cells that the feature bounds.
  const ends = new Set(facesAfter(splitter, room, pieces).flat());
  const cuts = new Set(facesAfter(splitter, walls, pieces).flat());
  const sides = pieces.prototype.nativeSolids.map((_, solid) => {
    const faces = pieces.data.shells.flatMap((shell) => (shell.solid === solid ? shell.faces : []));
    const cut = faces.find(({ face }) => cuts.has(face));
    // A cell counts only if it touches the feature and stays clear of the room's border. Otherwise
    // the gap is not closed there, and using the cell would add or remove a chunk of the room.
    if (!cut || faces.some(({ face }) => ends.has(face))) return null;
    const wall = pieces.data.faces[cut.face]!;
    const { middle } = regionOf(wall);
    // The side is told by one wall face, whose normal on the body is compared with the one
    // pointing out of the cell. Over a top with normal (0, 0, 1), the cell above has (0, 0, -1)
    // there; the product is -1, so it lies outside.
    const { normal } = frontAt(walls, pointOnSurface(wall.surface, ...middle));
    // Two cells may share this face with opposite senses, so the sense comes from the shell of
    // this solid.
    const outward = outwardNormalOf({ ...wall, natural: cut.natural }, ...middle);
    return dot(outward, normal) < 0 ? 'outside' : 'inside';
  });
  const cellsOn = (side: 'outside' | 'inside') => {
    const solids = pieces.prototype.nativeSolids.filter((_, solid) => sides[solid] === side);
    return solids.length > 0 ? owned(bodyOfPieces(pieces, compoundOf(oc, solids))) : null;
  };
  // A neighbour on the same surface rightly covers this place afterwards. Were such a face kept
  // among the walls, the check for remnants would take the neighbour for the feature.
  const continued = (face: number) =>
    neighbours.some((other) =>
      isSameSurface(data.faces[other]!.surface, data.faces[face]!.surface),
    );
  return {
    walls: sheetOf([...feature].filter((face) => !continued(face))),
    outside: cellsOn('outside'),
    inside: cellsOn('inside'),
  };
}

function boxAround(oc: OpenCascadeInstance, [low, high]: Box, margin: number): Body {
  const by: Vector = [margin, margin, margin];
  using start = new oc.gp_Pnt(...subtract(low, by));
  using end = new oc.gp_Pnt(...add(high, by));
  using maker = new oc.BRepPrimAPI_MakeBox(start, end);
  return createBody(oc, maker.Shape());
}

/** The faces around a feature, of those that continue each other only one. */
function neighboursOf(data: BodyData, feature: ReadonlySet<number>): number[] {
  const { facesOfEdge } = adjacencyOf(data);
  const around = new Set(
    [...feature]
      .flatMap((face) => data.faces[face]!.loops.flat())
      .flatMap(({ edge }) => facesOfEdge[edge]!)
      .filter((face) => !feature.has(face)),
  );
  const distinct: number[] = [];
  for (const face of around) {
    const { surface } = data.faces[face]!;
    // Grown over the gap, two faces of one surface would give lids that coincide, so one stands
    // for both.
    if (!distinct.some((one) => isSameSurface(data.faces[one]!.surface, surface))) {
      distinct.push(face);
    }
  }
  return distinct;
}

const SAME = 1e-7;

/**
 * Says yes only for planes, cylinders and one and the same object; other kinds count as different
 * even with equal numbers. Axes may point opposite ways, as the cross product vanishes for both
 * senses.
 */
function isSameSurface(one: Surface, other: Surface): boolean {
  if (one === other) return true;
  if (!('frame' in one && 'frame' in other) || one.kind !== other.kind) return false;
  const between = subtract(other.frame.origin, one.frame.origin);
  const [a, b] = [one.frame.z, other.frame.z];
  if (distance(cross(a, b), [0, 0, 0]) > 1e-9) return false;
  if (one.kind === 'plane') return Math.abs(dot(between, a)) <= SAME;
  if (one.kind !== 'cylinder' || other.kind !== 'cylinder') return false;
  // The distance between the axes, whatever the shift along them: for (3, 4, 10) and the axis (0,
  // 0, 1) the cross product is (4, -3, 0), so 5.
  const apart = distance(cross(between, a), [0, 0, 0]);
  return apart <= SAME && Math.abs(one.radius - other.radius) <= SAME;
}

/** The planes in which the rims of a feature lie. */
function rimPlanes(data: BodyData, feature: ReadonlySet<number>): Plane[] {
  const { facesOfEdge } = adjacencyOf(data);
  // Edges of the feature that also border a face outside it. Those without a curve are left out,
  // since planeOf needs points on them.
  const rim = new Set(
    [...feature].flatMap((face) =>
      data.faces[face]!.loops.flat().flatMap(({ edge }) =>
        data.edges[edge]!.curve && facesOfEdge[edge]!.some((one) => !feature.has(one)) ? edge : [],
      ),
    ),
  );
  const planes: Plane[] = [];
  for (const first of rim) {
    const chain = [first];
    rim.delete(first);
    // The chain grows while it is walked, so edges added here are visited too, until no rim edge
    // shares a vertex with it. Taking them out of the rim keeps an edge from entering two chains.
    for (const edge of chain) {
      const { start, end } = data.edges[edge]!;
      for (const other of rim) {
        const ends = [data.edges[other]!.start, data.edges[other]!.end];
        if (!ends.includes(start) && !ends.includes(end)) continue;
        rim.delete(other);
        chain.push(other);
      }
    }
    const plane = planeOf(data, chain);
    // A rim that is not flat yields no lid, and rims in one plane share a single one.
    if (plane && !planes.some((known) => isSameSurface(known, plane))) planes.push(plane);
  }
  return planes;
}

const PLACES = [0, 0.2, 0.4, 0.6, 0.8, 1];

function planeOf(data: BodyData, chain: readonly number[]): Plane | null {
  const points = chain.flatMap((edge) => {
    const curve = data.edges[edge]!.curve!;
    return PLACES.map((share) => pointOn(curve, curve.from + share * (curve.to - curve.from)));
  });
  // The mean need not be the centre, only a point in the plane. On a closed unit circle the start
  // counts twice, which puts the mean a sixth of the radius off.
  const origin = scaled(points.reduce(add), 1 / points.length);
  const arms = points.map((point) => subtract(point, origin));
  const longest = arms.reduce((a, b) => (dot(a, a) >= dot(b, b) ? a : b));
  const normals = arms.map((arm) => cross(longest, arm));
  // The largest cross product comes from the arm that spans the widest area with the longest one,
  // so rounding tilts the normal least.
  const z = unit(normals.reduce((a, b) => (dot(a, a) >= dot(b, b) ? a : b)));
  const size = Math.max(1, Math.sqrt(dot(longest, longest)));
  // The allowance grows with the rim: arms of up to 50 may leave the plane by 5e-5, while those of
  // 1 or less get 1e-6.
  if (!arms.every((arm) => Math.abs(dot(arm, z)) <= 1e-6 * size)) return null;
  const x = perpendicular(z);
  const range = [-Infinity, Infinity] as const;
  return { kind: 'plane', frame: { origin, x, y: cross(z, x), z }, u: range, v: range };
}

/*
 * Runs a table of modelling operations and checks that the faces and edges of each result carry
 * the tags of the source items in whose place they lie. What to expect is worked out from geometry
 * alone: closest points tell which old item a new one lies on, without asking the kernel about
 * descent. Each entry makes its sources, and the operation gets copies, so that the sources are
 * still there to compare with. The last test follows colours and names through a cut.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import {
  enumerations,
  type BrepId,
  type KernelEdge,
  type KernelFace,
  type Point,
  type Tag,
} from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;
const { UNION, DIFFERENCE, INTERSECTION, MERGE } = enumerations.BooleanOp;

/**
 * These are functions because operations may change a body where it is, so each test needs its
 * own. The pin runs from z = -3 to 7 and passes right through the plate, which lies between 0 and
 * 4.
 */
const plate = () => k.create_box([0, 0, 0], 20, 20, 4);
const pin = () => k.create_cylinder([10, 10, -3], 3, 10);
const neighbour = () => moved(k.create_box([0, 0, 0], 35, 20, 4), [20, 0, 0]);

function moved(body: BrepId, [x, y, z]: readonly [number, number, number]): BrepId {
  // The matrix is written column by column, so the shift stands in the last four numbers. The body
  // itself moves; its id is returned so that calls can be nested.
  k.transform_brep(body, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1]);
  return body;
}

/** What goes into an operation, and the operation on copies of it. None moves a face away from where it was. */
const operations: Record<
  string,
  readonly [make: () => BrepId[], run: (copies: BrepId[]) => BrepId]
> = {
  'a union': [() => [plate(), pin()], ([a, b]) => k.boolean(a!, b!, UNION)],
  'a union that merges faces': [() => [plate(), neighbour()], ([a, b]) => k.boolean(a!, b!, UNION)],
  'a cut': [() => [plate(), pin()], ([a, b]) => k.boolean(a!, b!, DIFFERENCE)],
  'an intersection': [() => [plate(), pin()], ([a, b]) => k.boolean(a!, b!, INTERSECTION)],
  'a merge into cells': [() => [plate(), pin()], ([a, b]) => k.boolean(a!, b!, MERGE)],
  'a cut along a sheet': [
    () => [plate(), k.create_planar_faces(k.create_rectangle([-5, -5, 1], 30, 30))],
    ([body, sheet]) => k.slice(body!, sheet!, false),
  ],
  'a compound': [() => [plate(), moved(pin(), [30, 0, 0])], (parts) => k.combine(parts)],
  sewing: [
    () => [plate(), neighbour()],
    ([a, b]) => {
      // Each copy loses its face at x = 20, which leaves two open shells whose rims meet there.
      const open = [facesOffTheJoint(a!), facesOffTheJoint(b!)];
      const sheet = k.combine(open);
      assert.deepEqual(k.stitch_into_solid(sheet), [true, true, 4, 0, 0]);
      return sheet;
    },
  ],
  'an extrusion': [
    () => [k.create_planar_faces(k.create_rectangle([0, 0, 0], 20, 10))],
    ([face]) => k.extrude_faces(face!, [0, 0, 5]),
  ],
  rounding: [() => [plate()], ([body]) => rounded(body!, enumerations.RoundSection.CIRCULAR)],
  bevelling: [() => [plate()], ([body]) => rounded(body!, enumerations.RoundSection.CHAMFER)],
  'dividing faces and joining them again': [
    () => [plate()],
    ([body]) => {
      const sheet = k.create_planar_faces(k.create_rectangle([-5, -5, 1], 30, 30));
      const divided = k.imprint_brep(body!, sheet);
      // The sheet at z = 1 cuts the four side walls in two and misses top and bottom: 4 * 2 + 2 =
      // 10.
      assert.equal(k.brep_face_count(divided), 10);
      return k.dissolve_edges(divided, k.brep_edges(divided));
    },
  ],
  'taking a hole out': [() => [drilled()], ([body]) => without(body!, 'cylinder')],
  'taking a slot out': [
    () => [k.boolean(plate(), moved(k.create_box([0, 0, 0], 2, 30, 4), [9, -5, 2]), DIFFERENCE)],
    ([body]) => {
      // The slot's floor lies at z = 2 and its walls at x = 9 and x = 11, within these bounds. The
      // top at z = 4 and the bottom at z = 0 fall outside them.
      const isInSlot = ([x, , z]: Point) => x > 7 && x < 13 && z > 1 && z < 3.9;
      const faces = k.brep_faces(body!).filter((face) => isInSlot(k.face_interior_point(face)));
      return k.defeature(body!, [faces], 'extend').brep!;
    },
  ],
  'taking a round out': [
    () => [rounded(plate(), enumerations.RoundSection.CIRCULAR, 1)],
    ([body]) => without(body!, 'cylinder'),
  ],
  'turning into NURBS': [() => [pin()], ([body]) => k.brep_to_nurbs(body!)],
  'pushing a place of a face': [
    () => [plate()],
    ([body]) => {
      const top = k.brep_faces(body!).find((face) => k.face_interior_point(face)[2] === 4)!;
      return k.push_face(body!, top, [5, 5, 4], [0, 0, 1], [], 3, 1, false);
    },
  ],
  'merging faces of a sheet': [
    () => {
      const [a, b] = [0, 20].map((x) =>
        k.create_planar_faces(k.create_rectangle([x, 0, 0], 20, 9)),
      );
      // The rectangles meet at x = 20, but each has its own edge there until they are stitched.
      const sheet = k.combine([a!, b!]);
      k.stitch_faces(sheet, 1e-6);
      return [moved(sheet, [3, 0, 0])];
    },
    ([sheet]) => k.merge_faces(k.brep_faces(sheet!)[0]!, k.brep_faces(sheet!)[1]!),
  ],
  'copying some faces': [() => [plate()], ([body]) => k.copy_faces(k.brep_faces(body!).slice(2))],
};

/**
 * The table above may use this before its declaration because it calls it only when a test runs.
 */
const drilled = () => k.boolean(plate(), pin(), DIFFERENCE);

function without(body: BrepId, kind: string): BrepId {
  const isOfKind = (face: KernelFace) => k.surface_data(k.face_surface(face)).kind === kind;
  return k.defeature(body, [k.brep_faces(body).filter(isOfKind)], 'extend').brep!;
}

function rounded(body: BrepId, section: number, count = 3): BrepId {
  const edges = k.brep_edges(body).slice(0, count);
  // The body is rounded in place. A status other than null ends the test here, before any tags are
  // compared.
  assert.equal(k.round_edges(body, edges, { section, radii: [1] }).status, null);
  return body;
}

/** All faces but the one where the two plates touch. */
function facesOffTheJoint(body: BrepId): BrepId {
  const isOff = ([x]: readonly number[]) => Math.abs(x! - 20) > 1e-9;
  return k.copy_faces(k.brep_faces(body).filter((face) => isOff(k.face_interior_point(face))));
}

for (const [name, [make, run]] of Object.entries(operations)) {
  test(`after ${name}, faces and edges are known by those in whose place they are`, () => {
    const sources = make();
    // The result can only share tags with the sources if copying a body keeps them, so this relies
    // on that too.
    const result = run(sources.map((body) => k.copy_brep(body)));
    const inherited = new Set(sources.flatMap((source) => k.topology_tags(source).flat(2)));
    const assertSameTags = (actual: readonly Tag[], expected: readonly Tag[], what: string) => {
      assert.ok(actual.length > 0, `${what} has no tag`); // what is new has one of its own
      // Tags that no source has belong to new items and are left out. For a face with no
      // forerunner, both lists must then be empty.
      const known = actual.filter((tag) => inherited.has(tag));
      // Only the expected tags lose their duplicates, so an item that carries an inherited tag
      // twice fails. Order doesn't matter.
      assert.deepEqual(known.toSorted(), [...new Set(expected)].toSorted(), what);
    };
    const [faceTags, edgeTags] = k.topology_tags(result);
    assert.ok(faceTags.length > 0);
    // Neither copying nor moving may change a tag or the order of the items.
    const moving = moved(k.copy_brep(result), [100, 0, 0]);
    assert.deepEqual(k.topology_tags(moving), [faceTags, edgeTags]);
    // Of two faces in one place, one holds a point well inside the other; they may have become larger or smaller.
    const isSameFace = (a: KernelFace, b: KernelFace) =>
      k.face_closest_point(a, k.face_interior_point(b))[2] < 1e-6 ||
      k.face_closest_point(b, k.face_interior_point(a))[2] < 1e-6;
    // Tags are matched to faces by position, so both calls must list the faces in the same order.
    // Where one top covers both plates of a union, the tags of both old tops are expected.
    for (const [index, face] of k.brep_faces(result).entries()) {
      const expected = sources.flatMap((source) => {
        const [tags] = k.topology_tags(source);
        return k.brep_faces(source).flatMap((old, at) => (isSameFace(old, face) ? tags[at]! : []));
      });
      assertSameTags(faceTags[index]!, expected, `face ${index}`);
    }
    // Both directions are tried because the shorter edge may cover only a part of the longer one,
    // and either can be the old one.
    const isSameEdge = (a: KernelEdge, b: KernelEdge) =>
      k.edge_closest_point(a, placeOn(b))[2] < 1e-6 ||
      k.edge_closest_point(b, placeOn(a))[2] < 1e-6;
    for (const [index, edge] of k.brep_edges(result).entries()) {
      const expected = sources.flatMap((source) => {
        const [, tags] = k.topology_tags(source);
        return k.brep_edges(source).flatMap((old, at) => (isSameEdge(old, edge) ? tags[at]! : []));
      });
      assertSameTags(edgeTags[index]!, expected, `edge ${index}`);
    }
  });
}

/** Off the middle, where edges may have been joined. */
function placeOn(edge: KernelEdge): Point {
  // When two edges of 20 become one of 40, its middle is also the end of the old edge between the
  // faces, which would wrongly count as the same. At 0.4 the place is 16 along, 4 away from it.
  const [from, to] = k.edge_parameter_range(edge);
  return k.curve_evaluate(k.edge_curve(edge), from + 0.4 * (to - from));
}

test('colours and names go where the faces go', () => {
  const body = plate();
  const hole = pin();
  const wall = k
    .brep_faces(hole)
    .filter((face) => k.surface_data(k.face_surface(face)).kind === 'cylinder');
  k.set_face_colors(hole, wall, [[1, 0, 0]]);
  k.set_face_names(hole, wall, ['bore']);
  const cut = k.boolean(body, hole, DIFFERENCE);
  const [colors, names] = k.face_attrs(cut);
  assert.deepEqual(colors.filter(Boolean), [[1, 0, 0]]);
  // The check before this one proves that a coloured face exists, so the two can't agree merely by
  // both being -1.
  assert.equal(names.indexOf('bore'), colors.findIndex(Boolean));
});

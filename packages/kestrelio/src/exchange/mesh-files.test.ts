/*
 * Checks the mesh writers and readers, and the sorting beneath them, by building small shapes
 * whose output can be worked out by hand. Most tests compare exact text, counts or indices; the
 * STL round trip compares volumes, since triangles only approach a ball. The single `triangle` is
 * shared by several tests and only read, so its three corners and one upward normal can be relied
 * on throughout.
 */
import { expect, test } from 'vitest';
import { readGlbJson } from '@zorlen/gltf';
import {
  Box,
  Cylinder,
  fromFile,
  fromStl,
  Mesh,
  Sphere,
  toFile,
  toGlb,
  toGltf,
  toObj,
  toStl,
} from '../index.ts';
import { _edgePolylines } from './gltf.ts';
import { _uniqueRows } from './corner-normals.ts';
import { _aheapsort, _argsortQuick } from './index-sort.ts';
import { _base64, _summary } from './summary.ts';

const triangle = new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0], [0, 1, 2]);

test('indices are sorted whatever the entries, and few equal ones keep their order', () => {
  // A fixed seed makes each run sort the same numbers. The product stays below 2^53, so the
  // remainder is exact, and the seed never becomes 0 because the modulus is prime.
  let seed = 1;
  const random = () => (seed = (seed * 48271) % 2147483647) / 2147483647;
  const lists = [
    Array.from({ length: 5000 }, random),
    Array.from({ length: 5000 }, () => Math.floor(random() * 5)),
    Array.from({ length: 3000 }, (_, at) => Math.min(at, 3000 - at)),
    [],
  ];
  for (const list of lists) {
    const compare = (a: number, b: number) => list[a]! - list[b]!;
    const wanted = list.toSorted((a, b) => a - b);
    // Values are compared rather than indices, since neither sort promises an order for equal
    // entries in long lists.
    expect(Array.from(_argsortQuick(list.length, compare), (at) => list[at])).toEqual(wanted);
    const heap = Uint32Array.from(list.keys());
    _aheapsort(heap, 0, heap.length, compare);
    expect(Array.from(heap, (at) => list[at])).toEqual(wanted);
  }
  // With 16 entries hi - lo is 15, which isn't above SHORT, so only the insertion step runs and
  // equal entries stay in place.
  expect([..._argsortQuick(16, () => 0)]).toEqual([...Array(16).keys()]);
});

test('an STL file holds the triangles as bytes or as text', () => {
  const bytes = toStl(triangle);
  // 80 bytes of header, 4 for the count and 50 for the one triangle make 134.
  expect(bytes).toHaveLength(134);
  expect(new TextDecoder().decode(bytes.subarray(0, 80))).toBe('kestrelio binary STL'.padEnd(80));
  const text = new TextDecoder().decode(toStl(triangle, { ascii: true }));
  expect(text.trimEnd().split('\n')).toEqual([
    'solid kestrelio',
    'facet normal 0.000000e+00 0.000000e+00 1.000000e+00',
    ' outer loop',
    '  vertex 0.000000e+00 0.000000e+00 0.000000e+00',
    '  vertex 1.000000e+00 0.000000e+00 0.000000e+00',
    '  vertex 0.000000e+00 1.000000e+00 0.000000e+00',
    ' endloop',
    'endfacet',
    'endsolid kestrelio',
  ]);
  const ball = Sphere(5);
  for (const ascii of [true, false]) {
    const mesh = fromStl(toStl([ball, Box(1, 1, 1).translate([9, 0, 0])], { ascii }));
    expect(mesh.isClosed()).toBe(true);
    expect(mesh.volume).toBeCloseTo(ball.mesh().volume + 1, 3);
  }
});

test('corners in one place become one point, and broken STL files are refused', () => {
  const vertex = (x: number, y: number) => `vertex ${x} ${y} 0`;
  const corners = [
    [0, 0],
    [1.0000000004, 0],
    [0, 1],
    [0, 1],
    [0.9999999996, 0],
    [1, 1],
  ] as const;
  // Six corners become four points, ordered by x and then y. Both corners near x = 1 land on point
  // 2, and the repeated 0, 1 on point 1.
  const mesh = fromStl(corners.map(([x, y]) => vertex(x, y)).join('\r\n'));
  expect([...mesh.vertices]).toEqual([0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 0]);
  expect([...mesh.triangles]).toEqual([0, 2, 1, 1, 2, 3]);
  // Byte 80 is the lowest byte of the triangle count, so this file announces two triangles but
  // holds one.
  const wrongCount = toStl(triangle).with(80, 2);
  const refused = 'not an STL file, or a truncated one';
  for (const contents of [wrongCount, '', 'vertex 1 2', 'vertex 1 2 3']) {
    expect(() => fromStl(contents)).toThrow(refused);
  }
  expect(() => fromStl('vertex 1 2 three')).toThrow("could not convert string to float: 'three'");
});

test('an OBJ file counts points and normals through all its objects', () => {
  // Two triangles at a right angle: four points and two normals, so the next object starts at
  // point 5 and normal 3.
  const roof = new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1], [0, 1, 2, 0, 2, 3]);
  const lines = toObj([roof, triangle, Box(1, 1, 1).named('lid\nv 1 2 3')]).split('\n');
  const start = (keyword: string) => lines.filter((line) => line.startsWith(`${keyword} `));
  expect(start('o')).toEqual(['o part_1', 'o part_2', 'o lid v 1 2 3']);
  expect(start('v').slice(0, 2)).toEqual(['v 0 0 0', 'v 1 0 0']);
  expect(start('f').slice(0, 3)).toEqual([
    'f 1//1 2//1 3//1',
    'f 1//2 3//2 4//2',
    'f 5//3 6//3 7//3',
  ]);
  // Rows of width 2 come back sorted, and -0, 1 counts as the same row as 0, 1.
  const [rows, indices] = _uniqueRows(Float32Array.of(0, 1, -0, 1, -1, 5), 2);
  expect([Array.from(rows), Array.from(indices)]).toEqual([
    [-1, 5, 0, 1],
    [1, 1, 0],
  ]);
});

test('a glTF file stands upright in metres, with a primitive for each colour', () => {
  const box = Box(2, 4, 6).named('box').colored('red');
  const painted = box.colored('blue', { faces: box.faces()[0]! });
  const { nodes, meshes, accessors, scenes } = readGlbJson(
    toGlb([painted, triangle], { edges: true }),
  );
  expect(nodes!.map(({ name }) => name)).toEqual(['box', 'part_2', 'z-up, mm']);
  expect(scenes![0]!.nodes).toEqual([2]);
  const [surfaces, flat] = meshes!.map(({ primitives }) => primitives);
  expect(surfaces!.map(({ mode }) => mode ?? 4)).toEqual([4, 4, 1]);
  // One blue face is two triangles, hence 6 indices; the other five faces give 30.
  const counts = surfaces!.slice(0, 2).map(({ indices }) => accessors![indices!]!.count);
  expect(counts.toSorted((a, b) => a - b)).toEqual([6, 30]);
  expect(flat).toHaveLength(1);
  expect(JSON.parse(toGltf(triangle)).nodes).toHaveLength(2);
  expect(_edgePolylines(Cylinder(1, 2))).toHaveLength(2);
});

test('the extension of a name chooses the format', () => {
  expect(toFile(triangle, 'a.STL')).toEqual(toStl(triangle));
  expect(fromFile(toStl(triangle), 'a.stl')).toBeInstanceOf(Mesh);
  expect(() => toFile(triangle, 'a.xyz')).toThrow("unknown file type '.xyz'; use .step, .stl");
  // The contents are refused before the unknown extension is.
  expect(() => fromFile(42, 'a.xyz')).toThrow('not a number');
  expect(() => fromFile('', 'a')).toThrow("unknown file type ''; fromFile reads .step, .stp, .igs");
});

test('a line of HTML sums up what a page shows', () => {
  expect(_summary([Box(1, 2, 2.5)])).toBe('<b>Part</b> · 6 faces · volume 5 · 1 × 2 × 2.5');
  expect(_summary([triangle])).toBe('<b>Mesh</b> · 1 × 1 × 0');
  expect(_summary([triangle, triangle])).toBe('<b>2 shapes</b>');
  expect(_base64(new TextEncoder().encode('ab'))).toBe('YWI=');
});

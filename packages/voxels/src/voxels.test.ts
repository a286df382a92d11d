/*
 * Meshes bodies and judges the result by what can be measured on it: volume, edges that don't pair
 * up, triangles that cross, and the bytes of the file. `meshOf` gathers the chunks into two
 * arrays, which `volumeOf` and the two edge counters then read. Expected volumes are reckoned by
 * hand, and each tolerance allows for what voxels of that size lose. The runtime is shared, so a
 * body that is refused must leave it fit for the next.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type Body,
  bodyCentred,
  box,
  capsule,
  cos,
  createRandom,
  cubic,
  cylinder,
  diamond,
  fromMesh,
  GranulithError,
  gyroid,
  intersect,
  MAX_TAPE_INSTRUCTIONS,
  mirror,
  octet,
  offset,
  type Point,
  primitive,
  rotate,
  scale,
  sin,
  slice,
  smoothUnion,
  sphere,
  subtract,
  translate,
  union,
  volume as volumeOf,
  VoxelRuntime,
  writeStl,
} from './index.ts';

const runtime = new VoxelRuntime();

function meshOf(body: Body, voxelSize: number, adaptivity = 0) {
  const vertices: number[] = [];
  const triangles: number[] = [];
  const figures = runtime.mesh(body, { voxelSize, adaptivity }, (chunk) => {
    for (const value of chunk.vertices) vertices.push(value);
    // Triangles number the vertices of the whole mesh and not of their chunk, so chunks are
    // appended without shifting the numbers.
    for (const value of chunk.triangles) triangles.push(value);
  });
  return {
    vertices: Float32Array.from(vertices),
    triangles: Uint32Array.from(triangles),
    figures,
  };
}

type Mesh = ReturnType<typeof meshOf>;

/**
 * How many edges don't belong to exactly two triangles, one on either side, and how many triangles have no area. Vertices
 * are told apart by their place: an STL file has nothing else.
 */
function faultyEdgesOf({ vertices, triangles }: Mesh): number {
  const places = new Map<string, number>();
  // Gives each place a number in the order of first sight, so vertices with equal coordinates
  // count as one. As text, -0 and 0 are equal too.
  const vertexAt = (at: number) => {
    const place = vertices.subarray(3 * triangles[at]!, 3 * triangles[at]! + 3).join();
    if (!places.has(place)) places.set(place, places.size);
    return places.get(place)!;
  };
  const uses = new Map<number, number>();
  let lines = 0;
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [vertexAt(at), vertexAt(at + 1), vertexAt(at + 2)];
    // Such a triangle also has an edge from a vertex to itself, which gets no partner the other
    // way and is counted again below. Only a result of 0 has an exact meaning.
    if (a === b || b === c || c === a) lines++;
    for (const [from, to] of [
      [a, b],
      [b, c],
      [c, a],
    ] as const) {
      // Both directions give one key: 3 to 5 and 5 to 3 are 3 * 2 ** 26 + 5. With fewer than 2 **
      // 26 places the key stays below 2 ** 52, where whole numbers are exact.
      const edge = Math.min(from, to) * 2 ** 26 + Math.max(from, to);
      // One direction adds 1 and the other 1000, so a sound edge comes to 1001. An open edge
      // leaves 1 or 1000, two triangles that run the same way 2 or 2000, and four triangles at one
      // edge 2002.
      uses.set(edge, (uses.get(edge) ?? 0) + (from < to ? 1 : 1000));
    }
  }
  return lines + [...uses.values()].filter((count) => count !== 1001).length;
}

/** How many edges pass through a triangle that they have no vertex in common with. */
function crossingEdgesOf({ vertices, triangles }: Mesh, voxelSize: number): number {
  const way = (from: number, to: number, axis: number) =>
    vertices[3 * to + axis]! - vertices[3 * from + axis]!;
  /** Six times the volume between four vertices; its sign tells on which side of the others the last one is. */
  const side = (a: number, b: number, c: number, d: number) => {
    const [x, y, z] = [way(a, b, 0), way(a, b, 1), way(a, b, 2)];
    const [i, j, k] = [way(a, c, 0), way(a, c, 1), way(a, c, 2)];
    const [u, v, w] = [way(a, d, 0), way(a, d, 1), way(a, d, 2)];
    // The triple product of the ways from `a` to the others. It is 1 for the origin and the ends
    // of the three unit axes, and 0 when all four lie in one plane.
    return x * (j * w - k * v) + y * (k * u - i * w) + z * (i * v - j * u);
  };
  // Spares most pairs the costly test. Only the first vertices are compared, which is enough while
  // edges are short against six voxels, so it suits meshes without adaptivity.
  const isFar = (a: number, b: number) =>
    Math.abs(way(a, b, 0)) + Math.abs(way(a, b, 1)) + Math.abs(way(a, b, 2)) > 6 * voxelSize;
  let crossing = 0;
  for (let at = 0; at < triangles.length; at++) {
    // The edge from this corner to the next; the third corner of a triangle goes back to the
    // first.
    const [p, q] = [triangles[at]!, triangles[at % 3 === 2 ? at - 2 : at + 1]!];
    if (p > q) continue; // seen from the other triangle
    for (let other = 0; other < triangles.length; other += 3) {
      const a = triangles[other]!;
      if (isFar(p, a)) continue;
      const [b, c] = [triangles[other + 1]!, triangles[other + 2]!];
      if ([a, b, c].includes(p) || [a, b, c].includes(q)) continue;
      // The ends must lie on different sides of the triangle's plane. An end within the plane
      // gives 0 and counts as no crossing.
      if (side(a, b, c, p) * side(a, b, c, q) >= 0) continue;
      // Seen along the edge, the sides of the triangle must all turn the same way for the line to
      // go through it. Signs 1, 1, 1 add up to 3; with 1, 1, -1 the sum is 1, and the line passes
      // outside.
      const turns = [side(p, q, a, b), side(p, q, b, c), side(p, q, c, a)].map(Math.sign);
      if (Math.abs(turns[0]! + turns[1]! + turns[2]!) === 3) crossing++;
    }
  }
  return crossing;
}

const ball = sphere([0, 0, 0], 5);
const ballVolume = (radius: number) => (4 / 3) * Math.PI * radius ** 3;
const cube = box([-4, -4, -4], [4, 4, 4]);
const rod = capsule([-6, 0, 0], [6, 0, 0], 2);
/**
 * The two round ends make one ball of radius 2, and the part between has a section of π · 2² and a
 * length of 12.
 */
const rodVolume = ballVolume(2) + Math.PI * 4 * 12;
/**
 * A prism on a right triangle with legs of 8, and 8 high: 8 · 8 / 2 · 8 = 256. Vertices 3 to 5 lie
 * above 0 to 2.
 */
const wedge = {
  vertices: [0, 0, 0, 8, 0, 0, 0, 8, 0, 0, 0, 8, 8, 0, 8, 0, 8, 8],
  triangles: [0, 2, 1, 3, 4, 5, 0, 1, 4, 0, 4, 3, 1, 2, 5, 1, 5, 4, 2, 0, 3, 2, 3, 5],
};

/** The samples of some rows lie in its first face, along which they run out of it. */
const slanted = {
  vertices: [0.2, 0, 0, 11.8, 3, 9, 10.6, 6.2, 18.6, 2.8, 12, 0],
  triangles: [0, 1, 2, 0, 3, 1, 1, 3, 2, 2, 3, 0],
};

/**
 * The second wedge comes after six vertices, so its triangle 0, 2, 1 becomes 6, 8, 7. Reading the
 * list from its end gives 7, 8, 6, which turns the triangle over and makes the faces look inward.
 */
function twoWedges(shift: Point, isInsideOut: boolean) {
  const { vertices, triangles } = wedge;
  const others = triangles.map((vertex) => vertex + vertices.length / 3);
  return fromMesh({
    vertices: [...vertices, ...vertices.map((value, at) => value + shift[at % 3]!)],
    triangles: [...triangles, ...(isInsideOut ? others.toReversed() : others)],
  });
}

/** A ball whose narrow triangles cross each other, since its points are a little off. */
function scannedBall(radius: number) {
  const [rings, columns] = [40, 200];
  const random = createRandom(1);
  // For radius 5 and random numbers from 0 to 1, a coordinate moves by up to 0.15. Neighbours on
  // the widest ring are just 0.157 apart, so triangles get in each other's way.
  const off = () => (random() - 0.5) * 0.06 * radius;
  const vertices = [0, 0, radius, 0, 0, -radius];
  const triangles: number[] = [];
  // The poles are the single vertices 0 and 1, and the rings between them follow with 200 each.
  // The remainder closes a ring: column 200 of ring 1 is vertex 2 again.
  const vertexAt = (ring: number, column: number) => {
    if (ring === 0) return 0;
    return ring === rings ? 1 : 2 + (ring - 1) * columns + (column % columns);
  };
  for (let ring = 0; ring < rings; ring++) {
    const [height, width] = [cos, sin].map((wave) => wave((Math.PI * ring) / rings) * radius);
    for (let column = 0; column < columns; column++) {
      const turn = (2 * Math.PI * column) / columns;
      // Ring 0 is a pole and already in the list. Points must be added in the order in which
      // `vertexAt` counts them.
      if (ring > 0) {
        vertices.push(width! * cos(turn) + off(), width! * sin(turn) + off(), height! + off());
      }
      const [a, b] = [vertexAt(ring, column), vertexAt(ring, column + 1)];
      const [c, d] = [vertexAt(ring + 1, column), vertexAt(ring + 1, column + 1)];
      // At a pole two corners of the square are the same vertex, `a` and `b` at the first and `c`
      // and `d` at the last, so one of its two triangles is left out.
      if (c !== d) triangles.push(a, c, d);
      if (a !== b) triangles.push(a, d, b);
    }
  }
  return fromMesh({ vertices, triangles });
}

// Some volumes take a step of thought. Two wedges of 256 moved by 4, 0, 4 share a prism with legs
// of 4 and a height of 4, so 512 - 32 = 480. The doubled wedge has legs and height of 16; shrunk
// by 1, its height is 14 and its legs lose 2 + √2 each. Halving a body's size divides its volume
// by 8, so two balls come to a quarter of one.
test.each<[string, Body, number]>([
  ['a box', box([1, 2, 3], [5, 8, 13]), 240],
  ['a sphere far from the origin', sphere([-700, 300.3, 45], 5), ballVolume(5)],
  ['a capsule', rod, rodVolume],
  ['a capsule whose ends meet', capsule([1, 1, 1], [1, 1, 1], 5), ballVolume(5)],
  ['bodies apart', union(ball, sphere([40, 0, 0], 3)), ballVolume(5) + ballVolume(3)],
  ['a body in itself', union(ball, sphere([1, 0, 0], 2)), ballVolume(5)],
  ['what two have in common', intersect(cube, box([0, 0, 0], [9, 9, 9])), 64],
  ['a ball with a hollow', subtract(ball, sphere([0, 0, 0], 3)), ballVolume(5) - ballVolume(3)],
  ['a grown ball', offset(ball, 1.5), ballVolume(6.5)],
  ['a shrunk box', offset(cube, -1), 216],
  ['a leaning cylinder', cylinder([1, 2, 3], [4, 6, 15], 3), Math.PI * 9 * 13],
  ['a moved box', translate(box([0, 0, 0], [3, 4, 5]), [-20, 0.1, 7]), 60],
  ['a turned box', rotate(cube, 30, { axis: [1, 2, 3], centre: [9, 0, 0] }), 512],
  ['a smaller blend', scale(smoothUnion(4, ball, sphere([30, 0, 0], 5)), 0.5), ballVolume(5) / 4],
  ['a mirrored wedge', mirror(fromMesh(wedge), [1, 1, 0]), 256],
  ['a shrunk mesh', offset(scale(fromMesh(wedge), 2), -1), 14 * (14 - Math.SQRT2) ** 2 * 0.5],
  ['a mesh of bodies that overlap', twoWedges([4, 0, 4], false), 480],
  ['a mesh with a body inside out', twoWedges([20, 0, 0], true), 512],
  ['a mesh that crosses itself', scannedBall(5), ballVolume(5)],
  ['a mesh with a face along the samples', fromMesh(slanted), 244.32],
  ['a blend of bodies apart', smoothUnion(2, ball, sphere([20, 0, 0], 5)), 2 * ballVolume(5)],
])('%s has its volume, and a closed surface', (_, body, volume) => {
  const mesh = meshOf(body, 0.2);
  // A precision of 1.7 digits allows 10 ** -1.7 / 2, which is about 1 %.
  expect(volumeOf(mesh) / volume).toBeCloseTo(1, 1.7);
  expect(faultyEdgesOf(mesh)).toBe(0);
});

// The plate has 12 · 12 · 3 = 432, less the hole's π · 3² · 3 = 84.82.
test.each<[string, Body, number]>([
  ['a box between the samples', box([0.13, 0.27, 0.41], [10.13, 8.27, 6.41]), 480],
  ['a turned box', rotate(cube, 30, { axis: [1, 2, 3] }), 512],
  [
    'a drilled plate',
    subtract(box([0, 0, 0], [12, 12, 3]), cylinder([6, 6, -1], [6, 6, 4], 3)),
    347.18,
  ],
])('%s keeps its edges with coarse voxels', (_, body, volume) => {
  const mesh = meshOf(body, 0.5);
  // Tight enough to notice lost edges: the first box has 96 mm of them, and a bevel of 0.25 mm
  // along all would take away about 3 of 480, or 0.6 %.
  expect(Math.abs(volumeOf(mesh) / volume - 1)).toBeLessThan(0.002);
  expect(faultyEdgesOf(mesh)).toBe(0);
});

const tilt = { axis: [1, 2, 3] } as const;
/**
 * All rods start at the origin and fan out, so near it the gaps between neighbours shrink to
 * nothing.
 */
const star = Array.from({ length: 12 }, (_, i) =>
  capsule([0, 0, 0], [5 * cos(i * 2.16), 5 * sin(i * 2.16), (i - 6) / 2], 0.8),
);
/**
 * Pins 1.4 thick stand 2 apart, which leaves gaps of 0.6 for voxels of 0.5.
 */
const pins = [-3, -1, 1, 3].map((x) => cylinder([x, 0, 1], [x, 0, 4], 0.7));
/**
 * Two rows of five, with radii from 0.5 to 0.77. The last hole leaves a wall of 0.23 to the
 * plate's side, less than half a voxel.
 */
const holes = Array.from({ length: 10 }, (_, i) => {
  const [x, y] = [2.5 * (i % 5) - 5, i < 5 ? -5 : -2.5];
  return cylinder([x, y, -3], [x, y, 3], 0.5 + 0.03 * i);
});
test.each<[string, Body]>([
  ['thin rods', union(...star)],
  ['small holes', translate(subtract(box([-6, -6, -1], [6, 6, 1]), ...holes), [0.13, 0.27, 0.41])],
  ['pins on a plate', translate(union(box([-4, -2, 0], [4, 2, 2]), ...pins), [0.13, 0.27, 0.41])],
  [
    'a slot',
    rotate(subtract(box([-6, -6, -4], [6, 6, 4]), box([-7, 0, -2], [7, 1.2, 9])), 30, tilt),
  ],
])('no triangles cross where walls are near each other: %s', (_, body) => {
  const mesh = meshOf(body, 0.5);
  // In an empty mesh nothing could cross.
  expect(mesh.triangles.length).toBeGreaterThan(3000);
  expect(crossingEdgesOf(mesh, 0.5)).toBe(0);
});

// Samples lie on the planes where these meet.
const halves = [box([0, 0, 0], [5, 8, 8]), box([5, 0, 0], [10, 8, 8])] as const;
/**
 * Binary numbers can't hold 0.7 exactly, so a sample meant for the shared face may be reckoned
 * slightly beside it.
 */
const tenths = [box([0, 0, 0], [0.7, 8, 8]), box([0.7, 0, 0], [10, 8, 8])] as const;
const block = box([0, 0, 0], [10, 8, 8]);
test.each<[string, Body, number, number]>([
  ['bodies that touch are one', union(...halves), 0.4, 640],
  ['so they are where numbers are rounded', union(...tenths), 0.2, 640],
  ['a core fills its shell', union(subtract(block, halves[0]), halves[0]), 0.4, 640],
  ['tools that touch leave nothing between them', subtract(block, ...halves), 0.4, 0],
  ['nor do joined ones', subtract(block, union(...tenths)), 0.2, 0],
])('%s', (_, body, voxelSize, volume) => {
  const mesh = meshOf(body, voxelSize);
  const alone = meshOf(block, voxelSize);
  // `&&` gives 0 where nothing may be left, and otherwise the count of the plain block: a wall
  // left inside would add triangles.
  expect(mesh.triangles.length).toBe(volume && alone.triangles.length);
  // A shallow groove may stay along the seam.
  expect(Math.abs(volumeOf(mesh) - volume)).toBeLessThanOrEqual(volume * 0.015);
});

test('a finer voxel size gives the same body, smoother', () => {
  const body = subtract(smoothUnion(2, ball, rod), box([0, 0, 0], [9, 9, 9]));
  const [coarse, fine, finest] = [0.8, 0.4, 0.2].map((size) => volumeOf(meshOf(body, size)));
  // The finest mesh stands in for the exact volume. Halving the voxels from 0.8 to 0.4 must more
  // than halve the distance to it.
  expect(Math.abs(fine! - finest!)).toBeLessThan(Math.abs(coarse! - finest!) / 2);
});

test('a smooth union fills the inner edge, and no more', () => {
  const sharp = volumeOf(meshOf(union(ball, rod), 0.2));
  const smooth = volumeOf(meshOf(smoothUnion(2, ball, rod), 0.2));
  // The lower bound shows that the inner edge is filled, the upper one that the bodies don't swell
  // as a whole.
  expect(smooth).toBeGreaterThan(sharp * 1.01);
  expect(smooth).toBeLessThan(sharp * 1.2);
  // Where all lie in one face it stands out by a quarter of the radius, however many there are.
  const hub = meshOf(smoothUnion(2, ball, ball, ball, ball), 0.2);
  // A quarter of the blend radius 2 is 0.5, which turns the ball of 5 into one of 5.5. An effect
  // that grew with each of the four balls would give more.
  expect(volumeOf(hub) / ballVolume(5.5)).toBeCloseTo(1, 2);
});

test('a gyroid has closed walls, the same in each period', () => {
  const fill = (from: Point, to: Point) =>
    meshOf(intersect(box(from, to), gyroid({ period: 10, wall: 1 })), 0.25);
  const one = fill([0, 0, 0], [10, 10, 10]);
  // Moved by 50, -7 and 3 whole periods, so the box cuts out the same piece of the pattern.
  const far = fill([500, -70, 30], [510, -60, 40]);
  expect(faultyEdgesOf(one)).toBe(0);
  expect(volumeOf(far)).toBeCloseTo(volumeOf(one), 0);
  // The gyroid's surface measures 3.09 times the square of its period; its walls are 1 to 1.5 mm thick.
  expect(volumeOf(one)).toBeGreaterThan(309);
  expect(volumeOf(one)).toBeLessThan(309 * 1.5);
});

// Walls count as the surface in one cell times a mean thickness, rods as length times section. A
// rod of 1 mm has a section of 0.785, so the four diagonals of 17.32 in a cell of 10 come to about
// 54.4.
test.each<[string, Body, number]>([
  ['diamond', diamond({ period: 10, wall: 1 }), 384 * 1.1],
  ['primitive', primitive({ period: 10, wall: 1 }), 235 * 1.3],
  ['cubic', cubic({ period: 10, rod: 1 }), 3 * 7.85],
  ['body-centred', bodyCentred({ period: 10, rod: 1 }), 4 * 17.32 * 0.785],
  ['octet', octet({ period: 10, rod: 1 }), 24 * 7.07 * 0.785],
])('a cell of the %s lattice is closed and has about its volume', (_, lattice, volume) => {
  // Not cut through the middle of rods, which would halve them
  const cell = meshOf(intersect(box([-3, -3, -3], [7, 7, 7]), lattice), 0.2);
  expect(faultyEdgesOf(cell)).toBe(0);
  expect(volumeOf(cell) / volume).toBeGreaterThan(0.75); // rods share their ends
  expect(volumeOf(cell) / volume).toBeLessThan(1.15);
});

test.each([0, 0.3])('random bodies are closed for other programs (adaptivity %d)', (adaptivity) => {
  const faulty: string[] = [];
  // Six kinds of body, each with round and with exact sizes, make twelve cases, so 36 seeds meet
  // each of them three times.
  for (let seed = 1; seed <= 36; seed++) {
    const { name, body } = createRandomBody(seed);
    // Gathered instead of failing at once, so that the message names every faulty kind and seed.
    if (faultyEdgesOf(meshOf(body, 0.5, adaptivity)) > 0) faulty.push(`${name} ${seed}`);
  }
  expect(faulty).toEqual([]);
});

/** Every other one has round sizes: then samples lie on its faces. */
function createRandomBody(seed: number): { name: string; body: Body } {
  // A body depends on the order of the draws: one more call of `size` changes everything drawn
  // after it, for every seed.
  const random = createRandom(seed);
  const size = (least: number, most: number) => {
    const exact = least + (most - least) * random();
    // Even seeds round to quarters, so 3.38 becomes 3.5. With voxels of 0.5 such faces can meet
    // samples exactly.
    return seed % 2 === 0 ? Math.round(exact * 4) / 4 : exact;
  };
  const place = (): Point => [size(-6, 4), size(-6, 4), size(-6, 4)];
  const shapes = Array.from({ length: 3 }, () => {
    const [x, y, z] = place();
    const block = box([x, y, z], [x + size(2, 9), y + size(2, 9), z + size(2, 9)]);
    const bar = cylinder([x, y, z], [x, y, z + size(2, 9)], size(1, 4));
    return union(block, bar, sphere(place(), size(1, 4)));
  }) as [Body, Body, Body];
  const [first, ...others] = shapes;
  const inside = offset(first, -size(0.5, 1.5));
  // All six are built although one is kept, so each also takes its numbers from the same sequence.
  const bodies = {
    part: subtract(first, ...others),
    blend: smoothUnion(size(0.5, 3), ...shapes),
    walls: intersect(union(...shapes), gyroid({ period: size(4, 9), wall: size(0.5, 2) })),
    rods: intersect(union(...shapes), octet({ period: size(5, 9), rod: size(0.75, 2) })),
    shell: union(subtract(first, inside), intersect(inside, diamond({ period: 5, wall: 0.75 }))),
    'turned part': rotate(subtract(first, ...others), size(0, 90), { axis: [1, 2, 0] }),
  };
  // An even seed and the odd one after it get the same kind: 2 and 3 both give entry 1, the blend,
  // once with round sizes and once without.
  return Object.entries(bodies).map(([name, body]) => ({ name, body }))[(seed >> 1) % 6]!;
}

test('larger triangles stay closed and near the surface', () => {
  const body = subtract(smoothUnion(2, cube, rod), cylinder([0, 0, -9], [0, 0, 9], 1.5));
  const [plain, adaptive] = [meshOf(body, 0.2), meshOf(body, 0.2, 0.2)];
  // Shows that triangles were really merged; otherwise the checks below would say nothing about
  // larger ones.
  expect(adaptive.triangles.length).toBeLessThan(plain.triangles.length / 4);
  expect(faultyEdgesOf(adaptive)).toBe(0);
  expect(volumeOf(adaptive) / volumeOf(plain)).toBeCloseTo(1, 2);
});

test('a slice has outlines around the body and back around its holes', () => {
  // The inner cylinder stands out by 1 at both ends, so its end faces don't coincide with those of
  // the outer one.
  const tube = subtract(cylinder([0, 0, 0], [0, 0, 9], 8), cylinder([0, 0, -1], [0, 0, 10], 5));
  const { outlines } = slice(union(tube, box([20, 0, 0], [24, 6, 3])), { z: 2, voxelSize: 0.25 });
  // The signed area of each outline, with its last point joined to the first. It is positive when
  // the outline runs anticlockwise, so one that runs back around a hole is negative.
  const areas = outlines.map((outline) =>
    outline.reduce((sum, [x, y], at) => {
      const [nextX, nextY] = outline[(at + 1) % outline.length]!;
      return sum + (x * nextY - nextX * y) / 2;
    }, 0),
  );
  // Sorted from large to small, whatever order the outlines come in: about 201, 24 and -78.5.
  const [outer, block, hole] = areas.toSorted((a, b) => b - a);
  expect(areas).toHaveLength(3);
  expect(outer).toBeCloseTo(Math.PI * 64, 0);
  expect(block).toBeCloseTo(24, 0);
  expect(hole).toBeCloseTo(Math.PI * -25, 0);
  // The tube ends at z 9, so this plane misses it.
  expect(slice(tube, { z: 20, voxelSize: 0.25 }).outlines).toEqual([]);
});

test('a body has the same bytes on every run and engine', () => {
  const lattice = gyroid({ period: 7, wall: 0.8 });
  const blend = smoothUnion(1.5, intersect(offset(ball, 0.3), lattice), rod);
  const body = union(blend, rotate(box([9, 0, 0], [13, 3, 4]), 20, { axis: [1, 2, 3] }));
  const { vertices, triangles } = meshOf(body, 0.25);
  const bytes = writeStl(vertices, triangles, { unit: 'meter', scale: 1.1, offset: [1, 2, 3] });
  // The hash differs if a single bit does. A change that alters meshes on purpose needs a new
  // value here, along with a new `version`.
  expect(createHash('sha256').update(bytes).digest('hex')).toBe(
    '84ccefd4e6dbcd23456fe20dc7caab8e0ab1bbb870274eb397c9130096d0bd5a',
  );
});

test('memory grows with the surface, not with the volume', () => {
  const apart = (distance: number) =>
    meshOf(union(ball, sphere([distance, distance, distance], 5)), 0.25).figures;
  // The box around both balls grows from 30 to 10 010 a side, over 30 million times the volume,
  // while the surface stays the same.
  expect(apart(10_000).memoryBytes).toBeLessThan(apart(20).memoryBytes * 1.1);
  expect(apart(10_000).activeVoxels).toBeGreaterThan(10_000);
});

test('long chains of bodies are meshed, endless ones stopped', () => {
  // The centres spread over just 2 mm, so the union is hardly more than one ball. What is tested
  // is the number of its members.
  const pearls = Array.from({ length: 2000 }, (_, i) => sphere([i * 0.001, 0, 0], 2));
  expect(volumeOf(meshOf(union(...pearls), 1))).toBeGreaterThan(ballVolume(2) * 0.8);
  expect(() => {
    // The loop has no end of its own: the throw while the body is built is what stops it, before
    // anything is meshed.
    for (let body = ball; ;) body = union(body, body);
  }).toThrow(`maximum of ${MAX_TAPE_INSTRUCTIONS} instructions`);
});

test('a body without surface has an empty mesh', () => {
  // Two balls that share nothing, a ball of which all is cut away, and one of radius 5 shrunk by
  // 6.
  for (const body of [
    intersect(ball, sphere([50, 0, 0], 5)),
    subtract(ball, cube, offset(ball, 1)),
    offset(ball, -6),
  ]) {
    expect(meshOf(body, 0.5)).toMatchObject({ triangles: { length: 0 }, vertices: { length: 0 } });
  }
});

function growForEver() {
  // Only a throw ends this loop. A factor of 1000 taken 103 times is beyond the largest number
  // that a double can hold.
  for (let body = ball; ;) body = scale(body, 1000);
}

/**
 * `never` fits every parameter, so the missing body passes the type check and reaches the one at
 * run time.
 */
const nothing = undefined as never;
test.each<[string, () => unknown, string, RegExp]>([
  ['voxel size 0', () => meshOf(ball, 0), 'GRANU_INVALID_ARGUMENT', /voxelSize .* received 0/],
  ['voxel size NaN', () => meshOf(ball, NaN), 'GRANU_INVALID_ARGUMENT', /received NaN/],
  ['a NaN radius', () => sphere([0, 0, 0], NaN), 'GRANU_INVALID_ARGUMENT', /sphere radius/],
  ['an endless centre', () => sphere([0, Infinity, 0], 1), 'GRANU_INVALID_ARGUMENT', /centre\.y/],
  ['swapped corners', () => box([1, 0, 0], [0, 1, 1]), 'GRANU_INVALID_ARGUMENT', /box x size/],
  ['a missing body', () => union(ball, nothing), 'GRANU_INVALID_ARGUMENT', /number 2 is undefined/],
  [
    'an open mesh',
    () => fromMesh({ ...wedge, triangles: wedge.triangles.slice(3) }),
    'GRANU_INVALID_ARGUMENT',
    /3 of its edges/,
  ],
  ['a mesh for both sides', () => twoWedges([0, 0, 0], true), 'GRANU_INVALID_ARGUMENT', /inside/],
  ['endless growth', () => growForEver(), 'GRANU_INVALID_ARGUMENT', /must be a number/],
  [
    'an axis without its name',
    () => rotate(ball, 90, [1, 0, 0] as never),
    'GRANU_INVALID_ARGUMENT',
    /takes its axis by name/,
  ],
  ['adaptivity 1', () => meshOf(ball, 1, 1), 'GRANU_INVALID_ARGUMENT', /received 1/],
  ['no body', () => intersect(), 'GRANU_INVALID_ARGUMENT', /at least one/],
  [
    'a lattice without end',
    () => meshOf(gyroid({ period: 5, wall: 1 }), 1),
    'GRANU_INVALID_ARGUMENT',
    /Intersect it/,
  ],
  [
    '0.01 mm on a metre',
    () => meshOf(box([0, 0, 0], [1000, 1000, 1000]), 0.01),
    'GRANU_MESH_TOO_LARGE',
    /larger voxelSize/,
  ],
  [
    'the finest voxels on the largest body',
    () => meshOf(sphere([0, 0, 0], 1e6), 1e-4),
    'GRANU_MESH_TOO_LARGE',
    /larger voxelSize/,
  ],
])('%s is refused, and the runtime goes on', (_, attempt, code, message) => {
  // Stays undefined when the attempt succeeds, and then the first check fails.
  let thrown: unknown;
  try {
    attempt();
  } catch (error) {
    thrown = error;
  }
  expect(thrown).toBeInstanceOf(GranulithError);
  expect(thrown).toMatchObject({ code, message: expect.stringMatching(message) });
  // Uses the runtime that may just have refused a mesh, so anything left over from that would
  // show.
  expect(meshOf(ball, 1).triangles.length).toBeGreaterThan(0);
});

test('a disposed runtime holds nothing and says so', () => {
  // Has a runtime of its own, since disposing of the shared one would take it from the other
  // tests.
  const disposed = new VoxelRuntime();
  disposed.mesh(ball, { voxelSize: 1 }, () => {});
  // Without this, the 0 below could be the figure of a runtime that never held anything.
  expect(disposed.memory.totalBytes).toBeGreaterThan(0);
  disposed.dispose();
  expect(disposed.memory.totalBytes).toBe(0);
  expect(() => disposed.mesh(ball, { voxelSize: 1 }, () => {})).toThrow('disposed');
});

test('an STL file holds each triangle with its normal, in the unit asked for', () => {
  const vertices = Float32Array.of(0, 0, 0, 2, 0, 0, 0, 2, 0);
  const triangles = Uint32Array.of(0, 1, 2);
  // Scaled first, then moved, then turned from millimetres into metres: x 2 becomes 4 and then
  // 0.004, while z 0 becomes 500 and then 0.5.
  const bytes = writeStl(vertices, triangles, { unit: 'meter', scale: 2, offset: [0, 0, 500] });
  const view = new DataView(bytes.buffer);
  // A binary STL file has 80 bytes of header and 4 for the count, then 50 for each triangle, hence
  // 134 in all. These twelve numbers are the normal and the three corners, low byte first.
  const numbers = Array.from({ length: 12 }, (_, i) => view.getFloat32(84 + 4 * i, true));
  expect(bytes.length).toBe(134);
  expect(view.getUint32(80, true)).toBe(1);
  // The file holds 32-bit numbers, so 0.004 has to be rounded the same way before it can be equal.
  expect(numbers.map((value) => Math.fround(value))).toEqual(
    [0, 0, 1, 0, 0, 0.5, 0.004, 0, 0.5, 0, 0.004, 0.5].map(Math.fround),
  );
  // Three vertices are numbered 0 to 2, so 3 is the first number out of range.
  expect(() => writeStl(vertices, Uint32Array.of(0, 1, 3))).toThrow('names vertex 3');
  // The same fourth argument is refused without a matching `acceptLane` and taken with it.
  expect(() => writeStl(vertices, triangles, {}, 'fast')).toThrow("acceptLane: 'fast'");
  expect(writeStl(vertices, triangles, { acceptLane: 'fast' }, 'fast').length).toBe(134);
});

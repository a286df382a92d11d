/*
 * Renders short OpenSCAD sources from start to end and compares what comes out: volume, area,
 * bounding box and messages. The tables at the top cover single shapes and operations, and the
 * tests after them what an engine keeps between renders and how it recovers when the geometry
 * library fails. That library is held once for the whole module, so the tests that break or
 * replace it check that a new one is started, or abandon theirs at the end. An engine is passed
 * along where two renders have to share a cache.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { boxOf } from '../fixtures/box-of.ts';
import { startFarInMemory } from '../fixtures/far-memory.ts';
import { renderModel } from '../fixtures/render-model.ts';
import { abandonGeometryKernel, loadGeometryKernel } from './kernel.ts';

// Volumes and areas are those that OpenSCAD 2025 gives with its Manifold backend.
test.for<[source: string, volume: number, area: number, box?: number[][]]>([
  [
    'cube([1, 2, 3], true);',
    6,
    22,
    [
      [-0.5, -1, -1.5],
      [0.5, 1, 1.5],
    ],
  ],
  [
    'cylinder(10, 5);',
    316.3517,
    280.782,
    [
      [-5, -5, 0],
      [5, 5, 10],
    ],
  ],
  ['cylinder(h = 4, r1 = 0, d2 = 6, center = true, $fn = 4);', 24, 56.4187],
  [
    'sphere(1, $fn = 5);',
    2.4023,
    9.6162,
    [
      [-0.809, -0.951, -0.866],
      [1, 0.951, 0.866],
    ],
  ],
  [
    'rotate_extrude(90) translate([2, 0]) square(1);',
    3.75,
    17.2646,
    [
      [0, 0, 0],
      [3, 3, 1],
    ],
  ],
  [
    'rotate_extrude($fn = 5) translate([2, 0]) square(1);',
    11.8882,
    53.1657,
    [
      [-3, -2.853, 0],
      [2.427, 2.853, 1],
    ],
  ],
  [
    'rotate_extrude($fn = 5, angle = -90, start = 10) translate([2, 0]) square(1);',
    3.5355,
    16.7247,
    [
      [0.347, -2.954, 0],
      [2.954, 0.521, 1],
    ],
  ],
  ['linear_extrude(10, twist = 90) square(4);', 164.5968, 202.3446],
  [
    'linear_extrude(height = 10, twist = 360, slices = 20, center = true) translate([2, 0]) circle(1);',
    24.4561,
    82.6989,
  ],
  ['linear_extrude(height = 10, scale = 0) square(4, center = true);', 53.3333, 97.5843],
  [
    'linear_extrude(v = [1, 0, 3]) square(4, center = true);',
    48,
    81.2982,
    [
      [-2, -2, 0],
      [3, 2, 3],
    ],
  ],
  [
    'polyhedron([[0,0,0],[2,0,0],[2,2,0],[1,1,0],[0,2,0],[1,1,3]], [[0,1,2,3,4],[1,0,5],[2,1,5],[3,2,5],[4,3,5],[0,4,5]]);',
    3,
    16.7295,
  ],
  // A hole where computed points came to lie in one place
  [
    'polyhedron([[0,0,0],[6,0,0],[0,6,0],[0,0,6],[1e-5,0,6],[0,1e-5,6]], [[0,1,2],[0,2,5,3],[0,3,4,1],[1,4,5,2]]);',
    36,
    85.1769,
  ],
  // Corners that were turned each by itself
  [
    'hull() for (x = [0, 2.5], y = [0, 3], z = [0, 5]) rotate([12, 34, 56]) translate([x, y, z]) cube([1, 5, 5], true);',
    280,
    286,
  ],
  // Parts that cross each other
  [
    `hull() {
       scale([1, 2, 0.5]) for (i = [0 : 30 : 330]) rotate(i) translate([4, 0, 0]) cube([4, 5, 2], true);
       for (i = [0 : 3]) translate([i * 2, 0, 4]) cube([4.45, 4, 7.3], true);
     }`,
    1429.6664,
    816.7762,
  ],
  // Two hollows that meet in an edge
  [
    `function sides(o, x, y, z) = [
       [o, o + x, o + x + y, o + y], [o + z, o + z + y, o + x + y + z, o + z + x], [o, o + z, o + x + z, o + x],
       [o + y, o + x + y, o + x + y + z, o + y + z], [o, o + y, o + y + z, o + z], [o + x, o + x + z, o + x + y + z, o + x + y]
     ];
     polyhedron(
       [for (z = [0, 5], y = [0, 9], x = [0, 9]) [x, y, z], for (z = [1, 4], y = [1, 4, 7], x = [1, 4, 7]) [x, y, z]],
       [each sides(0, 1, 2, 4), for (i = [0 : 5]) each [sides(8, 3, 1, 9)[i], sides(12, 3, 1, 9)[5 - i]]]
     );`,
    351,
    450,
  ],
  // Corners that are far away leave the others as fine as they are.
  [
    `intersection() {
       difference() { cube([30, 20, 10]); translate([2, 2, 2]) cube([26, 16, 10]); }
       polyhedron(
         [for (z = [-1e10, 1e10]) each [[-1e10, -1e10, z], [10, -1e10, z], [10, 1e10, z], [-1e10, 1e10, z]]],
         [[0, 1, 2, 3], [4, 5, 1, 0], [7, 6, 5, 4], [5, 6, 2, 1], [6, 7, 3, 2], [7, 4, 0, 3]]
       );
     }`,
    976,
    1128,
  ],
  // What ends flush with a block leaves no skin, and what stands on it is joined to it.
  [
    'difference() { cube([14.4, 10, 10]); translate([0, 3, -1]) linear_extrude(20) square([14.4, 4]); }',
    864,
    868.8,
  ],
  ['rotate_extrude($fn = 4) square([10, 1.18]); translate([-1, -1, 1.18]) cube(2);', 244, 482.7509],
  [
    'cube([10, 10, 1.2]); translate([5, 5, 1.2]) translate([0, 0, 1]) cube(2, center = true);',
    128,
    264,
  ],
  [
    `minkowski() { cube([10, 10, 1.18]); translate([0, 0, -1]) cylinder(r = 2, h = 1, $fn = 4); }
     translate([4, 4, 1.18]) cube(2);`,
    417.84,
    503.8639,
  ],
  ['hull() { cube(1); translate([3, 0, 0]) cube(1); }', 4, 18],
  // A hull takes the points of faces that enclose nothing
  [
    'hull() rotate(20) polyhedron([[0,0,0],[6,0,0],[0,6,0],[0,0,6]], [[0,1,2],[1,2,3]]);',
    36,
    85.1769,
  ],
  [
    'hull() { polyhedron([[0,0,0],[6,0,0],[0,6,0]], [[0,1,2]]); translate([0,0,2]) polyhedron([[0,0,0],[6,0,0],[0,6,0]], [[0,1,2]]); }',
    36,
    76.9706,
  ],
  // The last face is wound the wrong way round.
  [
    'polyhedron([[0,0,0],[10,0,0],[0,10,0],[0,0,10]], [[0,1,2],[0,3,1],[0,2,3],[1,2,3]]);',
    166.6667,
    236.6025,
  ],
  ['minkowski() { cube([10, 10, 1]); cylinder(r = 2, h = 1, $fn = 4); }', 376, 478.6274],
  [
    'linear_extrude(1) minkowski() { difference() { square(9); translate([3, 3]) square(3); } square(1); }',
    96,
    240,
  ],
  ['resize([5, 0, 9], auto = true) cube([1, 2, 3]);', 270, 258],
  ['linear_extrude(1) fill() difference() { square(5); translate([1, 1]) square(3); }', 25, 70],
  ['projection(cut = true) rotate([45, 0, 0]) cube(4, center = true);', 0, 22.6274],
  [
    'offset(delta = 3) square(10); translate([30, 0]) offset(delta = 3, chamfer = true) square(10);',
    0,
    505.8234,
  ],
  ['rotate_extrude($fn = 4) translate([-1e-7, 0]) square([2, 1]);', 8, 27.3137],
  ['roof() polygon([[0, 0], [10, 0], [10, 10], [5, 4], [0, 10]]);', 67.6743, 0],
  ['roof() difference() { square(10); translate([3, 3]) square(4); }', 64.2244, 0],
  ['linear_extrude(1) text("AVA To.");', 121.9073, 0],
  [
    'multmatrix([[1, 0.5, 0, 3], [0, 1, 0, 0], [0, 0, 2, 1]]) cube(2);',
    16,
    0,
    [
      [3, 0, 1],
      [6, 2, 5],
    ],
  ],
  ['rotate(40, [1, 1, 0]) mirror([1, 1, 0]) rotate([10, 20, 30]) cube([1, 2, 3]);', 6, 22],
  ['difference() { cube(3); union() {} } intersection() { cube(2); union() {} }', 27, 54],
  [
    'difference() { union() {} cube(3); } color("red") difference() { color("red") union() {} cube(3); }',
    0,
    0,
  ],
  [
    'difference() { if (false) cube(9); cube(2); %cube(1); *cube(1); #translate([1, 0, 0]) cube(2); }',
    4,
    16,
  ],
  [
    'translate([9, 0, 0]) { !cube(1); cube(2); } cube(3);',
    1,
    6,
    [
      [0, 0, 0],
      [1, 1, 1],
    ],
  ],
])('%s', async ([source, volume, area, box]) => {
  const { bytes, diagnostics, ...model } = await renderModel(source);
  // A right volume isn't enough: a shape that comes out with a message fails here.
  expect(diagnostics).toEqual([]);
  // Compares the ratio, so the tolerance grows with the model: it may differ from 1 by less than
  // 0.0005, which is 0.003 for a volume of 6. Where 0 is expected, as for flat shapes, the divisor
  // is 1 and the volume itself has to be close to 0.
  expect(model.volume / (volume || 1)).toBeCloseTo(volume ? 1 : 0, 3);
  // An area of 0 in a row means that it isn't compared.
  if (area) expect(model.area / area).toBeCloseTo(1, 3);
  if (box) expect(boxOf(bytes)).toEqual(box);
});

test.for<[source: string, message: string]>([
  ['polyhedron([[0,0,0],[1,0,0],[0,1,0],[0,0,1]], [[0,1,2],[0,2,3]]);', 'leave gaps'],
  [
    'polyhedron([[0,0,0],[1,0,0],[0,1,0],[0,0,1],[1,1,1]], [[0,1,2],[0,1,3],[0,1,4],[0,1,4],[0,0,1]]);',
    'leave gaps',
  ],
  [
    'polyhedron([[0,0,0],[1,0,0],[0,1,0],[0,0,1]], [[0,1,2],[0,3,1],[0,2,3],[1,3,2,7]]);',
    'the point 7, but there are 4',
  ],
  ['rotate_extrude() square(2, center = true);', 'one side of the axis'],
  ['translate([1, "a"]) cube(2);', '"v" must be a list'],
  ['linear_extrude(2) cube(1);', 'flat shapes, not solids'],
  ['cube([3, -1, 2]);', 'one of its sizes is -1'],
  ['cylinder(d = 5,5, h = 10);', '"h" gets two values'],
  ['cylinder(h = 10, d = 5,5);', 'One end gets a radius of its own'],
  ['sphere(d = 5,5);', '"r" has no effect beside "d"'],
  ['cube(2); square(9);', 'The flat shapes are left out'],
])(
  'what is wrong with a shape is told each time, and the others stay: %s',
  async ([source, message]) => {
    // Both rounds share the engine, so the second meets a faulty shape that the first has already
    // dealt with. Its message has to come again even if a result was kept.
    const engine = new OpenScadEngine();
    for (const other of ['cube(2);', 'translate([5, 0, 0]) cube(2);']) {
      const model = await renderModel(`${other} ${source}`, {}, engine);
      // The list with one entry also demands that there is no second message.
      expect(model.diagnostics).toMatchObject([{ message: expect.stringContaining(message) }]);
      // The sound cube alone has 2 × 2 × 2 = 8, so less would mean that it was lost. More is
      // allowed, as a shape with a message may still be drawn.
      expect(model.volume).toBeGreaterThanOrEqual(8);
    }
  },
);

test('faces that enclose nothing are shown as a skin', async () => {
  const { bytes, area, volume } = await renderModel(
    'polyhedron([[0,0,0],[2,0,0],[4,0,1],[0,3,0],[2,3,0],[4,3,1]], [[0,1,4,3],[1,2,5,4]]);',
  );
  // The first face is 2 by 3, which makes 6. The second goes 2 along and 1 up, so it is √5 wide
  // and 3 long, about 6.71. Both sides of both faces make about 25.42.
  expect(area).toBeCloseTo(2 * (6 + 3 * Math.sqrt(5)), 1); // from both sides
  expect(volume).toBeCloseTo(0, 1);
  expect(boxOf(bytes)).toEqual([
    [0, 0, 0],
    [4, 3, 1],
  ]);
});

test.for([
  ['linear_extrude(10, scale = 3, twist = 90) square(4, true);', 695.411],
  ['linear_extrude(30, scale = [0.4, 1], twist = 100) translate([3, 1]) square(4, true);', 338.689],
] as const)('the sides of %s are divided as in OpenSCAD', async ([source, volume]) => {
  // Sides that twist are not flat, so the volume depends on how they are cut into triangles. The
  // tolerance is therefore ten times finer than in the table above: 695.411 may be off by about
  // 0.035.
  expect((await renderModel(source)).volume / volume).toBeCloseTo(1, 4);
});

test('an extrusion may widen in one direction and narrow in the other', async () => {
  // The area of each layer is 13 (1 + 2 t) (1 - t / 2), for t from 0 to 1.
  const { volume } = await renderModel(
    'linear_extrude(10, scale = [3, 0.5]) polygon([[0, 0], [5, 1], [4, 6]]);',
  );
  // The product is 1 + 3t/2 - t², whose integral from 0 to 1 is 1 + 3/4 - 1/3, or 17/12. Times the
  // area of 13 and the height of 10 that gives about 184.17. Flat-sided layers only come near it,
  // hence the half percent.
  expect(volume / (130 * (1 + 3 / 4 - 1 / 3))).toBeCloseTo(1, 2);
});

test('what one shape is made of alone is freed once', async () => {
  const engine = new OpenScadEngine();
  // In the second source the other part is empty, so both come down to a single cube with a volume
  // of 8.
  for (const source of ['minkowski() cube(2);', 'minkowski() { cube(2); cube(0); }']) {
    expect((await renderModel(source, {}, engine)).volume).toBeCloseTo(8);
    // Has to go through without an error in each round, also when the result and its one part are
    // the same solid.
    engine.clearCache();
  }
});

test('after a change only what depends on it is computed anew', async () => {
  const engine = new OpenScadEngine();
  const source = `size = 1;
    difference() { sphere(9, $fn = 90); cube(9); }
    translate([20, 0, 0]) cube(size);`;
  await renderModel(source, {}, engine);
  // The size of the cache after the first render, against which its growth is measured below.
  const { bytes: before } = engine.cacheStats();
  const changed = await renderModel(source, { parameters: { size: '2' } }, engine);
  // Rendered without the engine above, as the measure for what the reused parts give.
  const anew = await renderModel(source, { parameters: { size: '2' } });
  // Equal to the last digit, not just close: reusing a part must not change the result.
  expect(changed.volume).toBe(anew.volume);
  // The joined model comes anew, but not the sphere.
  expect(engine.cacheStats().bytes - before).toBeLessThan(before / 2);
  engine.clearCache();
  expect(engine.cacheStats()).toEqual({ bytes: 0 });
  // An emptied engine has to build everything again and not reach for what was freed.
  expect((await renderModel(source, {}, engine)).triangleCount).toBeGreaterThan(0);
});

/**
 * Throws an error with the name and message that WebAssembly gives when code reaches outside of
 * its memory.
 */
const fail = () => {
  throw Object.assign(new Error('memory access out of bounds'), { name: 'RuntimeError' });
};

test('after a failure of the geometry library the next model is built by a new one', async () => {
  const engine = new OpenScadEngine();
  await renderModel('cube(2);', {}, engine);
  const kernel = await loadGeometryKernel();
  // Kept before the spy replaces it, so that the first call can still do the real work.
  const { union } = kernel.Manifold;
  // The first union succeeds and the second fails, so the failure comes when there are already
  // results to clean up.
  vi.spyOn(kernel.Manifold, 'union')
    .mockImplementationOnce(union)
    .mockImplementationOnce(() => {
      // From here on freeing fails too, as it may after a real failure. The method is replaced one
      // step up the prototype chain, where the solids inherit it from.
      vi.spyOn(Object.getPrototypeOf(kernel.Manifold.prototype), 'delete').mockImplementation(fail);
      return fail();
    });
  // Two pairs of cubes, each pair turned by its own angle, so that joining them takes more than
  // one union.
  const parts = [30, 40].map((angle) => `rotate(${angle}) cube(3); rotate(${angle}) cube(2);`);
  const failed = await renderModel(parts.join(' '), {}, engine);
  expect(failed).toMatchObject({ triangleCount: 0, error: expect.stringContaining('too large') });
  // What the engine held belonged to the lost library, so nothing of it may stay in the cache, not
  // even the cube from the first render.
  expect(engine.cacheStats()).toEqual({ bytes: 0 });
  // The same engine has to work again. The smaller cube lies within the larger one, which leaves 3
  // × 3 × 3 = 27.
  expect((await renderModel('cube(3); cube(2);', {}, engine)).volume).toBe(27);
  // A different object shows that the library was started anew and that the broken one, with its
  // spies, is no longer handed out.
  expect(await loadGeometryKernel()).not.toBe(kernel);
});

test('a file that is too large for the geometry library is named, and the next model is built by a new one', async () => {
  const kernel = await loadGeometryKernel();
  // Reading the file is what fails here, while the library has started normally.
  vi.spyOn(Object.getPrototypeOf(kernel.Manifold.prototype), 'warp').mockImplementation(fail);
  // A well-formed tetrahedron with 4 corners and 4 faces, so the message comes from the failure
  // and not from the file's content.
  const file = 'OFF 4 4 6\n0 0 0\n1 0 0\n0 1 0\n0 0 1\n3 0 2 1\n3 0 1 3\n3 0 3 2\n3 1 2 3\n';
  const binaryFiles = new Map([['part.off', Buffer.from(file)]]);
  expect(await renderModel('import("part.off");', { binaryFiles })).toMatchObject({
    diagnostics: [{ message: 'The file "part.off" can\'t be read: it may be too large.' }],
  });
  expect(await loadGeometryKernel()).not.toBe(kernel);
});

test('solids come out the same beyond 2 GB of the library’s memory', async () => {
  const source = `minkowski() {
    polyhedron([[0, 0, 0], [4.45, 0, 0], [0, 4.45, 0], [0, 0, 4.45]],
      [[0, 1, 2], [0, 3, 1], [0, 2, 3], [1, 3, 2]]);
    cube(1.1);
  }`;
  const { volume, triangleCount } = await renderModel(source);
  // Needed before the start below: `loadGeometryKernel` would otherwise hand out the library that
  // is already running, at low addresses.
  abandonGeometryKernel();
  // Registered before the start, so that later tests get an ordinary library even if this one
  // fails.
  onTestFinished(abandonGeometryKernel);
  await startFarInMemory(loadGeometryKernel);
  // The first render, at ordinary addresses, is the measure. Volume and number of triangles have
  // to be exactly the same, and no message may appear.
  expect(await renderModel(source)).toMatchObject({ volume, triangleCount, diagnostics: [] });
});

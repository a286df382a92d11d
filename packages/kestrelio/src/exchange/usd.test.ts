/*
 * Checks the writing and reading of USD text by round trips, by looking into the written text, and
 * by reading small stages written by hand. Most cases go through the public functions; the rest
 * call the helpers for items, layers and paths directly, where a result would be hard to see from
 * outside. Two helpers set up a warning handler and a temporary folder and undo both when the
 * running test finishes, so no test depends on another.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  Box,
  Cylinder,
  exportFile,
  exportUsd,
  fromUsd,
  importUsd,
  Mesh,
  Part,
  setWarningHandler,
  ShapeList,
  toFile,
  toUsd,
} from '../index.ts';
import { _joined, _layers, _usdItems } from './usd.ts';

/**
 * One triangle in the plane z = 0. It is a bare mesh without a body, a name or a colour, so it
 * shows what is written for such items.
 */
const triangle = new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0], [0, 1, 2]);

/**
 * The returned array is live: warnings that come later in the test are still added to it. The
 * handler is global, which is why it goes back to console.warn when the test ends.
 */
function collectWarnings(): string[] {
  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  onTestFinished(() => setWarningHandler(console.warn));
  return warnings;
}

/**
 * The returned function only joins paths and creates nothing, so a subfolder has to be made before
 * a file is written into it.
 */
function inFolder(): (name: string) => string {
  const folder = mkdtempSync(join(tmpdir(), 'kestrelio-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return (name) => join(folder, name);
}

test('bodies come back with their names and colours, and other programs get their meshes', () => {
  // The quotes and the backslash in the name have to be escaped in the text and restored on
  // reading.
  const block = Box(10, 8, 6).cut(Cylinder(2, 9)).named('The "block" \\ 1').colored('#f00');
  const text = toUsd([block, triangle]);
  // Two items were written but one shape comes back, not a list: the triangle has no exact body to
  // read.
  const read = fromUsd(text) as Part;
  expect(read.volume).toBeCloseTo(block.volume, 9);
  expect([read.name, read.color]).toEqual([block.name, [1, 0, 0]]);
  // One mesh is that of the block, the other is the triangle itself.
  expect(text.match(/def Mesh "Mesh"/g)).toHaveLength(2);
  expect(text).toContain('point3f[] points = [(0, 0, 0), (1, 0, 0), (0, 1, 0)]');
  expect(toUsd(block, { mesh: false })).not.toContain('def Mesh');
});

test('round faces look round in other programs', () => {
  const text = toUsd(Cylinder(5, 3));
  // Takes what stands between "name = [" and the next "]", and drops brackets, commas and spaces,
  // which leaves one flat list of numbers.
  const numbersOf = (name: string) =>
    new RegExp(`${name} = \\[([^\\]]*)`)
      .exec(text)![1]!
      .match(/[^\s,()]+/g)!
      .map(Number);
  const [points, corners, normals] = ['points', 'faceVertexIndices', 'normals'].map(numbersOf);
  // There is one normal of three numbers for each corner of a triangle, not for each point, so a
  // point on the rim can have one normal for the cap and another for the wall.
  expect(normals!).toHaveLength(3 * corners!.length);
  for (const [at, corner] of corners!.entries()) {
    const [x, y, z] = normals!.slice(3 * at, 3 * at + 3) as [number, number, number];
    // On the wall this is the cosine between the normal and the radius: at the point (3, 4) the
    // normal (0.6, 0.8) gives (1.8 + 3.2) / 5 = 1. A flat facet's normal that is 7.5 degrees off
    // would give 0.991 and fail.
    const outwards = (x * points![3 * corner]! + y * points![3 * corner + 1]!) / 5;
    // Normals of the caps have |z| = 1. On the wall z is 0, which is falsy, so the radial value is
    // compared instead.
    expect(Math.abs(z) || outwards).toBeCloseTo(1, 3);
  }
});

test('faces have their colours on the mesh, and bodies without one get the next of a few', () => {
  const box = Box(1, 1, 1);
  const painted = box.colored('#00f', { faces: box.faces().top() });
  const [first, second, third] = _usdItems([triangle, triangle, painted], {}, 'toUsd');
  expect([first!.name, second!.name, third!.name]).toEqual(['mesh', 'mesh', 'body']);
  expect(first!.color).not.toEqual(second!.color);
  const colors = Array.from(third!.triangleColors!);
  // The colours are a flat list of red, green and blue for each triangle, so every third index
  // starts one. A box has 12 triangles, hence 36 numbers, and its painted top has 2 of them.
  const blue = colors.filter((_, at) => at % 3 === 0 && colors[at] === 0 && colors[at + 2] === 1);
  expect([colors.length, blue.length]).toEqual([36, 2]);
});

test('a stage places the bodies of the layers that it refers to', () => {
  const warnings = collectWarnings();
  const at = inFolder();
  mkdirSync(at('parts'));
  exportUsd(Box(1, 2, 3), at('parts/block.usda'));
  // The name ends in .usda but the contents start like binary USD, so the refusal has to come from
  // the contents.
  writeFileSync(at('parts/other.usda'), 'PXR-USDC');
  writeFileSync(
    at('scene.usda'),
    `#usda 1.0
    ( subLayers = [@./below.usda@] )
    def Xform "Turned" ( prepend references = @./parts/block.usda@ ) {
      double3 xformOp:translate = (100, 0, 0)
      float xformOp:rotateZ = 90 # then it is wide along x
      uniform token[] xformOpOrder = ["xformOp:translate", "xformOp:rotateZ"]
    }
    over "Large" {
      matrix4d xformOp:transform = ( (2,0,0,0), (0,2,0,0), (0,0,2,0), (0,50,0,1) )
      uniform token[] xformOpOrder = ["xformOp:transform"]
    }
    def "Hidden" ( active = false  references = @./parts/block.usda@</Model> ) {}
    def "Missing" ( references = [@parts/missing.usda@, @parts/other.usda@, @https://a/b.usda@] ) {}
    `,
  );
  // This weaker layer defines "Large", and the "over" in the scene adds the matrix to it. The body
  // shows up only if both layers are combined.
  writeFileSync(
    at('below.usda'),
    '#usda 1.0\ndef "Large" (payload = @./parts/block.usda@</Model/body>) {}',
  );
  const read = importUsd(at('scene.usda')) as ShapeList<Part>;
  const boxes = read.map((part) => part.bbox());
  // Box(1, 2, 3) turned by 90 degrees about z measures 2, 1, 3, and doubled it measures 2, 4, 6.
  // The inactive prim adds nothing.
  expect(boxes.map(({ size }) => size.toArray().map(Math.round))).toEqual([
    [2, 1, 3],
    [2, 4, 6],
  ]);
  // The operation listed first is applied last, so the box turns about its own origin and then
  // moves to x = 100; the other way round it would end at y = 100. Math.abs turns −0 into 0, which
  // toEqual tells apart.
  expect(boxes.map(({ center }) => center.toArray().map(Math.round).map(Math.abs))).toEqual([
    [100, 0, 0],
    [0, 50, 0],
  ]);
  expect(warnings).toEqual([
    `importUsd: the layer "parts/missing.usda" is missing: there is no file ${at('parts/missing.usda')}`,
    'importUsd: the layer "parts/other.usda" is missing: it is binary USD, which is not read',
    'importUsd: the layer "https://a/b.usda" is missing: it is not a file path',
  ]);
  // Reading again adds the same warnings to the array, so this has to follow the check of them. A
  // unit of 10 mm makes the volume 6 · 10³ = 6000.
  const [inCentimetres] = importUsd(at('scene.usda'), { units: 'cm' }) as ShapeList<Part>;
  expect(inCentimetres!.volume).toBeCloseTo(6000, 6);
});

test('layers that refer to themselves or to each other end', () => {
  collectWarnings();
  const root = `#usda 1.0
    ( defaultPrim = "A" )
    def "A" ( references = [@a@, @b@] ) { def "Inner" ( references = </A> ) {} }`;
  // Both layers name themselves and each other, and in "a" the inner prim also refers to the prim
  // that holds it.
  const texts: Record<string, string> = { a: root, b: root.replace('</A>', '@a@') };
  const resolve = (asset: string) => [asset, texts[asset]] as const;
  expect(_layers('a', root, resolve).map(({ id }) => id)).toEqual(['a', 'b']);
  // Here the root has the id "stage", so its text is read once more as "a". An error about missing
  // bodies shows that the reading came to an end.
  expect(() => fromUsd(root, { resolve })).toThrow('the USD file holds no BrepArray prims');
});

test('paths of layers count from the layer that names them', () => {
  // Each case holds the naming layer, the path as written in it, and the result. Steps up that
  // have no folder to cancel stay, and backslashes come out as slashes.
  const cases = [
    ['scene/root.usda', '../b.usda', 'b.usda'],
    ['/s/root.usda', './b.usda', '/s/b.usda'],
    ['/s/root.usda', '/t//b.usda', '/t/b.usda'],
    ['root.usda', '../../b.usda', '../../b.usda'],
    ['C:\\s\\root.usda', '..\\b.usda', 'C:/b.usda'],
  ] as const;
  for (const [from, asset, path] of cases) expect(_joined(from, asset)).toBe(path);
});

test('what cannot be read or written is told', () => {
  const box = Box(1, 1, 1);
  const text = toUsd(box, { mesh: false });
  const foreign = '#usda 1.0\ndef BrepArray "Body" { int[] faces = [1, 2] }';
  // The keys are parts of the expected messages, as toThrow looks for a substring. Where a case
  // relies on replace, a text without the searched words would stay intact, be read without an
  // error and so fail the case.
  const cases: Record<string, () => unknown> = {
    'exportUsd writes text USD (.usda, .usd), not .usdc: ': () =>
      exportFile(box, '/nowhere/scene.usdc'),
    'toFile writes text USD (.usda, .usd), not .usdz': () => toFile(box, 'a.usdz'),
    "unknown unit 'ft'; use mm, cm, m, um or inch": () => fromUsd(text, { units: 'ft' as 'mm' }),
    'toUsd: the Part is empty: it has no faces, edges or points to write': () =>
      toUsd(box.cut(Box(2, 2, 2))),
    "fromUsd takes the file's contents: a text or bytes": () => fromUsd(42),
    'exchange bodies with other programs as STEP files': () => fromUsd(foreign),
    'damaged or was cut off': () => fromUsd(text.replace('Curves 12', 'Curves 13')),
    'this is binary USD, which is not read': () => fromUsd('PXR-USDC'),
    'line 2: "}" stands where': () => fromUsd('#usda 1.0\n}'),
  };
  for (const [message, attempt] of Object.entries(cases)) expect(attempt, message).toThrow(message);
});

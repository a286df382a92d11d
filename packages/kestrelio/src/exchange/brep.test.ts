/*
 * Sends bodies through BREP texts and back, comparing volumes, areas, places and types, then
 * checks how damaged texts, unreadable bodies and unsuitable shapes are told. Warnings are
 * collected where their absence or exact number matters.
 */
import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import {
  Box,
  Cylinder,
  fromBrep,
  fromFile,
  Part,
  setWarningHandler,
  Shell,
  ShapeList,
  Sphere,
  tessellate,
  toBrep,
  toFile,
} from '../index.ts';

/**
 * The handler is shared by the whole module, so it is put back when the test ends. The returned
 * array keeps filling as warnings arrive, so it can be asked for before the reading.
 */
function collectWarnings(): string[] {
  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  onTestFinished(() => setWarningHandler(console.warn));
  return warnings;
}

test('solids and sheets come back from a BREP text at their places', () => {
  const warnings = collectWarnings();
  const block = Box(10, 8, 6).cut(Cylinder(2, 20)).translate([0, 0, 50]);
  const hollow = Box(5, 5, 5).cut(Box(1, 1, 1));
  // A bare face, which comes back as a Shell.
  const dome = Sphere(2).faces()[0]!;
  // The capital extension shows that case doesn't matter in choosing the format.
  const read = fromFile(toFile([block, hollow, dome], 'a.brep'), 'b.BREP') as ShapeList<Part>;
  const [first, second, third] = read;
  expect(read).toHaveLength(3);
  expect(first!.volume).toBeCloseTo(block.volume, 6);
  expect(first!.center().z).toBeCloseTo(50, 6);
  // 125 less the cavity of 1: the inner void survives the round trip.
  expect(second!.volume).toBeCloseTo(124, 6);
  expect(third).toBeInstanceOf(Shell);
  // 4πr² with a radius of 2.
  expect(third!.area).toBeCloseTo(16 * Math.PI, 4);
  expect(warnings).toEqual([]);
});

for (const version of [1, 2]) {
  test(`texts of version ${version} are read, with the triangles that they hold`, () => {
    const file = new URL(`fixtures/cylinder-v${version}.brep`, import.meta.url);
    const part = fromBrep(readFileSync(file)) as Part;
    expect(part.volume).toBeCloseTo(20 * Math.PI, 6);
    expect(part.center().x).toBeCloseTo(10, 9);
  });
}

test('a text that was cut off or changed is refused instead of being read for ever', () => {
  const text = toBrep(Cylinder(2, 5));
  // Two texts that end too early, and one with a number inside made far too large.
  for (const piece of [
    text.slice(0, text.length / 3),
    text.slice(0, -8),
    text.replace('+2 0', '+999 0'),
  ]) {
    expect(() => fromBrep(piece)).toThrow(/fromBrep: .*damaged or was cut off/);
  }
  expect(() => fromBrep('solid stl')).toThrow('this is no BREP text');
});

test('what cannot be read is left out and told, or ends the whole', () => {
  const warnings = collectWarnings();
  const text = toBrep([Box(1, 1, 1), Box(2, 2, 2)]);
  // The first edge follows its line at a distance of 0, which is nothing that the kernel has.
  const odd = text.replace(/(Curves \d+\n)1 /, '$19 0\n0 0 1\n1 ');
  // One body is left, so a Part comes back instead of a list. Its volume of 2 × 2 × 2 shows that
  // the first box is the one left out.
  const read = fromBrep(odd) as Part;
  expect(read.volume).toBeCloseTo(8, 9);
  expect(warnings).toEqual([expect.stringMatching(/left out \(strict: true throws\)$/)]);
  expect(() => fromBrep(odd, { strict: true })).toThrow("fromBrep: solid 1 of the file can't be");
});

test('only exact bodies are written', () => {
  // The larger box swallows the smaller, which leaves a named Part without faces.
  const nothing = Box(1, 1, 1)
    .cut(Box(2, 2, 2))
    .named('rest');
  // Each key is the message that its call must throw. `toThrow` looks for a string anywhere in the
  // message, so a key may stop early, as the one about meshes does.
  const cases = {
    'toBrep: a .brep file holds exact bodies, not a Mesh: write meshes with exportStl': () =>
      toBrep(tessellate(Box(1, 1, 1))),
    'toBrep writes parts, sheets and faces, not an Edge: exportStep and exportDxf write curves':
      () => toBrep(Box(1, 1, 1).edges()),
    "toBrep: the Part 'rest' has no faces to write (a Boolean that left nothing?)": () =>
      toBrep(nothing),
    'toBrep: nothing to write': () => toBrep([]),
    "toBrep() got an unexpected option 'ascii'": () =>
      toFile(Box(1, 1, 1), 'a.brep', { ascii: true }),
  };
  for (const [message, attempt] of Object.entries(cases)) expect(attempt).toThrow(message);
});

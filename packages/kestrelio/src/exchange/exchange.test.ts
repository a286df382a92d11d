/*
 * Checks how shapes are gathered, written and read back: the flattening of nested lists, the
 * messages for items that can't be written, the viewing of contents as bytes, and round trips
 * through .smb and .smp. A box, one of its faces and edges, and a mesh of a single triangle are
 * built once and shared by the tests, so a test that needs another state derives a new shape from
 * them. The last test feeds a hand-made record instead of a real body, so that its loose pieces
 * are known exactly.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  Box,
  Cylinder,
  Edge,
  Line,
  load,
  Mesh,
  Part,
  save,
  Shell,
  ShapeList,
  Sphere,
  toSmb,
  toSmp,
  fromSmb,
  fromSmp,
  Vector,
  Wire,
  setWarningHandler,
} from '../index.ts';
import { k } from '../kernel/module.ts';
import { _asBytes } from '../values/files.ts';
import { _items, _notWritable } from './items.ts';
import { _body, _components } from './read-body.ts';

const box = Box(2, 3, 4);
const face = box.faces()[0]!;
const edge = box.edges()[0]!;
const mesh = new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0], [0, 1, 2]);

/**
 * Has to be called inside a running test, because `onTestFinished` ties the removal of the folder
 * to that test, whether it passes or fails.
 */
function inFolder(): (name: string) => string {
  const folder = mkdtempSync(join(tmpdir(), 'kestrelio-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return (name) => join(folder, name);
}

test('lists of shapes are written one after the other, faces as sheets', () => {
  const items = _items([[box, mesh], new Set([face])]);
  expect(items.slice(0, 2)).toEqual([box, mesh]);
  // The face from the Set has become a Shell of the same extent; with `true` as the second
  // argument, as below, it stays a face.
  expect(items[2]).toBeInstanceOf(Shell);
  expect(items[2]!.bbox().diagonal).toBeCloseTo(face.bbox().diagonal);
  expect(_items(face, true)).toEqual([face]);
});

test('a writer says what it takes, and what writes the rest', () => {
  const curves = ': exportStep and exportDxf write curves, and so does save to an .smp file';
  const cases = {
    [_notWritable(edge, 'toStl')]:
      `toStl writes parts, sheets, faces and meshes, not an Edge${curves}`,
    [_notWritable(new Vector(1, 2, 3), 'toBrep')]:
      'toBrep writes parts, sheets and faces, not a Vector: exportStep writes points',
    [_notWritable('box', 'save')]: 'an .smb file holds one body, not a string',
  };
  // The messages told are the computed keys and the wanted ones are the values, so one comparison
  // in insertion order covers the three pairs and shows both texts where one differs.
  expect(Object.keys(cases)).toEqual(Object.values(cases));
  for (const item of ['box', 5, new Vector(1, 2, 3), edge]) {
    expect(() => _items([item], false, 'toStl')).toThrow(TypeError);
  }
});

test('contents of files may be any bytes, which are not copied', () => {
  const numbers = new Uint16Array(10);
  // Element 1 of 16-bit numbers starts at byte 2, and the four elements before 5 take 8 bytes.
  // Writing through the view then changes `numbers`, which a copy would not.
  const view = _asBytes(numbers.subarray(1, 5))!;
  expect([view.byteOffset, view.length]).toEqual([2, 8]);
  view[0] = 7;
  expect(numbers[1]).toBe(7);
  expect(_asBytes(new ArrayBuffer(3))).toHaveLength(3);
  expect(_asBytes('text')).toBeNull();
});

test('one body keeps its exact shape in an .smb file', () => {
  const pathOf = inFolder();
  const bowl = Box(9, 9, 9).cut(Sphere(5));
  for (const ascii of [true, false]) {
    const read = fromSmb(toSmb(bowl, { ascii }));
    expect(read).toBeInstanceOf(Part);
    expect((read as Part).volume).toBeCloseTo(bowl.volume, 9);
    expect(read._h.imported).toBe(true);
  }
  save(face, pathOf('face.smb'));
  expect(load(pathOf('face.smb'))).toBeInstanceOf(Shell);

  const severals = 'an .smb file holds one body; fuse the parts, save them separately';
  expect(() => save([box, bowl], pathOf('a.smb'))).toThrow(severals);
  expect(() => toSmb(mesh)).toThrow('an .smb file holds an exact body, not a Mesh');
  const bytes = toSmb(bowl);
  expect(() => fromSmb(bytes.slice(0, bytes.length / 2))).toThrow(/^fromSmb: .*cut off/);
  expect(() => fromSmb(5)).toThrow('not a number');
});

test('several shapes keep their names, colours and order in an .smp file', () => {
  const pathOf = inFolder();
  const outline = face.outerWire();
  const red = box.named('Lid').colored('#ff0000');
  save([red, [Line([0, 0], [1, 1]), outline], Cylinder(1, 2)], pathOf('a.smp'));
  const shapes = load(pathOf('a.smp')) as ShapeList;
  expect(shapes).toBeInstanceOf(ShapeList);
  // The nested list is flattened in place, so four shapes come back from three entries, and each
  // keeps its own class.
  expect(shapes.map((shape) => shape.constructor)).toEqual([Part, Edge, Wire, Part]);
  expect(shapes[0]).toMatchObject({ name: 'Lid', color: [1, 0, 0] });
  expect((shapes[1] as Edge).end.toArray()).toEqual([1, 1, 0]);
  expect((shapes[2] as Wire).length).toBeCloseTo(outline.length, 9);
  expect(fromSmp(readFileSync(pathOf('a.smp')))).toHaveLength(4);

  // A lone shape is read back as itself, not as a list of one.
  expect(fromSmp(toSmp(outline))).toBeInstanceOf(Wire);
  const folds = [[[0, 0, 0], [0, 0, 1], 2, 0.4]] as const;
  const folded = Part._wrap(box._copyBrep(), { _folds: folds });
  expect((fromSmp(toSmp(folded)) as Part)._folds).toEqual(folds);

  expect(() => toSmp([])).toThrow(new RangeError('toSmp: nothing to write'));
  expect(() => toSmp([mesh])).toThrow('not a Mesh: write meshes with exportStl');
  expect(() => toSmp(edge.vertices())).toThrow('not a Vertex: exportStep writes points');
});

test('what a read body holds beside its faces is told', () => {
  const loop = (edges: number[]) => ({
    outer: true,
    edges: edges.map((index) => [index, true] as const),
    vertex: null,
  });
  const faceIn = (shell: number, edges: number[]) => ({
    uses: [{ shell, same: true, loops: [loop(edges)] }],
    uv_domain: [
      [0, 0],
      [1, 1],
    ] as const,
  });
  // The edges run 0 to 1, 1 to 2 and 2 to 0. The faces use edges 0 and 1, which leaves edge 2 as
  // the wire and vertex 3 as the loose point, and the second face lies in the open shell, so it
  // counts as the sheet.
  const record = {
    vertices: [0, 1, 2, 3].map((x) => [x, 0, 0] as const),
    edges: [0, 1, 2].map((v0) => ({ v0, v1: v0 === 2 ? 0 : v0 + 1, interval: [0, 1] as const })),
    faces: [faceIn(0, [0]), faceIn(1, [1])],
    shells: [{ closed: true }, { closed: false }],
  };
  expect(_components(record, true)).toEqual([
    [
      '1 wire edge (an edge of no face)',
      '1 point (a vertex of no edge)',
      '1 face outside the solid (a sheet)',
    ],
    true,
    true,
  ]);
  expect(_components(record, false)[0]).toHaveLength(2);

  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  // A plain solid has nothing beside its faces, so reading it must not warn.
  expect(_body(k.copy_brep(box._brep), 'Lid', null, 'load')).toBeInstanceOf(Part);
  expect(warnings).toEqual([]);
});

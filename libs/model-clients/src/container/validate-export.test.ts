/*
 * Checks what validation tells of GLB, STL and STEP files, from small inputs that are built in
 * memory. A tetrahedron, whole or damaged, stands for closed, open and unreadable meshes in both
 * mesh formats. Bodies made of unit cubes then test the harder question of whether the parts of
 * one STL file merely touch or are really faulty.
 */
import { TRIANGLES, writeGlb, writeGlbJson, readGlbJson } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { validateExport } from './validate-export.ts';

const corners = [0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1];
/**
 * Each of the six edges belongs to two triangles. Without the first three indices, the edges 0–2,
 * 2–1 and 1–0 are left with one triangle each.
 */
const tetrahedron = [0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3];
const material = {};
const utf8 = (text: string) => new TextEncoder().encode(text);

function glbOf(indices: readonly number[], mode: 1 | 4 = TRIANGLES): Uint8Array {
  const primitive = { mode, positions: new Float32Array(corners), material };
  return writeGlb({
    nodes: [{ name: 'part', primitives: [{ ...primitive, indices: new Uint16Array(indices) }] }],
  });
}

/** The same file with other JSON. */
function changed(glb: Uint8Array, change: (json: any) => void): Uint8Array {
  // Changes go to a copy, so that they can't reach the JSON that was read.
  const json = structuredClone(readGlbJson(glb));
  change(json);
  return writeGlbJson(glb, json);
}

function binaryStl(indices: readonly number[]): Uint8Array {
  const bytes = new Uint8Array(84 + (indices.length / 3) * 50);
  const view = new DataView(bytes.buffer);
  view.setUint32(80, indices.length / 3, true);
  for (const [corner, vertex] of indices.entries()) {
    // Corner 4 is the second one of triangle 1, so it starts at 84 + 50 + 12 + 12 = 158.
    const start = 84 + Math.floor(corner / 3) * 50 + 12 + (corner % 3) * 12;
    for (const axis of [0, 1, 2]) {
      view.setFloat32(start + axis * 4, corners[vertex * 3 + axis]!, true);
    }
  }
  return bytes;
}

/**
 * Just the start word and the vertices, which are all that the reader looks for.
 */
const textStl = (indices: readonly number[]) =>
  utf8(
    `solid part\n${indices.map((at) => `vertex ${corners.slice(at * 3, at * 3 + 3).join(' ')}`).join('\n')}`,
  );

const closed = { meshes: 1, triangles: 4, closed: true };
const open = { meshes: 1, triangles: 3, closed: false, openEdges: 3 };

// A GLB that can't be read still has its unit, which doesn't depend on the meshes, while an
// unreadable STL gives nothing at all. Repeating the triangle 0, 1, 2 gives its three edges a
// third triangle.
test.for<[what: string, name: string, bytes: Uint8Array, validation: object | undefined]>([
  ['a closed GLB', 'a.GLB', glbOf(tetrahedron), { units: 'm', ...closed }],
  ['an open GLB', 'a.glb', glbOf(tetrahedron.slice(3)), { units: 'm', ...open }],
  [
    'a GLB of lines',
    'a.glb',
    glbOf([0, 1], 1),
    { units: 'm', meshes: 0, triangles: 0, closed: false },
  ],
  [
    'a GLB with a triangle that three edges share',
    'a.glb',
    glbOf([...tetrahedron, 0, 1, 2]),
    { units: 'm', meshes: 1, triangles: 5, closed: false, nonManifoldEdges: 3 },
  ],
  [
    'a GLB of strips',
    'a.glb',
    changed(glbOf(tetrahedron), (json) => (json.meshes[0].primitives[0].mode = 5)),
    { units: 'm' },
  ],
  [
    'a GLB whose indices lead nowhere',
    'a.glb',
    changed(
      glbOf(tetrahedron),
      (json) => (json.accessors[json.meshes[0].primitives[0].attributes.POSITION].count = 3),
    ),
    { units: 'm' },
  ],
  ['a GLB that is cut off', 'a.glb', glbOf(tetrahedron).subarray(0, -20), { units: 'm' }],
  ['what is no GLB', 'a.glb', utf8('glTF'), { units: 'm' }],
  ['a closed STL', 'a.stl', binaryStl(tetrahedron), closed],
  ['an open text STL', 'a.stl', textStl(tetrahedron.slice(3)), open],
  ['an STL that is cut off', 'a.stl', binaryStl(tetrahedron).subarray(0, -1), undefined],
  ['a text STL with half a triangle', 'a.stl', textStl([0, 1]), undefined],
  ['a format that nobody reads', 'a.3mf', utf8(''), undefined],
  [
    'a STEP file in inches, with degrees before them',
    'a.stp',
    utf8(
      "#1=(CONVERSION_BASED_UNIT('DEGREE',#2)NAMED_UNIT(#3)PLANE_ANGLE_UNIT());\n#4=( CONVERSION_BASED_UNIT ( 'INCH' , #5 ) LENGTH_UNIT ( ) NAMED_UNIT(#6));\n#5=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));\n#7 = MANIFOLD_SOLID_BREP ('',#8);#9=BREP_WITH_VOIDS('',#8,(#9));",
    ),
    { units: 'in', solids: 2 },
  ],
  [
    'a STEP file in millimetres',
    'a.step',
    utf8('#5=( LENGTH_UNIT ( ) NAMED_UNIT ( * ) SI_UNIT ( .MILLI. , .METRE. ) );'),
    { units: 'mm', solids: 0 },
  ],
  ['a STEP file without units', 'a.step', utf8(''), { solids: 0 }],
])('looks into %s', ([, name, bytes, validation]) => {
  expect(validateExport([{ name, bytes }])).toEqual(validation);
});

test('an export of several STL files is checked as a whole, or not at all', () => {
  const part = { name: 'a.stl', bytes: binaryStl(tetrahedron) };
  // Can be read but has no triangles, so it isn't counted as a mesh and doesn't make the export
  // open.
  const empty = { name: 'c.stl', bytes: binaryStl([]) };
  const notes = { name: 'notes.txt', bytes: utf8('') };
  expect(validateExport([part, { ...part, name: 'b.STL' }, empty, notes])).toEqual({
    meshes: 2,
    triangles: 8,
    closed: true,
  });
  // One STL file that can't be read leaves the whole export without a result.
  expect(validateExport([part, { ...part, bytes: utf8('') }])).toBeUndefined();
  expect(validateExport([])).toBeUndefined();
});

/** The surface of a part that is made of unit cubes. */
function surfaceOf(...cubes: readonly (readonly number[])[]): number[] {
  // Keyed by text such as '1,1,0', since a set compares arrays by identity.
  const isFilled = new Set(cubes.map(String));
  const sides = [0, 1, 2].flatMap((axis) => [0, 1].map((side) => ({ axis, side })));
  return cubes.flatMap((cube) =>
    sides.flatMap(({ axis, side }) => {
      // A side towards another cube of the same part lies inside it and is left out. Side 0 looks
      // at the neighbour one below on the axis, side 1 at the one above.
      if (isFilled.has(String(cube.with(axis, cube[axis]! + 2 * side - 1)))) return [];
      // Keeps the coordinate along the axis at the side's place and moves the other two by 0 or 1.
      // For axis 0, y takes the first offset and z the second.
      const corner = (...across: readonly number[]) =>
        cube.map((at, own) => at + (own === axis ? side : across[(own - axis + 2) % 3]!));
      const [a, b, c, d] = [corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1)];
      // Two triangles that share the diagonal from a to c. Their winding isn't the same way out on
      // every side, which doesn't matter where edges are counted without direction.
      return [a, b, c, a, c, d].flat();
    }),
  );
}

const plate = Array.from({ length: 16 }, (_, cube) => [cube % 4, Math.floor(cube / 4), 0]);
/**
 * The two holes meet in the upright edge at x = 2, y = 2, where the two cubes left around it meet
 * as well. Four triangles of one part share that edge, so it can't pass as two parts touching.
 */
const drilled = plate.filter((cube) => !['1,1,0', '2,2,0'].includes(String(cube)));
/**
 * Its own call, so that the face at x = 4, where it meets the plate, stays in both parts.
 */
const beside = surfaceOf([4, 1, 0]);

// Taking nine numbers off the plate removes one triangle and opens three edges. The shared face
// then counts with its four sides and its diagonal, five edges of four triangles each, because
// touching is only excused where nothing is open.
test.for<[what: string, corners: readonly number[], validation: object]>([
  ['parts that share a face', [...surfaceOf(...plate), ...beside], { closed: true }],
  [
    'parts that touch in an edge',
    [...surfaceOf(...plate), ...surfaceOf([4, 4, 0])],
    { closed: true },
  ],
  [
    'parts of which one is open',
    [...surfaceOf(...plate).slice(9), ...beside],
    { closed: false, openEdges: 3, nonManifoldEdges: 5 },
  ],
  [
    'a part whose holes touch in an edge',
    surfaceOf(...drilled),
    { closed: false, nonManifoldEdges: 1 },
  ],
])('tells of an STL file with %s whether all is closed', ([, corners, validation]) => {
  // Every third number starts a new vertex.
  const bytes = utf8(
    `solid parts ${corners.map((number, at) => (at % 3 ? number : `vertex ${number}`)).join(' ')}`,
  );
  const triangles = corners.length / 9;
  expect(validateExport([{ name: 'a.stl', bytes }])).toEqual({
    meshes: 1,
    triangles,
    ...validation,
  });
});

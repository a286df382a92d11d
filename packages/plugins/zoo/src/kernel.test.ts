/*
 * Runs the KCL kernel on small models that are written inline and checks what comes out: meshes,
 * names, colours, files and messages. Most tests start a kernel with a set of files, evaluate one
 * and then render or export the handle. Those that need control over the context, the file system
 * or the abort signal call the kernel's functions directly with a runtime taken from such a start.
 * Helpers read sizes from GLB and STL, so that expectations can be given in millimetres.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { isClosedTriangleMesh, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { decodeStep, parseStep, readBodyLooks } from '@zorlen/opencascade/step-text';
import { expect, test } from 'vitest';
import { readSolidVolumes } from '../../morphex/src/fixtures/solid-volumes.ts';
import type { ZooNativeHandle } from './handle.ts';
import { zoo } from './index.ts';
import {
  evaluate as evaluateModel,
  initialize,
  isHandleValid,
  onDispose,
  resolve as resolveSources,
} from './kernel.ts';

/**
 * Paths are the keys of the record, and the plugin runs with its default options.
 */
const start = (files: Readonly<Record<string, string | Uint8Array>>) =>
  startKernel<ZooNativeHandle>(zoo(), files);

const plate = `width = 20 // mm
drop = -2
area = width * 10
plate = startSketchOn(XY)
  |> startProfile(at = [0, drop])
  |> line(end = [width, 0])
  |> line(end = [0, 10])
  |> line(end = [-width, 0])
  |> close()
  |> extrude(length = 5)
`;

/** The size of each mesh in a GLB, in millimetres. */
function sizesIn(glb: unknown): number[][] {
  const { meshes = [], accessors = [] } = readGlbJson(glb as Uint8Array);
  return meshes.map(({ primitives }) => {
    // A mesh can have several primitives, so its box is that of all of them. The bounds come from
    // the accessors, without reading any vertex.
    const boxes = primitives.map(({ attributes }) => accessors[attributes['POSITION']!]!);
    return [0, 1, 2].map((axis) => {
      const min = Math.min(...boxes.map((box) => box.min![axis]!));
      const max = Math.max(...boxes.map((box) => box.max![axis]!));
      // From metres to millimetres with three decimals: 0.02 becomes 20000 and then 20. The
      // rounding hides the errors of single precision.
      return Math.round((max - min) * 1e6) / 1000;
    });
  });
}

test('a model is shown with the parameters that a person has changed', async () => {
  const { describe, evaluate, render } = await start({ 'plate.kcl': plate });
  const described = await describe('plate.kcl');
  // The area is missing here because it is computed from the width. A failed description gives
  // false and so fails the comparison, too.
  expect(described.success && described.data.parameters.defaults).toEqual({ width: 20, drop: -2 });
  const asWritten = await render(await evaluate('plate.kcl'));
  // In glTF y points upwards, so the height of 5 comes second and the 10 along the model's y comes
  // last.
  expect(sizesIn(asWritten.content)).toEqual([[20, 5, 10]]);
  // The changed drop moves the plate without resizing it, so only the width differs in the sizes.
  const wider = await render(await evaluate('plate.kcl', { width: 40, drop: -3 }));
  expect(sizesIn(wider.content)).toEqual([[40, 5, 10]]);
});

test('a changed number is read in the unit that the list shows', async () => {
  const { describe, evaluate, render } = await start({
    'plate.kcl': `thickness = 0.5cm\n${plate.replace('length = 5', 'length = thickness')}`,
    'inches.kcl': '@settings(defaultLengthUnit = in)\nheight = 2\ncount = 3\ntilt = 0.1rad',
  });
  const unitsIn = async (file: string) => {
    const described = await describe(file);
    if (!described.success) throw new Error('The file has no parameters.');
    const { defaults = {}, bindings = {} } = described.data.parameters;
    // The bindings are keyed by a path, such as '/width' for width. A parameter without a unit
    // gives undefined.
    return Object.keys(defaults as object).map((name) => bindings[`/${name}`]?.unit);
  };
  // In the order of the file: thickness, width and drop.
  expect(await unitsIn('plate.kcl')).toEqual(['cm', 'mm', undefined]);
  expect(await unitsIn('inches.kcl')).toEqual(['[in_i]', undefined, 'rad']);
  // The bare 0.7 replaces 0.5cm and is read in centimetres, which gives a height of 7 mm. Read in
  // millimetres it would be 0.7.
  const { content } = await render(await evaluate('plate.kcl', { thickness: 0.7 }));
  expect(sizesIn(content)).toEqual([[20, 7, 10]]);
});

test('a round part tells its true size, wherever it stands', async () => {
  const { evaluate, render } = await start({
    'flange.kcl': `startSketchOn(XY) |> circle(center = [20, 0], radius = 45)
      |> extrude(length = 30) |> translate(x = 100)`,
  });
  const { content } = await render(await evaluate('flange.kcl'));
  const { meshes = [] } = readGlbJson(content as Uint8Array);
  const boxes = meshes.flatMap(({ primitives }) =>
    primitives.flatMap(({ extras }) => extras?.['qivExactBounds'] ?? []),
  );
  const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 6));
  // In metres and with y upwards: 20 - 45 and 20 + 45 give -0.025 and 0.065 on x, and the height
  // of 30 gives 0.03 on y. The shift by 100 isn't part of these bounds.
  expect(boxes).toEqual([{ min: near([-0.025, 0, -0.045]), max: near([0.065, 0.03, 0.045]) }]);
});

test('an export is as fine as it is asked to be, and the picture stays as it is', async () => {
  const started = await start({
    'disc.kcl': 'extrude(circle(startSketchOn(XY), center = [0, 0], radius = 45), length = 30)',
  });
  const handle = await started.evaluate('disc.kcl');
  const { content } = await started.render(handle);
  /** How far the sides of the mesh cut into the disc. */
  const depthAt = async (linearTolerance: number) => {
    // The angular tolerance is the same in both exports, so a difference between them comes from
    // the linear one.
    const options = { tessellation: { linearTolerance, angularTolerance: 40 } };
    const { files } = await started.export('glb', handle, { options });
    const { meshes = [], accessors = [] } = readGlbJson(files[0]!.bytes);
    const triangles = meshes[0]!.primitives.map(({ indices }) => accessors[indices!]!.count / 3);
    // The wall has the most triangles: two for each side, where a flat end with as many corners
    // needs two fewer than it has sides. With 44 triangles there are 22 sides, whose middles lie
    // 45 * (1 - cos(π / 22)), about 0.46 mm, inside the circle.
    return 45 * (1 - Math.cos(Math.PI / (Math.max(...triangles) / 2))); // the wall has two for each side
  };
  expect(await depthAt(0.01)).toBeLessThan(0.01);
  expect(await depthAt(0.5)).toBeGreaterThan(0.1);
  // Rendered again after two exports with other tolerances, so an export that left its mesh behind
  // in the scene would show here.
  expect((await started.render(handle)).content).toEqual(content);
});

test('a model has its own colours', async () => {
  // The step can simply be appended, as the plate ends with a line break within its pipeline.
  const model = `${plate}  |> appearance(color = "#ff0000", opacity = 50)`;
  const { evaluate, render } = await start({ 'plate.kcl': model });
  const { content } = await render(await evaluate('plate.kcl'));
  const { materials = [] } = readGlbJson(content as Uint8Array);
  // An opacity of 50 is a percentage and becomes an alpha of 0.5, which takes effect in glTF only
  // with the mode BLEND.
  expect(materials).toContainEqual(
    expect.objectContaining({
      alphaMode: 'BLEND',
      pbrMetallicRoughness: expect.objectContaining({ baseColorFactor: [1, 0, 0, 0.5] }) as unknown,
    }),
  );
});

test.for([
  ['clone(body) |> translate(x = 30)', ['body', 'more']],
  [
    'patternLinear3d(body, instances = 3, distance = 30, axis = X)',
    ['more[0]', 'more[1]', 'more[2]'],
  ],
  [
    'split(body, tools = extrude(circle(startSketchOn(XY), center = [3, 0], radius = 4), length = 9))',
    ['more[0]', 'more[1]'],
  ],
] as const)('what %s makes of a cut body has names of its own', async ([copies, names]) => {
  // The cut takes up the plate, whose name is therefore in none of the lists. A clone leaves the
  // body beside it, whereas a pattern or a split leaves only the numbered parts.
  const model = `${plate}
drill = startSketchOn(XY) |> circle(center = [15, 3], radius = 1) |> extrude(length = 9)
body = subtract(plate, tools = drill)
more = ${copies}`;
  const { evaluate, render } = await start({ 'plate.kcl': model });
  const { content } = await render(await evaluate('plate.kcl'));
  const { nodes = [] } = readGlbJson(content as Uint8Array);
  expect(nodes.map(({ name }) => name)).toEqual(names);
});

test('a model is saved as STEP, STL, GLB and glTF', async () => {
  const { evaluate, export: save } = await start({ 'plate.kcl': plate });
  const handle = await evaluate('plate.kcl');
  const bytesOf = async (format: string, options = {}) => {
    const { files } = await save(format, handle, { options });
    return files[0]!.bytes;
  };
  const textOf = async (format: string) => new TextDecoder().decode(await bytesOf(format));

  expect(sizesIn(await bytesOf('glb'))).toEqual([[20, 5, 10]]);
  // That the text can be parsed shows that glTF is saved as JSON, although the engine writes the
  // binary form.
  expect(JSON.parse(await textOf('gltf'))).toMatchObject({ meshes: [expect.anything()] });
  const step = await textOf('step');
  expect(step).toContain('MANIFOLD_SOLID_BREP');
  expect(step).toContain('SI_UNIT(.MILLI.,.METRE.)');

  const facets = readStl(await bytesOf('stl'));
  expect(isClosedTriangleMesh([facets])).toBe(true);
  // Saved in millimetres with z upwards: y begins at the drop of -2 and ends at 8, and z at the
  // height of 5.
  expect(highest(facets)).toEqual([20, 8, 5]);
  const upright = readStl(await bytesOf('stl', { coordinateSystem: 'y-up' }));
  // With y upwards the height moves to y. The model's y is turned round to become z, so its lowest
  // value of -2 is now the highest, 2.
  expect(highest(upright)).toEqual([20, 5, 2]);
});

test('parts have the same names and colours in a picture and in a STEP file', async () => {
  const round = (x: number, height: number) =>
    `startSketchOn(XY) |> circle(center = [${x}, 0], radius = 4) |> extrude(length = ${height})`;
  // The same bytes are imported under two paths and names below, so the two bodies have to be told
  // apart by their variables.
  const bolt = await readFile(new URL('../../brep/src/fixtures/plate.step', import.meta.url));
  const started = await start({
    'main.kcl': `import "flange.kcl" as ring
      import "feet/main.kcl"
      import "bolt.step" as bolt
      import "bolt2.step" as spare
      hidden = ${round(0, 90)}
      hide(hidden)
      ring |> translate(x = 100) |> patternLinear3d(instances = 2, distance = 20, axis = [0, 1, 0])
      feet
      bolt
      screw = spare |> translate(z = 50)
      housing = ${round(0, 5)} |> appearance(color = "#4682b4", opacity = 50)
      lid = clone(housing) |> translate(z = 9) |> appearance(color = "#4682b4", opacity = 50)
      pins = ${round(0, 7)} |> patternLinear3d(instances = 2, distance = 9, axis = [0, 1, 0])
      ${round(0, 20)}`,
    'flange.kcl': `${round(20, 2)} |> appearance(color = "#ff8800")`,
    'feet/main.kcl': `sole = ${round(40, 1)}\n${round(60, 3)}`,
    'bolt.step': bolt,
    'bolt2.step': bolt,
  });
  const handle = await started.evaluate('main.kcl');
  const { content } = await started.render(handle, { content: { includeTopology: true } });
  const { nodes = [] } = readGlbJson(content as Uint8Array);
  // These are further places of a shape that is already there. They count as parts of their own in
  // the picture, but share their product in the STEP file.
  const copies = ['ring 2', 'pins[1]'];
  const imported = ['bolt', 'screw', 'ring', 'feet', 'feet 2'];
  // The hidden solid isn't among the names. The last solid has no variable, so it gets a number
  // instead.
  const names = [...imported, 'housing', 'lid', 'pins[0]', 'Shape 11', ...copies];
  // Both sides are sorted, as the order of the nodes doesn't matter here.
  expect(nodes.map(({ name }) => name).toSorted()).toEqual(names.toSorted());

  const { files } = await started.export('step', handle);
  const looks = readBodyLooks(parseStep(decodeStep(files[0]!.bytes)));
  const told = looks.map(({ parts: [part], faces: [face] }) => {
    // Shares from 0 to 1 become whole numbers up to 255, so #4682b4 reads as '70 130 180'. A face
    // without a colour stays undefined.
    const color = face!.color?.map((share) => Math.round(share * 255)).join(' ');
    return [part!.occurrenceName, color, face!.opacity] as const;
  });
  expect(told.toSorted()).toEqual(
    names
      .map((name) => {
        // The clone has to keep a colour and an opacity of its own. Both are set again on it,
        // after it was moved.
        if (name === 'housing' || name === 'lid') return [name, '70 130 180', 0.5];
        return [name, name.startsWith('ring') ? '255 136 0' : undefined, 1];
      })
      .toSorted(),
  );
  // FreeCAD shows the names of shapes, and not those of their places.
  const shapes = decodeStep(files[0]!.bytes).matchAll(/\bPRODUCT\('(.*?)'/g);
  // The lid is in this list although it is a clone: unlike the copies of a pattern it has a
  // product of its own.
  const ofShapes = ['assembly', ...names.filter((name) => !copies.includes(name))];
  expect(Array.from(shapes, ([, name]) => name).toSorted()).toEqual(ofShapes.toSorted());
});

test('a hollow part keeps its round corners in a STEP file', async () => {
  const { evaluate, export: save } = await start({
    'cup.kcl': `body = startSketchOn(XY)
      |> circle(center = [0, 0], radius = 6, tag = $rim)
      |> extrude(length = 30, tagStart = $bottom)
      |> fillet(radius = 3, tags = [getCommonEdge(faces = [rim, bottom])])
      |> shell(faces = [END], thickness = 1)`,
  });
  const { files } = await save('step', await evaluate('cup.kcl'));
  // The outside has a radius of 6 and a corner of 3, the inside a radius of 5, a corner of 2 and a
  // depth of 29. With sharp corners it would be π * (36 * 30 - 25 * 29), about 1115.27, so a lost
  // rounding shows clearly.
  expect(await readSolidVolumes(files[0]!)).toEqual([expect.closeTo(1075.143)]);
});

// Columns count from 1 in characters, and the end is exclusive: "ü" in quotes begins at 5 and ends
// at 8, though it takes four bytes. For a forgotten argument the place is the call, and for a
// mistake inside a function it is the line in the function's own file.
test.for<[name: string, files: Readonly<Record<string, string>>, location: object]>([
  ['a missing operand', { 'main.kcl': '\n\nx = 3 +\n' }, { startLineNumber: 3 }],
  ['an unknown letter', { 'main.kcl': '\nx = §\n' }, { startLineNumber: 2, startColumn: 5 }],
  [
    'a wrong type below blank lines and letters of several bytes',
    { 'main.kcl': '\n\n// äöü 🙂\nx = "ü" + 1\n' },
    { fileName: 'main.kcl', startLineNumber: 4, startColumn: 5, endColumn: 8 },
  ],
  [
    'a mistake in a function of another file',
    {
      'main.kcl': 'import sum from "lib.kcl"\n\nx = sum(1)\n',
      'lib.kcl': '// ü\nexport fn sum(@x) {\n  return x + "a"\n}\n',
    },
    { fileName: 'lib.kcl', startLineNumber: 3 },
  ],
  [
    'a forgotten argument',
    { 'main.kcl': 'fn sum(@x, y) {\n  return x + y\n}\na = sum(1)\n' },
    { startLineNumber: 4, startColumn: 5 },
  ],
  [
    'a forgotten argument of a function of another file',
    {
      'main.kcl': 'import sum from "lib.kcl"\n\na = sum(y = 1)\n',
      'lib.kcl': 'export fn sum(@x, y) {\n  return x + y\n}\n',
    },
    { fileName: 'main.kcl', startLineNumber: 3 },
  ],
  [
    'a fillet that is too large',
    {
      'main.kcl':
        plate.replace('[width, 0])', '[width, 0], tag = $front)') +
        '|> fillet(radius = 50, tags = [front])',
    },
    { fileName: 'main.kcl', startLineNumber: 11 },
  ],
])('%s is marked where it stands', async ([, files, location]) => {
  const { evaluate } = await start(files);
  // The list has to have exactly one issue, while a location is compared only in the fields that a
  // case gives.
  await expect(evaluate('main.kcl')).rejects.toMatchObject({
    issues: [{ severity: 'error', location }],
  });
});

test.for<[name: string, files: Readonly<Record<string, string>>, message: string, place: object]>([
  [
    'a "(" that nothing closes',
    { 'main.kcl': `${plate.replace('[width, 0])', '[width, 0]')}// (\nb = "("\n` },
    'This "(" isn\'t closed. Write the missing ")".',
    { startLineNumber: 6, startColumn: 10 },
  ],
  [
    'a "[" within brackets that are closed',
    { 'main.kcl': 'a = max(1, 2)\nb = max([1, 2)\n' },
    'This "[" isn\'t closed. Write the missing "]".',
    { startLineNumber: 2, startColumn: 9 },
  ],
  [
    'one in an imported file',
    { 'main.kcl': 'import a from "lib.kcl"\nb = a\n', 'lib.kcl': 'export a = max(3, 4\n' },
    'This "(" isn\'t closed. Write the missing ")".',
    { fileName: 'lib.kcl', startLineNumber: 1, startColumn: 15 },
  ],
  [
    'a bracket too many',
    { 'main.kcl': 'a = max(1, 2))\n' },
    'Unexpected token: )',
    { startLineNumber: 1, startColumn: 14 },
  ],
])('%s is told at its own place', async ([, files, message, location]) => {
  const { describe, evaluate } = await start(files);
  const told = { issues: [{ message, location }] };
  // Describing returns the issue while evaluating throws it, so both ways are checked for the same
  // words and place.
  expect(await describe('main.kcl')).toMatchObject(told);
  await expect(evaluate('main.kcl')).rejects.toMatchObject(told);
});

// The last column tells whether a hint is due. In the last three cases the steps fail for other
// reasons, even where an argument such as % stands without a name.
test.for([
  ['line(end = [0, 10])', 'line([0, 10])', true],
  ['extrude(length = 5)', 'extrude(5)', true],
  ['extrude(length = 5)', 'extrude(length = 5) |> xLine(%, length = 1)', false],
  ['extrude(length = 5)', 'extrude(length = 5)\n  |> close()', false],
  ['extrude(length = 5)', 'extrude(length = 5)\n  |> extrude(\n    length = 5,\n  )', false],
] as const)('a missing name is told, in place of %s: %s', async ([right, wrong, isTold]) => {
  const { evaluate } = await start({ 'main.kcl': plate.replace(right, wrong) });
  // The [^]* also matches line breaks, so the hint may be followed by more text as long as the
  // whole ends in a full stop or a bracket.
  const hint = expect.stringMatching(/^Is the name of this argument missing[^]*[.)]$/);
  await expect(evaluate('main.kcl')).rejects.toMatchObject({
    issues: [{ message: isTold ? hint : expect.not.stringContaining('Is the name') }],
  });
});

test('what is wrong above the first statement is told once, also after another model', async () => {
  const wrong = `@warnings(deny = unknownAttribute)\n@colour(is = red)\n${plate}`;
  const { evaluate } = await start({ 'plate.kcl': plate, 'wrong.kcl': wrong });
  // Evaluated in the same kernel before, so that anything kept from it would show up as a second
  // issue.
  await evaluate('plate.kcl');
  await expect(evaluate('wrong.kcl')).rejects.toMatchObject({
    issues: [{ message: 'Unknown annotation', location: { startLineNumber: 2 } }],
  });
});

test('where edges of a model for KCL 1.0 are missed, its other names are told', async () => {
  const { evaluate } = await start({
    'main.kcl': `@settings(kclVersion = 1.0)
      ${plate.replace('[width, 0])', '[width, 0], tag = $front)')} |> fillet(radius = 50, tags = [front])`,
  });
  await expect(evaluate('main.kcl')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining('written for KCL 1.0') }],
  });
});

test('whoever sketches on one of several copies learns which of them is changed', async () => {
  const copies = `${plate}\ncopies = patternLinear3d(plate, instances = 2, distance = 30, axis = X)\n`;
  const sketchOn = (body: string) =>
    `startSketchOn(${body}, face = END) |> circle(center = [5, 0], radius = 1)`;
  const { warningsOf } = await start({
    'copies.kcl': copies + sketchOn('copies[1]'),
    'clone.kcl': `${copies}other = clone(plate)\n${sketchOn('other')}`,
  });
  expect(await warningsOf('copies.kcl')).toMatchObject([
    {
      severity: 'warning',
      message: expect.stringContaining('first of them') as unknown,
      location: { startLineNumber: 13 },
    },
  ]);
  // Here the pattern exists as well, but the sketch is on a clone, which is a single body and
  // leaves nothing to confuse.
  expect(await warningsOf('clone.kcl')).toBeUndefined();
});

test('an empty file is an empty scene, of which there is no solid to save', async () => {
  const {
    evaluate,
    render,
    export: save,
  } = await start({ 'empty.kcl': ' \n', 'text.kcl': 'a = 1' });
  // One file has nothing but blanks, the other a statement that makes no solid. Rendering gives an
  // empty scene for both, while STEP has no way to save one and fails.
  for (const file of ['empty.kcl', 'text.kcl']) {
    const handle = await evaluate(file);
    expect(sizesIn((await render(handle)).content)).toEqual([]);
    await expect(save('step', handle)).rejects.toThrow('No geometry available');
  }
});

test('a model without solids says what is missing, but not a file for other models', async () => {
  const circle = 'circle(startSketchOn(XY), center = [0, 0], radius = 4)';
  const { evaluate, render } = await start({
    'sketch.kcl': circle,
    'begun.kcl': '@settings(defaultLengthUnit = mm)\nwidth = 40\n',
    'disc.kcl': `extrude(${circle}, length = 1)`,
    'sizes.kcl': 'export width = 40',
    'shapes.kcl': `export fn disc(@height) {\n  return extrude(${circle}, length = height)\n}`,
  });
  // The warning comes with the rendering, so evaluating alone wouldn't show it.
  const issuesOf = async (file: string) => (await render(await evaluate(file))).issues;
  for (const file of ['sketch.kcl', 'begun.kcl']) {
    expect(await issuesOf(file)).toMatchObject([
      { severity: 'warning', message: expect.stringContaining('no shapes yet') as unknown },
    ]);
  }
  // The disc has a solid. The other two have none, but they export something, which marks them as
  // files for other models.
  for (const file of ['disc.kcl', 'sizes.kcl', 'shapes.kcl']) {
    expect(await issuesOf(file)).toEqual([]);
  }
});

test('a model is built again when another one was built since', async () => {
  const { runtime } = await start({ 'plate.kcl': plate, 'other.kcl': plate });
  const context = initialize({}, runtime);
  // Both builds share one context, as the validity of a handle depends on what was evaluated in it
  // last.
  const build = async (entryPath: string) =>
    (await evaluateModel({ entryPath, parameters: {} }, runtime, context)).handle;
  const handle = await build('plate.kcl');
  expect(isHandleValid({ handle }, runtime, context)).toBe(true);
  const other = await build('other.kcl');
  // The files have the same content, so it is the later evaluation and not a difference in
  // geometry that makes the first handle invalid.
  expect(isHandleValid({ handle }, runtime, context)).toBe(false);
  expect(isHandleValid({ handle: other }, runtime, context)).toBe(true);
});

test('each build of a model has what its files say by then, and nothing of the builds before', async () => {
  let length = 2;
  const { runtime } = await start({
    'main.kcl': `@settings(defaultLengthUnit = cm)\nimport length from "side.kcl"\n${plate}
      extrude(startSketchOn(XY) |> circle(center = [9, 9], radius = 1), length = length)`,
  });
  const filesystem = {
    ...runtime.filesystem,
    // The side file isn't among those that the kernel was started with; it exists only in the
    // readFile below.
    exists: async () => true,
    readFile: (async (path: string, encoding: 'utf8') =>
      path === 'side.kcl'
        ? new TextEncoder().encode(`export length = ${length}`)
        : runtime.filesystem.readFile(path, encoding)) as typeof runtime.filesystem.readFile,
  };
  // The changing file system goes into the context, since the library reads imports through that
  // and not through the runtime of a single evaluation.
  const context = initialize({}, { ...runtime, filesystem });
  for (; length < 5; length += 1) {
    await evaluateModel({ entryPath: 'main.kcl', parameters: {} }, runtime, context);
    const [file] = await context.kclUtils.exportFromMemory({ type: 'gltf', storage: 'binary' });
    // The main file counts in centimetres, so the plate is 200 by 100 by 50 mm. The imported
    // length keeps the millimetres of its own file: 2, 3 and 4 in turn. A solid left from an
    // earlier round would add a row.
    expect(sizesIn(file!.contents)).toEqual([
      [200, 50, 100],
      [20, length, 20],
    ]);
  }
});

test('a model that was stopped leaves nothing to the next one', async () => {
  const kernel = await start({
    'slow.kcl': `import side from "side.kcl"\n${plate}`,
    'side.kcl': 'export side = 3',
    'plate.kcl': plate,
  });
  const controller = new AbortController();
  const { filesystem } = kernel.runtime;
  const runtime = {
    ...kernel.runtime,
    signal: controller.signal,
    filesystem: {
      ...filesystem,
      // The library reads imports when the model runs already.
      readFile: ((path: string, encoding: 'utf8') => {
        // Aborting at this read stops the model in the middle of its run and not before it begins.
        if (path === 'side.kcl') controller.abort();
        return filesystem.readFile(path, encoding);
      }) as typeof filesystem.readFile,
    },
  };
  const context = initialize({}, runtime);
  const stopped = evaluateModel({ entryPath: 'slow.kcl', parameters: {} }, runtime, context);
  await expect(stopped).rejects.toThrow();
  const request = { entryPath: 'plate.kcl', parameters: {} };
  // The same context again, but with the runtime whose signal isn't aborted. The single plate
  // below shows that nothing of the stopped model remained.
  await evaluateModel(request, kernel.runtime, context);
  const [file] = await context.kclUtils.exportFromMemory({ type: 'gltf', storage: 'binary' });
  expect(sizesIn(file!.contents)).toEqual([[20, 5, 10]]);
});

test('a geometry engine that failed to start is started again for the next model', async () => {
  const { runtime } = await start({ 'plate.kcl': plate });
  let failures = 1;
  const realm: typeof runtime.realm = {
    hold(request) {
      // The first call brings the count to 0 and is rejected; the second brings it to -1 and
      // reaches the real realm.
      failures -= 1;
      return failures < 0 ? runtime.realm.hold(request) : Promise.reject(new Error('No memory.'));
    },
  };
  const context = initialize({}, { ...runtime, realm });
  const build = () => evaluateModel({ entryPath: 'plate.kcl', parameters: {} }, runtime, context);
  await expect(build()).rejects.toThrow('No memory.');
  // Succeeds only if the failed attempt wasn't kept in the context, which both builds share.
  expect((await build()).handle.hasGeometry).toBe(true);
  await onDispose(context);
});

test('a model is built anew when any file that it imports has changed', async () => {
  const { runtime } = await start({
    'main.kcl':
      'import a from "parts/main.kcl"\nimport "missing.kcl"\nimport "bolt.step" as bolt\n',
    'parts/main.kcl': 'import * from "b.kcl"\nexport a = 1\n',
    'parts/b.kcl': 'import a from "main.kcl"\n',
    'bolt.step': '',
  });
  // The two files in parts import each other, so the search has to end there and list each of them
  // once. The empty bolt.step counts as found, as it only has to exist. The missing file is
  // reported apart from the others.
  const sources = await resolveSources({ entryPath: 'main.kcl' }, runtime, initialize({}, runtime));
  expect(sources).toEqual({
    resolved: ['main.kcl', 'parts/main.kcl', 'parts/b.kcl', 'bolt.step'],
    unresolved: ['missing.kcl'],
    holdsWhileUnchanged: true,
  });
});

/** Three vertices for each facet. */
function readStl(bytes: Uint8Array): MeshPart {
  // The bytes may be a section of a larger buffer, so the view has to begin at their offset.
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  // A binary STL has a header of 80 bytes, the number of facets and then 50 bytes for each facet.
  // Of these the first 12 are the normal, which is skipped, and the last two follow the nine
  // coordinates. Number 10 is the second coordinate of the second facet, at 84 + 50 + 12 + 4 =
  // 150.
  const positions = Array.from({ length: view.getUint32(80, true) * 9 }, (_, at) =>
    view.getFloat32(84 + Math.floor(at / 9) * 50 + 12 + (at % 9) * 4, true),
  );
  return { positions: Float32Array.from(positions) };
}

/** The largest coordinate on each axis. */
function highest({ positions }: MeshPart): number[] {
  const coordinates = Array.from(positions);
  // The coordinates lie in one row as x, y, z, so the remainder by 3 tells the axis.
  return [0, 1, 2].map((axis) => Math.max(...coordinates.filter((_, at) => at % 3 === axis)));
}

type MeshPart = Parameters<typeof isClosedTriangleMesh>[0][number];

test("a fault inside the language's library is told with its reason", async () => {
  // The direction mixes a plain number with an angle, which the library doesn't expect at this
  // point and fails at.
  const model = `@settings(kclVersion = 2.0)
    profile = sketch(on = XY) { circle1 = circle(center = [10mm, 0mm], start = [11mm, 0mm]) }
    axis = { direction = [0, 1rad], origin = [1mm, 0mm] }
    body = revolve(region(segments = [profile.circle1]), axis = axis)`;
  // The fault arrives as an uncaught exception and not as a rejected promise, so a process of its
  // own catches and prints it. The model is written in as JSON, which makes it a valid string
  // literal.
  const script = `
    import { startKernel } from '@zorlen/module-vm/testing';
    import { zoo } from './index.ts';
    process.on('uncaughtException', ({ message }) => {
      console.log(message);
      process.exit();
    });
    const { evaluate } = await startKernel(zoo(), { 'a.kcl': ${JSON.stringify(model)} });
    await evaluate('a.kcl');`;
  // It ends the process.
  const { stdout } = await promisify(execFile)(
    process.execPath,
    ['--input-type=module', '--eval', script],
    { cwd: import.meta.dirname },
  );
  expect(stdout).toBe(
    "KCL's library failed at this model (expected length, found Known(Angle(Radians)))\n",
  );
});

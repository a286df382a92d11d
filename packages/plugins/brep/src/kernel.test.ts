/*
 * Opens CAD files through the plugin's kernel and checks what it renders, exports or reports. Many
 * inputs are fixtures whose text is edited just before, which gives damaged or recoloured variants
 * without further files. The entity numbers in such edits belong to the fixture, so a fixture that
 * is written anew needs new numbers here. Expected boxes are in glTF's axes, where Y points up: a
 * point (x, y, z) of the CAD file is found at (x, z, -y), and in metres.
 */
import { readFileSync } from 'node:fs';
import { getBounds } from '@gltf-transform/core';
import {
  linearToSrgb,
  readCadTopology,
  readGlbChunks,
  readGlbJson,
  type CadTopologyComponent,
} from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { startKernel } from '@zorlen/module-vm/testing';
import { builtInOcctBuild, initOcct, writeStep } from '@zorlen/opencascade';
import { decodeStep, parseStep, readBodyLooks } from '@zorlen/opencascade/step-text';
import { expect, test } from 'vitest';
import { readSolidVolumes } from '../../morphex/src/fixtures/solid-volumes.ts';
import { brep } from './index.ts';

/**
 * Names are resolved from the fixtures beside this file, but may climb out of them, as those under
 * `others` do.
 */
const fixture = (name: string) =>
  new Uint8Array(readFileSync(new URL(`fixtures/${name}`, import.meta.url)));

/**
 * Starts a new kernel for one file, so tests share no state. It rejects if the file can't be
 * opened, which the tests of damaged files wait for.
 */
async function openModel(name: string, content: Uint8Array<ArrayBuffer>) {
  const kernel = await startKernel(brep(), { [name]: content });
  return { kernel, handle: await kernel.evaluate(name) };
}

async function boundsOf(glb: unknown): Promise<readonly number[]> {
  const document = await readGltfDocument(glb as Uint8Array);
  const { min, max } = getBounds(document.getRoot().listScenes()[0]!);
  // From metres to millimetres, rounded to thousandths: 0.05 becomes 50000, then 50. Adding 0
  // turns -0 into 0, which `toEqual` would tell apart.
  return [...min, ...max].map((end) => Math.round(end * 1e6) / 1000 + 0);
}

const everything = { includeEdges: true, includeTopology: true };

// The three formats are held to the same numbers, so a reader that loses a face or mistakes the
// unit stands out.
test.for(['plate.step', 'plate.igs', 'plate.brep'])(
  '%s opens whole and in its size',
  async (name) => {
    const { kernel, handle } = await openModel(name, fixture(name));
    const { content } = await kernel.render(handle, { content: everything });
    // The plate is 50 by 20 by 5 mm. Its 20 mm along the CAD file's Y axis run from 0 to -20 along
    // Z here.
    expect(await boundsOf(content)).toEqual([0, 0, -20, 50, 5, 0]);
    const topology = readCadTopology(readGlbChunks(content as Uint8Array)!);
    const [plate] = topology!['components'] as readonly CadTopologyComponent[];
    expect([plate!.faceGroups!.length, plate!.edgeGroups!.length]).toEqual([7, 14]);
    expect(readGlbJson(content as Uint8Array).materials![0]!.doubleSided).toBe(false); // as closed ones are
  },
);

test.for(['step', 'brep'])(
  'a round part of a %s file tells its true size, wherever it stands',
  async (format) => {
    const ignore = () => undefined;
    const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });
    // The axis stands away from the origin, so bounds that forget the place of the part would
    // fail.
    const upright = new oc.gp_Ax2(new oc.gp_Pnt(100, 20, 0), new oc.gp_Dir(0, 0, 1));
    const disc = new oc.BRepPrimAPI_MakeCylinder(upright, 45, 30).Shape();
    const bytes =
      format === 'brep'
        ? new TextEncoder().encode(oc.BRepToolsWrapper.Write(disc))
        : writeStep([{ name: 'disc', shape: disc }], { openCascade: oc });
    const { kernel, handle } = await openModel(`disc.${format}`, new Uint8Array(bytes));
    const { content } = await kernel.render(handle, { content: everything });
    const [surface] = readGlbJson(content as Uint8Array).meshes![0]!.primitives;
    const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 6));
    // With radius 45 around (100, 20), X runs from 55 to 145 and Y from -25 to 65. Y is negated
    // into Z, which gives -65 to 25, and the height of 30 becomes Y. In metres these are the
    // numbers below. Corners of a mesh may fall short of a circle, so six decimals ask for the
    // bounds of the surface itself.
    const box = { min: near([0.055, 0, -0.065]), max: near([0.145, 0.03, 0.025]) };
    expect(surface!.extras!['qivExactBounds']).toEqual(box);
  },
);

test('a BREP file that has only the meshes of its round faces is shown', async () => {
  const ignore = () => undefined;
  const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });
  const disc = new oc.BRepPrimAPI_MakeCylinder(45, 30).Shape();
  // Has to run before the shape is written: the mesh is stored in the shape, and is all that the
  // edits below leave of its round faces.
  using mesher = new oc.BRepMesh_IncrementalMesh(disc, 1, false, 0.5, false);
  expect(mesher.IsDone()).toBe(true);
  // The lazy match ends at the first line that is just `0`, so each edge is edited by itself. The
  // second replacement sets the number by which a face refers to its surface to 0.
  const text = oc.BRepToolsWrapper.Write(disc)
    .replaceAll(/^Ed\n[^]*?^0\n/gm, (edge) => edge.replaceAll(/^[1-4] .*\n/gm, '')) // its curves
    .replaceAll(/(?<=^Fa\n\d +\S+ )\d+/gm, '0'); // the surface
  const { kernel, handle } = await openModel('disc.brep', new TextEncoder().encode(text));
  const { content } = await kernel.render(handle);
  // Picks the lowest Y, the highest X and the highest Y. The other three ends depend on where the
  // corners of the mesh fall on the circle, while X = 45 is where the circle starts, and so has a
  // corner.
  const [, low, , right, high] = await boundsOf(content);
  expect([low, right, high]).toEqual([0, 45, 30]);
});

test('an assembly has its parts in their places, under their names', async () => {
  const { kernel, handle } = await openModel('parts.step', fixture('parts.step'));
  const { content } = await kernel.render(handle);
  expect(readGlbJson(content as Uint8Array).nodes?.map(({ name }) => name)).toEqual(['Lid', 'Pin']);
  expect(await boundsOf(content)).toEqual([0, 0, -10, 21, 30, 0]);
});

test('parts within nested assemblies have the names, colours and places that other programs read', async () => {
  // Gives a row of name, colour and box for each node. Boxes are taken in the scene and not in the
  // part, so they show wrong placements too.
  const partsOf = async (glb: unknown) => {
    const document = await readGltfDocument(glb as Uint8Array);
    return document
      .getRoot()
      .listNodes()
      .map((node) => {
        const [surface] = node.getMesh()!.listPrimitives();
        // Materials hold linear colours. They are turned back to sRGB, so the table can use the
        // values that STEP files are written in.
        const color = surface!.getMaterial()!.getBaseColorFactor().slice(0, 3).map(linearToSrgb);
        const { min, max } = getBounds(node);
        const box = [...min, ...max].map((end) => Math.round(end * 1000) + 0);
        return [node.getName(), color.map((part) => part.toFixed(1)).join(' '), box.join(' ')];
      });
  };
  const pad = 'pad of a foot that stands on carpets, and hardly leaves a mark on them';
  const [red, blue, none] = ['1.0 0.0 0.0', '0.0 0.5 1.0', '0.9 0.9 0.9'];
  // The last three rows are the first three again, 20 mm further along X. Numbers are counted by
  // name and not by shape: the pads of 8 mm and of 3 mm share a name, so they run up to 4, while
  // the posts only reach 2.
  const table = [
    [pad, red, '0 0 -8 8 1 0'],
    [`${pad} 2`, none, '0 5 -3 3 6 0'],
    ['post', blue, '0 1 -2 2 5 0'],
    [`${pad} 3`, red, '20 0 -8 28 1 0'],
    [`${pad} 4`, none, '20 5 -3 23 6 0'],
    ['post 2', blue, '20 1 -2 22 5 0'],
  ];
  const { kernel, handle } = await openModel('table.step', fixture('table.step'));
  expect(await partsOf((await kernel.render(handle)).content)).toEqual(table);
  // The export has to agree with the view in names, colours and places.
  const { files } = await kernel.export('glb', handle);
  expect(await partsOf(files[0]!.bytes)).toEqual(table);

  // Copies keep their own colour where their product has another one.
  const redPosts = decodeStep(fixture('table.step'))
    .replace("'',(#554)", "'',(#554,#900)")
    .replace('#554 =', "#900=STYLED_ITEM('',(#555),#383);$&");
  const colored = await openModel('table.step', new TextEncoder().encode(redPosts));
  expect(await partsOf((await colored.kernel.render(colored.handle)).content)).toEqual(table);

  // 'NONE' is no usable name, so the posts, at 2 and 5 in the table, take the next one that is
  // told, and are numbered under it.
  const nameless = decodeStep(fixture('table.step')).replaceAll("'post'", "'NONE'");
  const other = await openModel('table.step', new TextEncoder().encode(nameless));
  const names = (await partsOf((await other.kernel.render(other.handle)).content)).map(
    ([one]) => one,
  );
  expect([names[2], names[5]]).toEqual(['foot', 'foot 2']);
});

test('a part of an assembly keeps the colours of single faces beside its own', async () => {
  // Writes the chain from a styled item to its colour. It takes eight numbers, from `id` to `id +
  // 7`, so two chains need starts at least 8 apart, such as 9000 and 9010.
  const styled = (item: number, color: string, id: number) => `
    #${id}=STYLED_ITEM('',(#${id + 1}),#${item});
    #${id + 1}=PRESENTATION_STYLE_ASSIGNMENT((#${id + 2}));
    #${id + 2}=SURFACE_STYLE_USAGE(.BOTH.,#${id + 3});
    #${id + 3}=SURFACE_SIDE_STYLE('',(#${id + 4}));
    #${id + 4}=SURFACE_STYLE_FILL_AREA(#${id + 5});
    #${id + 5}=FILL_AREA_STYLE('',(#${id + 6}));
    #${id + 6}=FILL_AREA_STYLE_COLOUR('',#${id + 7});
    #${id + 7}=DRAUGHTING_PRE_DEFINED_COLOUR('${color}');`;
  // Numbers of instances in parts.step. The solid is styled red and one of its faces blue, so the
  // face has to win over the solid that it belongs to.
  const [lid, itsFirstFace, context] = [37, 39, 23];
  const styles = `${styled(lid, 'red', 9000)}${styled(itsFirstFace, 'blue', 9010)}
    #9020=MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',(#9000,#9010),#${context});`;
  // The header ends with ENDSEC, too. Asking for END-ISO behind it finds the end of the data, and
  // `$&` puts the matched text back after the styles.
  const text = decodeStep(fixture('parts.step')).replace(/ENDSEC;\s*END-ISO/, `${styles}\n$&`);
  const { kernel, handle } = await openModel('parts.step', new TextEncoder().encode(text));
  const document = await readGltfDocument((await kernel.render(handle)).content as Uint8Array);
  const [surface] = document.getRoot().listMeshes()[0]!.listPrimitives();
  const colors = surface!.getAttribute('COLOR_0')!;
  // A colour for each corner, without its opacity. Red and blue consist of zeros and ones, which
  // are the same in linear values as in sRGB, so nothing is converted.
  const found = Array.from({ length: colors.getCount() }, (_, at) =>
    colors.getElement(at, []).slice(0, 3).map(Math.round).join(' '),
  );
  expect(new Set(found)).toEqual(new Set(['0 0 1', '1 0 0']));
});

test('two blocks in one shell are two parts, each in its colour', async () => {
  const blocks = [
    ['blue', [39, 159, 259, 306, 353, 360]],
    ['red', [388, 508, 608, 655, 702, 709]],
  ] as const;
  // The faces of the first block as the file lists them, which makes this the text to look for.
  // `both` takes its place, so one shell holds all twelve faces.
  const [shell] = blocks.map(([, faces]) => faces.map((face) => `#${face}`).join());
  const both = blocks.flatMap(([, faces]) => faces.map((face) => `#${face}`)).join();
  const styles = blocks.map(([color, faces], index) => {
    // The blocks start at 9000 and 9100. Their styled items begin ten further on, so six faces
    // take 9010 to 9015 and don't touch the four numbers of the style.
    const id = 9000 + index * 100;
    return `#${id}=PRESENTATION_STYLE_ASSIGNMENT((#${id + 1}));
      #${id + 1}=SURFACE_STYLE_FILL_AREA(#${id + 2});
      #${id + 2}=FILL_AREA_STYLE_COLOUR('',#${id + 3});
      #${id + 3}=DRAUGHTING_PRE_DEFINED_COLOUR('${color}');
      ${faces.map((face, at) => `#${id + 10 + at}=STYLED_ITEM('',(#${id}),#${face});`).join('')}`;
  });
  // Besides merging the shells, this takes #386 out of the list of shapes, or the second block
  // would be there twice.
  const text = decodeStep(fixture('parts.step'))
    .replace(shell!, both)
    .replace('(#11,#386)', '(#11)')
    .replace(/ENDSEC;\s*END-ISO/, `${styles.join('\n')}\n$&`);
  const { kernel, handle } = await openModel('parts.step', new TextEncoder().encode(text));
  const { nodes, materials } = readGlbJson((await kernel.render(handle)).content as Uint8Array);
  const colors = materials!.map((one) => one.pbrMetallicRoughness!.baseColorFactor!.join(' '));
  // Both parts come from one solid and so have one product name, which is why the second is
  // numbered.
  expect(nodes!.map(({ name }) => name)).toEqual(['Lid', 'Lid 2']);
  expect(colors.filter((color) => color !== '0 0 0 1')).toEqual(['0 0 1 1', '1 0 0 1']);
});

test('a clear panel is clear', async () => {
  const styles = `#9000=STYLED_ITEM('',(#9001),#37);
    #9001=PRESENTATION_STYLE_ASSIGNMENT((#9002));
    #9002=SURFACE_STYLE_USAGE(.BOTH.,#9003);
    #9003=SURFACE_SIDE_STYLE('',(#9004));
    #9004=SURFACE_STYLE_RENDERING_WITH_PROPERTIES(.NORMAL_SHADING.,#9005,(#9006));
    #9005=COLOUR_RGB('',0.,0.,1.);
    #9006=SURFACE_STYLE_TRANSPARENT(0.75);`;
  const text = decodeStep(fixture('parts.step')).replace(/ENDSEC;\s*END-ISO/, `${styles}\n$&`);
  const { kernel, handle } = await openModel('parts.step', new TextEncoder().encode(text));
  const { materials } = readGlbJson((await kernel.render(handle)).content as Uint8Array);
  const [lid] = materials!;
  // STEP tells transparency and glTF opacity: 1 - 0.75 = 0.25. That is above the least opacity of
  // 0.1, so it is kept as it is.
  expect(lid).toMatchObject({
    alphaMode: 'BLEND',
    pbrMetallicRoughness: { baseColorFactor: [0, 0, 1, 0.25] },
  });
});

test('a file without shapes tells what it has instead', async () => {
  const step = (entities: string) =>
    new TextEncoder().encode(
      `ISO-10303-21;HEADER;FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));ENDSEC;DATA;${entities}ENDSEC;END-ISO-10303-21;`,
    );
  // Turns the curves in the directory of the file into notes, so no lines are left to report.
  // There is one group, so `$1212` means `$1`, the spaces, followed by 212.
  const note = new TextEncoder().encode(
    decodeStep(fixture('outline.igs')).replace(/^( *)(?:102|110)(?= .*D)/gm, '$1212'),
  );
  const files = {
    'assembly.step': step(
      "#1=DOCUMENT_FILE('a.stp','',$,$,'',$);#2=DOCUMENT_FILE('b.stp','',$,$,'',$);",
    ),
    'circle.step': step("#1=CIRCLE('',$,4.);"),
    'nothing.step': step("#1=DIRECTION('',(0.,0.,1.));"),
    'outline.igs': fixture('outline.igs'),
    'note.igs': note,
    'outline.brep': fixture('outline.brep'),
  };
  const kernel = await startKernel(brep(), files);
  // The files are asked for at once, but `Promise.all` keeps their order, so the messages below
  // have to stand in the order of `files`. Flattening the lists would also reveal a file with two
  // messages.
  const told = Object.keys(files).map(async (name) => await kernel.warningsOf(name));
  expect((await Promise.all(told)).flat().map((issue) => issue?.message)).toEqual([
    'assembly.step has no shapes of its own. They are in a.stp and b.stp.',
    'circle.step has lines, but no faces that could be shown.',
    'nothing.step has no shapes.',
    'outline.igs has lines, but no faces that could be shown.',
    'note.igs has no shapes.',
    'outline.brep has lines, but no faces that could be shown.',
  ]);
});

// #9999 stands for an instance that the file doesn't have. Only the last pattern has the `g` flag
// and empties every shell that it matches; the others change the first match alone.
test.each([
  ['a face that the file lacks', /(CLOSED_SHELL\('',\()#39,/, '$1#9999,', ['Lid', 'Pin']],
  ['a shell that the file lacks', /(MANIFOLD_SOLID_BREP\('',)#387/, '$1#9999', ['Lid']],
  ['a shell without faces', /(#387 = CLOSED_SHELL\('',\()[^)]*/, '$1', ['Lid']],
  ['a model of such shells', /(CLOSED_SHELL\('',\()[^)]*/g, '$1', []],
])('%s costs the other parts nothing', async (_fault, whole, broken, names) => {
  const text = decodeStep(fixture('parts.step')).replace(whole, broken);
  const { kernel, handle } = await openModel('parts.step', new TextEncoder().encode(text));
  // A glTF file without nodes leaves the list out, hence the default. Names are sorted below,
  // because the order of the parts isn't what this test is about.
  const { nodes = [] } = readGlbJson((await kernel.render(handle)).content as Uint8Array);
  expect(nodes.map(({ name }) => name).toSorted()).toEqual(names);
});

test('a file at which OpenCascade crashes is called damaged', async () => {
  // The instances keep their numbers but are of the wrong type, so the text can still be parsed,
  // and the fault only shows when OpenCascade builds the edges.
  const text = decodeStep(fixture('plate.step')).replaceAll('= LINE(', '= DIRECTION(');
  await expect(openModel('odd.step', new TextEncoder().encode(text))).rejects.toThrow(
    "odd.step can't be shown. The file is damaged, or needs too much memory.",
  );
});

test('faces that can’t be meshed are told', async () => {
  const text = decodeStep(fixture('plate.step'));
  // Face 17 now names #44 where its surface #32 was. The other six faces stay as they are, hence 1
  // of 7 in the message.
  const broken = text.replace(
    "#17 = ADVANCED_FACE('',(#18),#32,",
    "#17 = ADVANCED_FACE('',(#18),#44,",
  );
  const { kernel, handle } = await openModel('plate.step', new TextEncoder().encode(broken));
  const message = "1 of the 7 faces of plate.step can't be meshed, and are missing.";
  expect(await kernel.warningsOf('plate.step')).toMatchObject([{ message }]);
  expect(await kernel.export('glb', handle)).toMatchObject({ issues: [{ message }] });
});

test('the solids of an IGES file have the names and colours of its faces', async () => {
  const { kernel, handle } = await openModel('parts.igs', fixture('block-and-pin.igs'));
  const { content } = await kernel.render(handle);
  const document = await readGltfDocument(content as Uint8Array);
  const parts = document.getRoot().listNodes();
  // A part in one colour has it in its material, and one with several has them at its corners. The
  // set keeps the order in which they are met, so the expected lists depend on the order of faces.
  const colorsOf = (node: (typeof parts)[number]) => {
    const [surface] = node.getMesh()!.listPrimitives();
    const colors = surface!.getAttribute('COLOR_0');
    if (!colors) return [`${surface!.getMaterial()!.getBaseColorFactor().slice(0, 3)}`];
    const all = Array.from(
      { length: colors.getCount() },
      (_, at) => `${colors.getElement(at, [])}`,
    );
    return Array.from(new Set(all));
  };
  expect(parts.map((part) => [part.getName(), colorsOf(part)])).toEqual([
    ['Block', ['0,1,0', '1,0,0']],
    ['Pin', ['0,0,1']],
  ]);
});

test('the solids of an IGES file have their names and colours in a STEP file, too', async () => {
  const { kernel, handle } = await openModel('parts.igs', fixture('block-and-pin.igs'));
  // Exports from a restored handle, so names and colours must have outlasted being serialized.
  const restored = await kernel.restore((await kernel.serialize(handle))!);
  const { files, issues } = await kernel.export('solids-step', restored!);
  // The first face speaks for the whole part, because the export gives a part a single colour.
  const looks = readBodyLooks(parseStep(decodeStep(files[0]!.bytes)));
  const told = looks.map(({ parts, faces }) => [parts[0]!.occurrenceName, faces[0]!.color]);
  expect(told).toEqual([
    ['Block', [1, 0, 0]], // five of its faces are red, and one is green
    ['Pin', [0, 0, 1]],
  ]);
  expect(issues).toMatchObject([{ message: 'The STEP file lacks the colours of single faces.' }]);
});

const others = '../../../../kestrelio/src/exchange/iges/fixtures';

// A dropped solid would leave no volume, and a lost hollow would add to it. The last column counts
// sets of loose curves, so files without such lines must not get an empty one.
test.each([
  [`${others}/notched-ring.igs`, 1696.1, 0],
  [`${others}/elliptic-ring.igs`, 7106.1, 0],
  [`${others}/hollow-ball.igs`, 29_321.5, 0],
  ['ring-and-axis.igs', 9869.6, 1],
])('%s has its %d mm³ and its lines in a STEP file', async (name, volume, lines) => {
  const { kernel, handle } = await openModel('model.igs', fixture(name));
  const { files, issues = [] } = await kernel.export('solids-step', handle);
  expect(await readSolidVolumes(files[0]!)).toEqual([expect.closeTo(volume, 1)]);
  expect(decodeStep(files[0]!.bytes).match(/GEOMETRIC_CURVE_SET/g) ?? []).toHaveLength(lines);
  expect(issues).toEqual([]);
});

test('a model is meshed as finely as asked for, also after its release', async () => {
  const { kernel, handle } = await openModel('plate.step', fixture('plate.step'));
  const restored = await kernel.restore((await kernel.serialize(handle))!);
  const trianglesAt = async (tessellation: string | object) => {
    const { files } = await kernel.export('glb', restored!, { options: { tessellation } as never });
    const { accessors = [], meshes } = readGlbJson(files[0]!.bytes);
    // Three indices make a triangle.
    return accessors[meshes![0]!.primitives[0]!.indices!]!.count / 3;
  };
  const [low, high] = [await trianglesAt('low'), await trianglesAt('high')];
  expect(low).toBeLessThan(high);
  // The tolerance has to be finer than that of 'high' for this plate, or the count wouldn't rise.
  expect(await trianglesAt({ linearTolerance: 0.0001 })).toBeGreaterThan(high);
});

test('a file can be had as it is, and another one tells what is wrong with it', async () => {
  const source = fixture('plate.igs');
  const { kernel, handle } = await openModel('plate.igs', source);
  const { files } = await kernel.export('source-iges', handle);
  // The bytes are those of the source, but the name is the same for any model, and the extension
  // is that of the export, not the `igs` it was opened with.
  expect(files).toEqual([{ name: 'model.iges', mimeType: 'model/iges', bytes: source }]);
  // Text that breaks off gets another message than a crash: this one doubts that it is STEP at
  // all, and doesn't mention memory.
  await expect(openModel('cut.step', fixture('plate.step').subarray(0, 5000))).rejects.toThrow(
    "cut.step can't be shown. The file is damaged, or no STEP file.",
  );
});

/*
 * Exports small scenes through `transcodeModel` with the real converter behind it and checks what
 * comes out. `cornerNode` and `signpost` build the scenes, `exportModel` packs them into a GLB and
 * asks for the wanted format, and `readAgain` turns a result back into a GLB to measure it. Other
 * tests look into the written text for names, colours and outlines. Those at the end call
 * `failureMessage`, `gltfJson` and `schemaFromDescriptor` directly. The tests share constants but
 * no changing state, so their order does not matter.
 */
import type { GLTF } from '@gltf-transform/core';
import { createSurfaceMaterial, writeGlb, type GlbScene, type GlbSceneNode } from '@zorlen/gltf';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { AssimpError, type AssimpBackend, type NamedFile } from './backend/contract.ts';
import { convertFiles } from './backend/convert.ts';
import { exportFormats, optionsSchemaOf, schemaFromDescriptor } from './export-formats.ts';
import { boundsOf, corner } from './fixtures/models.ts';
import { failureMessage, gltfJson, transcodeModel, type TranscodeServices } from './transcode.ts';

const assimp: AssimpBackend = {
  convert: convertFiles,
};
/**
 * The log is dropped and the signal is never aborted, so a test sees nothing but the result.
 */
const services: TranscodeServices = {
  logger: { log: () => undefined },
  signal: new AbortController().signal,
};

const red = createSurfaceMaterial({ color: [1, 0, 0, 1], isClosed: true });

/** A node as kernels write it: in metres, Y up. */
function cornerNode(
  name: string,
  {
    material = createSurfaceMaterial({ isClosed: true }),
    triangles = 4,
    matrix = undefined as readonly number[] | undefined,
  } = {},
): GlbSceneNode {
  // Each triangle brings three corners of its own, so the four of the default give 12 vertices
  // without a list of indices. Fewer triangles spoil the solid on purpose: 3 leave it open, and 1
  // is flat.
  const positions = corner.triangles.slice(0, triangles).flatMap((triangle) =>
    triangle.flatMap((index) => {
      // The fixture is in millimetres with Z up. A point at (50, 20, 30) becomes (0.05, 0.03,
      // -0.02), in metres with Y up.
      const [x, y, z] = corner.points[index]!;
      return [x / 1000, z / 1000, -y / 1000];
    }),
  );
  const surface = { mode: 4, positions: new Float32Array(positions), material } as const;
  return { name, primitives: [surface], ...(matrix && { matrix }) };
}

/**
 * Goes the way of a whole request, where the schema fills in the options that a test leaves out. A
 * refusal is thrown with the message of its first issue, so that tests can use `rejects.toThrow`.
 */
async function exportModel(
  to: string,
  scene: readonly GlbSceneNode[] | GlbScene,
  options = {},
): Promise<readonly NamedFile[]> {
  const glb = writeGlb('nodes' in scene ? scene : { nodes: scene });
  const files = [createExportFile('glb', 'part.glb', glb)];
  const request = { from: 'glb', to, files, options: optionsSchemaOf(to).parse(options) };
  const result = await transcodeModel(request, services, { assimp });
  if (!result.success) throw new Error(result.issues[0]!.message);
  return result.data;
}

/**
 * Gives the bounds as the three lowest coordinates and then the three highest. The file's name
 * must keep its extension, as nothing else here tells the converter what it is.
 */
async function readAgain(file: NamedFile | undefined): Promise<readonly number[]> {
  const [glb] = (await convertFiles([file!], { to: 'glb' })).files;
  return boundsOf(glb!.bytes);
}

test.for(Object.keys(exportFormats))(
  '%s is written in millimetres and stands upright',
  async (format) => {
    // Turns x into -x. The corner reaches from 0 to 50 and its mirror image from -50 to 0, so a
    // lost matrix would show as a lower bound of 0.
    const mirror = [-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
    const [file, ...others] = await exportModel(format, [
      cornerNode('Corner'),
      cornerNode('Mirrored', { matrix: mirror }),
    ]);
    expect(file!.name).toBe(`part.${format}`);
    expect(others).toEqual([]); // there are no colours
    expect(await readAgain(file)).toEqual([-50, 0, 0, 50, 20, 30]);
  },
);

test('a file can be had with Y up', async () => {
  const [file] = await exportModel('stl', [cornerNode('Corner')], { coordinateSystem: 'y-up' });
  // The height of 30 now lies along y, and the depth, which ran from 0 to 20 along y, runs from
  // -20 to 0 along z.
  expect(await readAgain(file)).toEqual([0, 0, -20, 50, 30, 0]);
});

test('a 3MF has an object for each shape, with its name and colour', async () => {
  const [file] = await exportModel('3mf', [
    cornerNode('Nut & "bolt"', { material: red }),
    cornerNode(''),
  ]);
  const model = strFromU8(unzipSync(file!.bytes)['3D/3dmodel.model']!);
  expect(model).toContain('<model unit="millimeter"');
  // Object ids begin at 2, as the materials take 1. The nameless shape is called after its place,
  // and `pindex` counts the materials in the order in which the shapes bring them.
  expect(model.match(/<object .*?>/g)).toEqual([
    '<object id="2" type="model" name="Nut &#38; &#34;bolt&#34;" pid="1" pindex="0">',
    '<object id="3" type="model" name="Shape 2" pid="1" pindex="1">',
  ]);
  expect(model).toContain('displaycolor="#FF0000"');
  // Two shapes of four points make 8, where unshared corners would make 24.
  expect(model.match(/<vertex /g)).toHaveLength(8); // triangles share them
});

const picture = new Uint8Array([0xff, 0xd8, 1]);

/** A shape that shows a picture, and a red one. */
function signpost(): GlbScene {
  const { primitives, ...sign } = cornerNode('Sign');
  const pbrMetallicRoughness = { baseColorTexture: { index: 0 } };
  // The 24 numbers are a pair for each of the 12 vertices, all at the same spot of the picture.
  const surface = {
    ...primitives[0]!,
    texCoords: [new Float32Array(24).fill(0.25)],
    material: { name: 'My sign', pbrMetallicRoughness },
  };
  return {
    nodes: [{ ...sign, primitives: [surface] }, cornerNode('Post', { material: red })],
    images: [{ mimeType: 'image/jpeg', data: picture }],
    textures: [{ source: 0 }],
  };
}

test('an OBJ comes with its materials and pictures', async () => {
  const [model, library, image] = await exportModel('obj', signpost());
  const text = strFromU8(model!.bytes);
  // The material's name loses its space, since spaces separate the words of an OBJ line. Both
  // files must write it alike for `usemtl` to find its `newmtl`.
  expect(text).toContain('mtllib part.mtl\no Sign\nusemtl My_sign\n');
  // An OBJ measures v from the bottom of the picture and glTF from the top, so 0.25 becomes 1 -
  // 0.25 = 0.75.
  expect(text).toContain('vt 0.25 0.75\n');
  expect(strFromU8(library!.bytes)).toMatch(
    /newmtl My_sign\n[^]*map_Kd part-1\.jpg\n[^]*Kd 1\.0000 0\.0000 0\.0000/,
  );
  expect([library!.name, image!.name, image!.bytes]).toEqual(['part.mtl', 'part-1.jpg', picture]);
});

// Saves the same four faces twice: once as four surfaces that all point into one list of 12
// vertices, and once with three vertices cut out for each. Equal files prove that no surface drags
// the whole list along.
test('faces that share a list of vertices are written with no more than their own', async () => {
  const { nodes, ...looks } = signpost();
  const [{ name, primitives }] = nodes as [GlbSceneNode];
  // Rising numbers make every vector different, so one taken from the wrong vertex changes the
  // file. They stay below 1, as colours should: the last of 36 is 35 / 36.
  const numbers = (size: number) => Float32Array.from({ length: 12 * size }, (_, at) => at / 36);
  const [normals, colors, texCoords] = [numbers(3), numbers(3), numbers(2)];
  const whole = { ...primitives[0]!, normals, colors, texCoords: [texCoords] };
  const faces = [0, 3, 6, 9].map((first) => {
    const own = (vectors: Float32Array, size = 3) =>
      vectors.slice(first * size, (first + 3) * size);
    // The face with `first` 3 uses the vertices 4, 5, 3 of the whole list, or 1, 2, 0 of its own
    // three. The turned order keeps the winding but shows up a writer that ignores the indices.
    return {
      sharing: { ...whole, indices: Uint32Array.of(first + 1, first + 2, first) },
      apart: {
        ...whole,
        positions: own(whole.positions),
        normals: own(normals),
        colors: own(colors),
        texCoords: [own(texCoords, 2)],
        indices: Uint32Array.of(1, 2, 0),
      },
    };
  });
  const save = (format: string, kind: 'sharing' | 'apart') =>
    exportModel(format, {
      ...looks,
      nodes: [{ name, primitives: faces.map((face) => face[kind]) }],
    });
  for (const format of ['obj', 'ply']) {
    expect(await save(format, 'sharing')).toEqual(await save(format, 'apart'));
  }
});

test('a USDZ has colours and pictures, where they can be mapped into memory', async () => {
  const [file] = await exportModel('usdz', signpost());
  const bytes = Buffer.from(file!.bytes);
  // USDZ wants the data of each packed file to begin at a multiple of 64 bytes. Something that is
  // not found fails as well, since -1 % 64 is -1.
  expect([bytes.indexOf('#usda 1.0') % 64, bytes.indexOf(picture) % 64]).toEqual([0, 0]);
  const [glb] = (await convertFiles([file!], { to: 'glb' })).files;
  const [sign, post] = (gltfJson(glb!) as { materials: GLTF.IMaterial[] }).materials;
  expect(sign!.pbrMetallicRoughness!.baseColorTexture).toEqual({ index: 0 });
  expect(post!.pbrMetallicRoughness!.baseColorFactor).toEqual([1, 0, 0, 1]);
});

test('a USDZ tells metal from plastic, and has sharp edges', async () => {
  const brass = createSurfaceMaterial({ color: [0.8, 0.6, 0.2, 1], isClosed: true });
  const pbrMetallicRoughness = {
    ...brass.pbrMetallicRoughness,
    metallicFactor: 1,
    roughnessFactor: 0.25,
  };
  const [file] = await exportModel('usdz', [
    cornerNode('Ring', { material: { ...brass, pbrMetallicRoughness } }),
  ]);
  const [glb] = (await convertFiles([file!], { to: 'glb' })).files;
  const text = strFromU8(file!.bytes);
  expect(text).toContain('inputs:metallic = 1\n');
  expect(text).toContain('inputs:roughness = 0.25\n');
  const { accessors, meshes } = gltfJson(glb!) as unknown as GLTF.IGLTF;
  const { NORMAL } = meshes![0]!.primitives[0]!.attributes;
  expect(accessors![NORMAL!]!.count).toBe(12); // each of the four faces has three corners of its own
});

test('a PLY has colours once a shape has one', async () => {
  // The red shape comes second, so the writer has to look at all shapes before it decides on
  // colours.
  const [file] = await exportModel('ply', [cornerNode('a'), cornerNode('b', { material: red })]);
  const [glb] = (await convertFiles([file!], { to: 'glb' })).files;
  const json = gltfJson(glb!) as { meshes: { primitives: { attributes: object }[] }[] };
  expect(json.meshes[0]!.primitives[0]!.attributes).toHaveProperty('COLOR_0');
});

// Each row has the format, the path inside the archive (or none for plain text), the pattern that
// catches a colour, and the colours in the order they should be written.
test.for([
  ['3mf', '3D/3dmodel.model', /displaycolor="#(\w+)"/g, ['FF0000', '0000FF']],
  ['obj', '', /Kd (.+)/g, ['1.0000 0.0000 0.0000', '0.0000 0.0000 1.0000']],
  ['usdz', 'model.usda', /diffuseColor = (.+)/g, ['(1, 0, 0)', '(0, 0, 1)']],
] as const)(
  'faces keep colours of their own in a %s',
  async ([format, path, pattern, expected]) => {
    const textOf = (file: NamedFile) =>
      strFromU8(path === '' ? file.bytes : unzipSync(file.bytes)[path]!);
    const found = async (colorOf: (corner: number) => readonly number[]) => {
      const material = createSurfaceMaterial({ color: [1, 1, 1, 1], isClosed: true });
      const node = cornerNode('Part', { material });
      // One colour for each of the 12 corners, three channels each. The white material leaves them
      // as they are when the two are multiplied.
      const colors = Float32Array.from(Array.from({ length: 12 }, (_, at) => colorOf(at)).flat());
      const painted = { ...node.primitives![0]!, colors };
      const files = await exportModel(format, [{ ...node, primitives: [painted] }]);
      // The last file holds the colours: the material library of an OBJ, which has no pictures
      // here, or else the only file there is.
      return Array.from(textOf(files.at(-1)!).matchAll(pattern), ([, color]) => color);
    };
    // The first face is blue and the other three are red. Red still comes first, because colours
    // are ordered by the area they cover and not by their first use.
    expect(await found((corner) => (corner < 3 ? [0, 0, 1] : [1, 0, 0]))).toEqual(expected);
    // Each corner has another shade, so no face has a single colour. The surface then keeps its
    // one material.
    expect(await found((corner) => [corner / 12, 0, 0])).toHaveLength(1); // a scan
  },
);

test('an open shape is refused only when that is wanted', async () => {
  const open = [cornerNode('Sheet', { triangles: 3 })];
  expect(await exportModel('3mf', open)).toHaveLength(1);
  // The message has two sources: the 3MF writer names the shape, and `failureMessage` adds the
  // advice behind it.
  await expect(exportModel('3mf', open, { requireManifold: true })).rejects.toThrow(
    /^The shape "Sheet" is not manifold and oriented\. The model has open .* Turn off Require manifold to export it anyway\.$/,
  );
  await expect(exportModel('3mf', [])).rejects.toThrow('there is nothing to export');
});

test.for(['stl', '3mf'])('a flat model is no %s, but still a mesh', async (format) => {
  const flat = [cornerNode('Sheet', { triangles: 1 })];
  await expect(exportModel(format, flat)).rejects.toThrow(/^This model is flat\./);
  expect(await exportModel('obj', flat)).toHaveLength(1);
});

test('a flat model is cut from its outlines, in its size, also when it stands', async () => {
  // A square of 40 mm with a square hole of 20 mm in its middle, in eight triangles.
  const outer = [0, 0, 40, 0, 40, 40, 0, 40];
  const inner = [10, 10, 30, 10, 30, 30, 10, 30];
  // Two triangles fill the strip between each outer side and the inner one beside it. Side 0 gives
  // 0, 1, 4 and 1, 5, 4; side 3 wraps round to corner 0.
  const triangles = [0, 1, 2, 3].flatMap((side) => {
    const next = (side + 1) % 4;
    return [side, next, side + 4, next, next + 4, side + 4];
  });
  const plate = (place: (x: number, y: number) => readonly number[]): GlbSceneNode => {
    // The lists hold x and y in turn, so only even places start a point. `place` gets metres and
    // lays the point into the wanted plane.
    const corners = [...outer, ...inner].flatMap((x, at, all) =>
      at % 2 === 0 ? place(x / 1000, all[at + 1]! / 1000) : [],
    );
    const positions = Float32Array.from(corners);
    const indices = Uint32Array.from(triangles);
    return { name: 'Plate', primitives: [{ mode: 4, positions, indices, material: {} }] };
  };
  const lying = plate((x, y) => [x, 0, -y]);
  // The plate stands 5 mm off the origin, which must not count as a thickness.
  const standing = plate((x, y) => [x, y, 0.005]);
  for (const node of [lying, standing]) {
    const [svg] = await exportModel('svg', [node]);
    const text = strFromU8(svg!.bytes);
    // SVG has y pointing down, so heights from 0 to 40 are written as -40 to 0.
    expect(text).toContain('width="40mm" height="40mm" viewBox="0 -40 40 40"');
    const [, path = ''] = / d="(.*?)"/.exec(text)!;
    // Each outline ends with "Z", which leaves an empty piece at the end to drop.
    const outlines = path.split('Z').slice(0, -1);
    expect(outlines.map((outline) => outline.match(/[ML]/g)!.length)).toEqual([4, 4]);
    // The hole's corner at (10, 30) is written as "10 -30". It belongs to the second outline only,
    // so the outer one comes first. Four points in each show that the inner edges of the triangles
    // are gone.
    expect(outlines.map((outline) => outline.includes('10 -30'))).toEqual([false, true]);
    const [dxf] = await exportModel('dxf', [node]);
    expect(strFromU8(dxf!.bytes).match(/^LWPOLYLINE$/gm)).toHaveLength(2);
  }
  await expect(exportModel('svg', [cornerNode('Corner')])).rejects.toThrow('has a thickness');
});

test('a conversion of nothing, and what went wrong in others, are told', async () => {
  const nothing = await transcodeModel({ from: 'glb', to: 'stl', files: [] }, services, { assimp });
  expect(nothing).toEqual({
    success: false,
    issues: [
      {
        message: 'No input files provided for transcoding',
        code: 'RUNTIME',
        type: 'runtime',
        severity: 'error',
      },
    ],
  });
  const tooLarge = new AssimpError('LIMIT_EXCEEDED', 'Too many triangles.');
  expect(failureMessage(tooLarge)).toMatch(
    /^Too many triangles\. .* Try a coarser tessellation\.$/,
  );
  expect(failureMessage(new AssimpError('CONVERSION_FAILED', 'No.'))).toBe('No.');
  // Something thrown that is no `Error` has no message to pass on.
  expect(failureMessage('?')).toBe('Transcoding failed');
});

test('the JSON of a model is found in both forms, and nowhere else', () => {
  const glb = writeGlb({ nodes: [] });
  const json = new TextEncoder().encode('{"asset":{}}');
  expect(gltfJson({ name: 'a.glb', bytes: glb })).toHaveProperty('asset');
  expect(gltfJson({ name: 'a.GLTF', bytes: json })).toEqual({ asset: {} });
  // Each of these breaks one thing: 19 bytes are one short of the file header (12) and the first
  // chunk's header (8), byte 0 belongs to the magic number, byte 16 to the type of the first
  // chunk, and the last is bare JSON under a GLB's name.
  for (const bytes of [glb.subarray(0, 19), glb.with(0, 0), glb.with(16, 0), json]) {
    expect(gltfJson({ name: 'a.glb', bytes })).toBeUndefined();
  }
  expect(gltfJson({ name: 'a.gltf', bytes: glb })).toBeUndefined();
});

test('export options are fields of a form', () => {
  const size = { values: ['s', 'l'], kind: 'text', description: 'How large', default: 's' };
  const field = schemaFromDescriptor('size', size);
  expect([field.parse(undefined), field.parse('l'), field.safeParse('x').success]).toEqual([
    's',
    'l',
    false,
  ]);
  // A default given as the third argument goes before the one in the descriptor.
  expect(schemaFromDescriptor('size', size, 'l').parse(undefined)).toBe('l');
  const fast = { kind: 'boolean', description: 'Quickly', default: null };
  // A default of null means that there is none, so the field stays undefined until somebody sets
  // it.
  expect(schemaFromDescriptor('fast', fast).parse(undefined)).toBeUndefined();
  expect(schemaFromDescriptor('fast', fast, false).parse(undefined)).toBe(false);
  expect(() => schemaFromDescriptor('angle', { ...fast, kind: 'number' })).toThrow(
    'The export option angle is a number; only boolean and choice options can be shown.',
  );
});

/*
 * Checks a plugin kernel that turns 3D model files into GLB, by opening small models and comparing
 * what comes out. Most tests hand a map of paths and contents to openModel, which starts a test
 * kernel, runs resolve and then evaluate with one runtime and backend, and parses the resulting
 * GLB. They then compare bounds, names, colours, warnings or sources, or expect the promise to
 * reject. One four-cornered solid, `corner`, is written in many formats, so a single box of 50 by
 * 20 by 30 millimetres serves as the answer for most of them. parametersOf asks only describe,
 * without converting anything.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { getBounds, type Primitive } from '@gltf-transform/core';
import type { JsonObject } from '@zorlen/core';
import {
  createSurfaceMaterial,
  readGlbChunks,
  readGlbJson,
  writeGlb,
  writeGlbJson,
} from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { cross, dot, type Vector } from '@zorlen/kinematics/vectors';
import { startKernel } from '@zorlen/module-vm/testing';
import { decode } from 'fast-png';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AssimpBackend } from './backend/contract.ts';
import { convertFiles } from './backend/convert.ts';
import { binaryStl, boundsOf, corner, mesh3mf, packed3mf, textStl } from './fixtures/models.ts';
import { assimp } from './index.ts';
import { describe, evaluate, resolve } from './kernel.ts';

/**
 * Taken from the signature of startKernel, so the maps written here follow it when it changes. The
 * order of the keys matters, because openModel takes the first as the model.
 */
type Files = Parameters<typeof startKernel>[1];

/** The threads of the real one would take most of the time. */
const backend: AssimpBackend = {
  convert: convertFiles,
};
beforeEach(() => {
  // Libraries tell there what they leave out.
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** Opens the first of the files. */
async function openModel(files: Files, parameters: JsonObject = {}) {
  // Object.keys keeps the order in which such names were written, so the model must come first in
  // the map and its materials, pictures and buffers after it.
  const [entryPath = ''] = Object.keys(files);
  const { runtime, ...kernel } = await startKernel<Uint8Array>(assimp(), files);
  // The spy still calls the real readFile. It has to be in place before resolve, so that the count
  // covers both steps.
  const read = vi.spyOn(runtime.filesystem, 'readFile');
  const context = { assimp: backend };
  // Runs before evaluate, and on the same runtime, so a test can see which files were found or
  // missed as well as the model made from them.
  const sources = await resolve({ entryPath }, runtime, context);
  const { handle, issues } = await evaluate({ entryPath, parameters }, runtime, context);
  const document = await readGltfDocument(handle);
  // `warnings` stays undefined if evaluate gives no issues at all, so a test that expects an empty
  // list also checks that the list is there.
  return {
    kernel,
    /** How often the model itself was read. */
    reads: read.mock.calls.filter(([path]) => path === entryPath).length,
    glb: handle,
    document,
    sources,
    warnings: issues?.map(({ message }) => message),
  };
}

/**
 * Leaving out `files` asks about a name alone, which shows what can be told from the extension.
 * Formats whose parameters depend on the content need the file too.
 */
async function parametersOf(entryPath: string, files: Files = {}) {
  const { runtime } = await startKernel(assimp(), files);
  const described = await describe({ entryPath }, runtime);
  // Turns the first issue into an exception, so a failed description shows its message instead of
  // a missing property further on.
  if (!described.success) throw new Error(described.issues[0]?.message);
  return described.data.parameters;
}

/** Below zero when its triangles are seen from inside. */
function volumeOf(primitive: Primitive): number {
  const positions = primitive.getAttribute('POSITION')!;
  // Writes out one corner per index, so that three neighbours in the list form one triangle. The
  // primitive must have indices, or this line throws.
  const corners = Array.from(primitive.getIndices()!.getArray()!, (index) =>
    positions.getElement(index, []),
  ) as unknown as Vector[];
  let volume = 0;
  for (let at = 0; at < corners.length; at += 3) {
    // Adds the signed volume of the tetrahedron between the origin and the triangle. Corners
    // (50,0,0), (0,20,0), (0,0,30) give 50 * 20 * 30 / 6 = 5000, and swapping two of them gives
    // -5000. The sum is the true volume only if the surface is closed, or if what is missing lies
    // in a plane through the origin.
    volume += dot(corners[at]!, cross(corners[at + 1]!, corners[at + 2]!)) / 6;
  }
  return volume;
}

/**
 * Resolved against this module, so the tests don't depend on the directory they are started from.
 */
const readFixture = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));
const fixture = (name: string) => new Uint8Array(readFixture(name));
const vertices = corner.points.map((point) => point.join(' '));
/**
 * The 3 in front is the number of corners, which OFF and the PLY list property both want before
 * the indices.
 */
const faces = corner.triangles.map((triangle) => `3 ${triangle.join(' ')}`);
/**
 * The three coordinates have different types on purpose: a reader that assumes one size for them
 * would go wrong at the second. A binary vertex takes 8 + 4 + 2 = 14 bytes, and a face 1 + 3 * 4 =
 * 13. binaryPly relies on these sizes, so both must change together.
 */
const plyHeader = (format: string) => `ply
format ${format} 1.0
comment made by hand
element vertex 4
property double x
property float y
property short z
element face 4
property list uchar int vertex_indices
end_header
`;

function binaryPly(isLittle: boolean): Uint8Array<ArrayBuffer> {
  const header = new TextEncoder().encode(
    plyHeader(isLittle ? 'binary_little_endian' : 'binary_big_endian'),
  );
  // The header, then 4 vertices of 14 bytes and 4 faces of 13, which makes a body of 108 bytes
  // with no padding.
  const bytes = new Uint8Array(header.length + 4 * 14 + 4 * 13);
  bytes.set(header);
  // Starts behind the header, so the offsets below count from the first vertex. A DataView is
  // needed because the values are not aligned and the byte order is chosen per call.
  const words = new DataView(bytes.buffer, header.length);
  for (const [index, [x, y, z]] of corner.points.entries()) {
    words.setFloat64(index * 14, x, isLittle);
    words.setFloat32(index * 14 + 8, y, isLittle);
    words.setInt16(index * 14 + 12, z, isLittle);
  }
  for (const [index, triangle] of corner.triangles.entries()) {
    // The faces begin after the vertices, at 4 * 14 = 56.
    const at = 56 + index * 13;
    words.setUint8(at, 3);
    for (const [place, vertex] of triangle.entries()) {
      // Skips the count byte and then 4 bytes per corner: the second corner of the second face
      // lies at 56 + 13 + 1 + 4 = 74.
      words.setInt32(at + 1 + place * 4, vertex, isLittle);
    }
  }
  return bytes;
}

/**
 * Names its scale and its upright axis itself: 0.001 metres per unit makes the 50 of the corner 50
 * millimetres. Joining the nested triangles flattens them into the single list of 12 indices that
 * goes with four counts of 3.
 */
const usda = `#usda 1.0
(
  metersPerUnit = 0.001
  upAxis = "Z"
)
def Mesh "Corner" {
  int[] faceVertexCounts = [3, 3, 3, 3]
  int[] faceVertexIndices = [${corner.triangles.join(', ')}]
  point3f[] points = [${corner.points.map((point) => `(${point.join(', ')})`).join(', ')}]
}`;

/**
 * The coordinates are divided by 25.4 because the file says inches: 50 becomes about 1.97 and must
 * come back as 50 millimetres. A reader that ignored the unit would yield a box about 2 wide.
 */
const amf = `<?xml version="1.0"?><amf unit="inch"><object id="0"><mesh><vertices>
${corner.points.map(([x, y, z]) => `<vertex><coordinates><x>${x / 25.4}</x><y>${y / 25.4}</y><z>${z / 25.4}</z></coordinates></vertex>`).join('')}
</vertices><volume>
${corner.triangles.map(([a, b, c]) => `<triangle><v1>${a}</v1><v2>${b}</v2><v3>${c}</v3></triangle>`).join('')}
</volume></mesh></object></amf>`;

test.for<[name: string, content: string | Uint8Array<ArrayBuffer>]>([
  ['text.stl', textStl('part')],
  ['binary.STL', binaryStl()],
  ['uncounted.stl', binaryStl(0)], // some programs never write the number
  ['old.stl', textStl('part').replaceAll('\n', '\r')],
  ['commented.stl', `# made by hand\n\n${textStl('part')}`],
  ['spaced.stl', textStl('part').replaceAll(/end(?=\w)/g, 'end ')],
  ['part.obj', `v ${vertices.join('\nv ')}\nf 1 3 2\nf 1 2 4\nf -3 -2 -1\nf 1 4 3\n`],
  [
    'film.obj',
    `# Blender v2.93\nv 0 0 0\nv 50 0 0\nv 0 0 -20\nv 0 30 0\nf 1 3 2\nf 1 2 4\nf 2 3 4`,
  ],
  [
    'german.obj',
    `v ${vertices.join('\nv ').replaceAll(/\d+/g, '$&,0')}\nf 1 3 2\nf 1 2 4\nf 2 3 4\nf 1 4 3\n`,
  ],
  ['old.obj', `v ${vertices.join('\rv ')}\rf 1 3 2\rf 1 2 4\rf -3 -2 -1\rf 1 4 3\r`],
  ['part.off', `OFF\n4 4 0\n${vertices.join('\n')}\n${faces.join('\n')}\n`],
  ['text.ply', `${plyHeader('ascii')}${vertices.join('\n')}\n${faces.join('\n')}\n`],
  [
    'old.ply',
    `${plyHeader('ascii')}${vertices.join('\n')}\n${faces.join('\n')}\n`.replaceAll('\n', '\r'),
  ],
  ['little.ply', binaryPly(true)],
  ['big.ply', binaryPly(false)],
  ['part.3mf', packed3mf(`<object id="1">${mesh3mf()}</object>`, '<item objectid="1"/>')],
  [
    'custom.3mf',
    packed3mf('', '', {
      others: {
        '_rels/.rels': '<Relationship Type="http://a/3dmodel" Target="/3D/part.custom"/>',
        '3D/part.custom': `<model><resources><object id="1">${mesh3mf()}</object></resources><build><item objectid="1"/></build></model>`,
      },
    }),
  ],
  ['part.amf', amf],
  ['part.usda', usda],
  ['part.3ds', fixture('part.3ds')],
  ['part.dae', fixture('part.dae')],
  ['wide.dae', Buffer.from(`\ufeff${readFixture('part.dae').toString()}`, 'utf16le')],
  ['part.fbx', fixture('part.fbx')],
  ['part.wrl', fixture('part.wrl')],
  ['joined.wrl', readFixture('part.wrl').toString().repeat(2)],
])('%s opens in its size and stands upright', async ([name, content]) => {
  const { glb } = await openModel({ [name]: content });
  // The smallest x, y, z and then the largest, in millimetres with the height last. A box says
  // nothing about which way triangles face or whether some are missing, which is why other tests
  // count indices or use volumeOf.
  expect(await boundsOf(glb)).toEqual([0, 0, 0, 50, 20, 30]);
});

test('a PLY surface made of strips has all of its triangles, facing the same way', async () => {
  // The sides of a square tower, once around, and its roof.
  const points = [0, 1].flatMap((z) =>
    ['0 0', '1 0', '1 1', '0 1'].map((point) => `${point} ${z}`),
  );
  // The first run of 10 indices goes around the sides and gives 8 triangles, and the second run of
  // 4 gives the 2 of the roof. The -1 ends a run; without that break the sides and the roof would
  // be joined by stray triangles. Every second triangle of a strip is wound the other way and has
  // to be turned.
  const strip = [4, 0, 5, 1, 6, 2, 7, 3, 4, 0, -1, 4, 5, 7, 6, -1];
  const { document } = await openModel({
    'tower.ply': `ply\nformat ascii 1.0\nelement vertex 8\nproperty float x\nproperty float y\nproperty float z
element tristrips 1\nproperty list int int vertex_indices\nend_header
${points.join('\n')}\n${strip.length} ${strip.join(' ')}\n`,
  });
  const surface = document.getRoot().listMeshes()[0]!.listPrimitives()[0]!;
  // 8 triangles of the sides and 2 of the roof, with 3 indices each.
  expect(surface.getIndices()!.getCount()).toBe(10 * 3);
  expect(volumeOf(surface)).toBeCloseTo(1); // the bottom, which is missing, lies at zero
});

test('a file that tells no unit is read in the one that a person chooses', async () => {
  const { glb } = await openModel({ 'part.stl': textStl('part') }, { unit: 'centimeter' });
  // The same numbers as in millimetres, times 10.
  expect(await boundsOf(glb)).toEqual([0, 0, 0, 500, 200, 300]);
  const off = `OFF\n4 4 0\n${vertices.join('\n')}\n${faces.join('\n')}`;
  const inches = await openModel({ 'part.off': off }, { unit: 'inch' });
  // Times 25.4: 50, 20 and 30 inches are 1270, 508 and 762 millimetres.
  expect(await boundsOf(inches.glb)).toEqual([0, 0, 0, 1270, 508, 762]);
  // No such file exists in this kernel, so the default comes from the extension alone, whatever
  // its case.
  expect(await parametersOf('part.STL')).toMatchObject({ defaults: { unit: 'millimeter' } });
  expect(await parametersOf('part.3mf')).toMatchObject({ defaults: {} });
});

test('an OBJ from SketchUp has the unit that its comments name, unless a person chooses another one', async () => {
  // The comment about units is the only place where this file tells its scale, since OBJ has no
  // statement for it.
  const table = `# Exported from SketchUp, (c) 2000-2012 Trimble Navigation Limited\n# File units = inches\nv 0 0 0\nv 60 0 0\nv 0 0 30\nf 1 2 3`;
  const widthOf = async (parameters = {}) => {
    const { glb } = await openModel({ 'table.obj': table }, parameters);
    // Index 3 is the largest x, which is the width because the table starts at 0.
    return (await boundsOf(glb))[3];
  };
  // 60 inches are 1524 millimetres, and 60 metres are 60,000. The second value shows that a chosen
  // unit wins over the one in the comment.
  expect([await widthOf(), await widthOf({ unit: 'meter' })]).toEqual([1524, 60_000]);
  // The content is passed here because the default has to come from inside the file, not from its
  // extension.
  const { defaults, schema } = await parametersOf('table.obj', { 'table.obj': table });
  expect(defaults).toEqual({ unit: 'inch' });
  expect(JSON.stringify(schema)).toContain('The file says inches.');
});

/**
 * Tests compare only its length with that of the picture in the result, which is enough to tell
 * that the bytes arrived.
 */
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

test('an OBJ has the colours and pictures of its materials, wherever their author had them', async () => {
  // NFD splits ü into a u and a separate mark, so this path and the name in the material file look
  // alike but differ as strings. They match only once both are normalized.
  const oak = 'models/Eiche für oben.png'.normalize('NFD'); // as it is after it was packed on a Mac
  // Covers several ways in which references go astray: a library name with spaces, a picture named
  // by a Windows path from another computer, and options before that path. The face with five
  // corners and the undefined material must not stop the rest from loading.
  const { document, sources, warnings, reads } = await openModel({
    'models/table.obj': `mtllib table parts.mtl
      v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0.1 0.5 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1
      o top\nusemtl oak\nf 1/1 2/2 3/3 4/4
      o leg\nusemtl red\nf 1 2 3 4 5
      usemtl unknown\nf 1 2 3`,
    'models/table parts.mtl': `newmtl oak\nKd 0 0 0\nmap_Kd -s 1 1 1 C:\\Users\\me\\Eiche für oben.png
      newmtl red\nKd 1 0 0\nd 0.5`,
    [oak]: picture,
  });
  // Gives each node as its name followed by one entry per primitive, so a shape with two materials
  // shows up as two entries behind one name.
  const looks = document
    .getRoot()
    .listNodes()
    .map((node) => [
      node.getName(),
      ...node
        .getMesh()!
        .listPrimitives()
        .map((primitive) => {
          const material = primitive.getMaterial()!;
          const size = material.getBaseColorTexture()?.getImage()?.length;
          return [material.getName(), material.getBaseColorFactor(), size];
        }),
    ]);
  // The colour of a material that no library defines is left open; the test only wants there to be
  // one.
  const plain = expect.any(Array);
  // The black Kd of oak becomes white because glTF multiplies the picture by this factor, and
  // black would hide it. The 0.5 of red is its `d`, carried over as alpha.
  expect(looks).toEqual([
    ['top', ['oak', [1, 1, 1, 1], picture.length]],
    ['leg', ['red', [1, 0, 0, 0.5], undefined], ['unknown', plain, undefined]],
  ]);
  expect(warnings).toEqual([]);
  // The picture is listed under its stored, decomposed name, since that is the path under which
  // the project has it.
  expect(sources.resolved).toEqual(['models/table parts.mtl', oak]);
  expect(reads).toBe(1); // it may be large
});

test('colours from Blender are linear, and those of others such as screens show them', async () => {
  const colorOf = async (files: Files) => {
    const { document } = await openModel(files);
    const color = document.getRoot().listMaterials()[0]!.getBaseColorFactor();
    // Rounded to two digits, because the conversion between colour spaces gives long fractions.
    // The alpha is dropped.
    return color.slice(0, 3).map((channel) => Number(channel.toFixed(2)));
  };
  const obj = 'mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl a\nf 1 2 3';
  const mtl = 'newmtl a\nKd 0.8 0.2 0';
  expect(await colorOf({ 'a.obj': obj, 'a.mtl': `# Blender 4.2.0 MTL File: 'a'\n${mtl}` })).toEqual(
    [0.8, 0.2, 0],
  );
  // Without Blender's comment the values count as sRGB and are made linear: ((0.8 + 0.055) /
  // 1.055) ^ 2.4 is about 0.60, and 0.2 becomes about 0.03.
  expect(await colorOf({ 'a.obj': obj, 'a.mtl': mtl })).toEqual([0.6, 0.03, 0]);

  // Removes the "Diffuse" property first, so that the colour can come only from "DiffuseColor",
  // which is then set to the values used above. If the fixture is written anew with other spacing,
  // these replacements match nothing and the expected colours fail.
  const fbx = readFixture('part.fbx')
    .toString()
    .replace(/P: "Diffuse", .*/, '')
    .replace(
      '"DiffuseColor", "Color", "", "A", 1, 1, 1',
      '"DiffuseColor", "Color", "", "A",0.8,0.2,0',
    );
  // Only the creator differs between the two files, so it alone decides whether the same numbers
  // are taken as linear or converted.
  const byBlender = fbx.replace(/Creator: "[^"]*"/, 'Creator: "Blender (stable FBX IO) - 4.2.0"');
  expect(await colorOf({ 'a.fbx': byBlender })).toEqual([0.8, 0.2, 0]);
  expect(await colorOf({ 'a.fbx': fbx })).toEqual([0.6, 0.03, 0]);
});

test('normals of any length become 1 long, and bent quadrilaterals have no more surface than they need', async () => {
  // The first normal is 5 long, and the second has no length, so dividing by it would give NaN.
  // Corner 1 is raised to a height of 1, which makes the result depend on the diagonal along which
  // the quadrilateral is cut.
  const { document } = await openModel({
    'part.obj': 'v 0 0 1\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvn 0 0 5\nvn 0 0 0\nf 1//1 2//1 3//2 4//1',
  });
  const surface = document.getRoot().listMeshes()[0]!.listPrimitives()[0]!;
  const normals = Array.from(surface.getAttribute('NORMAL')!.getArray()!);
  // Four vertices with the same unit normal, including the two that referred to the one without a
  // length.
  expect(normals).toEqual([0, 1, 2, 3].flatMap(() => [0, 0, 1]));
  const positions = surface.getAttribute('POSITION')!;
  const heights = Array.from(
    surface.getIndices()!.getArray()!,
    (index) => positions.getElement(index, [])[2],
  );
  // Cut between corners 2 and 4, the two triangles have an area of about 0.87 + 0.5 = 1.37, and
  // the raised corner belongs to one of them. Cut between 1 and 3 they have about 1.41, and that
  // corner would appear twice.
  expect(heights.filter((z) => z === 1)).toHaveLength(1); // the raised corner is folded up
});

test.for(['little', 'big'] as const)(
  'an OBJ and its materials may be UTF-16: %s end first',
  async (end) => {
    const write = (text: string) => {
      // The mark at the start goes through the same encoding as the text, so it tells a reader the
      // order of the bytes in both cases.
      const bytes = Buffer.from(`\ufeff${text}`, 'utf16le');
      // swap16 swaps in place, which is fine as the buffer is used for nothing else. The copy
      // turns the Buffer into a plain Uint8Array.
      return Uint8Array.from(end === 'big' ? bytes.swap16() : bytes);
    };
    const { document, sources } = await openModel({
      'part.obj': write('mtllib böse.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl grün\nf 1 2 3'),
      'böse.mtl': write('newmtl grün\nKd 0 1 0'),
    });
    const [material] = document.getRoot().listMaterials();
    // The umlaut shows that both files were decoded properly: the name in one has to match the
    // name in the other for the green to arrive.
    expect([material!.getName(), material!.getBaseColorFactor()]).toEqual(['grün', [0, 1, 0, 1]]);
    expect(sources.resolved).toEqual(['böse.mtl']);
  },
);

test.for([
  // The lower row is red and green, and the upper one blue and white. Nothing has an alpha.
  [
    'wood.bmp',
    '424d460000000000000036000000280000000200000002000000010020000000000010000000130b0000130b000000000000000000000000ff0000ff0000ff000000ffffff00',
  ],
  ['wood.TGA', '0000020000000000000000000200020020000000ff0000ff0000ff000000ffffff00'],
] as const)('pictures of older programs are shown: %s', async ([name, hex]) => {
  const { document } = await openModel({
    'part.obj': 'mtllib part.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\nusemtl oak\nf 1/1 2/1 3/1',
    'part.mtl': `newmtl oak\nmap_Kd ${name}`,
    [name]: Uint8Array.fromHex(hex),
  });
  const [texture] = document.getRoot().listTextures();
  // glTF itself allows PNG and JPEG pictures, so BMP and TGA have to be converted on the way.
  expect(texture!.getMimeType()).toBe('image/png');
  const { width, data } = decode(texture!.getImage()!);
  expect(width).toBe(2);
  // Four bytes per pixel, with the upper row first although both files begin with the lower one.
  // Each pixel ends in ff: a picture without alpha must come out opaque, not with the zeros that
  // fill the fourth byte in the file.
  expect(Buffer.from(data).toString('hex')).toBe('0000ffffffffffffff0000ff00ff00ff');
});

test('files that a model lacks are told, looked for again, and do not keep it from being shown', async () => {
  const triangle = 'v 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl oak\nf 1 2 3';
  // One library lies outside the folder of the model, and the picture's path climbs out of the
  // project altogether. The bump map is missing as well, but the warning below doesn't mention it.
  const { document, sources, warnings } = await openModel({
    'a/part.obj': `mtllib ../lost.mtl\nmtllib part.mtl\n${triangle}`,
    'a/part.mtl': 'newmtl oak\nmap_Kd ../../../secret.png\nmap_Bump x.png',
  });
  expect(document.getRoot().listMaterials()[0]!.getName()).toBe('oak');
  // One message for both losses, with the names as the files write them, so that a person can find
  // them there.
  expect(warnings).toEqual([
    'part.obj is shown without "../lost.mtl", "../../../secret.png": the project has no such file.',
  ]);
  // A missing library is looked for where its path leads and also beside the model, so both places
  // are noted. The picture's path leads out of the project, so only the place beside the model
  // remains.
  expect(sources).toMatchObject({
    resolved: ['a/part.mtl'],
    unresolved: ['lost.mtl', 'a/lost.mtl', 'a/secret.png'],
  });
});

test('a glTF opens with its own files, and none from outside of the project', async () => {
  const { glb } = await openModel({ 'part.stl': binaryStl() });
  // A model opened by the plugin itself supplies the valid JSON and geometry, so the test needs no
  // glTF fixture.
  const { json, bin } = readGlbChunks(glb)!;
  // Replaces only the buffers: the geometry now has to come from the named file, while the views
  // into it stay right because the bytes are the same.
  const gltfWith = (uri: string) =>
    JSON.stringify({ ...json, buffers: [{ uri, byteLength: bin!.length }] });
  // The name in the JSON is percent-encoded, and the file in the project has a real space. They
  // meet only if the reference is decoded first.
  const opened = await openModel({
    'a/model.gltf': gltfWith('my%20corner.bin'),
    'a/my corner.bin': new Uint8Array(bin!),
  });
  expect(await boundsOf(opened.glb)).toEqual([0, 0, 0, 50, 20, 30]);
  expect(opened.sources).toMatchObject({ resolved: ['a/my corner.bin'], unresolved: [] });

  const { runtime } = await startKernel(assimp(), { 'a/model.gltf': gltfWith('../../secret.bin') });
  const resolving = resolve({ entryPath: 'a/model.gltf' }, runtime, { assimp: backend });
  // Unlike a missing picture, a buffer whose path leaves the project makes the opening fail, and
  // it does so in resolve, before anything is converted.
  await expect(resolving).rejects.toThrow('leaves its root: "a/../../secret.bin"');
});

test.for(['glb', 'gltf'])(
  'a %s has the pictures that lie beside it, and is shown without others',
  async (format) => {
    const { glb } = await openModel({ 'part.stl': binaryStl() });
    const { json, bin } = readGlbChunks(glb)!;
    // A GLB keeps its buffer inside, so only the glTF form gets a `uri`; spreading `false` adds
    // nothing. The three pictures are one that lies beside the model, one that is missing and one
    // on the web, each used by a material of its own.
    const pictured = {
      ...json,
      buffers: [{ byteLength: bin!.length, ...(format === 'gltf' && { uri: 'part.bin' }) }],
      images: [{ uri: 'oak%201.png' }, { uri: 'lost.png' }, { uri: 'https://example.org/a.png' }],
      textures: [{ source: 0 }, { source: 1 }, { source: 2 }],
      materials: [0, 1, 2].map((index) => ({
        pbrMetallicRoughness: { baseColorTexture: { index } },
      })),
    };
    // The GLB form swaps the JSON and keeps the binary chunk, so its geometry remains that of the
    // opened STL.
    const model =
      format === 'gltf' ? JSON.stringify(pictured) : writeGlbJson(glb, pictured as never);
    const { document, warnings, sources } = await openModel({
      [`a/part.${format}`]: model,
      'a/part.bin': new Uint8Array(bin!),
      'a/oak 1.png': picture,
    });
    const materials = document.getRoot().listMaterials();
    // The materials survive without their pictures. A web address is treated like a missing file
    // and lands in the same warning.
    expect(materials.map((one) => one.getBaseColorTexture()?.getImage()?.length)).toEqual([
      picture.length,
      undefined,
      undefined,
    ]);
    expect(warnings).toEqual([
      `part.${format} is shown without "lost.png", "https://example.org/a.png": the project has no such file.`,
    ]);
    // Checked with toContain because the glTF form also resolves its buffer, so the two lists
    // differ.
    expect(sources.resolved).toContain('a/oak 1.png');
    expect(sources.unresolved).toContain('a/lost.png');
  },
);

test('a 3MF has its objects in their places, names, colours and unit', async () => {
  // The nine numbers of the turning part of a 3MF transform; the three that follow it in each use
  // are the shift.
  const identity = '1 0 0 0 1 0 0 0 1';
  // Object 3 takes material 0 for its triangles, except for the second, which names material 1.
  // Object 4 has no mesh and places object 3 twice. Object 5 gives each triangle a colour per
  // corner.
  const resources = `
    <basematerials id="1"><base name="PLA" displaycolor="#FF0000"/><base name="Glass" displaycolor="#FFFFFF80"/></basematerials>
    <m:colorgroup id="2"><m:color color="#000000"/><m:color color="#FFFFFF"/></m:colorgroup>
    <object id="3" name="Lid &amp; co" pid="1" pindex="0">${mesh3mf(['', 'pid="1" p1="1"'])}</object>
    <object id="4" name="Pair"><components>
      <component objectid="3"/><component objectid="3" transform="${identity} 100 0 0"/>
    </components></object>
    <object id="5">${mesh3mf(Array(4).fill('pid="2" p1="0" p2="1" p3="1"'))}</object>`;
  const part = `<model><resources><object id="9" name="Part">${mesh3mf()}</object></resources></model>`;
  // The last item points into another part of the package through `p:path`, where its object 9 is
  // defined.
  const build = `<item objectid="4" transform="${identity} 0 0 10"/><item objectid="5"/><item objectid="9" p:path="/3D/part.model"/>`;
  const others = { '3D/part.model': part };
  const { glb, document } = await openModel({
    'box.3mf': packed3mf(resources, build, { unit: 'centimeter', others }),
  });
  // In centimetres the corner is 500 by 200 by 300 millimetres. The second lid is shifted by 100
  // cm, so it ends at 1000 + 500 = 1500, and the pair is lifted by 10 cm, so it ends at 300 + 100
  // = 400.
  expect(await boundsOf(glb)).toEqual([0, 0, 0, 1500, 200, 400]);
  const nodes = document.getRoot().listNodes();
  // Each placed mesh is a node with the name of its own object, so "Pair" doesn't appear. The
  // third has no name and is called after its position.
  expect(nodes.map((node) => node.getName())).toEqual(['Lid & co', 'Lid & co', 'Shape 3', 'Part']);
  const lid = nodes[0]!
    .getMesh()!
    .listPrimitives()
    .map((one) => one.getMaterial()!);
  // Two primitives, since one mesh uses two materials. The 80 at the end of Glass is 128 / 255,
  // about 0.5.
  expect(lid.map((one) => [one.getName(), one.getBaseColorFactor()[3]!.toFixed(1)])).toEqual([
    ['PLA', '1.0'],
    ['Glass', '0.5'],
  ]);
  const colors = nodes[2]!.getMesh()!.listPrimitives()[0]!.getAttribute('COLOR_0')!;
  // Black and white are the same in sRGB and in linear light, so this checks the order of the
  // corners apart from the conversion of colours.
  expect([0, 1].map((vertex) => colors.getElement(vertex, []))).toEqual([
    [0, 0, 0],
    [1, 1, 1],
  ]);
});

/**
 * An identity turn and a shift along x, as attribute text for items and components.
 */
const moved = (x: number) => `transform="1 0 0 0 1 0 0 0 1 ${x} 0 0"`;

/** Two parts on the first plate, one of them beside a block that only changes settings, and a copy on the second. */
const projects: Record<string, Uint8Array<ArrayBuffer>> = {
  'parts as objects': packed3mf(
    `<object id="7"><components>
      <component p:path="/3D/Objects/a.model" objectid="1"/>
      <component p:path="/3D/Objects/a.model" objectid="2" ${moved(20)}/>
      <component p:path="/3D/Objects/a.model" objectid="3" ${moved(50)}/>
    </components></object>`,
    `<item objectid="7"/><item objectid="7" ${moved(900)} printable="0"/><item objectid="7" ${moved(300)}/>`,
    {
      others: {
        '3D/Objects/a.model': `<model><resources>
          <object id="1">${mesh3mf()}</object>
          <object id="2" type="other">${mesh3mf()}</object>
          <object id="3">${mesh3mf()}</object>
        </resources></model>`,
        'Metadata/model_settings.config': `<config>
          <object id="7"><metadata key="name" value="Lamp"/><metadata key="extruder" value="2"/>
            <part id="1" subtype="normal_part"><metadata key="name" value="Foot"/><metadata key="extruder" value="1"/></part>
            <part id="2" subtype="modifier_part"><metadata key="name" value="Denser"/></part>
            <part id="3" subtype="normal_part"><metadata key="name" value="Shade"/></part>
          </object>
          <plate><metadata key="plater_id" value="1"/><metadata key="plater_name" value=""/>
            <model_instance><metadata key="object_id" value="7"/><metadata key="instance_id" value="0"/></model_instance></plate>
          <plate><metadata key="plater_id" value="2"/><metadata key="plater_name" value="Spares"/>
            <model_instance><metadata key="object_id" value="7"/><metadata key="instance_id" value="2"/></model_instance></plate>
          <plate><metadata key="plater_id" value="3"/></plate>
        </config>`,
        'Metadata/project_settings.config': '{"filament_colour": ["#FF0000", "#0000FF"]}',
      },
    },
  ),
  'parts in one mesh': packed3mf(
    `<object id="1"><mesh><vertices>${[0, 20, 50].flatMap((x) => corner.points.map((point) => `<vertex x="${point[0] + x}" y="${point[1]}" z="${point[2]}"/>`)).join('')}
    </vertices><triangles>${[0, 4, 8].flatMap((start) => corner.triangles.map(([a, b, c]) => `<triangle v1="${a + start}" v2="${b + start}" v3="${c + start}"/>`)).join('')}
    </triangles></mesh></object>`,
    `<item objectid="1"/><item objectid="1" ${moved(300)}/>`,
    {
      others: {
        'Metadata/Slic3r_PE_model.config': `<config><object id="1" instances_count="2">
          <metadata type="object" key="name" value="Lamp"/><metadata type="object" key="extruder" value="2"/>
          <volume firstid="0" lastid="3"><metadata type="volume" key="name" value="Foot"/>
            <metadata type="volume" key="volume_type" value="ModelPart"/><metadata type="volume" key="extruder" value="1"/></volume>
          <volume firstid="4" lastid="7"><metadata type="volume" key="name" value="Denser"/>
            <metadata type="volume" key="volume_type" value="ParameterModifier"/></volume>
          <volume firstid="8" lastid="11"><metadata type="volume" key="name" value="Shade"/>
            <metadata type="volume" key="volume_type" value="ModelPart"/><metadata type="volume" key="extruder" value="0"/></volume>
        </object></config>`,
        'Metadata/Slic3r_PE.config':
          '; extruder_colour = "";#0000FF\n; filament_colour = #FF0000;#00FF00\n',
      },
    },
  ),
};

// Both projects describe the same lamp, once as separate objects and once as ranges of triangles
// in one mesh, so one expectation has to hold for both ways of storing names, roles and filaments.
test.for(Object.keys(projects))(
  'a print project shows what is printed, with names and colours: %s',
  async (form) => {
    const { document, glb } = await openModel({ 'lamp.3mf': projects[form]! });
    const parts = document.getRoot().listNodes();
    const looks = parts.map((node) => [
      node.getName(),
      node.getMesh()!.listPrimitives()[0]!.getMaterial()!.getBaseColorFactor(),
    ]);
    const red = [1, 0, 0, 1];
    const blue = [0, 0, 1, 1];
    // "Denser" is missing because it only modifies settings. Foot names filament 1 itself, while
    // Shade names none, or 0, and inherits the 2 of the whole object. In the second form blue
    // comes from the extruder colours, which win over the green filament; red comes from the
    // filament list, as the other holds no colour there.
    expect(looks).toEqual([
      ['Foot', red],
      ['Shade', blue],
      ['Foot', red],
      ['Shade', blue],
    ]);
    // The last part of the copy begins at 300 + 50 and is 50 wide, so it ends at 400. The item at
    // 900 is switched off for printing and would have stretched the box far beyond that.
    expect(await boundsOf(glb)).toEqual([0, 0, 0, 400, 20, 30]);
  },
);

test('one plate of a print project can be chosen', async () => {
  const files = { 'lamp.3mf': projects['parts as objects']! };
  const { schema, defaults } = await parametersOf('lamp.3mf', files);
  expect(defaults).toEqual({ plate: 'all' });
  // The third plate has no objects and isn't offered. An empty name leaves just the number as the
  // title.
  expect(schema).toMatchObject({
    properties: {
      plate: {
        oneOf: [
          { const: 'all', title: 'All plates' },
          { const: '1', title: 'Plate 1' },
          { const: '2', title: 'Plate 2: Spares' },
        ],
      },
    },
  });
  // The described defaults are passed on to evaluate, so this also shows that they are accepted as
  // parameters.
  expect((await openModel(files, defaults as JsonObject)).warnings).toEqual([
    'lamp.3mf is shown without the objects that are switched off for printing.',
    'lamp.3mf has 2 plates side by side. Choose one under "Parameters" to see or print it alone.',
  ]);
  const spares = await openModel(files, { plate: '2' });
  // Neither the switched-off copy nor the other plate concerns a person who chose this one, so
  // both warnings are gone.
  expect(spares.warnings).toEqual([]);
  // The plate names instance 2 of object 7, counted from 0 with the switched-off item included,
  // which is the one shifted by 300. Counting only printed items would find nothing there.
  expect(await boundsOf(spares.glb)).toEqual([300, 0, 0, 400, 20, 30]);
});

test('a material that would be invisible is shown', async () => {
  const { document } = await openModel({
    'part.obj': 'mtllib part.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl red\nf 1 2 3',
    'part.mtl': 'newmtl red\nKd 1 0 0\nTr 1', // written as if it were the opacity
  });
  // Taken literally, `Tr 1` means wholly transparent. The expected alpha is 1, with the colour
  // kept.
  expect(document.getRoot().listMaterials()[0]!.getBaseColorFactor()).toEqual([1, 0, 0, 1]);
});

test('what is invisible or unknown in a 3MF is shown or named', async () => {
  // Gathers what the plugin can't show in one object: a texture group, painted triangles and a
  // lattice of beams. Its material is reached through a multiproperties entry that pairs the steel
  // with the texture, and the 00 at the end of its colour would make it invisible.
  const resources = `<basematerials id="1"><base name="Steel" displaycolor="#CAD1EE00"/></basematerials>
    <m:texture2dgroup id="2" texid="3"/>
    <m:multiproperties id="5" pids="1 2"><m:multi pindices="0 0"/></m:multiproperties>
    <object id="4" pid="5" pindex="0">${mesh3mf(['paint_color="4"']).replace('</mesh>', '<b:beamlattice><b:beams/></b:beamlattice></mesh>')}</object>`;
  const { document, warnings } = await openModel({
    'implant.3mf': packed3mf(resources, '<item objectid="4"/>'),
  });
  const [steel] = document.getRoot().listMaterials();
  expect([steel!.getName(), steel!.getBaseColorFactor()[3]]).toEqual(['Steel', 1]);
  // One sentence names each kind of loss, so the material must still arrive although its partner
  // in the pair is left out.
  expect(warnings).toEqual([
    'implant.3mf is shown without its textures, the colours that are painted on it, and its lattices of beams.',
  ]);
});

test('a shape that is placed leaning and in a mirror still faces outwards', async () => {
  // The determinant is 1 * -1 * 1 = -1: the shape is mirrored, which turns its triangles inside
  // out unless they are wound the other way, and its size stays at 50 * 20 * 30 / 6 = 5000. The
  // 0.5 makes it lean, which the translation, rotation and scale of a glTF node can't express.
  const item = '<item objectid="1" transform="1 0.5 0 0 -1 0 0 0 1 0 0 0"/>';
  const { document } = await openModel({
    'part.3mf': packed3mf(`<object id="1">${mesh3mf()}</object>`, item),
  });
  const primitive = document.getRoot().listMeshes()[0]!.listPrimitives()[0]!;
  expect(volumeOf(primitive)).toBeCloseTo(5000); // below zero when seen from inside
});

/**
 * The object contains itself, so unfolding its components would go on forever without a limit.
 */
const endless = packed3mf(
  '<object id="1"><components><component objectid="1"/></components></object>',
  '<item objectid="1"/>',
);
// As large as a package of this length can pretend to be.
const noise = Buffer.from(randomBytes(1_100_000)).toString('latin1');
/**
 * Random text hardly shrinks, so the package stays above a million bytes. The size claimed below
 * is then at most about 1000 times as large, a ratio that deflate can really reach, so the claim
 * can't be dismissed as impossible.
 */
const huge = packed3mf(noise, '');
/**
 * Finds the last entry of the ZIP directory by its signature. Buffer.from on an ArrayBuffer shares
 * the memory, so the position holds for `huge` too.
 */
const directory = Buffer.from(huge.buffer).lastIndexOf('PK\x01\x02');
// The unpacked size stands 24 bytes into a directory entry, low byte first. 1,100,000,000 is just
// above 1024 MB, which is 1,073,741,824 bytes.
new DataView(huge.buffer).setUint32(directory + 24, 1_100_000_000, true);

/** A triangle with another number in place of its first one. */
function spoiledGlb({ position = 0, index = 0 }): Uint8Array<ArrayBuffer> {
  // With the defaults of 0 for both parameters the values written below equal those already here,
  // so each call spoils only what it names.
  const positions = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const indices = new Uint32Array([0, 1, 2]);
  const material = createSurfaceMaterial({ isClosed: false });
  const glb = writeGlb({
    nodes: [{ name: '', primitives: [{ mode: 4, positions, indices, material }] }],
  });
  const { json, bin } = readGlbChunks(glb)!;
  const [first, second] = json['bufferViews'] as { byteOffset?: number; byteLength: number }[];
  // Tells the views apart by length, as their order is up to writeGlb: 9 floats take 36 bytes,
  // while 3 indices take 12 at most.
  const [places, corners] = first!.byteLength === 36 ? [first, second] : [second, first];
  // `bin` has to be a view into the memory of `glb`, since the changes are made here and `glb` is
  // what gets returned. Its own offset must be added for the same reason.
  const values = new DataView(bin!.buffer, bin!.byteOffset);
  values.setFloat32(places!.byteOffset ?? 0, position, true);
  // One byte is enough for any width of index, because the lowest byte comes first and the others
  // of the first index are 0.
  values.setUint8(corners!.byteOffset ?? 0, index);
  return glb;
}

// Each row expects a message for people, not just some failure. The web page, photo and answer
// posing as STL are about 200 bytes long, so they can't be turned down merely for being shorter
// than a binary header. cut.stl keeps 200 bytes: after the header of 84 there are 116 left, enough
// for 2 whole triangles of 50.
test.for<[name: string, content: string | Uint8Array<ArrayBuffer>, message: string]>([
  ['empty.stl', '', 'empty.stl is no STL file'],
  ['page.stl', `<!DOCTYPE html>${' '.repeat(200)}`, 'page.stl is no STL file'],
  ['photo.stl', Uint8Array.fromHex('ffd8ffe0'.padEnd(400, '7')), 'photo.stl is no STL file'],
  ['answer.stl', `{"message": "Not found"}${' '.repeat(200)}`, 'answer.stl is no STL file'],
  ['cut.stl', binaryStl().subarray(0, 200), 'only 2 of its 4 triangles are there'],
  ['counted.stl', binaryStl(1000), 'only 4 of its 1000 triangles are there'],
  ['text.stl', textStl('part').slice(0, 300), 'text.stl is cut off'],
  ['nan.stl', textStl('part').replaceAll('50', 'nan'), 'some corners of its shapes are nowhere'],
  [
    'square.stl',
    textStl('part').replace('endloop', 'vertex 1 2 3\nendloop'),
    "one of its triangles doesn't have three corners",
  ],
  ['cut.ply', binaryPly(true).subarray(0, -1), 'cut.ply is cut off'],
  ['other.ply', 'solid', 'other.ply is no PLY file'],
  ['lost.obj', 'v 0 0 0\nf 1 2 3', 'a face at vertex 2, which it lacks'],
  [
    'commas.obj',
    'v 1.5,0.5,0.5\nv 2.5,0.5,1.5\nv 1.5,2.5,1.5\nf 1 2 3',
    'corners of its shapes are nowhere',
  ],
  ['cut.3mf', endless.subarray(0, 200), 'cut.3mf is damaged'],
  ['open.3mf', packed3mf('<!--', ''), 'its model has no end'],
  ['endless.3mf', endless, 'made of more objects than can be shown'],
  ['huge.3mf', huge, 'unpacks to more than 1024 MB'],
  ['cut.glb', 'glTF', 'cut.glb is no GLB file'],
  [
    'old.glb',
    Uint8Array.fromHex('676c5446010000001600000002000000000000007b7d'),
    'old.glb is a glTF 1.0 file, which is too old',
  ],
  [
    'old.gltf',
    '{"asset":{"version":"1.0"},"buffers":{}}',
    'old.gltf is a glTF 1.0 file, which is too old',
  ],
  ['infinite.glb', spoiledGlb({ position: Infinity }), 'some corners of its shapes are nowhere'],
  ['far.glb', spoiledGlb({ index: 9 }), 'it has a triangle at a vertex that it lacks'],
  ['cut.fbx', fixture('part.fbx').subarray(0, 3000), 'cut.fbx is damaged'],
  ['cut.dae', '<COLLADA>', 'cut.dae is damaged'],
  ['old.dae', '<COLLADA version="1.3.1"></COLLADA>', 'a COLLADA 1.3 file, which is too old'],
  [
    'old.wrl',
    '#VRML V1.0 ascii\nSeparator { Cube { } }',
    'old.wrl is a VRML 1.0 file, which is too old',
  ],
  [
    'old.fbx',
    '; FBX 6.1.0 project file\nFBXHeaderExtension: {\n FBXVersion: 6100\n}',
    'is an FBX 6.1 file, which is too old',
  ],
  [
    'older.fbx',
    new Uint8Array(Buffer.from('Kaydara FBX Binary  \0\x1a\0\xd4\x17\0\0\0', 'latin1')),
    'is an FBX 6.1 file, which is too old',
  ],
])('%s tells what is wrong with it', async ([name, content, message]) => {
  // toThrow with a string looks for it anywhere in the message, so the rows can leave out the
  // beginning.
  await expect(openModel({ [name]: content })).rejects.toThrow(message);
});

test('a VRML file without shapes tells where they are', async () => {
  // The two ways to write a reference: a single string and a list in brackets.
  const inline = 'Inline { url "lamp.wrl" }\nInline { url [ "foot.wrl" ] }';
  // The box stands inside a level that is shown by distance. It is left out as well, so the file
  // counts as having no shapes.
  const near = 'LOD { range [ 5 ] level [ Shape { geometry Box { } } ] }';
  const { warnings } = await openModel({ 'room.wrl': `#VRML V2.0 utf8\n${inline}\n${near}` });
  // The model opens instead of failing, and the warnings explain the empty view. The files named
  // by the references are told as they are written.
  expect(warnings).toEqual([
    'room.wrl has no shapes.',
    'room.wrl is shown without what it takes from "lamp.wrl", what it takes from "foot.wrl", and the shapes that it shows by their distance.',
  ]);
});

test('an opened model has edges when a view wants them, and is exported in the wanted axes and unit', async () => {
  const { kernel, glb } = await openModel({ 'part.stl': binaryStl() });
  // Gives the glTF modes of the primitives of the first mesh: 4 stands for triangles and 1 for
  // lines.
  const modesOf = (bytes: unknown) =>
    readGlbJson(bytes as Uint8Array).meshes![0]!.primitives.map(({ mode }) => mode);
  expect(modesOf((await kernel.render(glb)).content)).toEqual([4]);
  const drawn = await kernel.render(glb, { content: { includeEdges: true } });
  // The lines are added for this view only; the same `glb` was rendered without them just before.
  expect(modesOf(drawn.content)).toEqual([4, 1]);

  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('glb', glb, { options });
  // Bounds are taken from the exported bytes as they are, so the axes and unit of the file itself
  // are what is checked.
  const { min, max } = getBounds(
    (await readGltfDocument(files[0]!.bytes)).getRoot().listScenes()[0]!,
  );
  // Rounding removes the small errors of converting units, and adding 0 turns -0 into 0, which
  // toEqual would otherwise tell apart.
  expect([...min, ...max].map((end) => Math.round(end) + 0)).toEqual([0, 0, 0, 50, 20, 30]);
});

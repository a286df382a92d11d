/*
 * Checks AMF reading from end to end: small AMF texts are converted to GLB, and the GLB is read
 * back to see what became of them. The helpers build XML from the shared corner model, which spans
 * 50 by 20 by 30, so each test states only what is special about its file. Expected results are
 * the bounds, the warnings and a row of names and colours for each node.
 */
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { expect, test } from 'vitest';
import { convertFiles } from '../backend/convert.ts';
import { boundsOf, corner } from '../fixtures/models.ts';

async function open(content: string) {
  const bytes = new TextEncoder().encode(`<?xml version="1.0"?><amf>${content}</amf>`);
  const { files, warnings } = await convertFiles([{ name: 'part.amf', bytes }], { to: 'glb' });
  const glb = files[0]!.bytes;
  const nodes = (await readGltfDocument(glb)).getRoot().listNodes();
  // A row holds the node's name, then the material names of its primitives, then their base
  // colours rounded to two digits. A shape with two primitives therefore has five entries.
  const looks = nodes.map((node) => {
    const primitives = node.getMesh()!.listPrimitives();
    const materials = primitives.map((one) => one.getMaterial()!);
    const colors = materials.map((one) =>
      one.getBaseColorFactor().map((value) => +value.toFixed(2)),
    );
    return [node.getName(), ...materials.map((one) => one.getName()), ...colors];
  });
  return { bounds: await boundsOf(glb), looks, warnings };
}

const colored = (r: number, g: number, b: number) =>
  `<color><r>${r}</r><g>${g}</g><b>${b}</b></color>`;
const named = (name: string) => `<metadata type="name">${name}</metadata>`;
const vertices = corner.points.map(
  ([x, y, z]) => `<vertex><coordinates><x>${x}</x><y>${y}</y><z>${z}</z></coordinates></vertex>`,
);
const triangles = corner.triangles.map(
  ([a, b, c]) => `<triangle><v1>${a}</v1><v2>${b}</v2><v3>${c}</v3></triangle>`,
);
const mesh = (volumes: string) =>
  `<mesh><vertices>${vertices.join('')}</vertices>${volumes}</mesh>`;
const part = `<object id="1">${mesh(`<volume>${triangles.join('')}</volume>`)}</object>`;

test('an AMF object shows all of its volumes, each in its name and colour, but no modifiers', async () => {
  const { looks, bounds, warnings } = await open(`
    <object id="1">${named('Lamp')}${mesh(`
      <volume materialid="5">${named('Foot &amp; co')}${triangles[0]}</volume>
      <volume materialid="6">${triangles[1]}</volume>
      <volume materialid="6">${colored(0, 0, 1)}${triangles[2]}
        ${triangles[3]!.replace('<v1>', `${colored(1, 1, 1)}<v1>`)}</volume>
      <volume><metadata type="slic3r.modifier">1</metadata>${triangles[2]}</volume>
      <volume><metadata type="slic3r.volume_type">SupportBlocker</metadata>${triangles[2]}</volume>
    `)}</object>
    <material id="5">${named('PLA')}${colored(0.5, 0, 0)}</material>
    <material id="6">${named('Glass')}<color><r>0</r><g>1</g><b>0</b><a>0.5</a></color></material>`);
  // Red 0.5 becomes ((0.5 + 0.055) / 1.055) ^ 2.4, about 0.21, while the alpha of 0.5 stays as it
  // is. The third volume has two primitives because one of its triangles has a colour of its own,
  // and both colours win over the green of material 6.
  expect(looks).toEqual([
    ['Foot & co', 'PLA', [0.21, 0, 0, 1]], // in linear light
    ['Lamp', 'Glass', [0, 1, 0, 0.5]],
    ['Lamp', 'Glass', 'Glass', [0, 0, 1, 1], [1, 1, 1, 1]],
  ]);
  expect(bounds).toEqual([0, 0, 0, 50, 20, 30]);
  expect(warnings).toEqual([]);
});

test('an AMF without colours is grey like any other model', async () => {
  expect((await open(part)).looks).toEqual([['', '', [0.7, 0.7, 0.7, 1]]]);
});

test('copies of AMF objects are turned about x, y and z, one after the other, and moved', async () => {
  const copy = (id: number, values: string) => `<instance objectid="${id}">${values}</instance>`;
  const turned = copy(1, '<deltax>100</deltax><rx>90</rx><rz>90</rz>');
  // About x, the corner of 50 by 20 by 30 comes to 0…50, -30…0, 0…20; about z then to 0…30, 0…50, 0…20.
  expect(await open(`${part}<constellation id="1">${turned}</constellation>`)).toMatchObject({
    bounds: [100, 0, 0, 130, 50, 20],
    looks: [expect.anything()],
  });
  // Constellation 2 spans 100…130, 0…50, 0…20. Moved by 7 it reaches z 7…27; doubled about the
  // origin it spans 200…260, 0…100, 0…40. Together they give the bounds below.
  const nested = `<constellation id="2">${turned}</constellation>
    <constellation id="3">${copy(2, '<deltaz>7</deltaz>')}${copy(2, '<scale>2</scale>')}</constellation>`;
  expect(await open(part + nested)).toMatchObject({
    bounds: [100, 0, 0, 260, 100, 40],
    looks: [expect.anything(), expect.anything()],
  });
  // The first copy is left out with a warning, and the second moves y from 0…20 to 5…25.
  const unprinted = copy(1, '<printable>0</printable>') + copy(1, '<deltay>5</deltay>');
  expect(await open(`${part}<constellation id="2">${unprinted}</constellation>`)).toMatchObject({
    bounds: [0, 5, 0, 50, 25, 30],
    warnings: ['part.amf is shown without the objects that are switched off for printing.'],
  });
});

// In the endless case, constellations 2 and 3 contain each other, so neither counts as a starting
// point. Constellation 4 is there because no instance refers to it: placing begins with it and
// runs into the loop.
test.for([
  ['cut off', '<object id="1"><!--', 'part.amf is cut off: its model has no end'],
  ['lost', part.replace('<v1>0', '<v1>9'), 'it has a triangle at a vertex that it lacks'],
  [
    'endless',
    `${part}<constellation id="2"><instance objectid="3"/></constellation>
     <constellation id="3"><instance objectid="2"/><instance objectid="2"/></constellation>
     <constellation id="4"><instance objectid="2"/></constellation>`,
    'made of more objects than can be shown',
  ],
] as const)('an AMF file tells what is wrong with it: %s', async ([, content, message]) => {
  await expect(open(content)).rejects.toThrow(message);
});

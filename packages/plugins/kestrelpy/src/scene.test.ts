/*
 * Converts small bundles of tetrahedra to GLB and reads back the JSON and the topology. The tests
 * follow what the options and looks of a shape change in the file: its nodes and names, materials,
 * units, pictures and mechanism.
 */
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { makeBundle, tetrahedron } from './fixtures/bundle.ts';
import { readKestrelpyMeshBundle } from './mesh-bundle.ts';
import { convertKestrelpyGeometriesToGltf, type KestrelpyGltfOptions } from './scene.ts';

/**
 * Takes the shapes through a real bundle rather than straight to the converter. `more` goes into
 * the bundle beside the shapes, the other options go to the converter and come last, so that they
 * win over what the bundle has.
 */
function convert(
  shapes: Parameters<typeof makeBundle>[0],
  { more = {}, ...options }: Partial<KestrelpyGltfOptions> & { readonly more?: object } = {},
) {
  const issues: KernelIssue[] = [];
  const glb = convertKestrelpyGeometriesToGltf({
    ...readKestrelpyMeshBundle(makeBundle(shapes, { ...more })),
    onIssues: (found) => issues.push(...found),
    ...options,
  });
  return { json: readGlbJson(glb), topology: readCadTopology(readGlbChunks(glb)!), issues };
}

test('shapes that show nothing have no node, and others keep their names apart', () => {
  // It has lines but no triangles, so it shows nothing once edges are off.
  const wire = { lines: tetrahedron.lines, name: 'Wire' };
  const shapes = [wire, { ...tetrahedron, name: 'Tip' }, { ...tetrahedron, name: 'Tip' }];
  const { json, topology } = convert(shapes, { includeEdges: false });
  // Names are given after the hidden shape is dropped, and the second "Tip" gets a number.
  expect(json.nodes!.map(({ name }) => name)).toEqual(['Tip', 'Tip 2']);
  // The edge group is listed although no lines are drawn. Its 6 numbers are one segment: two
  // points of three coordinates.
  expect(topology!['components']).toMatchObject([
    {
      id: 'component:tip',
      nodeIndex: 0,
      selector: 'node/0',
      edgeGroups: [{ start: 0, count: 6, edgeId: 0 }],
      capabilities: {
        hasPreciseTopology: true,
        exports: [{ fidelity: 'mesh' }, { formats: ['step'] }],
      },
    },
    { id: 'component:tip-2', nodeIndex: 1 },
  ]);
  // Edges are drawn by default, which brings the wire back.
  expect(convert(shapes).json.nodes).toHaveLength(3);
});

test('without the topology nothing tells of parts', () => {
  const { json, topology } = convert([tetrahedron], { includeQivTopology: false });
  expect(topology).toBeUndefined();
  expect(json.extensionsUsed).toEqual(['KHR_materials_unlit']);
  expect(JSON.stringify(json)).not.toMatch(/qivComponent|edgeGroups/);
  // One for the faces and one for the lines, which are still drawn.
  expect(json.meshes![0]!.primitives).toHaveLength(2);
});

test('materials follow the shape and the unit of the file', () => {
  // Lengths in a material are in metres, so 0.002 becomes 2 in a file in millimetres.
  const volume = { thicknessFactor: 0.002, attenuationColor: [1, 0, 0] };
  const glass = { extensions: { KHR_materials_volume: volume, KHR_materials_transmission: {} } };
  const { json } = convert(
    [
      tetrahedron,
      { ...tetrahedron, color: '#ff0000', opacity: 0.5 },
      { ...tetrahedron, material: glass },
      { ...tetrahedron, roughness: 1 },
    ],
    { unit: { length: 'millimeter' }, coordinateSystem: 'z-up', includeEdges: false },
  );
  // The plain tetrahedron is closed, so its back sides needn't be drawn. Half an opacity needs
  // blending and shows the back sides as well.
  expect(json.materials).toMatchObject([
    { doubleSided: false },
    {
      doubleSided: true,
      alphaMode: 'BLEND',
      pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 0.5] },
    },
    { extensions: { KHR_materials_volume: { ...volume, thicknessFactor: 2 } } },
    { doubleSided: false },
  ]);
  // 1 is what glTF assumes for a missing roughness, so it isn't written.
  expect(json.materials![3]!.pbrMetallicRoughness).not.toHaveProperty('roughnessFactor');
  // With Z up and in millimetres, the file has the same axes and unit as the bundle, and the
  // coordinates stay as they are.
  expect(json.accessors![0]!.max).toEqual([10, 10, 10]);
});

test('a picture is laid onto a shape', () => {
  // The picture is just the first 4 bytes of the body, since only its type and place in the file
  // matter here.
  const bundle = makeBundle(
    [{ ...tetrahedron, material: { pbrMetallicRoughness: { baseColorTexture: { index: 0 } } } }],
    { images: [{ mimeType: 'image/png', data: [0, 4] }], textures: [{ source: 0 }] },
  );
  const glb = convertKestrelpyGeometriesToGltf({
    ...readKestrelpyMeshBundle(bundle),
    onIssues: () => expect.fail(),
  });
  const { meshes, images } = readGlbJson(glb);
  // The bundle has no surface coordinates. They are added because the material has a texture.
  expect(Object.keys(meshes![0]!.primitives[0]!.attributes)).toContain('TEXCOORD_0');
  expect(images).toMatchObject([{ mimeType: 'image/png' }]);
});

test('a faulty mechanism is told, and left out', () => {
  // A text in place of the list of links. The rest of the topology must survive it.
  const { topology, issues } = convert([tetrahedron], { more: { mechanism: { links: 'none' } } });
  expect(topology).not.toHaveProperty('mechanism');
  expect(issues).not.toEqual([]);
});

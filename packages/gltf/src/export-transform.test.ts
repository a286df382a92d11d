/*
 * Runs small GLBs through transformGltfExportBytes and reads the results back, to pin what an
 * export changes and what it must leave alone. They are built from one shared part with geometry,
 * a scaled and moved node, a material with a thickness, and extras. Some cases turn the axes,
 * change the unit or switch the container. Others attach a topology payload or a mechanism and
 * check when it is kept, converted or dropped.
 */
import assert from 'node:assert/strict';
import type { Volume } from '@gltf-transform/extensions';
import { test } from 'vitest';
import type { CadTopologyPayload } from './cad-topology.ts';
import { transformGltfExportBytes, type GltfExportOptions } from './export-transform.ts';
import { readGltfDocument, writeGltfDocument } from './extensions/index.ts';
import { readGlbChunks, readGlbJson } from './glb-chunks.ts';
import type { GlbScene } from './glb-scene.ts';
import { readCadTopology, withCadTopology } from './topology-extension.ts';
import { writeGlb } from './write-glb.ts';

/**
 * Only the first vertex is compared; its three different coordinates reveal a swapped axis or a
 * lost sign.
 */
const positions = new Float32Array([1, 2, 3, 0, 0, 0, 0, 1, 0]);
const faceGroups = [{ start: 0, count: 3, faceId: 0 }];
/**
 * The first two keys belong to the topology and go when it goes; `authored` is foreign to it and
 * must stay.
 */
const extras = { qivComponentId: 'c1', faceGroups, authored: true };
/**
 * The node's matrix is in column order: a scale of 1, 2, 3 and a move by 5 along y.
 */
const scene: GlbScene = {
  nodes: [
    {
      name: 'part',
      matrix: [1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 3, 0, 0, 5, 0, 1],
      extras: { qivComponentId: 'c1', qivComponentKind: 'part' },
      primitives: [
        {
          mode: 4,
          positions,
          normals: new Float32Array([0, 1, 0, 0, 1, 0, 0, 1, 0]),
          tangents: new Float32Array([0, 0, 1, -1, 0, 0, 1, -1, 0, 0, 1, -1]),
          material: { extensions: { KHR_materials_volume: { thicknessFactor: 0.002 } } },
          extras,
        },
      ],
    },
  ],
};

const zUp = { coordinateSystem: 'z-up' } as const;
const millimeters = { unit: { length: 'millimeter' } } as const;

/**
 * Z up turns (x, y, z) into (x, -z, y), so (1, 2, 3) becomes (1, -3, 2), while a scale only swaps
 * its last two factors. Millimetres multiply positions, translations and the thickness by 1000, as
 * 0.002 to 2, but not directions or scales. The tangent's fourth number is a sign and stays -1.
 */
const conventions: [
  options: Omit<GltfExportOptions, 'format'>,
  expected: {
    position: number[];
    normal: number[];
    tangent: number[];
    translation: number[];
    scale: number[];
    thickness: number;
  },
][] = [
  [
    zUp,
    {
      position: [1, -3, 2],
      normal: [0, 0, 1],
      tangent: [0, -1, 0, -1],
      translation: [0, 0, 5],
      scale: [1, 3, 2],
      thickness: 0.002,
    },
  ],
  [
    millimeters,
    {
      position: [1000, 2000, 3000],
      normal: [0, 1, 0],
      tangent: [0, 0, 1, -1],
      translation: [0, 5000, 0],
      scale: [1, 2, 3],
      thickness: 2,
    },
  ],
  [
    { ...zUp, ...millimeters },
    {
      position: [1000, -3000, 2000],
      normal: [0, 0, 1],
      tangent: [0, -1, 0, -1],
      translation: [0, 0, 5000],
      scale: [1, 3, 2],
      thickness: 2,
    },
  ],
];
for (const [options, expected] of conventions) {
  test(`exports geometry with ${JSON.stringify(options)}`, async () => {
    for (const format of ['glb', 'gltf'] as const) {
      const exported = await transformGltfExportBytes(writeGlb(scene), { ...options, format });
      const root = (await readGltfDocument(exported)).getRoot();
      const node = root.listNodes()[0]!;
      const primitive = node.getMesh()!.listPrimitives()[0]!;
      const volume = root.listMaterials()[0]!.getExtension<Volume>('KHR_materials_volume')!;
      const actual = {
        position: primitive.getAttribute('POSITION')!.getElement(0, []),
        normal: primitive.getAttribute('NORMAL')!.getElement(0, []),
        tangent: primitive.getAttribute('TANGENT')!.getElement(0, []),
        translation: node.getTranslation(),
        scale: node.getScale(),
        thickness: volume.getThicknessFactor(),
      };
      assert.deepEqual(JSON.parse(JSON.stringify(actual)), expected); // JSON has no -0
    }
  });
}

test('an animation moves a model within its new frame', async () => {
  const document = await readGltfDocument(writeGlb(scene));
  const [node] = document.getRoot().listNodes();
  const path = document
    .createAccessor()
    .setType('VEC3')
    .setArray(new Float32Array([1, 2, 3]));
  const times = document.createAccessor().setArray(new Float32Array([0]));
  const sampler = document.createAnimationSampler().setInput(times).setOutput(path);
  const channel = document
    .createAnimationChannel()
    .setTargetNode(node!)
    .setTargetPath('translation')
    .setSampler(sampler);
  document.createAnimation().addSampler(sampler).addChannel(channel);
  for (const accessor of [path, times]) accessor.setBuffer(document.getRoot().listBuffers()[0]!);

  const options = { ...zUp, ...millimeters, format: 'glb' } as const;
  const exported = await transformGltfExportBytes(
    await writeGltfDocument(document, 'glb'),
    options,
  );
  const [animation] = (await readGltfDocument(exported)).getRoot().listAnimations();
  const [moved] = animation!.listChannels();
  const [x, y, z] = moved!.getSampler()!.getOutput()!.getArray()!;
  // The animated value is put on its node and seen from the world, so it does not matter whether
  // the keys or a parent node carry the new frame. It replaces the node's own move by 5, and (1,
  // 2, 3) in metres must end at (1000, -3000, 2000).
  const place = moved!.getTargetNode()!.setTranslation([x!, y!, z!]).getWorldTranslation();
  assert.deepEqual(
    place.map((coordinate) => Math.round(coordinate)),
    [1000, -3000, 2000],
  );
});

test('a change of the container alone keeps everything, and none gives the same bytes', async () => {
  const glb = writeGlb(withCadTopology(scene, topologyOf(true)));
  // Equality here means the same array, so nothing may be copied when the format already fits.
  assert.equal(await transformGltfExportBytes(glb, { format: 'glb' }), glb);
  const gltf = await transformGltfExportBytes(glb, { format: 'gltf' });
  assert.equal(await transformGltfExportBytes(gltf, { format: 'gltf' }), gltf);
  const back = await transformGltfExportBytes(gltf, { format: 'glb' });
  assert.deepEqual(readCadTopology(readGlbChunks(back)!), topologyOf(true));
  assert.deepEqual(readGlbJson(back).meshes?.[0]?.primitives[0]?.extras, extras);
});

test('a transform keeps the topology only of components that are made from meshes', async () => {
  const options = { ...zUp, format: 'glb', preserveMeshTopology: true } as const;
  // One component with precise topology is enough to drop the whole payload, whereas a payload
  // without components is kept. With preserveMeshTopology off, even a payload made from meshes is
  // dropped.
  const cases: [payload: CadTopologyPayload, options: GltfExportOptions, isKept: boolean][] = [
    [topologyOf(false), options, true],
    [topologyOf(), options, true],
    [topologyOf(false, true), options, false],
    [topologyOf(false), { ...options, preserveMeshTopology: false }, false],
  ];
  for (const [payload, exportOptions, isKept] of cases) {
    const exported = await transformGltfExportBytes(
      writeGlb(withCadTopology(scene, payload)),
      exportOptions,
    );
    const json = readGlbJson(exported);
    assert.deepEqual(readCadTopology(readGlbChunks(exported)!), isKept ? payload : undefined);
    assert.deepEqual(json.meshes?.[0]?.primitives[0]?.extras, isKept ? extras : { authored: true });
    // The node's extras hold topology keys alone, so no extras are left once the topology goes.
    assert.deepEqual(json.nodes?.[0]?.extras, isKept ? scene.nodes[0]?.extras : undefined);
  }
});

test('a mechanism follows the vertices into their new frame, or fails the export', async () => {
  const options = { ...zUp, ...millimeters, format: 'glb', preserveMeshTopology: true } as const;
  const exportWith = (mechanism: unknown) =>
    transformGltfExportBytes(
      writeGlb(withCadTopology(scene, { ...topologyOf(false), mechanism })),
      options,
    );
  const hinge = { type: 'revolute', parent: 'base', child: 'lid' };
  const mechanism = {
    schemaVersion: 1,
    units: { length: 'm', angle: 'deg' },
    root: 'base',
    links: { base: { components: ['c1'] }, lid: { components: [] } },
    joints: { hinge: { ...hinge, origin: [0.001, 0.002, 0.003], axis: [0, 1, 0] } },
  };
  const exported = await exportWith(mechanism);
  // The origin is a place, so it is both turned and scaled: (0.001, 0.002, 0.003) m becomes (1,
  // -3, 2) mm. The axis is a direction and only turns. The unit of length is rewritten to match,
  // and the angle stays in degrees.
  assert.deepEqual(readCadTopology(readGlbChunks(exported)!)?.['mechanism'], {
    ...mechanism,
    units: { length: 'mm', angle: 'deg' },
    joints: { hinge: { ...hinge, origin: [1, -3, 2], axis: [0, 0, 1] } },
  });
  // A root that is missing from the links rejects the whole export; the mechanism is not silently
  // left out.
  await assert.rejects(
    exportWith({ ...mechanism, root: 'lamp' }),
    new Error('Cannot preserve mesh mechanism: Root "lamp" is not a declared link.'),
  );
});

/**
 * Makes one component for each flag, numbered from c1, which is the id in the shared scene's
 * extras. All of them name node 0, and no flags give an empty list.
 */
function topologyOf(...precise: boolean[]): CadTopologyPayload {
  return {
    schemaVersion: 1,
    components: precise.map((hasPreciseTopology, index) => ({
      id: `c${index + 1}`,
      name: 'part',
      kind: 'part',
      selector: 'node/0',
      nodeIndex: 0,
      sourceRefs: {},
      capabilities: { hasPreciseTopology },
    })),
  };
}

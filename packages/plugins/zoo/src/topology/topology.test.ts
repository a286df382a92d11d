/*
 * Checks names, marks and neighbours on a model of five unit cubes, and the matching and the
 * reading of references on small data of their own. The first three tests render the model through
 * the kernel, with or without topology, and look into the resulting GLB. The last two call the
 * functions directly, where exact costs and broken references are easier to set up.
 */
import { readGlbJson, type CadTopologyPayload } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { zorlenTopologyExtension } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { ZooNativeHandle } from '../handle.ts';
import { zoo } from '../index.ts';
import { matchSolidNamesByBounds } from './boxes.ts';
import { enrichZooGltfTopology } from './enrich.ts';
import { asKittyCadBrepPayload, getFaceEdgeIndices, type BrepReferenceWarning } from './payload.ts';

/**
 * A square of side 1 whose corner lies at `x` on the X axis, extruded by 1. Callers space the
 * cubes 5 apart so that their boxes don't overlap.
 */
const cube = (x: number) => `startSketchOn(XY)
  |> startProfile(at = [${x}, 0])
  |> line(end = [1, 0])
  |> line(end = [0, 1])
  |> line(end = [-1, 0])
  |> close()
  |> extrude(length = 1)`;

/**
 * Holds solids in a plain variable, an array and an object, and ends with one that no variable
 * holds.
 */
const model = `ring = ${cube(0)}
planets = [${cube(5)}, ${cube(10)} |> rotate(yaw = 30)]
gear = { hub = ${cube(15)} }
${cube(20)}`;

async function render(includeTopology: boolean) {
  const kernel = await startKernel<ZooNativeHandle>(zoo(), { 'main.kcl': model });
  const { content } = await kernel.render(await kernel.evaluate('main.kcl'), {
    content: { includeTopology },
  });
  return content as Uint8Array;
}

const topologyOf = (glb: Uint8Array) =>
  readGlbJson(glb).extensions![zorlenTopologyExtension] as CadTopologyPayload;

/**
 * In the order of the nodes, which the assertions rely on.
 */
const named = ['ring', 'planets[0]', 'planets[1]', 'gear.hub'];

test('solids have the names of the variables that hold them', async () => {
  const glb = await render(false);
  const { nodes = [] } = readGlbJson(glb);
  expect(nodes.map(({ name }) => name)).toEqual([...named, 'Shape 5']);
});

test('bodies and their faces can be picked', async () => {
  const glb = await render(true);
  const { nodes = [], meshes = [] } = readGlbJson(glb);
  expect(topologyOf(glb).components).toMatchObject([
    { id: 'component:ring', name: 'ring', nodeIndex: 0 },
    { id: 'component:planets-0', name: 'planets[0]' },
    { id: 'component:planets-1', name: 'planets[1]' },
    { id: 'component:gear-hub', name: 'gear.hub' },
    { id: 'node:4', name: 'Shape 5' },
  ]);
  expect(nodes[3]!.extras).toEqual({
    qivComponentId: 'component:gear-hub',
    qivComponentKind: 'body',
    qivComponentSelector: 'node/3',
  });
  // A cube has six faces, so the last one is number 5.
  const faces = meshes[3]!.primitives.slice(0, 6);
  expect(faces[5]!.extras).toEqual({
    qivComponentId: 'component:gear-hub:face-5',
    qivComponentKind: 'face',
    qivComponentSelector: 'mesh/3/primitive/5',
    qivSectionOwnerComponentId: 'component:gear-hub',
  });
  const { adjacentFaces } = topologyOf(glb).components[0]!.sourceRefs as {
    adjacentFaces: number[][];
  };
  // Each side of a cube meets four others, all but the opposite one.
  expect(adjacentFaces.map(({ length }) => length)).toEqual([4, 4, 4, 4, 4, 4]);
});

test('solids without names are known by their boxes', async () => {
  // Starts from a GLB without topology, so that the call under test is what adds it. The turned
  // cube has its corners at (10, 0) to (11, 1) rotated by 30 degrees about the origin, which span
  // about 8.16 to 9.53 in X and 5 to 6.37 in Y. The box given encloses that closely.
  const glb = await enrichZooGltfTopology(await render(false), {
    bounds: [
      { name: 'turned', min: [8.1, 4.9, 0], max: [9.6, 6.4, 1] },
      { name: 'first', min: [0, 0, 0], max: [1, 1, 1] },
    ],
    onWarnings: (warnings) => expect(warnings).toEqual([]),
  });
  const names = topologyOf(glb).components.map(({ name }) => name);
  // Matched bodies take the new names in place of `ring` and `planets[1]`; the other three fit no
  // box and keep theirs.
  expect(names).toEqual(['first', 'planets[0]', 'turned', 'gear.hub', 'Shape 5']);
});

test('a name goes to the body that its box encloses most closely', () => {
  const box = (min: number, max: number) => ({ min: [min, min, min], max: [max, max, max] });
  const names = [
    { name: 'shell', ...box(0, 10) },
    { name: 'core', ...box(4, 6) },
  ];
  // The small body fits both boxes, at a cost of 0 for `core` and about 0.96 for `shell`. The
  // large one fits only `shell`. Bodies and names stand in opposite orders, so pairing them by
  // position would fail.
  expect(matchSolidNamesByBounds([box(4, 6), box(0, 10)], names)).toEqual(['core', 'shell']);
  // The first body lies outside of both boxes and the second has none. The last two are equal: the
  // earlier one takes `core`, and the other is left with the looser `shell`.
  expect(matchSolidNamesByBounds([box(20, 30), undefined, box(4, 6), box(4, 6)], names)).toEqual([
    undefined,
    undefined,
    'core',
    'shell',
  ]);
});

test('references that lead to nothing are told', () => {
  const brep = { solids: [], shells: [], faces: [{ loops: [0, 7] }], edges: [{}, 'none'] };
  // The list of loops is missing, so the whole payload is refused.
  expect(asKittyCadBrepPayload(brep)).toBeUndefined();
  const payload = asKittyCadBrepPayload({
    ...brep,
    loops: [{ edges: [0, null, 1, { index: 0 }] }],
  });
  const warnings: BrepReferenceWarning[] = [];
  // Edge 0 is referred to once by its index and once by a record, and both count. The null is
  // skipped, edge 1 is a hole because 'none' isn't a record, and loop 7 doesn't exist.
  expect(getFaceEdgeIndices(payload!, 0, warnings)).toEqual([0, 0]);
  expect(warnings).toEqual([
    { code: 'KBR_INVALID_EDGE_REF', faceIndex: 0, loopIndex: 0, edgeEntry: '1' },
    { code: 'KBR_INVALID_LOOP_REF', faceIndex: 0, loopIndex: 7 },
  ]);
});

/*
 * Checks how marked glTF nodes become components, how a model's size is measured and how presets
 * turn size into tolerances. The table describes small node trees, which a helper turns into bare
 * glTF JSON and reads back as short strings such as "part m". The later tests of topology and size
 * need real GLB bytes, so they write a one-triangle model.
 */
import { createSurfaceMaterial, writeGlb } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { glbDiagonal } from './diagonal.ts';
import { resolvePlovaniteTessellation } from './tessellation.ts';
import { addPlovaniteTopology, derivePlovaniteTopology } from './topology.ts';

type Json = NonNullable<Parameters<typeof derivePlovaniteTopology>[0]>;

interface Node {
  readonly name?: string;
  readonly solid?: true;
  readonly children?: number[];
  /** For each primitive the node of its maker. */
  readonly owners?: readonly (number | undefined)[];
}

/** Which primitives ("node/primitive") each listed component has. */
function componentsOf(nodes: readonly Node[]) {
  // A mesh has the same index as its node here. Nodes without owners refer to no mesh, though an
  // empty one stands at their index.
  const json = {
    nodes: nodes.map(({ solid, owners, ...node }, mesh) => ({
      ...node,
      extras: { openscad: { solid } },
      ...(owners && { mesh }),
    })),
    meshes: nodes.map(({ owners = [] }) => ({
      primitives: owners.map((owner) => ({ extras: { openscad: { owner } } })),
    })),
  } as unknown as Json;
  const payload = derivePlovaniteTopology(json);
  return payload?.components.map(({ name, kind, primitiveRefs = [] }) => [
    `${kind} ${name}`,
    ...primitiveRefs.map(({ nodeIndex, primitiveIndex }) => `${nodeIndex}/${primitiveIndex}`),
  ]);
}

// In the third case "s" lies within "a" but not within "b". Owner 0 contains it, owner 2 is a
// solid and owner 9 doesn't exist, so those primitives stay with "s" and then pass to "a". Owner 1
// alone takes its primitive away.
test.for<[what: string, nodes: readonly Node[], components: string[][] | undefined]>([
  [
    'a module that is one solid has its geometry',
    [
      { name: 'm', children: [1] },
      { solid: true, owners: [0, undefined] },
    ],
    [['part m', '0/0', '0/1'].map((one) => one.replace('0/', '1/'))],
  ],
  [
    'a module with two solids leaves them theirs',
    [
      { name: 'm', children: [1, 2] },
      { solid: true, owners: [0] },
      { solid: true, owners: [0] },
    ],
    [['assembly m'], ['part Component 2', '1/0'], ['part Component 3', '2/0']],
  ],
  [
    'faces belong to the module that made them, unless the solid is within it',
    [{ name: 'a', children: [2] }, { name: 'b' }, { name: 's', solid: true, owners: [0, 1, 2, 9] }],
    [
      ['part a', '2/0', '2/2', '2/3'],
      ['part b', '2/1'],
    ],
  ],
  [
    'nodes that hold each other are visited once',
    [
      { name: 'a', children: [1] },
      { name: 'b', solid: true, owners: [undefined], children: [1] },
    ],
    [['part a', '1/0']],
  ],
  ['a model without geometry has no components', [{ name: 'a' }], undefined],
])('%s', ([, nodes, components]) => {
  expect(componentsOf(nodes)).toEqual(components);
});

function boxGlb(extras?: Record<string, unknown>): Uint8Array {
  // The points span 0 to 0.1 along x alone. glTF counts in metres, so the diagonal is 100 mm.
  const positions = new Float32Array([0, 0, 0, 0.1, 0, 0, 0.05, 0, 0]);
  const primitives = [
    { mode: 4, positions, material: createSurfaceMaterial({ isClosed: false }) },
  ] as const;
  return writeGlb({ nodes: [{ name: 'a', primitives, ...(extras && { extras }) }] });
}

test('the topology is added once, and only to what the engine wrote', () => {
  const foreign = boxGlb();
  // Identity matters here: the very same array comes back, not an equal copy.
  expect(addPlovaniteTopology(foreign)).toBe(foreign);
  const added = addPlovaniteTopology(boxGlb({ openscad: { solid: true } }));
  expect(added.length).toBeGreaterThan(foreign.length);
  expect(addPlovaniteTopology(added)).toBe(added);
});

test('the diagonal is told in millimetres', () => {
  expect(glbDiagonal(boxGlb())).toBeCloseTo(100, 4);
  expect(glbDiagonal(writeGlb({ nodes: [] }))).toBeNaN();
  // A GLB header alone has twelve bytes, so nine can't be parsed, and the answer is still NaN
  // rather than an exception.
  expect(glbDiagonal(new Uint8Array(9))).toBeNaN();
});

test('presets follow the size of the model, within bounds', () => {
  expect(resolvePlovaniteTessellation('high', Number.NaN)).toEqual({
    requested: 'high',
    linearTolerance: 2,
    angularTolerance: 5,
  });
  // 50 / 50 gives 1, which is within the range; 1 / 1000 in the next check gives 0.001, which is
  // raised to 0.05.
  expect(resolvePlovaniteTessellation('low', 50)).toMatchObject({ linearTolerance: 1 });
  expect(resolvePlovaniteTessellation('high', 1).linearTolerance).toBe(0.05);
  expect(resolvePlovaniteTessellation({}, 50)).toEqual({ requested: 'explicit' });
  expect(resolvePlovaniteTessellation({ minimumSize: 2, minimumAngle: 3 }, 50)).toEqual({
    requested: 'explicit',
    linearTolerance: 2,
    angularTolerance: 3,
  });
});

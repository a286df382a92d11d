/*
 * Checks the stored formats from the outside: envelopes, meshes, layouts and the actions that name
 * them. Small builders pack a valid default byte by byte, and each refusal changes a part of it
 * and expects the message of the rule that should catch it. Since the validators check in a fixed
 * order, a case must satisfy the earlier rules to reach the one it is about.
 */
import { expect, test } from 'vitest';
import { makeEnvelope, sphereAction } from '../fixtures/results.ts';
import { createCanonicalFragments, validateComputeAction } from './actions.ts';
import { decodeStoredEnvelope } from './envelope.ts';
import { validateLayoutBytes } from './layout-body.ts';
import { validateMeshBytes } from './mesh-body.ts';

const limits = { maximumEncoded: 1000, maximumNative: 100 };

test('an envelope is opened only as what it is', () => {
  // The allowance of 100 equals maximumNative, so this also shows that the limit itself is
  // accepted.
  const empty = makeEnvelope('vdb', new Uint8Array(), 100);
  expect(empty).toHaveLength(64);
  expect(decodeStoredEnvelope({ bytes: empty, family: 'vdb', ...limits })).toMatchObject({
    body: new Uint8Array(),
    nativeAllowance: 100,
    semanticBodyDigest: 'sha256:e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
  });
  const body = Buffer.from('field');
  // Adding one always alters the byte, since 255 wraps to 0 in a byte array.
  const changed = (at: number) => {
    const bytes = makeEnvelope('vdb', body);
    bytes[at]! += 1;
    return bytes;
  };
  // The keys complete the error message. Of the changed offsets, 8 holds the family code, 12 a
  // field that must be zero, 16 the body length, and 30 a high byte of the allowance, where one
  // step adds 2 to the power 48. Offset 32 begins the digest and 64 the body. Cutting off the last
  // byte leaves a body of 4 where the header says 5.
  const refusals = {
    limit: [{ maximumNative: -1 }, { maximumEncoded: 0.5 }],
    'version/length': [
      { bytes: changed(0) },
      { bytes: empty.subarray(1) },
      { maximumEncoded: 63 },
      { bytes: new Uint8Array() },
    ],
    'flags/allowance': [
      ...[8, 12, 16, 30].map((at) => ({ bytes: changed(at) })),
      { bytes: makeEnvelope('vdb', body).slice(0, -1) },
      { bytes: makeEnvelope('vdb', body, 101) },
      { bytes: makeEnvelope('bool', body, 1), family: 'bool' as const },
      { bytes: makeEnvelope('layout', body, 1), family: 'layout' as const },
      { family: 'mesh' as const },
    ],
    'semantic SHA': [{ bytes: changed(32) }, { bytes: changed(64) }],
  };
  for (const [reason, cases] of Object.entries(refusals)) {
    for (const wrong of cases) {
      // The faulty part is spread last so that it overrides the valid default.
      const envelope = {
        bytes: makeEnvelope('vdb', body),
        family: 'vdb',
        ...limits,
        ...wrong,
      } as const;
      const open = () => decodeStoredEnvelope(envelope);
      // The case is passed as the message, so a failure in the loop tells which one it was.
      expect(open, JSON.stringify(wrong)).toThrow(`Private stored envelope ${reason}.`);
    }
  }
});

/** Numbers of 32 bits behind each other: those with a point are floats. */
function packed(start: string, ...numbers: readonly (number | { readonly float: number })[]) {
  // The letters take one byte each and the numbers four, so PKP1 with 20 numbers gives the 84-byte
  // header of a mesh.
  const view = new DataView(new ArrayBuffer(start.length + 4 * numbers.length));
  for (const [index, letter] of [...start].entries()) view.setUint8(index, letter.charCodeAt(0));
  for (const [index, value] of numbers.entries()) {
    const at = start.length + 4 * index;
    if (typeof value === 'number') view.setUint32(at, value, true);
    else view.setFloat32(at, value.float, true);
  }
  return new Uint8Array(view.buffer);
}
/**
 * Wrapping marks a value as a float; a bare 1 would be packed as an integer with other bits.
 */
const floats = (...values: readonly number[]) => values.map((float) => ({ float }));

const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
const corners = floats(0, 0, 0, 1, 0, 0, 0, 1, 0);

interface MeshParts {
  /**
   * In order: version, vertex count, index count, and whether a second set of vertices follows.
   */
  readonly header?: readonly number[];
  readonly matrix?: readonly number[];
  readonly vertices?: ReturnType<typeof floats>;
  readonly indices?: readonly number[];
}

/** A stored mesh, by default of one triangle. */
function meshOf({
  header = [1, 3, 3, 0],
  matrix = identity,
  vertices = corners,
  indices = [0, 1, 2],
}: MeshParts = {}): Uint8Array {
  return packed('PKP1', ...header, ...floats(...matrix), ...vertices, ...indices);
}

interface LayoutParts {
  readonly flags?: number;
  /**
   * In order: positions, normals, indices, sources, uv and tangents, counted in values and not in
   * vertices.
   */
  readonly counts?: readonly number[];
  readonly stability?: readonly (number | { readonly float: number })[];
  readonly indices?: readonly number[];
  /**
   * Whatever follows the indices, so sources, uv and tangents in that order.
   */
  readonly rest?: readonly (number | { readonly float: number })[];
}

/** A stored layout, by default of one triangle. */
function layoutOf({
  flags = 0,
  counts = [9, 9, 3, 0, 0, 0],
  stability = [0, 0, 0, 0, 0, 0],
  indices = [0, 1, 2],
  rest = [],
}: LayoutParts = {}): Uint8Array {
  // The corners stand in for the normals too, which need only be finite and as many as the
  // positions.
  const arrays = [...corners, ...corners, ...indices, ...rest];
  return packed('PKLAY001', 1, flags, ...counts, ...stability, ...arrays);
}

const ones = (count: number) => floats(...Array<number>(count).fill(1));
const placed = [1, 3, 3, 1];
/**
 * Three vertices with every optional array present: 3 sources, 2 uv values and 4 tangent values
 * for each vertex.
 */
const pictured = [9, 9, 3, 3, 6, 12];

test('whole meshes and layouts pass on to workers', () => {
  // Entry 12 is free to change once a mesh is placed, unlike entries 3, 7, 11 and 15.
  const moved = identity.with(12, 5);
  validateMeshBytes(meshOf());
  // The placed flag calls for a second set of corners, so the length is 84 + 72 + 12 = 168 bytes.
  validateMeshBytes(meshOf({ header: placed, matrix: moved, vertices: [...corners, ...corners] }));
  validateMeshBytes(meshOf({ header: [1, 0, 0, 0], vertices: [], indices: [] }));
  validateLayoutBytes(layoutOf());
  validateLayoutBytes(layoutOf({ counts: pictured, rest: [0, 1, 2, ...ones(18)] }));
  // Infinity is allowed in the stability values, though not among the geometry.
  validateLayoutBytes(layoutOf({ flags: 1, stability: floats(Infinity, 0, 0, 0, 0, 0) }));
});

// The case with most corners uses the largest count that passes the bound, so the length check
// must refuse it. Its indices would start at 84 + 24 * 715,827,882 = 17,179,869,252, which
// arithmetic in 32 bits would wrap to 68. The negative zero sits in an unplaced mesh, where plain
// equality would let it pass.
test.each([
  ['no header', meshOf().subarray(0, 83), 'Truncated indexed mesh.'],
  ['another version', meshOf({ header: [2, 3, 3, 0] }), 'Indexed mesh codec version mismatch.'],
  ['half a triangle', meshOf({ header: [1, 3, 2, 0] }), 'Invalid indexed mesh layout.'],
  ['an unknown flag', meshOf({ header: [1, 3, 3, 2] }), 'Invalid indexed mesh layout.'],
  ['too few corners', meshOf({ header: [1, 4, 3, 0] }), 'Indexed mesh length mismatch.'],
  ['most corners', meshOf({ header: [1, 715_827_882, 3, 1] }), 'Indexed mesh length mismatch.'],
  [
    'no place',
    meshOf({ vertices: corners.with(4, { float: NaN }) }),
    'Nonfinite indexed mesh value.',
  ],
  ['a perspective', meshOf({ matrix: identity.with(7, 1) }), 'Invalid indexed mesh affine matrix.'],
  [
    'a negative zero',
    meshOf({ matrix: identity.with(4, -0) }),
    'Invalid unplaced indexed mesh matrix.',
  ],
  ['a corner that it lacks', meshOf({ indices: [0, 1, 3] }), 'Indexed mesh index out of range.'],
])('a stored mesh with %s is refused', (_, bytes, refusal) => {
  expect(() => validateMeshBytes(bytes)).toThrow(refusal);
});

// The half pictures have 3 uv values where 3 vertices need 6, yet the byte length agrees with the
// counts, so only the shape rule can refuse them. The negative steps store 2 to the power 31,
// which reads as a negative signed integer.
test.each([
  ['no header', layoutOf().subarray(0, 63), 'Layout codec version/length.'],
  ['unknown flags', layoutOf({ flags: 2 }), 'Layout codec version/flags.'],
  [
    'half the pictures',
    layoutOf({ counts: [9, 9, 3, 0, 3, 0], rest: ones(3) }),
    'Layout codec array shape.',
  ],
  ['unused stability', layoutOf({ stability: [0, 0, 1, 0, 0, 0] }), 'Layout unused stability.'],
  [
    'no stability',
    layoutOf({ flags: 1, stability: floats(0, NaN, 0, 0, 0, 0) }),
    'Layout invalid stability.',
  ],
  [
    'negative steps',
    layoutOf({ flags: 1, stability: [0, 0, 0, 0, 2 ** 31, 0] }),
    'Layout invalid stability.',
  ],
  ['a corner that it lacks', layoutOf({ indices: [0, 1, 3] }), 'Layout invalid geometry/topology.'],
])('a stored layout with %s is refused', (_, bytes, refusal) => {
  expect(() => validateLayoutBytes(bytes)).toThrow(refusal);
});

test('an action names an operation with all that it takes', () => {
  const producer = { id: 'picogk', version: '1', implementationAssets: [] };
  const { action } = sphereAction(2, createCanonicalFragments({ producer, environment: {} }));
  const input = { kind: 'content', role: 'left', digest: `sha256:${'0'.repeat(64)}` };
  const union = { ...action, operation: 'voxels.union', arguments: {} };
  expect(validateComputeAction(action)).toBe('vdb');
  expect(validateComputeAction({ ...union, inputs: [input, { ...input, role: 'right' }] })).toBe(
    'vdb',
  );
  // The name toString is one that plain objects inherit, so it must not be found as an operation.
  // The swapped operands carry the right roles in the wrong order, which is refused just like a
  // missing one.
  for (const [wrong, refusal] of [
    [undefined, 'Invalid compute action.'],
    [{ ...action, operation: 'toString' }, 'Unknown compute operation "toString".'],
    [{ ...action, arguments: { radius: 2 } }, 'Invalid arguments'],
    [{ ...union, inputs: [input] }, 'Compute ordered operand identity mismatch.'],
    [
      { ...union, inputs: [{ ...input, role: 'right' }, input] },
      'Compute ordered operand identity mismatch.',
    ],
    [
      { ...action, codec: { id: 'picogk.mesh', version: '2' } },
      'Compute operation codec mismatch.',
    ],
  ] as const) {
    expect(() => validateComputeAction(wrong)).toThrow(refusal);
  }
});

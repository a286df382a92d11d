/*
 * Checks the cache on two levels. The first tests send builds straight through the codec and
 * compare the stored root, the separate byte contents and the restored value, up to the exact
 * limits. The later ones run the whole middleware against a compute host in memory and count how
 * often the kernel is called, which shows what makes a stored result count as the same.
 */
import { decode } from '@msgpack/msgpack';
import {
  resolveRuntimePluginDefinition,
  type BuiltGeometry,
  type EvaluateMiddlewareRuntime,
  type GeometryResult,
  type MiddlewareImplementation,
  type NativeHandleSnapshot,
} from '@zorlen/runtime';
import { createComputeCapabilityHost, digestContent } from '@zorlen/runtime/compute';
import { expect, onTestFinished, test, vi } from 'vitest';
import { buildCodec } from './geometry-cache-codec.ts';
import { geometryCache } from './geometry-cache.ts';

const { signal } = new AbortController();
const bytes = (...values: readonly number[]) => new Uint8Array(values);

/**
 * The offset of -0 is there on purpose: packed as an integer it would come back as 0, and
 * toStrictEqual tells the two apart.
 */
const buildOf = (serializedHandle: NativeHandleSnapshot): BuiltGeometry => ({
  success: true,
  issues: [],
  serializedHandle,
  views: ['model'],
  nativeBuildInput: { entryPath: 'lid.js', parameters: { offset: -0, width: 2 } },
});

/**
 * For successful builds only. A run that wants files is encoded as plain bytes without leaves, and
 * would throw here.
 */
async function encode(value: GeometryResult) {
  const encoded = await buildCodec.encode({ value, signal });
  if (encoded instanceof Uint8Array || !encoded.digests) throw new Error('A build has leaves.');
  const { digests } = encoded;
  // Contents and digests are parallel lists, so the index pairs them up for the lookup by digest
  // in decoding.
  const content = new Map(encoded.content.map((leaf, index) => [digests[index]!, leaf]));
  return {
    ...encoded,
    root: decode(encoded.bytes),
    restore: () => buildCodec.decode({ bytes: encoded.bytes, content, signal }),
  };
}

test('a build comes back as it was, and shares each of its byte arrays', async () => {
  const buffer = bytes(3, 3, 1, 3, 3);
  // The first two views cover the same range and are digested once. The twin lies at offset 3, so
  // it is digested by itself and meets them only through its equal digest.
  const [first, alias, twin] = [buffer.subarray(0, 2), buffer.subarray(0, 2), buffer.subarray(3)];
  const build = buildOf({
    parts: [{ data: first, at: -0 }, alias],
    twin,
    other: bytes(9),
    none: null,
  });
  const { root, content, digests, restore } = await encode(build);

  const inCommon = { digest: await digestContent({ bytes: first }), byteLength: 2 };
  const own = { digest: await digestContent({ bytes: bytes(9) }), byteLength: 1 };
  // Four paths lead to two contents: the alias and the twin keep paths of their own, though they
  // refer to the same digest as the first.
  expect(root).toStrictEqual({
    schemaVersion: 2,
    binaryPaths: [['parts', 0, 'data'], ['parts', 1], ['twin'], ['other']],
    result: {
      success: true,
      issues: [],
      serializedHandle: {
        parts: [{ data: inCommon, at: -0 }, inCommon],
        twin: inCommon,
        other: own,
        none: null,
      },
      views: ['model'],
    },
    nativeBuildInput: build.nativeBuildInput,
  });
  expect(digests).toEqual([inCommon.digest, own.digest].toSorted());
  expect(content).toHaveLength(2);
  // Overwrites the source after encoding. The build can only be restored if the codec kept copies
  // and not views of this buffer.
  buffer.fill(0);
  expect(await restore()).toStrictEqual(
    buildOf({
      parts: [{ data: bytes(3, 3), at: -0 }, bytes(3, 3)],
      twin: bytes(3, 3),
      other: bytes(9),
      none: null,
    }),
  );
});

test('a run that wanted files comes back too', async () => {
  const wanting = { success: false, issues: [], wantedFiles: ['part.step'] } as const;
  // No byte arrays are taken out of such a run, so the result is the bytes alone and the content
  // map below stays empty.
  const encoded = (await buildCodec.encode({ value: wanting, signal })) as Uint8Array;
  const stored = { bytes: encoded, content: new Map(), signal };
  expect(await buildCodec.decode(stored)).toEqual(wanting);
});

test('a snapshot may be taken only now, and be nothing but bytes', async () => {
  // Without a serialized handle the codec awaits serializeHandleSnapshot. As that gives a bare
  // byte array, its path is empty and decoding replaces the root value itself.
  const { serializedHandle: _, ...build } = buildOf(null);
  const { restore } = await encode({ ...build, serializeHandleSnapshot: async () => bytes(1) });
  expect(await restore()).toStrictEqual({ ...build, serializedHandle: bytes(1) });
});

/**
 * The byte array lies at a path of exactly this many steps: 128 still passes, 129 is refused.
 */
function nested(depth: number): NativeHandleSnapshot {
  return depth === 0 ? bytes(1) : [nested(depth - 1)];
}

/**
 * Values repeat after 256, so 4096 arrays have just 256 different contents.
 */
const arrays = (count: number) => Array.from({ length: count }, (_, index) => bytes(index % 256));

test('builds that are too large or incomplete are refused', async () => {
  expect((await encode(buildOf(arrays(4096)))).content).toHaveLength(256);
  expect(await (await encode(buildOf(nested(128)))).restore()).toEqual(buildOf(nested(128)));

  const { nativeBuildInput: _, ...withoutInput } = buildOf([]);
  // Two uses make 66 MiB, over the limit of 64. Each use counts in full, even of the same array,
  // since the sum is taken before duplicates are looked up.
  const large = new Uint8Array(33 * 1024 * 1024);
  for (const [message, build] of [
    ['Failed geometry results are not reusable.', { success: false, issues: [] }],
    ['A reusable native build requires its exact replay input.', withoutInput],
    ['A reusable build requires a serialized handle.', buildOf(null)],
    ['Geometry snapshot binary inventory exceeds its limit.', buildOf(arrays(4097))],
    ['Geometry snapshot nesting exceeds its limit.', buildOf(nested(129))],
    ['Geometry binary ownership budget exceeded.', buildOf([large, large])],
  ] satisfies [string, GeometryResult][]) {
    await expect(encode(build), message).rejects.toThrow(message);
  }
});

/** Builds by this kernel unless the result is kept. */
async function startCache(kernel: () => Promise<GeometryResult>) {
  // Each test gets a store of its own, so no build carries over from another test.
  const compute = createComputeCapabilityHost({ binding: { mode: 'memory' }, workspace: 'worker' });
  onTestFinished(() => compute.dispose());
  const middleware = await resolveRuntimePluginDefinition<MiddlewareImplementation>(
    'middleware',
    geometryCache(),
  );
  // The two hashes vary independently: dependencyHash is part of the cache key, while contentHash
  // matters only if an issue names a line of the file.
  return (width: number, dependencyHash = '0'.repeat(64), contentHash = '') =>
    middleware.wrapEvaluate!({ entryPath: 'lid.js', parameters: { width } }, kernel, {
      signal,
      dependencies: [{ type: 'file', path: 'lid.js', contentHash }],
      dependencyHash,
      compute: compute.capability(signal),
    } as unknown as EvaluateMiddlewareRuntime);
}

test('a model is built once for the same sources and inputs', async () => {
  const kernel = vi.fn(async () => buildOf({ data: bytes(1) }));
  const build = await startCache(kernel);
  expect(await build(2)).toEqual(buildOf({ data: bytes(1) }));
  expect(await build(2)).toEqual({ ...buildOf({ data: bytes(1) }), build: { reused: true } });
  // The content hash differs, but the build has no issues, so its issue text stays empty and the
  // first result still fits.
  await build(2, undefined, 'another comment');
  expect(kernel).toHaveBeenCalledOnce();
  await build(3);
  // Another width and another dependency hash each change the key, which adds two calls to the
  // first one.
  await build(2, '1'.repeat(64));
  expect(kernel).toHaveBeenCalledTimes(3);
});

test('a model whose warning names a line is built once for each text', async () => {
  // The kernel reads this when it runs, so a reused build shows the line of the run that made it.
  let startLineNumber = 1;
  const kernel = vi.fn(async (): Promise<GeometryResult> => {
    const location = { fileName: 'lid.js', startLineNumber, startColumn: 1 };
    const issue = { message: 'It is flat.', code: 'RUNTIME', type: 'runtime' } as const;
    return { ...buildOf(bytes(1)), issues: [{ ...issue, severity: 'warning', location }] };
  });
  const build = await startCache(kernel);
  // The first "a" is built and stored without an issue text in its key. "b" finds that build, sees
  // that its text differs and builds under a key with "b". The second round finds "a" directly and
  // "b" on the second lookup, so two calls serve all four.
  for (const [text, line] of [
    ['a', 1],
    ['b', 2],
    ['a', 1],
    ['b', 2],
  ] as const) {
    startLineNumber = line;
    const { issues } = await build(2, undefined, text);
    expect(issues).toMatchObject([{ location: { startLineNumber: line } }]);
  }
  expect(kernel).toHaveBeenCalledTimes(2);
});

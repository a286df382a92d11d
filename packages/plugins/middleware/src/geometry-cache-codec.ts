import { decode, encode } from '@msgpack/msgpack';
import type { BuiltGeometry, ComputeCodec, GeometryResult } from '@zorlen/runtime';
import {
  decodeBinarySlots,
  encodeBinarySlots,
  type SlottedSnapshot,
} from './geometry-cache-slots.ts';

/** A result, and which text its issues name lines of. */
export type CachedGeometry = GeometryResult & { readonly issueText?: string };

interface StoredBuild {
  readonly schemaVersion: 2;
  readonly binaryPaths: SlottedSnapshot['paths'];
  readonly result: BuiltGeometry;
  readonly nativeBuildInput: BuiltGeometry['nativeBuildInput'];
}

/** The model ran until it asked for a file. After a restart it needn't do so again for the build with that file. */
interface StoredWant {
  readonly schemaVersion: 2;
  readonly wanting: Exclude<GeometryResult, BuiltGeometry>;
}

const packing = {
  maxDepth: 256, // a snapshot may be 128 steps deep
  ignoreUndefined: true,
  forceIntegerToFloat: true, // an integer would lose the sign of -0
};

/** Stores a build by its handle's snapshot, with each of its byte arrays as a leaf. */
export const buildCodec: ComputeCodec<CachedGeometry> = {
  id: 'zorlen.geometry-build',
  version: '2',
  mediaType: 'application/vnd.msgpack',
  determinism: 'equivalent', // what a kernel tells of a build may differ, such as how much of it was reused
  async encode({ value, signal }) {
    if (!value.success) {
      if (!value.wantedFiles) throw new Error('Failed geometry results are not reusable.');
      return encode({ schemaVersion: 2, wanting: value } satisfies StoredWant, packing);
    }
    const { serializeHandleSnapshot, nativeBuildInput, ...result } = value;
    if (!nativeBuildInput) {
      throw new Error('A reusable native build requires its exact replay input.');
    }
    const serializedHandle = result.serializedHandle ?? (await serializeHandleSnapshot?.());
    if (serializedHandle === undefined || serializedHandle === null) {
      throw new Error('A reusable build requires a serialized handle.');
    }
    const slotted = await encodeBinarySlots({ value: serializedHandle, signal });
    const { value: snapshot, paths: binaryPaths, content, digests } = slotted;
    const stored = {
      schemaVersion: 2,
      binaryPaths,
      result: { ...result, serializedHandle: snapshot },
      nativeBuildInput,
    };
    return { bytes: encode(stored, packing), content, digests };
  },
  decode({ bytes, content }) {
    const stored = decode(bytes) as StoredBuild | StoredWant;
    if (stored.schemaVersion !== 2) throw new Error('A stored geometry build has an unknown form.');
    if ('wanting' in stored) return stored.wanting;
    const { binaryPaths, result, nativeBuildInput } = stored;
    const serializedHandle = decodeBinarySlots(result.serializedHandle, binaryPaths, content);
    return { ...result, serializedHandle, nativeBuildInput } as BuiltGeometry;
  },
};

import { getOwn, isPlainRecord, setOwn, type ContentDigest, type PlainRecord } from '@zorlen/core';
import { digestContent } from '@zorlen/runtime/compute';

/** Leads from a snapshot to one of its byte arrays. */
type BinaryPath = readonly (string | number)[];

/** Stands in a stored snapshot where a byte array was. */
interface SlotReference {
  digest: ContentDigest | '';
  readonly byteLength: number;
}

export interface SlottedSnapshot {
  readonly value: unknown;
  /** The paths in the order in which the byte arrays were met. */
  readonly paths: readonly BinaryPath[];
  /** Each content once, in the order of the digests. */
  readonly content: readonly Uint8Array[];
  readonly digests: readonly ContentDigest[];
}

const MAX_DEPTH = 128;
const MAX_BYTE_ARRAYS = 4096;
/** No store takes more in one piece. */
const binaryOwnershipLimit = 64 * 1024 * 1024;

/** Takes the byte arrays out of a snapshot, so that results which have some in common share them. */
export async function encodeBinarySlots({
  value,
  signal,
}: {
  readonly value: unknown;
  readonly signal: AbortSignal;
}): Promise<SlottedSnapshot> {
  const slots = new BinarySlots();
  const withSlots = (item: unknown, path: BinaryPath): unknown => {
    signal.throwIfAborted();
    if (path.length > MAX_DEPTH) {
      throw new RangeError('Geometry snapshot nesting exceeds its limit.');
    }
    if (item instanceof Uint8Array) return slots.put(item, path);
    if (Array.isArray(item))
      return item.map((member, index) => withSlots(member, [...path, index]));
    if (!isPlainRecord(item)) return item;
    const record: PlainRecord = {};
    for (const key of Object.keys(item)) setOwn(record, key, withSlots(item[key], [...path, key]));
    return record;
  };
  let slotted: unknown;
  try {
    slotted = withSlots(value, []);
  } catch (error) {
    await slots.leaves(); // whoever hears of the failure can count on it that nothing goes on
    throw error;
  }
  return { value: slotted, paths: slots.paths, ...(await slots.leaves()) };
}

class BinarySlots {
  readonly paths: BinaryPath[] = [];
  #bytes = 0;
  /** The slots by buffer, then by the place in it. */
  readonly #references = new Map<ArrayBufferLike, Map<string, SlotReference>>();
  readonly #digesting: Promise<readonly [ContentDigest, Uint8Array]>[] = [];

  put(bytes: Uint8Array, path: BinaryPath): SlotReference {
    const { buffer, byteOffset, byteLength } = bytes;
    this.#bytes += byteLength;
    if (this.#bytes > binaryOwnershipLimit) {
      throw new RangeError('Geometry binary ownership budget exceeded.');
    }
    if (this.paths.length === MAX_BYTE_ARRAYS) {
      throw new RangeError('Geometry snapshot binary inventory exceeds its limit.');
    }
    this.paths.push(path);

    const ranges = this.#references.get(buffer) ?? new Map<string, SlotReference>();
    this.#references.set(buffer, ranges);
    const range = `${byteOffset} ${byteLength}`;
    const known = ranges.get(range);
    if (known) return known;
    const reference: SlotReference = { digest: '', byteLength };
    ranges.set(range, reference);
    this.#digesting.push(digestInto(reference, new Uint8Array(bytes)));
    return reference;
  }

  async leaves(): Promise<Pick<SlottedSnapshot, 'content' | 'digests'>> {
    const contents = new Map(await Promise.all(this.#digesting));
    const digests = [...contents.keys()].toSorted();
    return { digests, content: digests.map((digest) => contents.get(digest)!) };
  }
}

async function digestInto(
  reference: SlotReference,
  bytes: Uint8Array,
): Promise<readonly [ContentDigest, Uint8Array]> {
  reference.digest = await digestContent({ bytes });
  return [reference.digest, bytes];
}

/** Puts the byte arrays back. Changes the value, and gives the contents themselves to it. */
export function decodeBinarySlots(
  value: unknown,
  paths: readonly BinaryPath[],
  content: ReadonlyMap<ContentDigest, Uint8Array>,
): unknown {
  const root = { value };
  for (const path of paths) {
    let owner: PlainRecord = root;
    let key: string = 'value';
    for (const step of path) {
      owner = getOwn(owner, key) as PlainRecord;
      key = String(step);
    }
    const { digest, byteLength } = getOwn(owner, key) as SlotReference;
    const bytes = content.get(digest as ContentDigest);
    if (bytes?.length !== byteLength) {
      throw new Error('A stored geometry snapshot has lost some of its bytes.');
    }
    owner[key] = bytes;
  }
  return root.value;
}

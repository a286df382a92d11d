import { isPlainRecord } from '@zorlen/core';
import { integrityToHex } from '@zorlen/verified-download/integrity';
import type { AcquisitionContext } from './context.ts';

export const seedIndexName = 'qiv-seed.json';

/** The blobs of a seed or a mirror, by their pins. */
export type SeedIndex = ReadonlyMap<string, string>;

interface IndexSource {
  /** Names the place; its index is loaded once. */
  readonly location: string;
  load(): Promise<string | undefined>;
}

/** The name of the blob for a pin. Pins of SHA-256 name it themselves, whether the place has it or not. */
export async function indexedKey(
  { indexes }: Pick<AcquisitionContext, 'indexes'>,
  { location, load }: IndexSource,
  integrity: string,
): Promise<string | undefined> {
  const { algorithm, hex } = integrityToHex(integrity);
  if (algorithm === 'sha256') return hex;
  const index = indexes.get(location) ?? load().then(readIndex);
  indexes.set(location, index);
  return (await index).get(integrity);
}

function readIndex(text: string | undefined): SeedIndex {
  const keys = new Map<string, string>();
  for (const closure of elementsOf(parse(text), 'closures')) {
    for (const file of elementsOf(closure, 'dependencyFiles')) {
      if (!isPlainRecord(file)) continue;
      const { integrity, blob } = file;
      const key = /^blobs\/sha256\/([\da-f]{64})$/.exec(String(blob))?.[1];
      if (typeof integrity === 'string' && key !== undefined) keys.set(integrity, key);
    }
  }
  return keys;
}

function parse(text: string | undefined): unknown {
  try {
    return text === undefined ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}

function elementsOf(value: unknown, name: string): readonly unknown[] {
  const elements = isPlainRecord(value) ? value[name] : undefined;
  return Array.isArray(elements) ? elements : [];
}

/*
 * Works out advice for an export refused over its content. The source is described to learn its
 * kernel, and that kernel's routes show which formats carry each key.
 */
import { isPlainRecord } from '@zorlen/core';
import type { CapabilityRoute, RuntimeContentKey } from '@zorlen/runtime';
import type { RuntimeClient } from '@zorlen/runtime/client';

interface FailedContent {
  readonly path: string;
  readonly to: string;
  readonly keys: readonly RuntimeContentKey[];
  readonly signal: AbortSignal;
}

/** Tells how a file could hold what was asked for, or nothing when the format isn't at fault. */
export async function contentRemedy(
  client: RuntimeClient,
  { path, to, keys, signal }: FailedContent,
): Promise<string | undefined> {
  // Serves when the kernel or its routes can't be found out, since omitting the keys needs no
  // knowledge of them.
  const fallback = `Omit ${keys.join(' and ')} for this export.`;
  try {
    const { kernelId } = await client.describe({ source: { path }, signal });
    const routes = (client.capabilities?.routes ?? []).filter(
      (route) => kernelId !== undefined && route.kernelId === kernelId,
    );
    if (routes.length === 0) return fallback;
    const formatsWith = (key: RuntimeContentKey) =>
      new Set(routes.filter((route) => carries(route, key)).map((route) => route.targetFormat));
    // Each key is judged by itself, so one may get other formats as advice while the next is only
    // to be omitted.
    const lacking = keys.filter((key) => !formatsWith(key).has(to));
    if (lacking.length === 0) return undefined;
    return lacking.map((key) => remedyFor(key, formatsWith(key))).join(' ');
  } catch {
    // A cancelled call ends here too and gets the fallback, so the caller has to check the signal
    // afterwards.
    return fallback;
  }
}

function remedyFor(key: RuntimeContentKey, formats: ReadonlySet<string>): string {
  if (formats.size === 0) return `No other export of this source carries ${key}; omit it.`;
  const list = new Intl.ListFormat('en', { type: 'disjunction' });
  return `Export to ${list.format(Array.from(formats).toSorted())} to keep ${key}, or omit it.`;
}

function carries({ content }: CapabilityRoute, key: RuntimeContentKey): boolean {
  const properties = content?.schema['properties'];
  return isPlainRecord(properties) && Object.hasOwn(properties, key);
}

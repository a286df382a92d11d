import { realpathSync, statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { liesWithin } from '@zorlen/filesystem/location';
import type { ProjectRootRegistry } from '../admission/roots.ts';

// What pages send is checked here before anything is shown or written.

const MAX_NAME_LENGTH = 160;

/** A name for people, which can also name a file. */
export function parseDisplayName(value: unknown, fallback: string): string {
  if (value !== undefined && (typeof value !== 'string' || value.trim() === '')) {
    throw new TypeError('Quick Look displayName must be a non-empty string');
  }
  const name = (value ?? fallback)
    .trim()
    .replace(/^.*[/\\]/s, '')
    .replaceAll(/\p{Cc}/gu, '');
  if (name === '') throw new TypeError('Quick Look displayName is empty after sanitization');
  return name.slice(0, MAX_NAME_LENGTH);
}

/** Gives the real path of a file in a trusted folder. Links may not lead out of there. */
export function trustedRealFile(
  path: unknown,
  registry: Pick<ProjectRootRegistry, 'isTrusted' | 'roots'>,
): string {
  const isNamedWithin = (root: string) => liesWithin(resolve(path as string), root);
  const isAdmitted =
    typeof path === 'string' &&
    isAbsolute(path) &&
    (registry.roots().some(isNamedWithin) || registry.isTrusted(path));
  if (!isAdmitted) throw new Error('Quick Look refused an untrusted file path');
  const real = realpathSync.native(path);
  if (!statSync(real).isFile()) throw new Error('Quick Look path is not a file');
  if (registry.isTrusted(real)) return real;
  throw new Error('Quick Look refused a file that escapes its admitted root');
}

export interface UsdzPreview {
  readonly bytes: Uint8Array;
  readonly displayName: string;
}

/** Checks a USDZ file, which is a ZIP archive. */
export function parseUsdz(
  { bytes, displayName }: { readonly bytes?: unknown; readonly displayName?: unknown },
  maximumBytes: number,
): UsdzPreview {
  if (!(bytes instanceof Uint8Array)) {
    throw new TypeError('Quick Look USDZ bytes must be a byte array');
  }
  if (bytes.length === 0 || bytes.length > maximumBytes) {
    throw new Error(`Quick Look USDZ must be between 1 and ${maximumBytes} bytes`);
  }
  if (!['P', 'K', '\x03', '\x04'].every((char, at) => bytes[at] === char.charCodeAt(0))) {
    throw new Error('Quick Look USDZ does not have a ZIP local-file header');
  }
  return { bytes, displayName: parseDisplayName(displayName, 'model.usdz') };
}

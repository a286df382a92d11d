import { hash } from 'node:crypto';
import { canonicalJson } from '@zorlen/core';
import { integrityToHex } from '@zorlen/verified-download/integrity';
import type { DependencyFile, InstalledFile } from '../contract.ts';

interface ClosureContent {
  readonly package: string;
  readonly dependency: string;
  readonly files: readonly DependencyFile[];
}

/**
 * Names a closure by what it is built from. Where its files come from doesn't matter. The package does: it adds files
 * of its own when it seals them.
 */
export function closureIntegrityOf({ package: owner, dependency, files }: ClosureContent): string {
  const content = files.map(
    ({ name, integrity, byteLength, format, destination, stripComponents = 0 }) => ({
      name,
      integrity,
      byteLength,
      format,
      destination,
      stripComponents,
    }),
  );
  return sha256Of(canonicalJson({ package: owner, dependency, files: content }));
}

/** The name of the closure's folder; nothing for what is no such digest. */
export function closureKeyOf(closureIntegrity: string): string | undefined {
  try {
    return integrityToHex(closureIntegrity).hex;
  } catch {
    return undefined;
  }
}

export function treeIntegrityOf(files: readonly InstalledFile[]): string {
  const rows = files.map(({ path, sha256, mode, symlinkTarget = '' }) =>
    JSON.stringify([path, sha256, mode, symlinkTarget]),
  );
  return sha256Of(rows.toSorted().join('\n'));
}

function sha256Of(text: string): string {
  return `sha256-${hash('sha256', text, 'base64')}`;
}

/*
 * Shows how the two scopes of the dependency hash react to edits. A file that a bundle covers
 * counts by its path alone for the build, and by its content for the sources, where the bundle
 * itself is left out.
 */
import { expect, test } from 'vitest';
import type { Dependency } from '../../contracts/dependencies.ts';
import { computeDependencyHash, coverFiles } from './build-identity.ts';

/**
 * Each call makes a new object, and coverage is noted per object, so marking one file leaves the
 * others uncovered.
 */
const fileOf = (contentHash: string) => ({ type: 'file', path: 'a.ts', contentHash }) as const;
const kernel: Dependency = { type: 'kernel', id: 'k', version: '1' };

/** The hashes in the scope of the build and in that of the sources. */
function hashesOf(contentHash: string, codeHash: string) {
  const file = fileOf(contentHash);
  // The same object has to go into the list below, or the hash wouldn't find it covered.
  coverFiles([file], 'bundle');
  const dependencies = [kernel, file, { type: 'bundle', entryPath: 'a.ts', codeHash } as const];
  return {
    build: computeDependencyHash(dependencies),
    source: computeDependencyHash(dependencies, 'source'),
  };
}

test('an edit that a bundle leaves out changes the sources and not the build', () => {
  // From '1' to '2' the file changes while the bundle's code stays 'x'; only the third has other
  // code, 'y'.
  const [first, commented, changed] = [hashesOf('1', 'x'), hashesOf('2', 'x'), hashesOf('2', 'y')];
  expect(commented.build).toBe(first.build);
  expect(commented.source).not.toBe(first.source);
  expect(changed.build).not.toBe(first.build);
  expect(changed.source).toBe(commented.source);
});

test('without a bundle, both follow the files', () => {
  const dependencies = [kernel, fileOf('1')];
  expect(computeDependencyHash(dependencies)).not.toBe(
    computeDependencyHash([kernel, fileOf('2')]),
  );
  expect(computeDependencyHash(dependencies, 'source')).toBe(computeDependencyHash(dependencies));
});

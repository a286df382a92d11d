import { expect, test } from 'vitest';
import type { Dependency } from '../../contracts/dependencies.ts';
import { computeDependencyHash, coverByBundle } from './build-identity.ts';

const fileOf = (contentHash: string) => ({ type: 'file', path: 'a.ts', contentHash }) as const;
const kernel: Dependency = { type: 'kernel', id: 'k', version: '1' };

test('an edit that a bundle leaves out changes the sources and not the build', () => {
  const hashesWith = (contentHash: string, codeHash: string) => {
    const file = fileOf(contentHash);
    coverByBundle([file]);
    const dependencies = [kernel, file, { type: 'bundle', entryPath: 'a.ts', codeHash } as const];
    return [computeDependencyHash(dependencies), computeDependencyHash(dependencies, 'source')];
  };
  const [build, source] = hashesWith('1', 'x');
  const [commented, commentedSource] = hashesWith('2', 'x');
  expect(commented).toBe(build);
  expect(commentedSource).not.toBe(source);
  expect(hashesWith('2', 'y')).toEqual([expect.not.stringMatching(build!), commentedSource]);
});

test('without a bundle, both follow the files', () => {
  const hashes = ['1', '2'].map((content) => computeDependencyHash([kernel, fileOf(content)]));
  expect(hashes[0]).not.toBe(hashes[1]);
  expect(computeDependencyHash([kernel, fileOf('1')], 'source')).toBe(hashes[0]);
});

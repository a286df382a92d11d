/*
 * Checks a made-up .NET kernel against closures that exist only as lists of rows, so no file is
 * read and no process starts. One test takes the complete closure, the others take away or replace
 * one needed file at a time.
 */
import { expect, test } from 'vitest';
import { defineDotnetKernelAdopter } from './adopter.ts';

const adopter = defineDotnetKernelAdopter({
  package: '@zorlen/voxels',
  manifest: {},
  moduleUrl: import.meta.url,
  kernel: 'voxels',
  displayName: 'Voxels',
  workerAssembly: 'qiv-worker/Worker.dll',
  resources: [
    { pattern: /^qiv-worker\/voxels.*\.so$/, required: 'qiv-worker/voxels.<version>.so' },
  ],
});
/**
 * The first five are all needed, which the slice below relies on; the licence matches no pattern
 * and must not turn up among the resources.
 */
const paths = [
  'qiv-worker/voxels.1.so',
  'dotnet/dotnet',
  'qiv-worker/Worker.dll',
  'dotnet/shared/Microsoft.NETCore.App/9.0.0/libhostpolicy.so',
  'dotnet/host/fxr/9.0.0/libhostfxr.so',
  'dotnet/LICENSE.txt',
];
const rowOf = (path: string) => ({
  path,
  sha256: path.length.toString(16),
  byteLength: 1,
  mode: 0,
});
const launchOf = (files: readonly ReturnType<typeof rowOf>[]) =>
  adopter.optionsFromClosure({
    package: '',
    dependency: '',
    closureIntegrity: '',
    root: '/store/voxels',
    files,
  });

test('a .NET worker is started with all that runs', () => {
  const options = launchOf(paths.map(rowOf));
  expect(options).toMatchObject({
    workerExecutable: '/store/voxels/dotnet/dotnet',
    workerArguments: ['/store/voxels/qiv-worker/Worker.dll'],
  });
  const checked = options.resourceFiles.map(({ path }) => path.slice('/store/voxels/'.length));
  // Sorted by code unit: "dotnet/host" comes before "dotnet/shared", and "Worker.dll" before
  // "voxels.1.so" because capitals precede small letters.
  const libraries = [paths[4], paths[3]];
  expect(checked).toEqual([...libraries, 'qiv-worker/Worker.dll', 'qiv-worker/voxels.1.so']);
  expect(adopter.launchSet!(paths.map(rowOf))).toEqual(['dotnet/dotnet', ...checked]);
  expect(options.resourceFiles.at(-1)!.label).toBe('Voxels closure qiv-worker/voxels.1.so');
});

test.each(paths.slice(0, 5).map((path, index) => [path, index] as const))(
  'without %s the closure is refused',
  (path, index) => {
    const repair = 'Run `qiv prepare voxels --verify` to repair it.';
    expect(() => launchOf(paths.toSpliced(index, 1).map(rowOf))).toThrow(repair);
    // A symlink at the right path has to be refused just as a missing file is.
    const link = { ...rowOf(path), symlinkTarget: 'elsewhere' };
    expect(() => launchOf(paths.map(rowOf).with(index, link))).toThrow(repair);
  },
);

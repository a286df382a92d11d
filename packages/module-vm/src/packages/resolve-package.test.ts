/*
 * Runs the resolver over small projects held in fixtures and checks the path, issue or error that
 * comes back. The table covers one package with varying manifests; the later tests cover nested
 * node_modules folders and private "#" imports. Most files are empty, since resolution looks at
 * paths and manifests only.
 */
import { expect, test } from 'vitest';
import { projectOf } from '../fixtures/project-of.ts';
import { requireConditions, resolve } from './resolve-package.ts';

/** A project with one package, "part", of the given manifest and files. */
function projectWith(manifest: unknown, ...files: string[]) {
  // The given manifest is spread after the version, so a case could replace it.
  return projectOf({
    'package.json': '{}',
    'node_modules/part/package.json': JSON.stringify({ version: '1.2.3', ...(manifest as object) }),
    ...Object.fromEntries(files.map((file) => [`node_modules/part/${file}`, ''])),
  });
}

const patterns = {
  './feature/*': './dist/feature/*.js',
  './*': './any/*.js',
  './*/*': './never.js',
  './exact': { browser: './browser.js' },
  './list': [{ browser: './browser.js' }, './missing.js', './list.js'],
  './outside': './../../../lid.js',
  './bare': 'bare.js',
};
const files = ['dist/feature/a/b.js', 'any/other.js', 'list.js', 'bare.js', 'index.js'];

// The last column is a path inside the package if it ends in ".js", otherwise a part of the
// error's message. A null `exports` counts as none, so `main` is used, and "list" finds "list.js".
// A star must stand for at least one character, which is why "part/feature/" is refused.
for (const [specifier, manifest, expected] of [
  ['part/feature/a/b', { exports: patterns }, 'dist/feature/a/b.js'],
  ['part/other', { exports: patterns }, 'any/other.js'],
  ['part/feature/', { exports: { './feature/*': './*.js' } }, 'is not exported by part@1.2.3'],
  ['part/exact', { exports: patterns }, 'is not exported'],
  ['part/list', { exports: patterns }, "Cannot find 'node_modules/part/missing.js', mapped from"],
  ['part/outside', { exports: patterns }, "Invalid package target './../../../lid.js' in"],
  ['part/bare', { exports: patterns }, "Invalid package target 'bare.js'"],
  ['part', { exports: './list.js' }, 'list.js'],
  ['part/list.js', { exports: './list.js' }, 'is not exported'],
  ['part', { exports: { require: './bare.js', import: './list.js' } }, 'list.js'],
  ['part', { exports: null, main: 'list' }, 'list.js'],
  ['part', { main: 'missing.js' }, 'index.js'],
  ['part/dist/feature/a/b', {}, 'dist/feature/a/b.js'],
  ['part/nothing', {}, "Cannot find 'part/nothing' in part@1.2.3."],
  ['part@1.2.3', {}, "'part@1.2.3' is not a valid package specifier."],
  ['../part', {}, "'../part' is not a valid package specifier."],
] as const) {
  test(`"${specifier}" of ${JSON.stringify(manifest).slice(0, 60)} is ${expected}`, async () => {
    const filesystem = await projectWith(manifest, ...files);
    // The importer need not exist; only the folders in its path matter.
    const answer = resolve({ filesystem, specifier, importer: 'src/main.js' });
    // The expected message for "part/outside" goes on to " in", so that it doesn't end in ".js"
    // and pass for a path.
    if (!expected.endsWith('.js')) return expect(answer).rejects.toThrow(expected);
    return expect(answer).resolves.toEqual({
      kind: 'file',
      path: `node_modules/part/${expected}`,
      packageName: 'part',
      packageVersion: '1.2.3',
    });
  });
}

test('the nearest package counts, and one that is missing is an issue', async () => {
  const filesystem = await projectOf({
    'node_modules/a/node_modules/b/index.js': '',
    'node_modules/b/index.js': '',
  });
  const find = (specifier: string, importer: string) =>
    resolve({ filesystem, specifier, importer });
  // The search starts in "node_modules/a/lib", finds nothing there, and finds "b" one folder up,
  // before the project's own copy is reached.
  await expect(find('b', 'node_modules/a/lib/x.js')).resolves.toMatchObject({
    path: 'node_modules/a/node_modules/b/index.js',
  });
  await expect(find('b', 'src/main.js')).resolves.toMatchObject({
    path: 'node_modules/b/index.js',
  });
  // The issue names the package without "/part", and its path is at the project's root.
  await expect(find('@scope/c/part', 'src/main.js')).resolves.toEqual({
    kind: 'issue',
    issue: {
      code: 'package-not-installed',
      message:
        "Package '@scope/c' is not installed in node_modules. Run Install (or `npm ci`) to install package-lock.json.",
      name: '@scope/c',
      path: 'node_modules/@scope/c',
    },
  });
});

test('private imports follow the package that holds the importer', async () => {
  const scoped = 'node_modules/a/node_modules/@scope/inner';
  const filesystem = await projectOf({
    'package.json': JSON.stringify({
      name: 'lamp',
      imports: {
        '#shapes/*': './src/shapes/*.ts',
        '#lib': { require: 'b', import: 'a' },
        '#loop': '#loop',
      },
    }),
    'src/shapes/lid.ts': '',
    [`${scoped}/package.json`]: '{ "version": "2.0.0", "imports": { "#own": "./own.js" } }',
    [`${scoped}/own.js`]: '',
  });
  // Conditions are passed on only when given, so that the default set applies otherwise.
  const find = (specifier: string, importer: string, conditions?: ReadonlySet<string>) =>
    resolve({ filesystem, specifier, importer, ...(conditions && { conditions }) });

  // The project's manifest has no version, so none is expected.
  await expect(find('#shapes/lid', 'src/main.ts')).resolves.toEqual({
    kind: 'file',
    path: 'src/shapes/lid.ts',
    packageName: 'lamp',
  });
  await expect(find('#own', `${scoped}/lib/x.js`)).resolves.toEqual({
    kind: 'file',
    path: `${scoped}/own.js`,
    packageName: '@scope/inner',
    packageVersion: '2.0.0',
  });
  await expect(find('#lib', 'src/main.ts')).resolves.toMatchObject({ specifier: 'a' });
  // The new importer is the manifest that held the mapping, so "b" is then looked up from there.
  await expect(find('#lib', 'src/main.ts', requireConditions)).resolves.toEqual({
    kind: 'import',
    specifier: 'b',
    importer: 'package.json',
  });
  // A private import may not stand for another private one, so a loop can't arise.
  await expect(find('#loop', 'src/main.ts')).rejects.toThrow('not a valid package specifier');
  await expect(find('#none', 'src/main.ts')).rejects.toThrow(
    `'#none' is not defined by the "imports" of the package that contains 'src/main.ts'.`,
  );
});

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  createModelIssue,
  portableKernelModuleCode,
  registerKernelModule,
} from '@zorlen/runtime/kernel-services';
import { expect, onTestFinished, test, vi } from 'vitest';
import { patternRefusal } from './engine/source-plugin.ts';
import { projectOf, type ProjectFiles } from './fixtures/project-of.ts';
import { createBundlerModuleVm, type ModuleVm } from './module-vm.ts';

const { signal } = new AbortController();

async function vmOf(files: ProjectFiles): Promise<ModuleVm> {
  return createBundlerModuleVm({ filesystem: await projectOf(files), acquisition: 'locked' });
}

/** Bundles and runs a project's main.js, or the first of its files. */
async function run(files: ProjectFiles, vm?: ModuleVm) {
  vm ??= await vmOf(files);
  const [entryPath = ''] = Object.keys(files);
  const bundle = await vm.bundle({ entryPath }, signal);
  if (!bundle.success) throw new Error(bundle.issues.map(({ message }) => message).join('\n'));
  const result = await vm.execute(bundle.code, signal);
  if (!result.success) throw new Error(result.issues[0]?.message);
  return { ...bundle, ...result, exports: result.value as Record<string, any> };
}

test('a model is made from all that it imports', async () => {
  const { exports, dependencies, unresolvedPaths } = await run({
    'src/lamp.tsx': `
      import { height } from './sizes.js';
      import shade from '../shapes/shade';
      import { unit } from '..';
      import table from './table.json';
      import notes from './notes.md';
      import scan from './scan.xyz';
      import scanText from './scan.xyz' with { type: 'text' };
      export const all: unknown = { height, shade, unit, table, notes, scan, scanText };`,
    'index.js': 'export const unit = "mm";',
    'src/sizes.ts': 'export const height: number = 12;',
    'shapes/shade/index.js': 'export default "round";',
    'src/table.json': '{ "rows": 2 }',
    'src/notes.md': '# Lamp',
    'src/scan.xyz': new Uint8Array([49, 50]),
  });
  expect(exports['all']).toEqual({
    height: 12,
    shade: 'round',
    unit: 'mm',
    table: { rows: 2 },
    notes: '# Lamp',
    scan: new Uint8Array([49, 50]),
    scanText: '12',
  });
  expect(dependencies).toEqual([
    'index.js',
    'shapes/shade/index.js',
    'src/lamp.tsx',
    'src/notes.md',
    'src/scan.xyz',
    'src/sizes.ts',
    'src/table.json',
  ]);
  // Only what would be taken before the file that was found.
  expect(unresolvedPaths).toEqual([
    'index.ts',
    'index.tsx',
    'shapes/shade',
    'shapes/shade.cjs',
    'shapes/shade.js',
    'shapes/shade.json',
    'shapes/shade.jsx',
    'shapes/shade.mjs',
    'shapes/shade.ts',
    'shapes/shade.tsx',
    'shapes/shade/index.ts',
    'shapes/shade/index.tsx',
    'src/sizes.js',
  ]);
});

test('a table ending in .tsv is text, also for a model that decodes it', async () => {
  const { exports } = await run({
    'a.js': `
      import list from './list.tsv';
      import bytes from './scan.xyz';
      exports.all = [list, new TextDecoder().decode(list), new TextDecoder().decode(bytes)];`,
    'list.tsv': 'Höhe\t12',
    'scan.xyz': new Uint8Array([49, 50]),
  });
  expect(exports['all']).toEqual(['Höhe\t12', 'Höhe\t12', '12']);
});

test('a model takes sizes from a file with elements that only another kernel builds, without a network', async () => {
  const files = {
    'case.ts': `import { board } from './board.circuit.tsx'; export const all = board.width + 4;`,
    'board.circuit.tsx': `
      export const board = { width: 32 };
      export default () => <><board width={board.width}><led name="D1" /></board></>;`,
  };
  expect((await run(files)).exports['all']).toBe(36);
  const manifest = { name: 'case', version: '1.0.0' };
  const lock = { ...manifest, lockfileVersion: 3, packages: { '': manifest } };
  const locked = {
    'package.json': JSON.stringify(manifest),
    'package-lock.json': JSON.stringify(lock),
  };
  expect((await run({ ...files, ...locked })).exports['all']).toBe(36);
});

for (const [title, source, exported] of [
  ['a function', 'function main() {}', ['main']],
  [
    'several constants',
    'const main = 1;\nlet defaultParams = {}; // last',
    ['defaultParams', 'main'],
  ],
  ['a CommonJS script', 'const main = 1; module.exports = { main };', ['main']],
  [
    'what a CommonJS script exports besides',
    'const main = 1; module.exports = { main, defaultParams: {} };',
    ['defaultParams', 'main'],
  ],
  [
    'what is exported already',
    'export const main = 1;\nvar defaultParams = 2;',
    ['defaultParams', 'main'],
  ],
  ['what a list exports', 'const main = 1; export { main };', ['main']],
  ['"main" beside a default export', 'function main() {} export default 1;', ['default']],
  ['a comment', '// function main(p) builds it\nexport const a = 1;', ['a']],
  ['an inner function', 'export function a() { function main() {} }', ['a']],
  ['a string', 'export const a = `\nfunction main() {}`;', ['a']],
] as const) {
  test(`exports what kernels look for: ${title}`, async () => {
    expect(Object.keys((await run({ 'main.js': source })).value)).toEqual(exported);
    const typed = `type Never = never;\n${source}`;
    expect(Object.keys((await run({ 'main.ts': typed })).value)).toEqual(exported);
  });
}

test('exports a function with type parameters', async () => {
  const source = 'function main<Size>(size: Size) { return size; }';
  expect((await run({ 'main.ts': source })).value).toHaveProperty('main');
});

const solids = { cube: (size: number) => ({ size, madeBy: 'the library' }) };

async function vmWithSolids(files: ProjectFiles, registryScope = 'worker-1') {
  const vm = await vmOf(files);
  const { registerModule } = vm;
  const library = { name: '@lattice/solids', version: '2.0.0' };
  registerKernelModule(
    { bundler: { registryScope, registerModule } },
    {
      name: 'solids',
      exports: solids,
      globalName: 'solids',
      globalMembers: ['cube'],
      package: library,
    },
  );
  return vm;
}

test('model code reaches a kernel library in every way, and none of the library is in the bundle', async () => {
  for (const source of [
    `import { cube } from 'solids'; export const main = cube;`,
    `import solids from 'solids'; export const main = solids.cube;`,
    `const { cube } = require('solids'); const main = cube; module.exports = { main };`,
    `const main = solids.cube;`,
    `export default cube; export const main = cube;`,
    `const solids = require('solids'); const main = solids.cube;`, // the name is taken by the model itself
  ]) {
    const files = { 'main.js': source };
    const { code, exports } = await run(files, await vmWithSolids(files));
    expect(exports['main']).toBe(solids.cube);
    expect(code).not.toContain('the library');
  }
});

async function portableCodeOf(source: string, registryScope: string, others: number) {
  const files = { 'main.js': source, 'old.js': 'exports.twice = (n) => 2 * n;' };
  const vm = await vmWithSolids(files, registryScope);
  for (let index = 0; index < others; index += 1) {
    vm.registerModule(`other-${index}`, {
      code: '',
      globalName: `o${index}`,
      registryExpression: '1',
    });
  }
  const { code, sourceMap } = await run(files, vm);
  expect(code).not.toContain('sourceMappingURL');
  expect(sourceMap).toContain('mappings');
  return portableKernelModuleCode(code, { registryScope });
}

test('the code stays the same where only comments, layout or the worker differ', async () => {
  const first = await portableCodeOf(
    `import { twice } from './old.js'; export const main = () => solids.cube(twice(2));`,
    'worker-1',
    0,
  );
  const second = await portableCodeOf(
    `/*! A cube. */
    import { twice } from './old.js';
    export const main = () =>
      // of four millimetres
      solids.cube(twice(/* half */ 2));`,
    'worker-2',
    3,
  );
  expect(second).toBe(first);
});

test('a package gets the file that is meant for the way it is imported', async () => {
  const lock = { packages: { '': { dependencies: { old: '1', dual: '1' } } } };
  const { exports, dependencies, issues } = await run({
    'main.ts': `
      import { readFileSync } from 'node:fs';
      import old from 'old';
      import dual from 'dual';
      import own from '#own';
      export const all = { old, dual, own, readFileSync };`,
    'own.ts': 'export default "own";',
    'package.json':
      '{ "dependencies": { "dual": "1", "old": "1" }, "imports": { "#own": "./own.ts" } }',
    'package-lock.json': JSON.stringify(lock),
    'node_modules/old/index.js': `
      const fs = require('fs');
      if (typeof fs === 'null') throw new Error('The engine warns of this.');
      module.exports = [require('dual'), require('./part'), typeof fs.readFileSync];`,
    'node_modules/old/part.js': 'module.exports = true;',
    'node_modules/dual/package.json':
      '{ "exports": { "require": "./d.cjs", "import": "./d.mjs" } }',
    'node_modules/dual/d.cjs': 'module.exports = "required";',
    'node_modules/dual/d.mjs': 'export default "imported";',
  });
  const { readFileSync } = await import('node:fs');
  expect(exports['all']).toEqual({
    old: ['required', true, 'function'],
    dual: 'imported',
    own: 'own',
    readFileSync,
  });
  expect(dependencies).toEqual(
    expect.arrayContaining(['package.json', 'package-lock.json', 'node_modules/old/part.js']),
  );
  expect(issues).toEqual([]);
});

test('an import by a pattern finds nothing outside the project', async () => {
  const { exports, issues } = await run({
    'main.js': `export const load = (name) => import(\`./\${name}\`);`,
  });
  expect(issues).toEqual([]);
  for (const name of ['source-plugin.ts', 'package.json']) {
    const loading = Promise.try(exports['load'], name);
    await expect(loading).rejects.toThrow(/^(Cannot find the module|Module not found)/);
  }
});

test("nothing outside the project gets into a bundle, not even a file's name", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qiv-secrets-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const secret = join(folder, 'secret.txt');
  await writeFile(secret, 'the secret');
  await writeFile(`${secret}.map`, sourceMapOf(secret));

  const up = '../'.repeat(30);
  const bundle = async (source: string) => {
    const bundled = await (
      await vmOf({ 'main.js': source })
    ).bundle({ entryPath: 'main.js' }, signal);
    expect(JSON.stringify(bundled)).not.toContain('the secret');
    return bundled.issues.map(({ message }) => message);
  };
  for (const map of [
    `data:application/json;base64,${btoa(sourceMapOf(secret))}`,
    pathToFileURL(`${secret}.map`).href,
    up + secret.slice(1) + '.map',
  ]) {
    expect(await bundle(`export const main = 1;\n//# sourceMappingURL=${map}`)).toEqual([]);
  }
  const refusals = await Promise.all(
    ['', 'sec', 'other', 'no/folder/'].map((start) =>
      bundle(`export const load = (name) => import(\`${up}${folder.slice(1)}/${start}\${name}\`);`),
    ),
  );
  for (const issues of refusals) expect(issues).toEqual([patternRefusal]);
});

function sourceMapOf(path: string): string {
  const sources = [pathToFileURL(path).href];
  return JSON.stringify({ version: 3, sources, names: [], mappings: 'AAAA' });
}

test('folders and files may have "#" and "?" in their names', async () => {
  const files = {
    'all.ts': `
      import { width } from './Lisa #3/what?';
      import { width as again } from './Lisa #3/sizes.ts?again';
      export const all = [width, again];`,
    'Lisa #3/what?.ts': `export { width } from './sizes';`,
    'Lisa #3/sizes.ts': 'export const width = 80;',
    'Lisa #3/lost.ts': `import './none.js';`,
  };
  const vm = await vmOf(files);
  expect((await run(files, vm)).exports['all']).toEqual([80, 80]);
  expect(await vm.bundle({ entryPath: 'Lisa #3/lost.ts' }, signal)).toMatchObject({
    issues: [{ message: expect.stringContaining('"Lisa #3/none.js" isn\'t in the project') }],
    unresolvedPaths: expect.arrayContaining(['Lisa #3/none.ts']),
  });
});

test('files that were packed on a Mac are found by the names that people type', async () => {
  const folder = 'Übung 1'; // made here
  const main = { [`${folder}/main.ts`]: `export { size } from './größe';` };
  const unpacked = `${folder}/${'größe.ts'.normalize('NFD')}`;
  const { exports } = await run({ ...main, [unpacked]: 'export const size = 80;' });
  expect(exports['size']).toBe(80);

  const vm = await vmOf(main);
  expect(await vm.bundle({ entryPath: `${folder}/main.ts` }, signal)).toMatchObject({
    unresolvedPaths: expect.arrayContaining([`${folder}/größe.ts`, unpacked]),
  });
});

test('a private import stands for whatever else can be imported', async () => {
  const files = {
    'models/a*.ts': `
      import { cube } from '#solids';
      import { statSync } from '#files';
      import teeth from '#gears';
      export const all = [cube, statSync, teeth];`,
    'models/package.json':
      '{ "imports": { "#solids": "solids", "#files": "node:fs", "#gears": "gears" } }',
    'package-lock.json': '{ "packages": {} }',
    'node_modules/gears/index.js': 'module.exports = 24;',
  };
  const { exports, dependencies } = await run(files, await vmWithSolids(files));
  const { statSync } = await import('node:fs');
  expect(exports['all']).toEqual([solids.cube, statSync, 24]);
  expect(dependencies).toContain('models/package.json');

  const lost = { 'a.ts': 'import "#b";', 'package.json': '{ "imports": { "#b": "./b.ts" } }' };
  const bundle = await (await vmOf(lost)).bundle({ entryPath: 'a.ts' }, signal);
  expect(bundle).toMatchObject({
    issues: [{ message: "Cannot find 'b.ts', mapped from 'package.json'." }],
    unresolvedPaths: ['b.ts'],
  });
});

test('a package may try to load what is not there', async () => {
  const { exports, unresolvedPaths } = await run({
    'main.js': `import gears from 'gears'; export { gears };`,
    'package-lock.json': '{ "packages": {} }',
    'node_modules/gears/index.js': `
      const attempt = (load) => { try { return load(); } catch ({ code }) { return code; } };
      const quicker = () => require('quicker-gears');
      const native = () => require('./native.node');
      const later = import('quicker-gears').catch(({ code }) => code);
      module.exports = [attempt(quicker), attempt(quicker), attempt(native), later];`,
  });
  expect(await Promise.all(exports['gears'])).toEqual(Array(4).fill('MODULE_NOT_FOUND'));
  expect(unresolvedPaths).toEqual(['node_modules/quicker-gears/package.json']);
});

test('every fault of the sources is told with its place, and the paths to watch', async () => {
  const vm = await vmOf({
    'src/main.js': `
import { a } from './helper';
const size = '42 €'; import './missing.js';
import '../../outside.js';
import '/etc/hosts';
import 'not installed';`,
    'src/helper.ts': 'export const b = 1;',
  });
  const bundle = await vm.bundle({ entryPath: 'src/main.js' }, signal);
  expect(bundle).toMatchObject({ success: false, dependencies: ['src/helper.ts', 'src/main.js'] });
  expect(bundle.unresolvedPaths).toEqual(
    expect.arrayContaining(['src/helper', 'src/missing.js', 'src/missing.ts']),
  );
  expect(bundle.issues).toMatchObject([
    {
      message: expect.stringContaining(
        `Failed to load 'src/missing.js': The file "src/missing.js" isn't in the project.`,
      ),
      code: 'BUNDLER_FAILED',
      type: 'compilation',
      severity: 'error',
      location: {
        fileName: 'src/main.js',
        startLineNumber: 3,
        startColumn: 29,
        endLineNumber: 3,
        endColumn: 43,
      },
    },
    { message: expect.stringContaining('The path leaves its root') },
    { message: expect.stringContaining('The path leaves its root') },
    { message: expect.stringContaining('is not a valid package specifier') },
  ]);

  const broken = await (
    await vmOf({
      'main.ts': 'import "./lid.ts?second";',
      'lid.ts': 'let a = 1;\nlet b = ;',
    })
  ).bundle({ entryPath: 'main.ts' }, signal);
  expect(broken.issues).toMatchObject([
    {
      message: 'Unexpected ";"',
      location: { fileName: 'lid.ts', startLineNumber: 2, startColumn: 9 },
    },
  ]);
  const missing = await vm.bundle({ entryPath: 'lost.js' }, signal);
  expect(missing).toMatchObject({
    success: false,
    unresolvedPaths: expect.arrayContaining(['lost.js']),
  });
  expect(missing.issues[0]).not.toHaveProperty('location');
});

test.each([
  ['let a = round(1 / 2.size(1), 3);', /^A number can't go on with "s"\./, 21],
  ['let a = "€" + 3mm;', /^A number can't go on with "m"\./, 16],
  [String.raw`let a = "\x3Z";`, /^Syntax error "Z"$/, 13],
])('a letter behind a number is a fault of its own: %s', async (source, message, startColumn) => {
  const { issues } = await (await vmOf({ 'a.js': source })).bundle({ entryPath: 'a.js' }, signal);
  const location = { startLineNumber: 1, startColumn };
  expect(issues).toMatchObject([{ message: expect.stringMatching(message), location }]);
});

test("what is suspicious in the person's own files is a warning", async () => {
  const { issues } = await run({
    'main.js': `export const a = typeof b === 'null';\nimport * as lid from './lid.js?second'; lid.c;`,
    'lid.js': 'export const d = 1;',
  });
  expect(issues).toMatchObject([
    { severity: 'warning', location: { fileName: 'main.js', startLineNumber: 1, startColumn: 31 } },
    { message: expect.stringMatching(/no matching export in "lid.js\?second"$/) },
  ]);
});

test('a text that loses letters is told where it is imported, whatever its size', async () => {
  const tableOf = (text: string, encoding: BufferEncoding) =>
    new Uint8Array(Buffer.from(text, encoding));
  const vm = await vmOf({
    'main.js': `
      import names from './names.csv';
      import sizes from './sizes.csv';
      import old from './old.json';
      import scan from './scan.xyz';
      const { length } = require('./long.csv');`,
    'names.csv': tableOf('Kinderbücher', 'latin1'),
    'sizes.csv': tableOf('\uFEFFHöhe;12', 'utf8'), // as Excel saves "CSV UTF-8"
    'old.json': tableOf(`{ "ä": 1 }${' '.repeat(100_000)}`, 'latin1'),
    'scan.xyz': tableOf('ä', 'latin1'),
    'long.csv': tableOf('ä'.repeat(100_000), 'latin1'),
  });
  for (const build of ['first', 'next']) {
    const { success, issues } = await vm.bundle({ entryPath: 'main.js' }, signal);
    const told = issues.map(({ location, message }) => [location?.startLineNumber, message]);
    expect([success, told.toSorted()], build).toMatchObject([
      true,
      [
        [2, expect.stringContaining(`"names.csv" isn't in UTF-8`)],
        [4, expect.stringContaining(`"old.json" isn't`)],
        [6, expect.stringContaining(`"long.csv" isn't`)],
      ],
    ]);
  }
});

test('a throw of model code points at the line in the file that threw', async () => {
  const { exports, sourceMap, entryUrl } = await run({
    'main.ts': `import { check } from './check.ts?strict';\n\nexport const main = () => check(-1);`,
    'check.ts': `export function check(size: number) {\n  if (size < 0) throw new Error('Too small');\n}`,
  });
  const error = await Promise.try(exports['main']).catch((error: unknown) => error);
  const issue = createModelIssue(error, { kernelId: 'lattice', sourceMap, entryUrl });
  expect(issue).toMatchObject({
    message: 'Too small',
    location: { fileName: 'check.ts', startLineNumber: 2, startColumn: 23 },
  });
  expect(issue.stackFrames?.[1]).toMatchObject({ fileName: 'main.ts', lineNumber: 3 });
});

/** How the throw of a model is told that fails while it is loaded. */
async function loadIssueOf(files: ProjectFiles) {
  const vm = await vmOf(files);
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  const run = await vm.execute((bundle as { code: string }).code, signal);
  const { error, ...place } = (run as { thrown: { error: unknown; entryUrl: string } }).thrown;
  return createModelIssue(error, { kernelId: 'lattice', ...bundle, ...place });
}

test('a throw outside of all functions is in none', async () => {
  const { stackFrames } = await loadIssueOf({
    'main.js': 'export const size = 5;\nthrow new Error("Too small");',
  });
  expect(stackFrames?.[0]).toMatchObject({
    functionName: '<anonymous>',
    fileName: 'main.js',
    lineNumber: 2,
  });
});

test('a package that fails while it is loaded is told at the line that imports it', async () => {
  const issue = await loadIssueOf({
    'main.js': `const size = 5;\nimport gears from 'gears';\ngears(size);`,
    'package-lock.json': '{ "packages": {} }',
    'node_modules/gears/index.js': 'exports.teeth = 24;\nthrow new Error("No teeth");',
  });
  expect(issue).toMatchObject({
    message: 'No teeth',
    location: { fileName: 'main.js', startLineNumber: 2 },
  });
});

for (const [call, name] of [
  ['exit(1)', 'exit'],
  ['process.abort()', 'abort'],
  ['required.kill(pid)', 'kill'],
]) {
  test(`a model can't end its host by ${call}`, async () => {
    const { exports, sourceMap, entryUrl } = await run({
      'main.js': `
        import host, { exit, pid } from 'node:process';
        const required = require('process');
        required.reallyExit = () => 'replaced';
        export const probe = () => [host.kill(pid, 0), host.reallyExit()];
        export const main = () =>
          ${call};`,
    });
    expect(exports['probe']()).toEqual([true, 'replaced']);
    const error = await Promise.try(exports['main']).catch((error: unknown) => error);
    expect(createModelIssue(error, { kernelId: 'lattice', sourceMap, entryUrl })).toMatchObject({
      message: `A model can't call process.${name}(). Return the shapes, or throw an error.`,
      location: { fileName: 'main.js', startLineNumber: 7 },
    });
  });
}

test('a package may put its own in place of what it shares with the host', async () => {
  const { exports } = await run({
    'main.js': `import gears from 'gears'; export { gears };`,
    'package-lock.json': '{ "packages": {} }',
    'node_modules/gears/index.js': `
      setTimeout = process.exit = () => 'own';
      module.exports = [setTimeout(), process.exit()];`,
  });
  expect(exports['gears']).toEqual(['own', 'own']);
  expect([setTimeout, process.exit].map(String)).not.toContain("() => 'own'");
});

test('code runs once until its execution is forgotten or failed', async () => {
  const vm = await vmOf({});
  const code = 'globalThis.runs = (globalThis.runs ?? 0) + 1; export const run = globalThis.runs;';
  const runs = async () => {
    const result = await vm.execute(code, signal);
    return result.success && result.value['run'];
  };
  expect([await runs(), await runs()]).toEqual([1, 1]);
  vm.forgetExecution(code);
  expect(await runs()).toBe(2);
});

test('a model that runs anew begins from the start', async () => {
  const vm = await vmOf({ 'main.js': 'let count = 0; export const main = () => (count += 1);' });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  const { code } = bundle as { code: string };
  const countAnew = async () => {
    vm.forgetExecution(code);
    const run = await vm.execute(code, signal);
    return run.success && (run.value['main'] as () => number)();
  };
  expect([await countAnew(), await countAnew()]).toEqual([1, 1]);
});

test('a model finds what modules find', async () => {
  const { exports } = await run({
    'main.js': `
      const importMeta = import.meta;
      export const lid = new URL('lid.stl', importMeta.url);
      export const caller = (function () { return this; })();
      export const load = (name) => import(name);`,
  });
  expect(exports).toMatchObject({ lid: { protocol: 'file:' }, caller: undefined });
  expect(await Promise.try(exports['load'], 'node:fs')).toHaveProperty('statSync');
});

test('all runs of a model share the bytes that it imports, unless one has changed them', async () => {
  const scan = new Uint8Array(100_000).fill(7);
  const filesystem = await projectOf({
    'main.js': `
      import scan from './the "scan".stl';
      const same = require('./the "scan".stl');
      export const main = () => (same[0] += 1);
      export { scan };`,
    'the "scan".stl': scan,
  });
  const vm = createBundlerModuleVm({ filesystem });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  if (!bundle.success) throw new Error(bundle.issues[0]?.message);
  expect(bundle.code.length).toBeLessThan(10_000);
  const runAnew = async () => {
    vm.forgetExecution(bundle.code);
    const run = await vm.execute(bundle.code, signal);
    if (!run.success) throw new Error(run.issues[0]?.message);
    return run.value as { scan: Uint8Array; main(): number };
  };
  const [first, second] = [await runAnew(), await runAnew()];
  expect(first.scan).toEqual(scan);
  expect(second.scan).toBe(first.scan);
  expect(second.main()).toBe(8);
  const third = await runAnew();
  expect(third.scan).toEqual(scan);

  await filesystem.writeFile('the "scan".stl', 'another');
  expect((await runAnew()).scan).toBe(third.scan); // what belongs to this code
  third.main();
  await expect(runAnew()).rejects.toThrow('has changed since the model was bundled');
});

test('of a file that models import as bytes, only the version that ran last stays in memory', async () => {
  const filesystem = await projectOf({ 'main.js': `export { default as scan } from './a.stl';` });
  const vm = createBundlerModuleVm({ filesystem });
  const runVersion = async (text: string) => {
    await filesystem.writeFile('a.stl', text);
    const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
    if (!bundle.success) throw new Error(bundle.issues[0]?.message);
    expect(await vm.execute(bundle.code, signal)).toMatchObject({ success: true });
    return bundle.code;
  };
  const first = await runVersion('first');
  await runVersion('second');
  vm.forgetExecution(first);
  expect(await vm.execute(first, signal)).toMatchObject({ success: false });
});

test('large text and JSON is imported like any, but stays out of the code', async () => {
  const record = { rows: [1, 2], 'two words': null, default: 3, class: { a: 1 }, ['__proto__']: 4 };
  const importWith = async (padding: string) => {
    const files = {
      'main.js': `
        import table, { rows, class as kind } from './table.json';
        import * as members from './table.json';
        import notes from './notes.txt';
        import source from './table.json' with { type: 'text' };
        table.runs = (table.runs ?? 0) + 1;
        const isShared = table === require('./table.json') && table.rows === rows;
        export const all = { table, members, kind, isShared, texts: [notes.trim(), source.trim()] };`,
      'table.json': `\uFEFF${JSON.stringify(record)}${padding}`,
      'notes.txt': `Größe\r\n"${padding}`,
    };
    const vm = await vmOf(files);
    const { code, exports } = await run(files, vm);
    vm.forgetExecution(code);
    const again = await run(files, vm);
    expect(again.exports).toEqual(exports);
    return { code, exports };
  };
  const [small, large] = [await importWith(''), await importWith(' '.repeat(100_000))];
  expect(large.exports).toEqual(small.exports);
  expect(large.exports['all']).toMatchObject({ table: { runs: 1 }, isShared: true });
  expect(large.code.length).toBeLessThan(10_000);
});

test('a fault in a large JSON file is told with its place', async () => {
  const vm = await vmOf({
    'main.js': `import './table.json'; require('./table.json');`,
    'table.json': `{\n  "rows": [1,, 2]\n}${' '.repeat(100_000)}`,
  });
  const { issues } = await vm.bundle({ entryPath: 'main.js' }, signal);
  expect(issues[0]).toMatchObject({
    message: 'Unexpected "," in JSON',
    location: { fileName: 'table.json', startLineNumber: 2, startColumn: 14 },
  });
});

test('an abort ends the run of a model that waits for ever', async () => {
  const vm = await vmOf({ 'main.js': 'await new Promise(supersede); export const main = 1;' });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  const controller = new AbortController();
  vi.stubGlobal('supersede', () => controller.abort(new Error('Superseded')));
  onTestFinished(() => void vi.unstubAllGlobals());
  const running = vm.execute((bundle as { code: string }).code, controller.signal);
  expect(await running).toMatchObject({ issues: [{ message: 'Superseded' }] });
});

test('an abort is thrown, during a bundle too', async () => {
  const controller = new AbortController();
  const filesystem = await projectOf({ 'main.js': 'import "./a.js"', 'a.js': '' });
  const readFile = filesystem.readFile.bind(filesystem);
  filesystem.readFile = (path: string) => {
    controller.abort(new Error('Superseded'));
    return readFile(path, 'utf8') as Promise<never>;
  };
  const vm = createBundlerModuleVm({ filesystem });
  await expect(vm.bundle({ entryPath: 'main.js' }, controller.signal)).rejects.toThrow(
    'Superseded',
  );
  await expect(vm.bundle({ entryPath: 'main.js' }, controller.signal)).rejects.toThrow(
    'Superseded',
  );
});

test('detecting imports loads no assets and no packages', async () => {
  const filesystem = await projectOf({
    'main.ts': `
      import { cube } from '@lattice/solids/primitives';
      import './part.js';
      import scan from './missing.stl';
      export const main = () => cube(scan);`,
    'part.js': `import gears from 'gears'; import fs from 'node:fs'; import './nowhere.js';`,
  });
  const vm = createBundlerModuleVm({ filesystem });
  vm.registerModule('gears', { code: '' });
  await expect(vm.detectModules('main.ts', signal)).resolves.toEqual(['@lattice/solids', 'gears']);
});

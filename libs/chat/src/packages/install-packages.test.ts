/*
 * Runs whole installations against a played registry and real temporary folders, and checks what
 * they leave on disk. Each test gets its project from openProject, which publishes the packages,
 * writes the starting files and registers the cleanup. Calls of install within a test work on the
 * same project, so a later one meets the manifest, the lock and the node_modules of those before
 * it. An installation can fail in two ways, with an outcome whose success is false or with a
 * rejection, and the tests tell these apart where it matters.
 */
import { execFile } from 'node:child_process';
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { InternalAuthority } from '@zorlen/filesystem';
import { expect, onTestFinished, test } from 'vitest';
import { playRegistry, type PlayedPackage } from '../testing/index.ts';
import type { InstallRequest } from '../contract/index.ts';
import { installPackages } from './install-packages.ts';
import { createNpmRegistry } from './registry.ts';

/**
 * Nothing aborts this signal, as its controller is not kept. A test that cancels passes its own
 * signal in the options.
 */
const { signal } = new AbortController();

async function openProject(
  packages: readonly PlayedPackage[],
  files: Record<string, unknown> = {},
) {
  const registry = await playRegistry(...packages);
  // The system's temporary folder may itself lie behind a link, as on macOS, so the project is
  // opened by its real path.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-packages-')));
  const project = join(folder, 'project');
  const authority = new InternalAuthority({
    directory: join(folder, 'authority'),
    isTrustedRoot: () => true,
  });
  // The folder is removed last, because the authority keeps its directory in there.
  onTestFinished(async () => {
    await authority.close();
    await registry.close();
    await rm(folder, { recursive: true });
  });
  const write = async (path: string, content: unknown) => {
    await mkdir(dirname(join(project, path)), { recursive: true });
    // A string is written as it is, so that a test can put down broken JSON such as '{'.
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    await writeFile(join(project, path), text);
  };
  await mkdir(project);
  for (const [path, content] of Object.entries(files)) await write(path, content);
  const textOf = (path: string) => readFile(join(project, path), 'utf8');
  return {
    project,
    files: authority.open(project),
    registry,
    write,
    textOf,
    jsonOf: async (path: string) => JSON.parse(await textOf(path)),
    // The options are spread last: they can replace the files or the signal, and add isForScript
    // or onProgress.
    install: (request: InstallRequest = {}, options = {}) =>
      installPackages(request, {
        files: authority.open(project),
        registry: createNpmRegistry(registry.url),
        signal,
        ...options,
      }),
  };
}

/**
 * The code names its package and version, so reading index.js tells which version landed in a
 * folder.
 */
const packageOf = (name: string, version: string, dependencies = {}): PlayedPackage => ({
  name,
  version,
  manifest: { dependencies },
  files: { 'index.js': `export default '${name}@${version}';` },
});

test('installs what is added with all that it needs, as npm would', async () => {
  const { project, registry, install, jsonOf, textOf } = await openProject([
    packageOf('gears', '1.0.0', { '@scope/teeth': '^1.0.0', rack: '^2.0.0' }),
    packageOf('@scope/teeth', '1.5.0', { rack: '^1.0.0' }),
    packageOf('rack', '1.2.0', { gears: '*' }), // in a circle
    packageOf('rack', '2.0.0'),
    packageOf('rack', '3.0.0'),
  ]);
  expect(await install({ add: ['gears', 'rack@^3.0.0'] })).toEqual({
    success: true,
    packages: 5,
    installed: 5,
  });
  // gears was added without a version and gets a caret before the one chosen, while rack keeps the
  // range it was asked for with.
  expect(await textOf('package.json')).toBe(
    `${JSON.stringify({ dependencies: { gears: '^1.0.0', rack: '^3.0.0' } }, null, 2)}\n`,
  );
  const lock = await jsonOf('package-lock.json');
  // The entry '' is the project itself, which has no version here.
  const versions = Object.entries<any>(lock.packages).map(([path, { version }]) => [path, version]);
  expect(Object.fromEntries(versions)).toEqual({
    '': undefined,
    'node_modules/@scope/teeth': '1.5.0',
    'node_modules/@scope/teeth/node_modules/rack': '1.2.0',
    'node_modules/gears': '1.0.0',
    'node_modules/gears/node_modules/rack': '2.0.0',
    'node_modules/rack': '3.0.0',
  });
  expect(await textOf('node_modules/@scope/teeth/node_modules/rack/index.js')).toContain('1.2.0');

  const asked = registry.requests.length;
  // The first number counts the whole tree, the second what this run had to put on disk.
  expect(await install()).toEqual({ success: true, packages: 5, installed: 0 });
  expect(registry.requests).toHaveLength(asked); // all is pinned and there

  // npm ci refuses a lock that doesn't fit the manifest, so its success shows that npm can use
  // this one. It also empties node_modules first, so the file read afterwards comes from npm.
  const npm = ['ci', '--ignore-scripts', `--registry=${registry.url}`, '--no-audit'];
  // On Windows npm is a command script, which needs a shell to start.
  await promisify(execFile)('npm', npm, { cwd: project, shell: process.platform === 'win32' });
  expect(await textOf('node_modules/gears/node_modules/rack/index.js')).toContain('2.0.0');
});

test('installs for scripts that lie beside models in Python', async () => {
  const { install, write } = await openProject([packageOf('gears', '1.0.0')], {
    'tool.py': '',
    'parts/arm.ts': '',
  });
  const request = { add: ['gears'] };
  expect(await install(request)).toMatchObject({ success: false }); // of no use to Python
  expect(await install(request, { isForScript: true })).toMatchObject({ success: true });
  // The plain parts/arm.ts was not enough; with this model the same request passes without
  // isForScript.
  await write('lid.replicad.ts', '');
  expect(await install(request)).toMatchObject({ success: true });
});

test('keeps the versions of the lock until an update is asked for', async () => {
  const { registry, install, jsonOf, textOf } = await openProject([
    packageOf('gears', '1.0.0', { old: '*' }),
    packageOf('old', '1.0.0'),
  ]);
  await install({ add: ['gears'] });
  await registry.publish(packageOf('gears', '1.1.0'), packageOf('rack', '1.0.0'));
  // Version 1.1.0 is published by now, but adding a name that the lock already has doesn't release
  // its version.
  await install({ add: ['rack', 'gears'] });
  expect(await textOf('node_modules/gears/index.js')).toContain('1.0.0');

  // gears 1.1.0 needs nothing any more, so old leaves the tree and the disk. What remains is gears
  // and rack, of which only gears is written anew.
  expect(await install({ update: ['gears'] })).toMatchObject({ packages: 2, installed: 1 });
  expect(await textOf('node_modules/gears/index.js')).toContain('1.1.0');
  await expect(textOf('node_modules/old/index.js')).rejects.toThrow('ENOENT');
  await install({ remove: ['gears', 'rack'] });
  expect((await jsonOf('package-lock.json')).packages).toEqual({ '': {} });
});

test('leaves links into the project alone', async () => {
  const { project, install, textOf, jsonOf } = await openProject([packageOf('gears', '1.0.0')], {
    'package.json': { workspaces: ['parts/*'], dependencies: { gears: '*' } },
    'parts/arm/package.json': { name: 'arm', dependencies: { gears: '*' } },
    'parts/arm/arm.js': 'precious',
    'package-lock.json': {
      lockfileVersion: 3,
      packages: {
        'node_modules/arm': { resolved: 'parts/arm', link: true },
        'parts/arm': { dependencies: { gears: '*' } },
      },
    },
    'own/package.json': {},
  });
  await mkdir(join(project, 'node_modules'));
  await symlink('../parts/arm', join(project, 'node_modules/arm'));
  // The link occupies the place where gears has to go. It must be replaced and not followed, or
  // the package would overwrite own/package.json.
  await symlink('../own', join(project, 'node_modules/gears')); // no lock tells of this one
  // Only gears counts as a package: the linked workspace and its folder are part of the project.
  expect(await install()).toMatchObject({ success: true, packages: 1 });
  expect(await textOf('node_modules/arm/arm.js')).toBe('precious');
  expect(await textOf('own/package.json')).toBe('{}');
  expect(await textOf('node_modules/gears/index.js')).toContain('gears@1.0.0');
  const { packages } = await jsonOf('package-lock.json');
  expect(packages['node_modules/arm']).toEqual({ resolved: 'parts/arm', link: true });
  expect(packages['parts/arm']).toEqual({ dependencies: { gears: '*' } });

  await rm(join(project, 'node_modules'), { recursive: true });
  // Now node_modules as a whole leads into a folder of the project. Installing through it would
  // put packages among the parts, so the run has to fail and leave that folder as it was.
  await symlink('parts', join(project, 'node_modules'));
  expect(await install()).toMatchObject({ success: false });
  expect(await readdir(join(project, 'parts'))).toEqual(['arm']);
});

test('tells which archives are no sound packages, and installs the others', async () => {
  // Three archives are unsound, each in its own way: forged doesn't match its integrity, empty has
  // no package.json, and climbing holds a path that leads out of its folder.
  const { install, textOf, project } = await openProject([
    packageOf('fine', '1.0.0'),
    { ...packageOf('forged', '1.0.0'), integrity: `sha512-${'A'.repeat(86)}==` },
    { name: 'empty', version: '1.0.0', members: [{ name: 'package/index.js' }] },
    {
      name: 'climbing',
      version: '1.0.0',
      members: [{ name: 'package/package.json' }, { name: 'package/../../../evil' }],
    },
  ]);
  const answer = await install({ add: ['fine', 'forged', 'empty', 'climbing'] });
  expect(answer).toMatchObject({
    success: false,
    message: '3 of 4 packages could not be installed. Run Install again.',
  });
  // Sorted, because the order in which the packages fail is of no concern here.
  expect(answer.issues?.map(({ code, name }) => [code, name]).toSorted()).toEqual([
    ['integrity-mismatch', 'forged'],
    ['package-not-installed', 'climbing'],
    ['package-not-installed', 'empty'],
  ]);
  expect(await textOf('node_modules/fine/index.js')).toContain('fine');
  // The list is exact, so a package that failed may not leave even an empty folder.
  expect(await readdir(join(project, 'node_modules'))).toEqual([
    '.gitignore',
    '.qiv-install.json',
    'fine',
  ]);
});

test('leaves out repositories of a package, out of which Git would run programs', async () => {
  const repository = (folder: string) =>
    Object.fromEntries(
      ['HEAD', 'config', 'objects/x', 'refs/x'].map((name) => [`${folder}/${name}`, 'x']),
    );
  // Two of the folders are repositories by name, in whatever case it is spelled. The third has an
  // ordinary name, but Git takes a folder with HEAD, objects and refs for a bare repository.
  const files = { ...repository('.git'), ...repository('sub/.Git'), ...repository('plain') };
  const { install, project } = await openProject([{ ...packageOf('gears', '1.0.0'), files }]);
  expect(await install({ add: ['gears'] })).toMatchObject({ success: true });
  const folder = join(project, 'node_modules/gears');
  // Of plain only HEAD is missing, without which Git sees no repository there. The folder sub is
  // gone because it held nothing else.
  expect((await readdir(folder, { recursive: true })).toSorted()).toEqual([
    'package.json',
    'plain',
    'plain/config',
    'plain/objects',
    'plain/objects/x',
    'plain/refs',
    'plain/refs/x',
  ]);
});

// Each row gives a title, the files at the start, the request and a part of the expected message.
test.each<[string, Record<string, unknown>, InstallRequest, string]>([
  ['a Python project', { 'arm.py': '' }, {}, 'This is a Python project'],
  ['a broken manifest', { 'package.json': '{' }, {}, 'package.json is not valid JSON'],
  [
    'a list of dependencies',
    { 'package.json': { dependencies: [] } },
    { add: ['gears'] },
    'must be an object',
  ],
  ['a path for a name', {}, { add: ['../gears'] }, "'../gears' is not an npm package name."],
  ['an unknown package', {}, { add: ['unknown'] }, "'unknown' can’t be had"],
  ['an unknown version', {}, { add: ['gears@^2.0.0'] }, 'some packages can’t be had'],
  [
    'an address',
    {},
    { add: ['gears@https://example.com/gears.tgz'] },
    'some packages can’t be had',
  ],
  ['packages without end', {}, { add: ['hen@1.0.0', 'egg@1.0.0'] }, 'never end'],
])('changes nothing for %s', async (_, files, request, message) => {
  // The exact versions of hen and egg chase each other: hen 1 needs egg 1, that needs hen 2, that
  // needs egg 2, and that needs hen 1 again. The nearest folder above always holds the other
  // version, so each would have to be nested one level deeper.
  const { project, install } = await openProject(
    [
      packageOf('gears', '1.0.0'),
      packageOf('hen', '1.0.0', { egg: '1.0.0' }),
      packageOf('egg', '1.0.0', { hen: '2.0.0' }),
      packageOf('hen', '2.0.0', { egg: '2.0.0' }),
      packageOf('egg', '2.0.0', { hen: '1.0.0' }),
    ],
    files,
  );
  // Turns a rejection into the shape of an outcome, so that one check serves both ways of failing.
  // The text then starts with the error's name, hence the search for a part of it.
  const outcome = await install(request).catch((error: unknown) => ({ message: String(error) }));
  expect(outcome).toMatchObject({ message: expect.stringContaining(message) });
  // A refused request may not leave a new manifest, lock or node_modules behind.
  expect((await readdir(project)).toSorted()).toEqual(Object.keys(files).toSorted());
});

test('names the registry where there is no network', async () => {
  const { registry, install } = await openProject([]);
  // With the server gone, connections to its port are refused.
  await registry.close();
  // The reason ends with a full stop already, so the message gets no second one.
  const reason = `${new URL(registry.url).host} can’t be reached.`;
  const message = `Could not read registry metadata for 'gears'. ${reason} Retry Install when online.`;
  expect(await install({ add: ['gears'] })).toMatchObject({ issues: [{ message }] });
});

test('installs anew what a cancelled installation has left out', async () => {
  const { install, textOf } = await openProject([
    packageOf('gears', '1.0.0', { rack: '*' }),
    packageOf('rack', '1.0.0'),
  ]);
  const controller = new AbortController();
  // Aborts at the first report of progress, when the installation is under way.
  const onProgress = () => controller.abort(new Error('enough'));
  const cancelled = install({ add: ['gears'] }, { signal: controller.signal, onProgress });
  // If the run fails, it has to be with the reason given to abort. One that still got through is
  // accepted too.
  await cancelled.catch((error: unknown) => expect(error).toMatchObject({ message: 'enough' }));
  // This request names nothing, so gears must come from the package.json that the cancelled run
  // had already written.
  expect(await install()).toMatchObject({ success: true, packages: 2 });
  expect(await textOf('node_modules/rack/index.js')).toContain('rack');
});

test('an installation that fails has ended only when none of its packages is written any more', async () => {
  const { install, files, textOf } = await openProject([
    packageOf('gears', '1.0.0'),
    packageOf('rack', '1.0.0'),
  ]);
  // held keeps gears in the middle of its writing for as long as the test wants. begun tells that
  // gears has got there, and broken that rack is about to fail.
  const held = Promise.withResolvers<void>();
  const [begun, broken] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const asked: string[] = [];
  const exists = async (path: string): Promise<boolean> => {
    const isWriting = asked.includes(path); // the plan has looked there first
    asked.push(path);
    if (isWriting && path === 'node_modules/gears') {
      begun.resolve();
      await held.promise;
    }
    // rack waits until gears has begun, so its failure is certain to come while another package is
    // still being written.
    if (isWriting && path === 'node_modules/rack') {
      await begun.promise;
      broken.resolve();
      throw new Error('The disk is full.');
    }
    return files.exists(path);
  };
  // Only exists is replaced. The other methods are bound to the real object, since with the proxy
  // as their this they would fail on private fields.
  const failing = new Proxy(files, {
    get(target, name) {
      if (name === 'exists') return exists;
      const member: unknown = Reflect.get(target, name, target);
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
  let isOver = false;
  const installing = install({ add: ['gears', 'rack'] }, { files: failing });
  // Besides noting the end, this handles the rejection at once, so it can't count as unhandled
  // while the test waits for something else.
  installing.catch(() => (isOver = true));
  await broken.promise;
  await files.exists('package.json'); // whatever was asked of the files before is done
  // rack has failed, but gears is still held, so the installation must not have settled. Otherwise
  // a caller could start the next one while files are still being written.
  expect(isOver).toBe(false);
  held.resolve();
  await expect(installing).rejects.toThrow('The disk is full.');
  // The package under way was finished before the failure was passed on.
  expect(await textOf('node_modules/gears/index.js')).toContain('gears');
});

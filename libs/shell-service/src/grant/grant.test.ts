/*
 * Checks what a shell may reach: the compiled grant, the working folder, the shell program, the
 * tool folders and the spellings of protected names. Most cases build a real tree of folders,
 * files and links in a temporary place, since the answers depend on what exists and where links
 * lead. The last two need no disk and compare patterns as text.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { shellSandboxProfile } from '../launch/profile.ts';
import { carve, compileShellFilesystem } from './compile.ts';
import { caselessGlobs } from './control-directories.ts';
import { resolveRootOwned } from './executables.ts';
import { toolchainFolders } from './toolchain.ts';
import { resolveShellCwd } from './working-folder.ts';

/**
 * The root is resolved first because the temporary folder may itself lie behind a link, as on
 * macOS, and the expected paths are compared with resolved ones. The tree is removed when the test
 * finishes, even if it fails.
 */
function createFolders(...paths: string[]) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-grant-')));
  onTestFinished(() => rmSync(root, { recursive: true }));
  for (const path of paths) mkdirSync(join(root, path), { recursive: true });
  return { root, at: (path: string) => join(root, path) };
}

test('a granted folder opens nothing else of another project, and no repository', async () => {
  const { at } = createFolders(
    'box',
    'lid/docs/old',
    'lid/src',
    'lid/.git',
    'parts/deep/.git',
    'data/keys',
  );
  // "box" is the project of the command and "lid" is another one, of which only docs/old is
  // granted. "parts" is granted for writing and has a repository deeper down. Neither s/home nor
  // parts/.git is created.
  const grant = await compileShellFilesystem({
    checkout: at('box'),
    session: [at('s/home')],
    toolchain: ['/opt/tool'],
    access: { read: [at('lid/docs/old')], write: [at('parts')] },
    host: {
      platform: 'linux',
      projectRoots: [at('box'), at('lid')],
      appDataRoots: [at('data')],
    },
    checkoutProtected: {
      denied: [at('box/.git')],
      readOnly: [at('box/.git/x'), at('box/fixed')],
      directories: [],
    },
  });
  // `toMatchObject` compares arrays in full, so this also shows that box/.git/x is gone from
  // `readOnly`: it lies below box/.git, which is denied as a whole.
  expect(grant).toMatchObject({
    writable: [at('box'), at('s/home'), at('parts')],
    readable: ['/opt/tool', at('lid/docs/old')],
    readOnly: [at('box/fixed')],
    directories: [at('parts/.git'), at('parts/deep/.git')],
  });
  // lid/src is closed as a neighbour on the way to the granted docs/old. The list also names paths
  // that don't exist yet, such as lid/.qiv/chats. The order of `denied` is left open, so it is
  // sorted first.
  expect(grant.denied.toSorted()).toEqual(
    [
      'box/.git',
      'data',
      'lid/.git',
      'lid/.qiv/chats',
      'lid/src',
      'parts/.git',
      'parts/deep/.git',
    ].map(at),
  );
  // `toMatchObject` passes over extra properties, so the absence of this one needs its own check.
  expect(grant).not.toHaveProperty('guardedStores');
  expect(await carve('linux', [at('lid')], [at('lid')])).toEqual([]);
});

test.each([
  ['', ''],
  ['models', 'models'],
  ['way', 'models'],
  ['models/', /not a project-relative folder/],
  ['./models', /not a project-relative folder/],
  ['../lid', /not a project-relative folder/],
  ['C:\\x', /not a project-relative folder/],
  ['out', /leads outside/],
  ['none', /does not exist/],
  ['a.txt', /is not a folder/],
  ['.qiv/chats', /Qiv's own data/],
])('a command in "%s" runs in %s', async (requested, expected) => {
  const { root, at } = createFolders('models', '.qiv/chats');
  writeFileSync(at('a.txt'), '');
  // One link stays in the project and is reported under its real name, so "way" gives "models".
  // The other leads to the folder above the root and must be refused.
  symlinkSync(at('models'), at('way'));
  symlinkSync(tmpdir(), at('out'));
  const found = await resolveShellCwd(root, requested);
  if (typeof expected === 'string') expect(found).toMatchObject({ relative: expected });
  else expect(found).toMatchObject({ message: expect.stringMatching(expected) });
});

test('only a shell that nobody but root could have changed is run', async () => {
  const { at } = createFolders();
  expect(await resolveRootOwned('/bin/sh', 'sh')).toMatchObject({ status: 'found' });
  // The mode makes the file executable, so a refusal can only come from owners or write bits. If
  // root runs the test, the file itself passes and the walk has to fail further up, at a temporary
  // folder such as /tmp that everybody may write.
  writeFileSync(at('sh'), '', { mode: 0o755 });
  const message = expect.stringContaining('can be changed by a user other than root');
  expect(await resolveRootOwned(at('sh'), 'sh')).toMatchObject({ message }); // below a folder for everybody
  expect(await resolveRootOwned(at('none'), 'sh')).toMatchObject({ status: 'missing' });
});

test('of tools, programs and what these read are opened, but not what people keep beside them', () => {
  // Each pair has a folder on the search path and the exact list that it opens, in order, all
  // relative to the home.
  const cases: readonly (readonly [searched: string, opened: readonly string[]])[] = [
    ['bin', ['bin']],
    ['.local/bin', ['.local/bin']],
    ['.docker/bin', ['.docker/bin', '.docker/lib']],
    ['.config/tool/bin', ['.config/tool/bin']],
    ['.local/share/tool/bin', ['.local/share/tool/bin', '.local/share/tool/share']],
    ['.nvm/versions/v26/bin', ['.nvm/versions/v26']],
    ['.tool', ['.tool/program']],
    ['.pyenv/shims', ['.pyenv']],
    ['.volta/bin', ['.volta']],
    ['.local/share/pnpm', ['.local/share/pnpm']],
    ['p/node_modules/.bin', ['p/node_modules']],
    ['work/bin', ['work/bin']],
    ['conda/bin', ['conda/bin', 'conda/lib']],
    ['env/bin', ['env/bin', 'env/pyvenv.cfg', '.local/share/uv/python/3']],
    ['.haskell/bin', ['.haskell/bin', '.haskell/ghc/9', '.haskell/store/program']],
    ['brew/bin', ['brew/bin', 'brew/Cellar', 'brew/opt']],
    ['none', []],
  ];
  // These lie beside the searched folders. Some must be opened, such as conda/lib, because
  // conda-meta marks its parent as a place for programs. Others, such as work/share and
  // .local/lib, must stay closed.
  const others = `.docker/lib .local/lib .local/share/tool/share work/share conda/lib conda/conda-meta
    brew/Cellar brew/opt .haskell/store`;
  const { root, at } = createFolders(
    ...cases.flatMap(([searched]) => (searched === 'none' ? [] : searched)),
    ...others.split(/\s+/),
  );
  // The key isn't executable, so .tool opens its program alone. The other file marks "env" as a
  // Python environment.
  for (const path of ['.tool/key', 'env/pyvenv.cfg']) writeFileSync(at(path), '');
  // Each key is a program and each value the link to it. From env/bin/python3 the search reaches
  // the "bin" of Python 3 and opens the folder above. The target in .haskell/store isn't in a
  // "bin", so that one file is opened without its neighbours.
  const programs = {
    '.tool/program': undefined,
    '.local/share/uv/python/3/bin/python3': 'env/bin/python3',
    '.haskell/ghc/9/bin/ghc': '.haskell/bin/ghc',
    '.haskell/store/program': '.haskell/bin/program',
  };
  for (const [path, link] of Object.entries(programs)) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), '', { mode: 0o755 });
    if (link !== undefined) symlinkSync(at(path), at(link));
  }
  for (const [searched, opened] of cases) {
    expect(toolchainFolders(at(searched), root), searched).toEqual(opened.map(at));
  }
  // The relative entry is skipped, and the home is never opened as a whole, even when the search
  // path names it.
  expect(toolchainFolders(`relative:${root}`, root)).toEqual([]);
  // Here the home is given by a link, and the search path has it both as the link and as the real
  // folder. Neither spelling may open it.
  symlinkSync(root, at('home'));
  expect(toolchainFolders(`${at('home')}:${root}`, at('home'))).toEqual([]);
});

test('on macOS, a protected folder can’t be made in another spelling either', () => {
  const filesystem = {
    writable: ['/p'],
    readable: [],
    readOnly: [],
    denied: ['/p/.qiv/chats'],
    directories: ['/p/.qiv/chats'],
  };
  const launch = { filesystem, network: { domains: [] } };
  const profile = shellSandboxProfile(launch, { home: '/Users/ada', platform: 'darwin' });
  // The path was given in lower case, but the usual disks of macOS ignore case, so the rule has to
  // be a pattern that also covers .QIV/Chats.
  expect(profile.filesystem.denyWrite).toContain('/p/.[Qq][Ii][Vv]/[Cc][Hh][Aa][Tt][Ss]');
});

test('a name is matched in all spellings that a disk may take for it', () => {
  expect(caselessGlobs('.git')).toEqual(['.[Gg][Ii][Tt]']);
  // Two options for "k", one for the hyphen and two for "fi" make 2 × 1 × 2 = 4 patterns, the last
  // part varying fastest.
  expect(caselessGlobs('k-fi')).toEqual(['[Kk]-[Ff][Ii]', '[Kk]-ﬁ', '\u212A-[Ff][Ii]', '\u212A-ﬁ']);
});

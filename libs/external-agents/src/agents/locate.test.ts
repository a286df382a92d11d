/*
 * Checks the search for agent programs against a made-up disk and environment, so that Windows and
 * Linux cases run on any computer. Each test builds a context from lists of files and folders,
 * then compares what locateAcpCli or expandFallback returns with the exact paths expected.
 */
import { win32 } from 'node:path';
import { expect, test } from 'vitest';
import { acpLocateContext, expandFallback, locateAcpCli } from './locate.ts';
import { acpAgentProfiles } from './profiles.ts';

const contextOf = (
  platform: NodeJS.Platform,
  files: readonly string[],
  environment: NodeJS.ProcessEnv,
  folders: Readonly<Record<string, readonly string[]>> = {},
) =>
  acpLocateContext({
    platform,
    environment,
    fileSystem: {
      // Paths are compared as exact strings, so a candidate with other separators or letter case
      // counts as missing.
      isExecutableFile: (path) => files.includes(path),
      listDirectory: (path) => folders[path] ?? [],
    },
  });

test('finds programs on Windows behind shims, and names the shims when there is nothing else', () => {
  // "Path" in mixed case makes the lookup of PATH prove that it ignores case on Windows.
  const environment = { Path: String.raw`C:\npm;C:\codex`, USERPROFILE: String.raw`C:\me` };
  const shim = String.raw`C:\npm\codex.cmd`;
  const program = String.raw`C:\codex\codex.exe`;
  // The shim's folder comes first on the path, yet the program in the second one has to win.
  const both = contextOf('win32', [shim, program], environment);
  expect(locateAcpCli({ cli: 'codex' }, both)).toEqual({
    found: true,
    executablePath: program,
    executableSource: 'path',
  });
  // An empty PATHEXT falls back to the default suffixes, so the first pass meets the shim. With
  // ".EXE" alone, only the second pass does. Both have to report it exactly once.
  for (const PATHEXT of ['', '.EXE']) {
    const alone = contextOf('win32', [shim], { ...environment, PATHEXT });
    const missing = locateAcpCli({ cli: 'codex' }, alone);
    expect(missing).toMatchObject({ found: false, skippedShims: [shim] });
    expect(missing).toHaveProperty('message', expect.stringContaining(`(2 directories)`));
    expect(missing).toHaveProperty('message', expect.stringContaining(`Skipped ${shim}: Qiv`));
  }
});

test('finds the programs that npm has put beside its shims on Windows', () => {
  const npm = String.raw`C:\Users\me\AppData\Roaming\npm`;
  const codex = String.raw`${npm}\node_modules\@openai\codex\node_modules\@openai`;
  const programs = {
    codex: String.raw`${codex}\codex-win32-x64\vendor\x86_64-pc-windows-msvc\bin\codex.exe`,
    claude: String.raw`${npm}\node_modules\@anthropic-ai\claude-code\bin\claude.exe`,
  };
  const shims = ['codex.cmd', 'claude.cmd'].map((name) => win32.join(npm, name));
  // Only the two folders that stand for a "*" in the codex entry need a listing. Claude's first
  // entry expands to nothing here, and its second, without a "*", matches.
  const context = contextOf(
    'win32',
    [...shims, ...Object.values(programs)],
    { Path: npm },
    {
      [codex]: ['codex-win32-x64'],
      [String.raw`${codex}\codex-win32-x64\vendor`]: ['x86_64-pc-windows-msvc'],
    },
  );
  for (const [id, executablePath] of Object.entries(programs)) {
    const profile = acpAgentProfiles.find((one) => one.id === id)!;
    const found = { found: true, executablePath, executableSource: 'path' };
    expect(locateAcpCli(profile, context)).toEqual(found);
  }
});

test('tries the newest version of a tool first', () => {
  const folders = { '/home/me/tools': ['1.9.2', 'latest', '1.10.0'] };
  const context = contextOf('linux', [], { HOME: '/home/me' }, folders);
  // As plain text "1.9.2" would sort above "1.10.0", so this order proves that the parts are
  // compared as numbers. "latest" has no version and goes last.
  expect(expandFallback('~/tools/*/codex', context)).toEqual([
    '/home/me/tools/1.10.0/codex',
    '/home/me/tools/1.9.2/codex',
    '/home/me/tools/latest/codex',
  ]);
});

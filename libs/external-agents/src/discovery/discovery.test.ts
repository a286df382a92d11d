import { chmod, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { playedAgent } from '../fixtures/open-chat.ts';
import { resolveAcpAdapters } from './adapters.ts';
import { discoverAcpAgents, externalAgentDescriptors } from './discover.ts';
import { acpLocateContext, expandFallback, locateAcpCli } from './locate.ts';
import { probeAcpAgents } from './probe-versions.ts';
import type { AcpAgentProfile } from './profiles.ts';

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
      isExecutableFile: (path) => files.includes(path),
      listDirectory: (path) => folders[path] ?? [],
    },
  });

test('finds programs on Windows behind shims, and names the shims when there is nothing else', () => {
  const environment = { Path: String.raw`C:\npm;C:\codex`, USERPROFILE: String.raw`C:\me` };
  const shim = String.raw`C:\npm\codex.cmd`;
  const program = String.raw`C:\codex\codex.exe`;
  const both = contextOf('win32', [shim, program], environment);
  expect(locateAcpCli({ cli: 'codex' }, both)).toEqual({
    found: true,
    executablePath: program,
    executableSource: 'path',
  });
  for (const PATHEXT of ['', '.EXE']) {
    const alone = contextOf('win32', [shim], { ...environment, PATHEXT });
    const missing = locateAcpCli({ cli: 'codex' }, alone);
    expect(missing).toMatchObject({ found: false, skippedShims: [shim] });
    expect(missing).toHaveProperty('message', expect.stringContaining(`(2 directories)`));
    expect(missing).toHaveProperty('message', expect.stringContaining(`Skipped ${shim}: Qiv`));
  }
});

test('tries the newest version of a tool first', () => {
  const folders = { '/home/me/tools': ['1.9.2', 'latest', '1.10.0'] };
  const context = contextOf('linux', [], { HOME: '/home/me' }, folders);
  expect(expandFallback('~/tools/*/codex', context)).toEqual([
    '/home/me/tools/1.10.0/codex',
    '/home/me/tools/1.9.2/codex',
    '/home/me/tools/latest/codex',
  ]);
});

test('says why a program can’t be used, and how to mend it', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-clis-')));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const profileOf = async (id: string, script: string | undefined): Promise<AcpAgentProfile> => {
    if (script !== undefined) {
      await writeFile(join(folder, id), `#!/bin/sh\n${script}\n`);
      await chmod(join(folder, id), 0o700);
    }
    const command = { posix: `fix ${id}`, windows: '' };
    return {
      id,
      displayName: id,
      cli: id,
      args: [],
      minimumCliVersion: '1.10.0',
      installCommand: command,
      updateCommand: command,
    };
  };
  const pins = [
    await profileOf('good', 'echo "good 1.10.0-beta (stable)"'),
    await profileOf('odd', 'echo unversioned'),
    await profileOf('old', 'echo 1.9.9'),
    await profileOf('broken', 'echo "no libc" >&2; exit 4'),
    await profileOf('missing', undefined),
  ];
  const environment = { PATH: `${folder}:/usr/bin:/bin`, HOME: folder };
  const onWarning = vi.fn();
  const found = await probeAcpAgents(resolveAcpAdapters({ pins, environment }), {
    environment,
    probeTimeout: 120_000,
    onWarning,
  });
  expect(found.agents.map(({ id }) => id)).toEqual(['good', 'odd']);
  expect(onWarning.mock.calls).toEqual([[expect.stringContaining('printed no x.y.z version')]]);
  expect(found.refused.map(({ id, code }) => `${id} ${code}`)).toEqual([
    'old CLI_TOO_OLD',
    'broken EXTERNAL_AGENT_UNAVAILABLE',
    'missing CLI_NOT_FOUND',
  ]);
  expect(found.refused[1]!.message).toMatch(/exited with code 4 after \d+ ms .* budget: no libc$/);
  const slow = resolveAcpAdapters({
    pins: [await profileOf('slow', 'exec sleep 600')],
    environment,
  });
  const late = await probeAcpAgents(slow, { environment, probeTimeout: 200 });
  expect(late.refused[0]!.message).toContain('--version did not answer within 200 ms (ended by');
  const described = externalAgentDescriptors(found, pins, 'linux');
  expect(described.map((one) => ('refusal' in one ? one.fixCommand : 'ready'))).toEqual([
    'ready',
    'ready',
    'fix old',
    undefined,
    'fix missing',
  ]);
});

test('asks an agent for its models and settings, and never offers to plan only', async () => {
  const environment = {
    ...process.env,
    QIV_RUN_MODE: 'test',
    QIV_ACP_ADAPTERS: `${playedAgent.modulePath}:codex`,
  };
  const pins = [playedAgent];
  const { agents } = await discoverAcpAgents({ environment, pins, modelProbeTimeout: 60_000 });
  expect(agents).toMatchObject([
    { id: 'codex', models: [{ id: 'small' }, { id: 'large' }], defaultModel: 'small' },
  ]);
  const mode = agents[0]!.configOptions!.find(({ id }) => id === 'mode');
  expect(mode).toMatchObject({
    currentValue: 'ask',
    options: [{ value: 'ask' }, { value: 'free' }],
  });
});

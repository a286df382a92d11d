/*
 * Runs discovery against real child processes. The first test writes small shell scripts as agent
 * programs, resolves them through PATH, probes their versions, and then turns the result into
 * descriptors with fix commands. The second starts a played agent and reads back the models and
 * modes that it tells over the protocol. Both use long time budgets where an answer is expected,
 * so that a busy computer doesn't fail them.
 */
import { chmod, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { resolveAcpAdapters } from '../agents/adapters.ts';
import type { AcpAgentProfile } from '../agents/profiles.ts';
import { playedAgent } from '../fixtures/open-chat.ts';
import { discoverAcpAgents, externalAgentDescriptors } from './discover.ts';
import { probeAcpAgents } from './probe-versions.ts';

test('says why a program can’t be used, and how to mend it', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-clis-')));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const profileOf = async (id: string, script: string | undefined): Promise<AcpAgentProfile> => {
    // Without a script no file is written, so the profile names a program that can't be found.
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
  // Against the minimum of 1.10.0, "1.10.0-beta" counts as 1.10.0 and passes. 1.9.9 is older by
  // number, though it would sort later as text.
  const pins = [
    await profileOf('good', 'echo "good 1.10.0-beta (stable)"'),
    await profileOf('odd', 'echo unversioned'),
    await profileOf('old', 'echo 1.9.9'),
    await profileOf('broken', 'echo "no libc" >&2; exit 4'),
    await profileOf('missing', undefined),
  ];
  // The scripts' folder comes first in PATH; the system folders let them find commands such as
  // sleep.
  const environment = { PATH: `${folder}:/usr/bin:/bin`, HOME: folder };
  const onWarning = vi.fn();
  const found = await probeAcpAgents(resolveAcpAdapters({ pins, environment }), {
    environment,
    probeTimeout: 60_000,
    onWarning,
  });
  expect(found.agents.map(({ id }) => id)).toEqual(['good', 'odd']);
  // A program without a readable version is kept, at the price of one warning.
  expect(onWarning.mock.calls).toEqual([[expect.stringContaining('printed no x.y.z version')]]);
  expect(found.refused.map(({ id, code }) => `${id} ${code}`)).toEqual([
    'old CLI_TOO_OLD',
    'broken EXTERNAL_AGENT_UNAVAILABLE',
    'missing CLI_NOT_FOUND',
  ]);
  // The first line of the error output ends the message.
  expect(found.refused[1]!.message).toMatch(/exited with code 4 after \d+ ms .* budget: no libc$/);
  // With exec, sleep takes the place of the shell, so the signal at the timeout reaches it
  // directly.
  const slow = resolveAcpAdapters({
    pins: [await profileOf('slow', 'exec sleep 600')],
    environment,
  });
  const late = await probeAcpAgents(slow, { environment, probeTimeout: 200 });
  expect(late.refused[0]!.message).toContain('--version did not answer within 200 ms (ended by');
  const described = externalAgentDescriptors(found, pins, 'linux');
  // The broken program gets no command, since neither installing nor updating answers its refusal
  // code.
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
  // The played agent's planning mode must be absent from the options, which leaves these two.
  const mode = agents[0]!.configOptions!.find(({ id }) => id === 'mode');
  expect(mode).toMatchObject({
    currentValue: 'ask',
    options: [{ value: 'ask' }, { value: 'free' }],
  });
});

/*
 * Exercises the Grok helpers directly, without a running agent. The cases cover the version
 * boundary of the controls, the difference between a retry and a failure, the bookkeeping of
 * sub-agent attempts, token usage, and the reading of the permission file. The sub-agent case runs
 * in sequence on one shared state, so the order of its lines is part of the test; the file case
 * works in a temporary folder.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { grokControlsSupported } from './controls.ts';
import { grokFailureOf } from './failures.ts';
import { readSettings } from './permission-file.ts';
import { emptyGrokState, grokNotificationAfter } from './presentation.ts';
import { grokPromptUsageOf } from './usage.ts';

test('knows from which version on Grok has the controls', () => {
  // The rows sit around the boundary 1.0.52: a build suffix still counts as that version, while a
  // beta of it comes before it.
  for (const [agentVersion, isSupported] of [
    ['1.0.51', false],
    ['1.0.52', true],
    ['1.0.52+build', true],
    ['1.0.52-beta', false],
    ['1.1.0', true],
    ['2.0.0 (stable)', true],
  ] as const) {
    expect(grokControlsSupported({ grokShell: true, agentVersion })).toBe(isSupported);
  }
  // Both checks use the error type `auth`, so only the change from `retrying` to `failed` can
  // account for the different results.
  const retrying = { sessionUpdate: 'retry_state', type: 'retrying', error_type: 'auth' };
  expect(grokFailureOf(retrying)).toBeUndefined();
  expect(grokFailureOf({ ...retrying, type: 'failed', message: 'No.' })).toEqual({
    category: 'access',
    title: 'No.',
    actions: ['login'],
  });
});

test('follows sub-agents, each in its newest attempt', () => {
  const owner = { sessionId: 's', promptId: 'p' };
  let state = emptyGrokState;
  // Sends one update and tells whether the state object was replaced, which is how callers
  // recognise a change.
  const tell = (update: object, meta: object = {}) => {
    const before = state;
    const told = { parent_session_id: 's', child_session_id: 'c', ...update };
    state = grokNotificationAfter(
      state,
      { sessionId: 's', update: told, _meta: { ...meta } },
      owner,
    );
    return state !== before;
  };
  const spawned = { sessionUpdate: 'subagent_spawned', attempt_id: '1', title: 'Look' };
  expect(tell(spawned, { eventId: 'e1' })).toBe(true);
  // Refused as a repeated attempt, not as a repeated event, since this call carries no event id.
  expect(tell(spawned)).toBe(false);
  // Attempt 2 would be news, so only the replay mark here, and the other prompt's id in the next
  // check, can cause the refusal.
  expect(tell({ ...spawned, attempt_id: '2' }, { isReplay: true })).toBe(false);
  expect(tell({ ...spawned, attempt_id: '2' }, { promptId: 'other' })).toBe(false);
  // Accepting attempt 2 retires attempt 1, which is why the end of attempt 1 is ignored next.
  expect(tell({ ...spawned, attempt_id: '2' })).toBe(true);
  expect(tell({ sessionUpdate: 'subagent_finished', attempt_id: '1' })).toBe(false);
  expect(tell({ sessionUpdate: 'subagent_finished', attempt_id: '2' })).toBe(true);
  expect(state.presentation.subagents).toMatchObject([{ id: 'c', status: 'completed' }]);

  const usage = { inputTokens: 1, outputTokens: 2, totalTokens: 3, costUsdTicks: 9 };
  expect(grokPromptUsageOf({ usage })).toEqual(usage);
  // Incomplete usage must lose its cost at the top and under each model; searching the serialised
  // text covers both depths.
  const partial = { ...usage, usageIsIncomplete: true, modelUsage: { m: usage } };
  expect(JSON.stringify(grokPromptUsageOf({ usage: partial }))).not.toContain('Ticks');
});

test('reads the permission file only where nobody can have led it astray', async () => {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'qiv-grok-')));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  // Creates the folder but not the file, so each case can put something different at the path.
  const fileOf = async (name: string) => {
    await mkdir(join(home, 'sessions', name), { recursive: true });
    return join(home, 'sessions', name, 'permission.toml');
  };
  const good = await fileOf('good');
  await writeFile(good, 'allowed_bash_commands = ["ls"]\n');
  expect(await readSettings(home, 'good')).toMatchObject({
    shell: { allowed: ['ls'], denied: [] },
  });
  // The target is the readable file from above, so the refusal is due to the link alone.
  await symlink(good, await fileOf('linked'));
  await writeFile(await fileOf('broken'), 'allowed = [');
  // 70,000 bytes exceed the limit of 65,536, though the content is a valid comment.
  await writeFile(await fileOf('large'), '#'.repeat(70_000));
  // `absent` has no folder either, and that counts as missing, not as unknown.
  for (const [name, state] of [
    ['linked', 'unknown'],
    ['broken', 'unknown'],
    ['large', 'unknown'],
    ['absent', 'missing'],
  ] as const) {
    expect(await readSettings(home, name)).toEqual({ state });
  }
});

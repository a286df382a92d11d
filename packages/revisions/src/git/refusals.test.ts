/*
 * Checks how printed Git errors become refusals, first as parsed fields and then as errors with
 * codes, messages and waiting times. The last test runs a real command against a local address to
 * see what its error reveals.
 */
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { gitStderrRefusal, remoteRefusalOf } from './refusals.ts';
import { openGitStore } from './store.ts';

test.each([
  ["fatal: unable to access 'x': The requested URL returned error: 403", { status: 403 }],
  ['error: RPC failed; HTTP 413 curl 22', { status: 413 }],
  ["fatal: could not read Username for 'https://x': terminal prompts disabled", { status: 401 }],
  ['remote: Repository not found.\nfatal: x', { status: 404, message: 'Repository not found.' }],
  [
    'remote: Resolving deltas: 100% (1/1)\nremote: \nremote: GH001: Large files.\nremote: Too large.\nremote: Really.',
    { message: 'Too large. Really.', detail: 'GH001: Large files.' },
  ],
  ["fatal: 'nowhere' does not appear to be a git repository", {}],
])('reads %j', (stderr, refusal) => {
  // toEqual also fails on surplus fields, so the empty object proves that nothing was read.
  expect(gitStderrRefusal(stderr)).toEqual(refusal);
});

test('a remote’s refusal tells what to do, and how long to wait', () => {
  const of = (status: number) => remoteRefusalOf(`error: HTTP ${status}`, 'origin');
  expect(of(410)).toMatchObject({ code: 'REMOTE_NOT_FOUND', status: 410 });
  expect(of(429)).toMatchObject({ retryAfterMilliseconds: 60_000 });
  expect(of(503)?.message).toBe('origin has a problem of its own. Try again later.');
  expect(remoteRefusalOf('error: disk full')).toBeUndefined();
});

test('no password of an address gets into an error', async () => {
  const { folder } = createRepository();
  const store = openGitStore({ repositoryPath: folder });
  // The password itself contains an "@". Cutting at the first one would leave "cret" behind.
  const address = 'https://ada:se@cret@127.0.0.1:9/x';
  const failure = await store
    .output(['ls-remote', address], { env: { GIT_ALLOW_PROTOCOL: 'https' } })
    .catch((error: Error) => error);
  expect(failure).toMatchObject({ cause: { message: expect.stringContaining('127.0.0.1:9') } });
  // The cause is listed separately, since JSON.stringify wouldn't reach it through the error.
  expect(JSON.stringify([failure, (failure as Error).cause], errorFields)).not.toContain('cret');
});

/**
 * An error's message and stack aren't enumerable, so without this JSON would omit them and the
 * check would prove little.
 */
function errorFields(_key: string, value: unknown): unknown {
  return value instanceof Error ? { ...value, message: value.message, stack: value.stack } : value;
}

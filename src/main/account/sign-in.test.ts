/*
 * Drives the sign-in object from `begin` through `handleCallback` to `signOut`, against a test
 * server and a vault in a temporary folder. Pages never reach a browser: `openPage` pushes each
 * address to `opened`, and the tests take the `state` of their callback from there. The folder,
 * the server and the list are made anew before each test, while several `open()` calls within one
 * test share them, so that a later object can find the session which an earlier one stored.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createHash } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { openSecretVault } from '@zorlen/machine-host/secret-vault';
import { startMakerServer } from '@zorlen/usage-reports/testing';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createSignIn } from './sign-in.ts';

const ada = { id: 'account-1', name: 'ada@example.org' };
let folder: string;
let service: Awaited<ReturnType<typeof startMakerServer>>;
let opened: URL[];
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sign-in-'));
  service = await startMakerServer({
    '/v1/auth/desktop/sessions': () => ({ body: { token: 'token-1', account: ada } }),
    '/v1/auth/session': () => ({}),
  });
  opened = [];
  // Vitest runs a function that `beforeEach` returns as the cleanup after each test.
  return async () => {
    await service.close();
    await rm(folder, { recursive: true });
  };
});

/**
 * The default is evaluated at each call, so it reads the address of the server that belongs to the
 * running test.
 */
const open = (apiOrigin = service.url) =>
  createSignIn({
    apiOrigin,
    vault: openSecretVault({ directory: folder, env: { QIV_SECRETS: 'file' } }),
    log: { log: () => undefined },
    openPage: async (address) => void opened.push(new URL(address)),
    registerLinks: async () => undefined,
  });
const stateOf = (page: URL) => page.searchParams.get('state')!;

test('only the one link of the page that is waited for signs in, and it does so once', async () => {
  const signIn = open();
  await signIn.begin();
  // The first page has no answer yet, so this call replaces its attempt and makes a new state.
  // From here on the link of the first page is stale.
  await signIn.begin();
  const [first, second] = opened.map(stateOf) as [string, string];
  const follow = (state: string) => signIn.handleCallback({ oneTimeToken: 'ott-12345', state });
  expect(await follow('made-up-by-somebody')).toBe(false);
  expect(await follow(first)).toBe(false);
  // Both refusals came before the exchange, so a wrong state costs no request and can't use up the
  // attempt.
  expect(service.requests).toEqual([]);
  // The first call marks the attempt as answered before it awaits anything, so the second one is
  // refused although the service hasn't replied yet.
  expect(await Promise.all([follow(second), follow(second)])).toEqual([true, false]);
  expect(signIn.state()).toEqual({ phase: 'signed-in', name: ada.name });

  const [{ ott, code_verifier: verifier }] = service.posted('/v1/auth/desktop/sessions');
  expect(ott).toBe('ott-12345');
  // The page's address carries only the SHA-256 of the verifier. The verifier itself first leaves
  // with the exchange and has to match the second page, not the first.
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  expect(opened[1]!.searchParams.get('code_challenge')).toBe(challenge);
});

test('who cancels while the service answers is not signed in', async () => {
  const signIn = open();
  await signIn.begin();
  const state = stateOf(opened[0]!);
  const followed = signIn.handleCallback({ oneTimeToken: 'ott-12345', state });
  // The exchange is already under way here. Cancelling clears the attempt, so the token that
  // arrives later is ended at the service instead of being stored.
  signIn.cancel();
  await followed;
  expect(signIn.state()).toEqual({ phase: 'signed-out' });
  // `handleCallback` doesn't wait for the DELETE, which may therefore arrive after `followed` has
  // settled.
  await eventually(() =>
    expect(service.requests.map(({ method }) => method)).toEqual(['POST', 'DELETE']),
  );
});

test('a session is kept for its own service, until the person signs out', async () => {
  const signIn = open();
  await signIn.begin();
  await signIn.handleCallback({ oneTimeToken: 'ott-12345', state: stateOf(opened[0]!) });

  const later = open();
  const elsewhere = open('http://localhost:1');
  // The vault is read in the background from creation on. Before `ready` settles, `session()`
  // would be undefined for both, and the comparison would prove nothing.
  await Promise.all([later.ready, elsewhere.ready]);
  expect(later.session()).toEqual({ token: 'token-1', account: ada.id, name: ada.name });
  expect(elsewhere.session()).toBeUndefined();

  await later.signOut();
  expect(later.state()).toEqual({ phase: 'signed-out' });
  expect(await readFile(join(folder, 'secrets.json'), 'utf8')).not.toContain('token-1');
  // `signOut` waits for the vault but not for the service, so the request has to be polled for.
  const { headers } = await eventually(() => {
    const ended = service.requests.find(({ method }) => method === 'DELETE');
    expect(ended).toBeDefined();
    return ended!;
  });
  expect(headers.authorization).toBe('Bearer token-1');
});

test('a sign-in that the service refuses says why, and leaves nobody signed in', async () => {
  const signIn = open();
  const phases: string[] = [];
  onTestFinished(signIn.onChange(() => phases.push(signIn.state().phase)));
  // A token with a line break would be a header of its own.
  const answers = [{ status: 403 }, { body: { token: 'a\nb', account: ada } }, { body: '<html>' }];
  for (const answer of answers) {
    // The same object goes through all the answers, so each round also shows that `begin` works
    // again after a failure.
    service.answers['/v1/auth/desktop/sessions'] = () => answer;
    await signIn.begin();
    const state = stateOf(opened.at(-1)!);
    await signIn.handleCallback({ oneTimeToken: 'ott-12345', state });
    const problem = expect.stringContaining('didn’t sign you in') as string;
    expect(signIn.state()).toEqual({ phase: 'signed-out', problem });
  }
  // Each round emits twice, once from `begin` and once from the failed callback: six phases for
  // three answers.
  expect(phases).toEqual(answers.flatMap(() => ['waiting', 'signed-out']));
});

/*
 * Installs the header injection on a stub shell that only hands back the rewrite function, which
 * the tests then call as a shell would. They change the token between calls, and fake timers let
 * the wait for the credential pass at once.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { installQivHeaderInjection } from './request-headers.ts';

type Rewrite = (url: string, sent: Record<string, string>) => Promise<Record<string, string>>;

/**
 * The program sets the last two names itself; their capitals show that they are replaced whatever
 * their case.
 */
const sent = { Accept: '*/*', Authorization: 'Basic stolen', 'QIV-Client': 'forged' };

let token: string | undefined;
beforeEach(() => {
  token = undefined;
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

function install(ready?: Promise<unknown>): Rewrite {
  let rewrite!: Rewrite;
  const shell = {
    rewriteRequests: (_origins: unknown, headers: Rewrite) => void (rewrite = headers),
  };
  installQivHeaderInjection(shell, {
    allowedOrigins: ['https://api.example'],
    token: () => token,
    clientHeader: 'desktop/1',
    ...(ready && { ready }),
  });
  return rewrite;
}

test('requests to the maker carry the program and the user, and nothing that the page made up', async () => {
  const rewrite = install();
  const anonymous = { Accept: '*/*', 'qiv-client': 'desktop/1' };
  assert.deepEqual(await rewrite('https://api.example/v1', sent), anonymous);
  token = 'abc';
  assert.deepEqual(await rewrite('https://api.example/v1', sent), {
    ...anonymous,
    authorization: 'Bearer abc',
  });
  // Another port or a longer host name makes another origin, and the last has none, so the page's
  // headers stay.
  for (const url of ['https://api.example:8443/', 'https://api.example.evil/', 'no address']) {
    assert.deepEqual(await rewrite(url, sent), sent);
  }
});

test('early requests wait until the stored credential was read, but not for ever', async () => {
  const reading = Promise.withResolvers<void>();
  const rewrite = install(reading.promise);
  const late = rewrite('https://api.example/', {});
  // The reading is still pending, and a minute exceeds the ten seconds that a request waits.
  await vi.advanceTimersByTimeAsync(60_000);
  assert.equal((await late)['authorization'], undefined);

  const early = rewrite('https://api.example/', {});
  // The token comes after the request began, yet is sent, because it is read after the wait. A
  // failed reading ends that wait too.
  token = 'abc';
  reading.reject(new Error('The keychain is locked.'));
  assert.equal((await early)['authorization'], 'Bearer abc');
});

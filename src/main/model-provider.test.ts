/*
 * Tests `openModelProvider` on a real folder and a vault kept in a file, once with a stored
 * provider and once with one named by the settings. Each `open()` from the same `openProviders()`
 * shares folder and vault, and so stands for a restart.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { openSecretVault } from '@zorlen/machine-host/secret-vault';
import { startModelServer } from '@zorlen/model-server';
import { onTestFinished, test } from 'vitest';
import { openModelProvider } from './model-provider.ts';

function openProviders() {
  const userData = mkdtempSync(join(tmpdir(), 'qiv-provider-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const vault = openSecretVault({ directory: userData, env: { QIV_SECRETS: 'file' } });
  // Any log entry fails the test, so a first start without `provider.json` has to pass silently.
  const log = { log: (...entry: unknown[]) => assert.fail(JSON.stringify(entry)) };
  return {
    userData,
    open: async (settings = {}, onFound = () => {}) => {
      const options = { settings: { userData, ...settings }, vault, log, onFound };
      const provider = openModelProvider(options);
      await provider.ready;
      return provider;
    },
  };
}

test('a provider is there again after a restart, and its key is for its own server alone', async () => {
  const { userData, open } = openProviders();
  const first = await open();
  assert.equal(first.gateway(), undefined);
  const [one, other] = ['https://one.example/v1', 'https://other.example/api'] as const;
  await first.save({ providerKind: 'openai', address: one, baseUrl: one, key: 'secret' });

  const second = await open();
  assert.deepEqual(second.gateway(), { baseUrl: one, callsAtRoot: undefined, key: 'secret' });
  // Keys are looked up by origin: another path on the same server finds the key, while `http` in
  // place of `https` is another origin and finds none.
  assert.equal(await second.keyFor('https://one.example/elsewhere'), 'secret');
  assert.equal(await second.keyFor('http://one.example/v1'), undefined);
  // The mask strips the file type from the mode, leaving the permissions: the owner alone may read
  // and write.
  assert.equal(statSync(join(userData, 'secrets.json')).mode & 0o777, 0o600);

  // Saved without a key and at another origin, which also removes the first server's key from the
  // vault.
  await second.save({ providerKind: 'other', address: other, baseUrl: other });
  assert.equal((await open()).gateway()?.key, undefined);
  assert.equal(await second.keyFor(one), undefined);
});

test('the environment’s provider wins, and is asked where it takes calls', async () => {
  const server = await startModelServer([], { path: '/team/v1', models: [{ id: 'm' }] });
  onTestFinished(server.close);
  const { open } = openProviders();
  const address = 'https://one.example/v1';
  await (await open()).save({ providerKind: 'openai', address, baseUrl: address, key: 'secret' });

  let isFound = false;
  const settings = { modelGateway: `${server.url}/team`, modelKey: 'from outside' };
  const provider = await open(settings, () => (isFound = true));
  // The address counts as given until the server has been asked; afterwards `/team` has become
  // `/team/v1`.
  assert.equal(provider.gateway()?.baseUrl, settings.modelGateway);
  await eventually(() => assert.ok(isFound));
  assert.equal(provider.gateway()?.baseUrl, `${server.url}/team/v1`);
  assert.equal(provider.gateway()?.key, 'from outside');
  // The vault still holds a key for this address, but a fixed provider answers for its own origin
  // only.
  assert.equal(await provider.keyFor(address), undefined);
});

/*
 * Tries the file vault, the secret store and the host identity on real files in temporary folders,
 * and the keychain vault against a fake tool that logs its calls. Besides the results, the tests
 * look at what is left behind: the form and mode of a file, the text of a failure, the arguments
 * of a command.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { test } from 'vitest';
import { createFileSecretVault } from './file-vault.ts';
import { openMachineHostIdentity } from './identity.ts';
import { createKeychainSecretVaultWith, type SecurityTool } from './keychain-vault.ts';
import { createMachineSecretStore } from './secret-store.ts';

const temporaryFolder = () => mkdtempSync(join(tmpdir(), 'machine-secrets-'));
const description = { label: 'Printer', facts: { provider: 'test' } };

test('a file of an earlier version keeps all its secrets, and only its owner reads it', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'secrets.json');
  writeFileSync(path, '{"secrets": {"secret:old": "1", "b": "2"}}');
  const vault = createFileSecretVault(folder);
  // The older form has no facts, so a known secret gives an empty object, not undefined.
  assert.deepEqual(await vault.facts('b'), {});
  assert.equal(await vault.remove('c'), false);
  // Removing an unknown name must not rewrite the file, which still has its older form.
  assert.match(readFileSync(path, 'utf8'), /^\{"secrets"/);
  // Both writes start together. Unless the second loads what the first stored, one of them is
  // lost.
  await Promise.all(['c', 'd'].map((name) => vault.write(name, name, description)));
  const { entries } = JSON.parse(readFileSync(path, 'utf8')) as { entries: object };
  assert.deepEqual(Object.keys(entries), ['secret:old', 'b', 'c', 'd']);
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // One character more than a fact may have.
  const tooLong = { label: '', facts: { provider: 'x'.repeat(513) } };
  await assert.rejects(vault.write('e', 'e', tooLong), { code: 'SECRET_VAULT_UNSUPPORTED' });

  // One folder serves both kinds of reference: "secret:old" is looked up under its full text,
  // while "vault:" is cut off first.
  const store = createMachineSecretStore({ vault, legacyDirectory: folder });
  assert.equal(await store.resolve('secret:old'), '1');
  await assert.rejects(store.save('secret:new', '1', description), /MACHINE_SECRET_UNKNOWN/);
  const undoFirst = store.stage('vault:new', 'first');
  const undoSecond = store.stage('vault:new', 'second');
  // The first undo comes after its secret was replaced, so it must leave the second in place.
  undoFirst();
  assert.equal(await store.resolve('vault:new'), 'second');
  undoSecond();
  await assert.rejects(store.resolve('vault:new'), /MACHINE_SECRET_UNKNOWN/);
});

test('a damaged file stays as it is, and what it keeps isn’t in the failure', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'secrets.json');
  // The value lacks its quotes, so parsing fails right at the secret, where the parser's own
  // message could quote it.
  const damaged = '{"v": 2, "entries": {"a": {"secret": x91827364}}}';
  writeFileSync(path, damaged);
  const vault = createFileSecretVault(folder);
  for (const attempt of [vault.read('a'), vault.write('f', 'f', description)]) {
    await assert.rejects(attempt, (error) => {
      assert.match(inspect(error), /SECRET_VAULT_UNAVAILABLE/);
      // The depth makes sure that a nested cause would be seen too.
      assert.doesNotMatch(inspect(error, { depth: 9 }), /91827364/);
      return true;
    });
  }
  // The write failed while loading, before it could store anything.
  assert.equal(readFileSync(path, 'utf8'), damaged);
});

test('the keychain’s tool is told a secret, but no argument holds it', async () => {
  const calls: Parameters<SecurityTool>[0][] = [];
  let answer = { exitCode: 0, stdout: 'code\n' };
  const vault = createKeychainSecretVaultWith(async (call) => {
    calls.push(call);
    return answer;
  });
  assert.equal(await vault.read('x1c/1'), 'code');
  // In UTF-8 this is c3 a9 22, the hex expected below.
  await vault.write('x1c/1', 'é"', description);
  assert.deepEqual(calls[1]?.args, ['-i']);
  const [, comment = ''] = /-j "qiv1:([^"]*)"/.exec(calls[1]?.stdin ?? '') ?? [];
  assert.equal(
    calls[1]?.stdin,
    `add-generic-password -U -s com.zorlen.qiv -a x1c/1 -l "Printer" -j "qiv1:${comment}" -X c3a922\n`,
  );
  answer = { exitCode: 0, stdout: `    "icmt"<blob>="qiv1:${comment}"\n` };
  assert.deepEqual(await vault.facts('x1c/1'), description.facts);

  const count = calls.length;
  // This label would close its quotes and add an option of its own.
  const unsound = { ...description, label: 'a" -w "' };
  await assert.rejects(vault.write('x', 's', unsound), { code: 'SECRET_VAULT_UNSUPPORTED' });
  await assert.rejects(vault.read('a b'), { code: 'SECRET_VAULT_UNSUPPORTED' });
  // Both were refused before the tool was run.
  assert.equal(calls.length, count);
  answer = { exitCode: 44, stdout: '' };
  assert.deepEqual([await vault.read('x'), await vault.remove('x')], [undefined, false]);
  // Any status but 0 and 44 is a failure, not a missing item.
  answer = { exitCode: 51, stdout: '' };
  await assert.rejects(vault.read('x'), { code: 'SECRET_VAULT_UNAVAILABLE' });
});

test('a host stays who it is', async () => {
  const folder = join(temporaryFolder(), 'new');
  const first = await openMachineHostIdentity(folder);
  assert.deepEqual(await openMachineHostIdentity(folder), first);
  // A file that is there but doesn't fit is refused; only a missing one leads to a new identity.
  writeFileSync(join(folder, 'identity.json'), '{}');
  await assert.rejects(openMachineHostIdentity(folder));
});

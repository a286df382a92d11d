/*
 * Keeps named secrets as JSON in one file, which is read afresh for each call and replaced as a
 * whole on each change. Calls for the same path wait for each other, so a change that loads,
 * alters and stores can't lose another one made in this process. Files of the older form are
 * understood too, and take the new form with the first change that is stored.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, createKeyedQueue, setOwn } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { z } from 'zod';
import {
  checkedFacts,
  checkedName,
  SecretVaultError,
  type SecretFacts,
  type SecretVault,
} from './vault.ts';

const entry = z.strictObject({
  secret: z.string(),
  label: z.string().optional(),
  facts: z.record(z.string(), z.string()).optional(),
});
type Entries = Record<string, z.infer<typeof entry>>;

const vaultFile = z.union([
  z.strictObject({ v: z.literal(2), entries: z.record(z.string(), entry) }),
  /** The file as the first version wrote it. */
  z.strictObject({ secrets: z.record(z.string(), z.string()) }),
]);

// Two vaults of one process may lie over the same file.
const perFile = createKeyedQueue();

/** Keeps secrets in a file that only its owner can read. */
export function createFileSecretVault(directory: string): SecretVault {
  const path = join(directory, 'secrets.json');
  // load, find and store don't queue themselves: whoever calls them must already be inside this.
  const alone = <Result>(task: () => Promise<Result>) => perFile(path, task);

  const load = async (): Promise<Entries> => {
    let content: string;
    try {
      content = await readFile(path, 'utf8');
    } catch (error) {
      // Only a missing file counts as an empty vault. Were other failures taken for one, the next
      // write would replace secrets that merely couldn't be read.
      if (codeOf(error) === 'ENOENT') return {};
      throw error;
    }
    const file = readVaultFile(content, path);
    if ('entries' in file) return file.entries;
    const entries: Entries = {};
    for (const [name, secret] of Object.entries(file.secrets)) setOwn(entries, name, { secret });
    return entries;
  };
  const store = async (entries: Entries): Promise<void> => {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await writeFileAtomic(path, `${JSON.stringify({ v: 2, entries }, null, 2)}\n`, 0o600);
  };
  const find = async (name: string) => {
    const entries = await load();
    // A name such as "constructor" would otherwise find what each object inherits.
    return Object.hasOwn(entries, name) ? entries[name] : undefined;
  };

  return {
    kind: 'file',
    read: (name) => alone(async () => (await find(name))?.secret),
    facts: (name) =>
      alone(async (): Promise<SecretFacts | undefined> => {
        const found = await find(name);
        // A secret without facts gives an empty object; undefined means that there is no such
        // secret.
        return found && Object.freeze({ ...found.facts });
      }),
    async write(name, secret, { label, facts }) {
      // Facts and name are checked before the queue, so bad input never touches the file.
      const kept = { secret, label, facts: { ...checkedFacts(facts) } };
      checkedName(name);
      await alone(async () => {
        const entries = await load();
        setOwn<Entries[string]>(entries, name, kept);
        await store(entries);
      });
    },
    remove: (name) =>
      alone(async () => {
        const entries = await load();
        // Nothing is stored when nothing goes, so the file keeps its form as well.
        if (!Object.hasOwn(entries, name)) return false;
        delete entries[name];
        await store(entries);
        return true;
      }),
  };
}

function readVaultFile(content: string, path: string): z.infer<typeof vaultFile> {
  try {
    return vaultFile.parse(JSON.parse(content));
  } catch {
    // The reason isn't told, since it quotes the place in the text: failures are shown, and written to the log.
    throw new SecretVaultError('unavailable', `The file with Qiv’s secrets is damaged: ${path}`);
  }
}

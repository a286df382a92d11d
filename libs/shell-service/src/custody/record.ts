/*
 * Stores one JSON file for each execution and checks it whenever it is read. Reading goes from the
 * kind and owner of the file through the schema to rules that span several fields, and throws at
 * the first that fails. Writing doesn't repeat these checks, so a new phase or field must fit
 * them, or the record can't be read again.
 */
import { constants } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { z } from 'zod';
import { privateRootPrefix } from '../session-roots.ts';
import { folderIdentitySchema, processIdentitySchema } from './identities.ts';

const recordSchema = z.object({
  version: z.literal(1),
  executionId: z.uuid(),
  /** Processes exist from "armed" to "stopped" at most. */
  phase: z.enum(['prepared', 'armed', 'stopped']),
  privateRoot: z.string(),
  privateIdentity: folderIdentitySchema,
  resource: z.object({ key: z.string(), root: z.string() }).optional(),
  resourceIdentity: folderIdentitySchema.optional(),
  boot: z.string(),
  owner: processIdentitySchema.extend({ token: z.uuid() }),
  root: processIdentitySchema.optional(),
  supervisor: processIdentitySchema.optional(),
  descendants: z.array(processIdentitySchema),
});

/** What is known of one execution, kept until nothing of it runs. */
export type ShellCustodyRecord = z.infer<typeof recordSchema>;

export interface RecordPlace {
  readonly directory: string;
  /** Where the private folders of executions lie, by its real path. */
  readonly sessionDirectory: string;
}

/**
 * A folder that can't be read counts as empty. The lock files beside the records end in .lock and
 * don't match.
 */
export async function listRecords({ directory }: RecordPlace): Promise<string[]> {
  const names = await readdir(directory).catch(() => []);
  return names.flatMap((name) => /^([0-9a-f-]{36})\.json$/.exec(name)?.[1] ?? []);
}

export function recordPath({ directory }: RecordPlace, executionId: string): string {
  return join(directory, `${executionId}.json`);
}

export async function readRecord(
  place: RecordPlace,
  executionId: string,
): Promise<ShellCustodyRecord> {
  const record = recordSchema.parse(JSON.parse(await readOwnFile(recordPath(place, executionId))));
  const { phase, root, supervisor, descendants, resource, resourceIdentity } = record;
  // Each "!" makes a boolean, so a resource and its identity must both be there or both be
  // missing.
  if (record.executionId !== executionId || !resource !== !resourceIdentity) {
    throw new Error('Shell custody record identity is inconsistent.');
  }
  // An armed record must name root and supervisor. A stopped one may lack them, since it may never
  // have been armed.
  const isConsistent =
    phase === 'prepared'
      ? !root && descendants.length === 0
      : phase === 'stopped' || (root && supervisor);
  if (!isConsistent) {
    throw new Error('Shell custody phase and process identities are inconsistent.');
  }
  checkPrivateRoot(place, record.privateRoot);
  return record;
}

/** A record that leads elsewhere would have a stranger's folder removed. */
export function checkPrivateRoot({ sessionDirectory }: RecordPlace, privateRoot: string): void {
  // With /tmp as the session folder, /tmp/a/b fails because its parent is /tmp/a. The texts are
  // compared as they are, so both must be real paths.
  const isInside =
    dirname(privateRoot) === sessionDirectory &&
    basename(privateRoot).startsWith(privateRootPrefix);
  if (!isInside) {
    throw new Error('Shell custody private root is outside the configured session parent.');
  }
}

export function writeRecord(place: RecordPlace, record: ShellCustodyRecord): Promise<void> {
  return writeFileAtomic(recordPath(place, record.executionId), JSON.stringify(record), 0o600);
}

async function readOwnFile(path: string): Promise<string> {
  const notOwned = 'Shell custody record is not an owned regular file.';
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW).catch(
    (cause: unknown) => {
      throw new Error(notOwned, { cause });
    },
  );
  const stats = await file.stat();
  // Asked of the open file, not of the path, so what was checked is what gets read. A link count
  // of 1 rules out a second name elsewhere.
  if (!stats.isFile() || stats.nlink !== 1 || stats.uid !== process.getuid!()) {
    throw new Error(notOwned);
  }
  return file.readFile('utf8');
}

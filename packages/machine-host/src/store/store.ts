/*
 * Keeps bound machines on disk, each in a folder that holds its record, its log of operations and
 * its jobs and preparations. Opening first gives folders to bindings from old workspace journals,
 * then reads all machine folders in one pass. A machine whose record reads becomes live, and only
 * live ones can be written or removed. What doesn't read is reported through a callback and left
 * in place, so one bad file doesn't stop the rest. The claim comes from the caller, who also
 * releases it, after closing the store.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, sha256Hex } from '@zorlen/core';
import { renameOver, syncFolder } from '@zorlen/filesystem/atomic-write';
import {
  machineJobSchema,
  preparedJobRecordSchema,
  type MachineJob,
  type PreparedJobRecord,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import type { StoreClaim } from './claim.ts';
import {
  createNodeMachineEventLog,
  readMachineEventLogPrefix,
  type MachineEventLog,
} from './event-log.ts';
import { parseJournalEvent, type MachineJournalEvent } from './journal-events.ts';
import { listJsonFiles, readJsonFile, replaceJsonFile } from './json-file.ts';
import {
  claimMigrationDirectory,
  createLegacyFold,
  findLegacyJournals,
  foldLegacyJournal,
  recordOfLegacy,
} from './legacy.ts';
import {
  machineIdSchema,
  parseMachineBindingRecord,
  type MachineRecord,
} from './machine-record.ts';

/**
 * A machine whose log doesn't open is still listed with its record. Any failure to open the log
 * ends as "corrupt", not damage alone.
 */
export type OperationsLog =
  | { readonly status: 'open'; readonly log: MachineEventLog<MachineJournalEvent> }
  | { readonly status: 'corrupt'; readonly error: Error };

export interface StoredMachine {
  readonly record: MachineRecord;
  readonly operations: OperationsLog;
}

export interface MachineStoreOptions {
  readonly root: string;
  readonly claim: StoreClaim;
  /** The current time as ISO 8601 text. */
  readonly now: () => string;
  /**
   * Gets what the store passes over: records that don't read, and a new folder that couldn't be
   * cleared away after a failure.
   */
  readonly onError: (error: Error) => void;
  /** Workspaces that may have a journal of an earlier version. */
  readonly legacyRoots?: readonly string[] | undefined;
}

/**
 * The store chooses the id from the name, so a caller can't ask for a certain folder.
 */
export type NewMachine = Omit<MachineRecord, 'id' | 'version'>;

/** Everything that the machines' host keeps across restarts: a folder for each bound machine. */
export interface MachineStore {
  /**
   * This list and the next two are filled while the store opens. Later creations, removals and
   * writes change the disk but not the lists.
   */
  readonly machines: readonly StoredMachine[];
  readonly jobs: readonly MachineJob[];
  readonly preparations: readonly PreparedJobRecord[];
  createMachine(machine: NewMachine): Promise<{
    readonly record: MachineRecord;
    readonly log: MachineEventLog<MachineJournalEvent>;
  }>;
  /** Retires the folder. Nothing in it is deleted. */
  removeMachine(machineId: string): Promise<void>;
  writeMachine(record: MachineRecord): Promise<MachineRecord>;
  writePreparation(record: PreparedJobRecord): Promise<void>;
  writeJob(job: MachineJob): Promise<void>;
  close(): Promise<void>;
}

const MACHINE_FILE = 'machine.json';
const OPERATIONS_FILE = 'operations.log';
const PREPARATIONS = 'preparations';
const JOBS = 'jobs';
/**
 * Bounds the search for a free name, both for new machines and for retired folders.
 */
const MAX_ID_ATTEMPTS = 1000;
const reservedIds = /^(?:con|prn|aux|nul|com\d|lpt\d)$/; // no folder can be called so on Windows

/**
 * Opening can fail when some logs are open already, so they are closed before the error goes on.
 */
export async function openNodeMachineStore(options: MachineStoreOptions): Promise<MachineStore> {
  const store = new FolderStore(options);
  try {
    await store.open();
    return store;
  } catch (error) {
    await store.close();
    throw error;
  }
}

class FolderStore implements MachineStore {
  readonly machines: StoredMachine[] = [];
  readonly jobs: MachineJob[] = [];
  readonly preparations: PreparedJobRecord[] = [];
  readonly #options: MachineStoreOptions;
  /**
   * The ids whose record was read or created here. A corrupt log doesn't take a machine out of it.
   */
  readonly #live = new Set<string>();
  readonly #logs = new Map<string, MachineEventLog<MachineJournalEvent>>();
  /** Files that didn't read. They stay as they are, for somebody who can read them. */
  readonly #refused = new Set<string>();

  constructor(options: MachineStoreOptions) {
    this.#options = options;
  }

  async open(): Promise<void> {
    // This comes first, so that folders made from old bindings are read by the same loop as all
    // others.
    await this.#takeOverLegacy();
    for (const id of (await readdir(this.#options.root)).toSorted()) {
      // Skips whatever isn't named like a machine. Retired folders have a dot in their name, which
      // the pattern doesn't allow, so they don't come back.
      if (!machineIdSchema.safeParse(id).success) continue;
      const record = await this.#readMachine(id);
      if (!record) continue;
      this.#live.add(id);
      this.machines.push({ record, operations: await this.#openOperations(id) });
      const checkJob = (value: unknown) => machineJobSchema.parse(value);
      const checkPreparation = (value: unknown) => preparedJobRecordSchema.parse(value);
      this.jobs.push(...(await this.#readRecords(id, JOBS, checkJob)));
      this.preparations.push(...(await this.#readRecords(id, PREPARATIONS, checkPreparation)));
    }
  }

  /** Gives each machine that an earlier version bound a folder here, unless it has one. */
  async #takeOverLegacy(): Promise<void> {
    const { root, claim, now, legacyRoots = [] } = this.#options;
    const fold = createLegacyFold();
    for (const journal of await findLegacyJournals(legacyRoots)) {
      foldLegacyJournal((await readMachineEventLogPrefix(journal)).events, fold);
    }
    for (const binding of fold.bindings) {
      try {
        const slug = slugOf(String(binding['name'] ?? binding.machineId));
        // The record is checked before any folder is claimed, so a binding that tells too little
        // leaves nothing on the disk.
        const record = recordOfLegacy(binding, slug, now());
        for (const id of idsFor(slug)) {
          const place = await claimMigrationDirectory(claim, join(root, id), binding);
          if (place === 'taken') continue;
          // Only a claimed folder is written. A kept one has its record already, and writing would
          // undo what was changed in it since. If a crash came between making the folder and
          // writing the record, the empty folder counts as claimed the next time.
          if (place === 'claimed') {
            await replaceJsonFile(claim, join(root, id, MACHINE_FILE), { ...record, id });
          }
          break;
        }
      } catch (error) {
        this.#reportInvalid(`the earlier binding of ${binding.machineId}`, error);
      }
    }
  }

  async #readMachine(id: string): Promise<MachineRecord | undefined> {
    try {
      const record = parseMachineBindingRecord(
        await readJsonFile(join(this.#options.root, id, MACHINE_FILE)),
      );
      // Later writes go to the folder that the record's id names. A record in a folder of another
      // name, such as a copy made by hand, would be written to the wrong place.
      if (record.id !== id) throw new Error(`It is that of "${record.id}".`);
      return record;
    } catch (error) {
      this.#reportInvalid(`${id}/${MACHINE_FILE}`, error);
      return undefined;
    }
  }

  async createMachine(machine: NewMachine) {
    const { root, claim, onError } = this.#options;
    const slug = slugOf(machine.name);
    // Checks the whole record before a folder exists. The slug serves as its id here; the final id
    // is set below, once a folder is found.
    const checked = parseMachineBindingRecord({ ...machine, version: 2, id: slug });
    for (const id of idsFor(slug)) {
      const folder = join(root, id);
      claim.assertCurrent();
      try {
        // Without "recursive", mkdir fails if the folder exists. Looking and taking are thus one
        // step, and two calls with the same name can't get the same folder.
        await mkdir(folder, { mode: 0o700 });
      } catch (error) {
        if (codeOf(error) === 'EEXIST') continue;
        throw error;
      }
      try {
        await syncFolder(root);
        const record = { ...checked, id };
        await replaceJsonFile(claim, join(folder, MACHINE_FILE), record);
        this.#live.add(id);
        const operations = await this.#openOperations(id);
        if (operations.status === 'corrupt') throw operations.error;
        return { record, log: operations.log };
      } catch (error) {
        // Undoes what this call made, and deleting the whole folder is right because this call
        // created it. The log is closed first, as Windows may not delete a file that is open. A
        // failed deletion goes to onError, so the caller still gets the first error.
        this.#live.delete(id);
        await this.#closeLog(id);
        await rm(folder, { recursive: true, force: true }).catch(onError);
        throw error;
      }
    }
    throw new MachineError('MACHINE_STORE_ID_EXHAUSTED');
  }

  async removeMachine(machineId: string): Promise<void> {
    const { root, claim, now } = this.#options;
    this.#assertLive(machineId);
    const clock = Date.parse(now());
    // At the start of 2026 (UTC), "mill" becomes "mill.removed-1767225600000". If the given
    // clock's text can't be parsed, the system's clock is used, so the name never holds "NaN".
    const base = `${machineId}.removed-${Number.isNaN(clock) ? Date.now() : clock}`;
    // Windows may refuse to rename a folder while a file in it is open.
    await this.#closeLog(machineId);
    for (let attempt = 1; ; attempt += 1) {
      const target = join(root, attempt === 1 ? base : `${base}-${attempt}`);
      claim.assertCurrent();
      try {
        await renameOver(join(root, machineId), target);
        break;
      } catch (error) {
        // Windows gives no code of its own for a name that is taken.
        if (!existsSync(target) || attempt === MAX_ID_ATTEMPTS) throw error;
      }
    }
    // Only after the rename: if that fails, the folder is still in its place and the machine stays
    // live.
    this.#live.delete(machineId);
    await syncFolder(root);
  }

  /**
   * The result can differ from what was passed in: a "last" that doesn't fit the current schemas
   * is left out, in the file as well. Callers should go on with the returned record.
   */
  async writeMachine(record: MachineRecord): Promise<MachineRecord> {
    this.#assertLive(record.id);
    const checked = parseMachineBindingRecord(record);
    const path = join(this.#options.root, record.id, MACHINE_FILE);
    await replaceJsonFile(this.#options.claim, path, checked);
    return checked;
  }

  async writePreparation(value: PreparedJobRecord): Promise<void> {
    const { machineId: id, preparedId } = value.prepared;
    const fileName = `${fileNameOf(preparedId)}.json`;
    await this.#writeRecord({ id, folderName: PREPARATIONS, fileName, value });
  }

  /**
   * The file name follows from the job's id, so writing a job again replaces its file and the
   * folder holds the latest state of each.
   */
  async writeJob(value: MachineJob): Promise<void> {
    const fileName = `${fileNameOf(value.jobId)}.json`;
    await this.#writeRecord({ id: value.machineId, folderName: JOBS, fileName, value });
  }

  async close(): Promise<void> {
    await Promise.all([...this.#logs.keys()].map((id) => this.#closeLog(id)));
  }

  async #openOperations(id: string): Promise<OperationsLog> {
    const { root, claim } = this.#options;
    try {
      const log = await createNodeMachineEventLog({
        directory: join(root, id),
        fileName: OPERATIONS_FILE,
        owner: claim,
        parse: parseJournalEvent,
      });
      // Kept here so that closing the store or removing the machine finds the log; a corrupt one
      // has no entry.
      this.#logs.set(id, log);
      return { status: 'open', log };
    } catch (error) {
      return {
        status: 'corrupt',
        error: new MachineError('MACHINE_OPERATIONS_LOG_CORRUPT', error),
      };
    }
  }

  async #closeLog(id: string): Promise<void> {
    const log = this.#logs.get(id);
    // The entry goes before the wait, so calls that overlap close the log once.
    this.#logs.delete(id);
    await log?.close();
  }

  async #readRecords<Value>(
    id: string,
    folderName: string,
    check: (value: unknown) => Value,
  ): Promise<Value[]> {
    const folder = join(this.#options.root, id, folderName);
    let names: string[];
    try {
      names = await listJsonFiles(folder);
    } catch (error) {
      this.#reportInvalid(`${id}/${folderName}`, error);
      return [];
    }
    const records: Value[] = [];
    for (const name of names) {
      const path = join(folder, name);
      try {
        records.push(check(await readJsonFile(path)));
      } catch (error) {
        // The path is joined from the same pieces as in #writeRecord, and must stay so, since the
        // refusal there compares the text of the two.
        this.#refused.add(path);
        this.#reportInvalid(`${id}/${folderName}/${name}`, error);
      }
    }
    return records;
  }

  async #writeRecord({
    id,
    folderName,
    fileName,
    value,
  }: {
    readonly id: string;
    readonly folderName: string;
    readonly fileName: string;
    readonly value: unknown;
  }): Promise<void> {
    const { root, claim } = this.#options;
    // Must come before the mkdir below, which is recursive and would otherwise create the folder
    // of a removed machine anew.
    this.#assertLive(id);
    const folder = join(root, id, folderName);
    const path = join(folder, fileName);
    if (this.#refused.has(path)) {
      throw invalidRecord(
        `${id}/${folderName}/${fileName}`,
        new MachineError('MACHINE_STORE_RECORD_PRESERVED'),
      );
    }
    // replaceJsonFile is given the claim, but mkdir knows nothing of it, so it is checked here
    // first.
    claim.assertCurrent();
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await replaceJsonFile(claim, path, value);
  }

  #assertLive(id: string): void {
    if (!this.#live.has(id)) throw new MachineError('MACHINE_STORE_UNKNOWN_MACHINE');
  }

  #reportInvalid(name: string, cause: unknown): void {
    this.#options.onError(invalidRecord(name, cause));
  }
}

function invalidRecord(name: string, cause: unknown): Error {
  return new Error(`The machine store can’t use ${name}.`, { cause });
}

/** Callers choose the ids of jobs, and not every disk takes every letter or tells "a" from "A". */
const fileNameOf = (id: string) => sha256Hex(Buffer.from(id)).slice(0, 40);

/**
 * "mill" gives "mill", "mill-2", "mill-3" and so on up to "mill-1000". Names are made one at a
 * time, as the caller finds the earlier ones taken. "con" is passed over, so its first name is
 * "con-2".
 */
function* idsFor(slug: string): Generator<string> {
  for (let attempt = 1; attempt <= MAX_ID_ATTEMPTS; attempt += 1) {
    const id = attempt === 1 ? slug : `${slug}-${attempt}`;
    if (!reservedIds.test(id)) yield id;
  }
}

function slugOf(name: string): string {
  // "Große Fräse!" loses the mark of its "ä", and each run of other characters turns into one
  // dash. "ß" doesn't decompose, so it becomes a dash too: "gro-e-frase-", and "gro-e-frase" once
  // trimmed.
  const plain = name
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '') // "ü" is "u" with a mark by now
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-');
  // Cutting at 60 can leave a dash at the end, hence the second trim. With "-1000" added an id has
  // at most 65 characters, within the 80 that the pattern allows. A name without any Latin letter
  // or digit leaves nothing and becomes "machine".
  return (
    plain
      .replaceAll(/^-+|-+$/g, '')
      .slice(0, 60)
      .replace(/-+$/, '') || 'machine'
  );
}

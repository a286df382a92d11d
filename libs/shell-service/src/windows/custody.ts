// What a host writes down of each execution, so that the next one knows whether anything of it still runs, and has the
// helper take back what it had granted.

import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, mkdir, readFile, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue, messageOf } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { z } from 'zod';
import type { ExecutionInput, HeldExecution, RecoveredExecution } from '../contract.ts';
import { heldExecutionOf } from '../custody/custody.ts';
import { checkPrivateRoot, listRecords, recordPath, type RecordPlace } from '../custody/record.ts';
import { isProcessAlive } from '../process-alive.ts';
import type { WindowsHelperReady } from './frames.ts';

const processId = z.int().positive();
/**
 * The helper's process ids are missing until arm writes them. The schema can't tie them to the
 * phase, so read checks that an armed record has both.
 */
const recordSchema = z.object({
  version: z.literal(1),
  executionId: z.uuid(),
  phase: z.enum(['prepared', 'armed', 'stopped']),
  privateRoot: z.string(),
  resource: z.object({ key: z.string(), root: z.string() }).exactOptional(),
  owner: z.object({ pid: processId, token: z.uuid() }),
  /** The helper's two processes. */
  launcherPid: processId.exactOptional(),
  runnerPid: processId.exactOptional(),
});
export type WindowsShellCustodyRecord = z.infer<typeof recordSchema>;

export interface WindowsShellCustodyOptions {
  /** Where the records lie. */
  readonly directory: string;
  /** Where the private folders of executions lie. */
  readonly sessionDirectory: string;
  /** Has the helper undo what it had noted in a journal. */
  readonly restore: (journal: string) => Promise<void>;
  readonly processAlive?: ((pid: number) => boolean) | undefined;
}

export interface WindowsShellCustody {
  prepare(input: ExecutionInput): Promise<{ readonly executionId: string }>;
  inventory(): Promise<HeldExecution[]>;
  /**
   * Gives one answer for each distinct id: stopped, or blocked with the reason.
   */
  recover(executionIds: readonly string[]): Promise<RecoveredExecution[]>;
  release(executionId: string): Promise<void>;
  /** Where the helper notes what it has to undo. */
  journalOf(executionId: string): string;
  /** To be called before the shell does anything. */
  arm(executionId: string, helper: WindowsHelperReady): Promise<void>;
  /** The shell is gone. "Clean" means that its helper has said so. */
  ended(executionId: string, isClean: boolean): Promise<void>;
}

/**
 * Kept in memory only. The state is live from arm to ended, while the record may stay armed after
 * that, if the helper has not ended cleanly.
 */
interface Ownership {
  readonly token: string;
  state: 'live' | 'stopped';
}

/** The sandboxed half of a helper goes a moment after the other. */
const helperEndMilliseconds = 5000;

export function createWindowsShellCustody(
  options: WindowsShellCustodyOptions,
): WindowsShellCustody {
  return new WindowsCustody(options);
}

/**
 * A record goes from prepared through armed to stopped, and only a stopped one can be released.
 * The map tells what this process owns, the files what a later host can find, and the token ties
 * the two together: once another process has claimed a record, the former owner's token no longer
 * matches and its calls fail. After a crash the map is gone, and recover builds ownership anew
 * from the files.
 */
class WindowsCustody implements WindowsShellCustody {
  readonly #options: WindowsShellCustodyOptions;
  /**
   * Recoveries run one after another. Otherwise two calls with the same id could both find it
   * unowned and claim it under different tokens.
   */
  readonly #inOrder = createSerialQueue();
  /** The executions of this process by their ids. */
  readonly #held = new Map<string, Ownership>();
  #place: Promise<RecordPlace> | undefined;

  constructor(options: WindowsShellCustodyOptions) {
    this.#options = options;
  }

  async prepare({ privateRoot, resource }: ExecutionInput) {
    const place = await this.#open();
    // Links are resolved before the check, so the folder that is checked is also the one that is
    // recorded.
    const realRoot = await realpath(privateRoot);
    checkPrivateRoot(place, realRoot);
    const executionId = randomUUID();
    const token = randomUUID();
    await this.#persist(place, {
      version: 1,
      executionId,
      phase: 'prepared',
      privateRoot: realRoot,
      ...(resource && { resource: { ...resource, root: await realpath(resource.root) } }),
      owner: { pid: process.pid, token },
    });
    // Nothing runs yet, so an execution that is never armed can be recovered at once. It is held
    // only after the write, so a failed write leaves no ownership behind.
    this.#held.set(executionId, { token, state: 'stopped' });
    return { executionId };
  }

  async inventory(): Promise<HeldExecution[]> {
    const place = await this.#open();
    const ids = await listRecords(place);
    // A record that can't be read stays where it is, and must not keep the others from being ended.
    const records = await Promise.all(ids.map((id) => read(place, id).catch(() => undefined)));
    return records.flatMap((record) => (record ? heldExecutionOf(record) : []));
  }

  recover(executionIds: readonly string[]): Promise<RecoveredExecution[]> {
    return this.#inOrder(async () => {
      const place = await this.#open();
      // The set drops duplicates, which would otherwise be claimed side by side within this one
      // turn.
      return Promise.all([...new Set(executionIds)].map((id) => this.#recoverOne(place, id)));
    });
  }

  async release(executionId: string): Promise<void> {
    const place = await this.#open();
    const { phase } = await this.#owned(place, executionId);
    // A prepared execution is refused as well, even if its shell never started: it first has to go
    // through recover or a clean ended.
    if (phase !== 'stopped') throw new Error('Shell execution has not stopped yet.');
    // The file goes first. If that fails, the execution is still held and release can be tried
    // again.
    await rm(recordPath(place, executionId), { force: true });
    this.#held.delete(executionId);
  }

  journalOf(executionId: string): string {
    return join(this.#options.directory, `${executionId}.journal`);
  }

  async arm(executionId: string, { launcherPid, runnerPid }: WindowsHelperReady): Promise<void> {
    const place = await this.#open();
    const record = await this.#owned(place, executionId);
    // Were this written only after the shell had started, a crash in between would leave the phase
    // at prepared, and the next host would take over without looking for running helpers.
    await this.#persist(place, { ...record, phase: 'armed', launcherPid, runnerPid });
    // The entry exists, since #owned throws without one.
    this.#held.get(executionId)!.state = 'live';
  }

  async ended(executionId: string, isClean: boolean): Promise<void> {
    const ownership = this.#held.get(executionId);
    // Set before anything can return or fail, because recovery refuses an execution that is still
    // live here.
    if (ownership) ownership.state = 'stopped';
    // A journal that is still there waits for recovery.
    if (!isClean || existsSync(this.journalOf(executionId))) return;
    const place = await this.#open();
    const record = await this.#owned(place, executionId);
    await this.#persist(place, { ...record, phase: 'stopped' });
  }

  async #recoverOne(place: RecordPlace, executionId: string): Promise<RecoveredExecution> {
    // Outside of the try on purpose of the result: without a readable record there are no fields
    // to report, so the whole call rejects, while a failure to stop is answered as blocked.
    const record = await read(place, executionId);
    const fields = heldExecutionOf(record);
    try {
      await this.#confirmStopped(place, record);
      return { ...fields, status: 'stopped' };
    } catch (error) {
      return { ...fields, status: 'blocked', message: messageOf(error) };
    }
  }

  /**
   * Returns only when the record is stopped and this process holds it. Every obstacle is thrown,
   * and #recoverOne turns its message into the blocked answer.
   */
  async #confirmStopped(place: RecordPlace, record: WindowsShellCustodyRecord): Promise<void> {
    const { executionId, owner, phase } = record;
    const ownership = this.#held.get(executionId);
    if (ownership) {
      if (owner.token !== ownership.token) throw new Error(notCurrent);
      if (ownership.state === 'live') throw new Error('The sandboxed shell is still running.');
      // A record that is already stopped stays as it is, so recovering it again costs nothing.
      if (phase !== 'stopped') await this.#claim(place, record, ownership.token);
      return;
    }
    const { processAlive = isProcessAlive } = this.#options;
    // For this process's own id, asking whether it is alive would always say yes, and a record
    // left by an earlier process with the same number would stay blocked. The token decides
    // instead.
    const isOwned =
      owner.pid === process.pid ? this.#isLiveToken(owner.token) : processAlive(owner.pid);
    if (isOwned) throw new Error('Another running Qiv process owns this shell execution.');
    const token = randomUUID();
    await this.#claim(place, record, token);
    // Reached only if the claim went through. After a failure the execution stays unowned and a
    // later recover starts afresh.
    this.#held.set(executionId, { token, state: 'stopped' });
  }

  /** Takes over an execution of which nothing runs any more, with what it has left undone. */
  async #claim(
    place: RecordPlace,
    record: WindowsShellCustodyRecord,
    token: string,
  ): Promise<void> {
    const { executionId, phase } = record;
    // Only an armed record promises process ids. In the other phases there is no helper to wait
    // for.
    const running = phase === 'armed' ? await this.#runningHelpers(record) : [];
    if (running.length > 0) {
      const ids = running.join(', ');
      throw new Error(`The sandbox helper of this execution is still running: ${ids}.`);
    }
    const journal = this.journalOf(executionId);
    if (existsSync(journal)) {
      // The order lets a broken recovery be repeated. If restore fails, the journal stays and the
      // phase is not yet stopped. If the process dies after the removal, the next claim finds no
      // journal and only writes the record.
      await this.#options.restore(journal);
      await rm(journal, { force: true });
    }
    await this.#persist(place, {
      ...record,
      phase: 'stopped',
      owner: { pid: process.pid, token },
    });
  }

  async #runningHelpers(record: WindowsShellCustodyRecord): Promise<number[]> {
    const { processAlive = isProcessAlive } = this.#options;
    const { executionId, launcherPid, runnerPid } = record;
    const isOurs = this.#held.has(executionId);
    // A helper of this process may still be on its way out and gets 5 seconds, looked at every 50
    // milliseconds. For another host's record the deadline is now, so a single look decides.
    const deadline = performance.now() + (isOurs ? helperEndMilliseconds : 0);
    for (;;) {
      // Both ids are there: this runs for armed records only, and read rejects an armed one that
      // lacks either.
      const running = [launcherPid!, runnerPid!].filter(processAlive);
      if (running.length === 0 || performance.now() >= deadline) return running;
      await wait(50);
    }
  }

  /** Another host may have had the process id of this one before. */
  #isLiveToken(token: string): boolean {
    return this.#held.values().some((ownership) => ownership.token === token);
  }

  /**
   * The map shows that this process took the execution, and the token in the file that nobody has
   * claimed it since. The record comes fresh from the disk, so callers can spread it into their
   * next write.
   */
  async #owned(place: RecordPlace, executionId: string): Promise<WindowsShellCustodyRecord> {
    const ownership = this.#held.get(executionId);
    if (!ownership) throw new Error('Shell execution is not owned by this provider.');
    const record = await read(place, executionId);
    if (record.owner.token !== ownership.token) throw new Error(notCurrent);
    return record;
  }

  /**
   * Writes the record as a whole, so callers must pass on the fields that they don't change.
   */
  #persist(place: RecordPlace, record: WindowsShellCustodyRecord): Promise<void> {
    return writeFileAtomic(recordPath(place, record.executionId), JSON.stringify(record), 0o600);
  }

  #open(): Promise<RecordPlace> {
    const { directory, sessionDirectory } = this.#options;
    // The promise is kept and not its result, so calls that come at the same time share one setup.
    this.#place ??= (async () => {
      await mkdir(directory, { recursive: true, mode: 0o700 });
      return { directory, sessionDirectory: await realpath(sessionDirectory) };
    })();
    return this.#place;
  }
}

const notCurrent = 'Shell custody ownership is no longer current.';

/**
 * Every use of a stored record goes through here, and any mismatch throws before the caller acts
 * on it.
 */
async function read(place: RecordPlace, executionId: string): Promise<WindowsShellCustodyRecord> {
  const path = recordPath(place, executionId);
  // lstat doesn't follow links, so a symbolic link in place of the record is refused before
  // anything is read through it.
  if (!(await lstat(path)).isFile()) throw new Error('Shell custody record is not a regular file.');
  const record = recordSchema.parse(JSON.parse(await readFile(path, 'utf8')));
  const { phase, launcherPid, runnerPid, privateRoot } = record;
  // #persist takes its path from the id inside the record, so a file with another's id would lead
  // to that other record being overwritten.
  if (record.executionId !== executionId) {
    throw new Error('Shell custody record identity is inconsistent.');
  }
  if (phase === 'armed' && (launcherPid === undefined || runnerPid === undefined)) {
    throw new Error('Shell custody phase and process identities are inconsistent.');
  }
  // The same check as in prepare, now against the session folder that this host uses.
  checkPrivateRoot(place, privateRoot);
  return record;
}

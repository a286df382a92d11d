// Commands may outlive the process that started them. What is written down here lets the next one end exactly what is
// left of them, also after their process ids were given to others.

import { randomUUID } from 'node:crypto';
import { mkdir, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  readProcessTable,
  terminateOwnedProcesses,
  type ReadProcessTable,
} from '@zorlen/contained-processes';
import { codeOf, createSerialQueue, messageOf } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';
import type { ExecutionInput, HeldExecution, RecoveredExecution } from '../contract.ts';
import { bootIdentity, identify, identityOf, selfIdentity } from './identities.ts';
import {
  checkPrivateRoot,
  listRecords,
  readRecord,
  recordPath,
  writeRecord,
  type RecordPlace,
  type ShellCustodyRecord,
} from './record.ts';

export interface ShellCustodyOptions {
  /** Where the records lie. */
  readonly directory: string;
  /** Where the private folders of executions lie. */
  readonly sessionDirectory: string;
  /**
   * Replaces readProcessTable wherever processes are looked up here, also inside
   * terminateOwnedProcesses.
   */
  readonly table?: ReadProcessTable;
}

export interface StartedProcesses {
  /** The first process of the program. */
  readonly root: number;
  readonly supervisor: number;
  /** Other processes that belong to the program. */
  readonly descendants: readonly number[];
}

export interface ShellCustody {
  prepare(input: ExecutionInput): Promise<{ readonly executionId: string }>;
  /** To be called before the program does anything. */
  arm(executionId: string, processes: StartedProcesses): Promise<void>;
  /**
   * An id given twice is handled once. An execution that can't be stopped comes back as blocked
   * with a message, while a record that can't be read rejects the whole call.
   */
  recover(executionIds: readonly string[]): Promise<RecoveredExecution[]>;
  inventory(): Promise<HeldExecution[]>;
  release(executionId: string): Promise<void>;
  close(): Promise<void>;
}

/**
 * Two proofs that an execution is held here. The lock is the one on this side; the token is also
 * written into the record, so a takeover shows there as a different token.
 */
interface Ownership {
  readonly lock: FileLock;
  readonly token: string;
}

const recoveryMilliseconds = 5000;
/** A supervisor takes out of use what its program has left, and then ends with its helpers. There may be many files. */
const supervisorMilliseconds = 10_000;

export function createShellCustody(options: ShellCustodyOptions): ShellCustody {
  return new Custody(options);
}

/**
 * A record goes from "prepared" to "armed" to "stopped", or straight to "stopped" when no process
 * was registered. prepare and arm write the first two, #recover the last, and release deletes it.
 * Somebody else may have taken over in between, so arm, release and the recovery of an owned
 * execution go through #current first.
 */
class Custody implements ShellCustody {
  readonly #options: ShellCustodyOptions;
  readonly #table: ReadProcessTable;
  /**
   * prepare, recover and the work of close take turns, so close gives up no lock while one of the
   * others is using it.
   */
  readonly #inOrder = createSerialQueue();
  /** The executions of this process by their ids. */
  readonly #owned = new Map<string, Ownership>();
  #isClosed = false;
  #place: Promise<RecordPlace> | undefined;

  constructor(options: ShellCustodyOptions) {
    this.#options = options;
    this.#table = options.table ?? readProcessTable;
  }

  prepare({ privateRoot, resource }: ExecutionInput): Promise<{ readonly executionId: string }> {
    return this.#inOrder(async () => {
      // Tested inside the queue and not at the call, so that a prepare still waiting when close is
      // called is refused as well.
      if (this.#isClosed) throw new Error('Shell custody is closed.');
      const place = await this.#open();
      // The real path is what gets checked and stored. On macOS a folder under /var really lies
      // under /private/var, and as #open resolves the session folder too, the unresolved path
      // would fail checkPrivateRoot.
      const realRoot = await realpath(privateRoot);
      checkPrivateRoot(place, realRoot);
      const privateIdentity = await identityOf(realRoot);
      const held = resource && { ...resource, root: await realpath(resource.root) };
      const resourceIdentity = held && (await identityOf(held.root));
      const [boot, self] = await Promise.all([bootIdentity(), selfIdentity(this.#table)]);
      const executionId = randomUUID();
      const ownership = await this.#take(place, executionId);
      try {
        await this.#persist(place, ownership, {
          version: 1,
          executionId,
          phase: 'prepared',
          privateRoot: realRoot,
          privateIdentity,
          ...(held && resourceIdentity && { resource: held, resourceIdentity }),
          boot,
          owner: { ...self, token: ownership.token },
          descendants: [],
        });
      } catch (error) {
        // The caller never gets the id of a failed prepare, so it couldn't give this lock back
        // itself.
        await this.#drop(executionId);
        throw error;
      }
      return { executionId };
    });
  }

  async arm(
    executionId: string,
    { root, supervisor, descendants }: StartedProcesses,
  ): Promise<void> {
    const place = await this.#open();
    const [record, table] = await Promise.all([this.#current(place, executionId), this.#table()]);
    const rootIdentity = identify(table, root);
    const supervisorIdentity = identify(table, supervisor);
    // identify finds nothing for a process that has ended, is a zombie or has no start time.
    // Nothing is written then, and the record stays "prepared".
    if (!rootIdentity || !supervisorIdentity) {
      throw new Error('A registered shell process is not running.');
    }
    await this.#persist(place, this.#owned.get(executionId)!, {
      ...record,
      phase: 'armed',
      root: rootIdentity,
      supervisor: supervisorIdentity,
      // Some only help to prepare the sandbox, and may have ended.
      descendants: descendants.flatMap((pid) => identify(table, pid) ?? []),
    });
  }

  recover(executionIds: readonly string[]): Promise<RecoveredExecution[]> {
    return this.#inOrder(async () => {
      const place = await this.#open();
      return Promise.all(
        [...new Set(executionIds)].map((executionId) => this.#recover(place, executionId)),
      );
    });
  }

  async inventory(): Promise<HeldExecution[]> {
    const place = await this.#open();
    const ids = await listRecords(place);
    // A record that can't be read stays where it is, and must not keep the others from being ended.
    const records = await Promise.all(
      ids.map((id) => readRecord(place, id).catch(() => undefined)),
    );
    return records.flatMap((record) => (record ? heldExecutionOf(record) : []));
  }

  async release(executionId: string): Promise<void> {
    const place = await this.#open();
    const { phase } = await this.#current(place, executionId);
    if (phase !== 'stopped') throw new Error('Shell execution has not stopped yet.');
    // The record goes first, while the lock still keeps others out. Should the process end before
    // the lock is removed, only a .lock file is left, which listRecords passes over.
    await rm(recordPath(place, executionId), { force: true });
    const { lock } = this.#owned.get(executionId)!;
    this.#owned.delete(executionId);
    await lock.remove();
  }

  /** Records stay, for the next process. */
  close(): Promise<void> {
    this.#isClosed = true;
    return this.#inOrder(async () => {
      for (const executionId of this.#owned.keys()) await this.#drop(executionId);
    });
  }

  async #recover(place: RecordPlace, executionId: string): Promise<RecoveredExecution> {
    // Read before the lock is taken, so that a blocked answer can still name the folders.
    const known = await readRecord(place, executionId);
    const wasOwned = this.#owned.has(executionId);
    try {
      const ownership = this.#owned.get(executionId) ?? (await this.#take(place, executionId));
      // Its former owner may have changed it until the lock was taken.
      const record = wasOwned
        ? await this.#current(place, executionId)
        : await readRecord(place, executionId);
      // Skipped only for an execution of this process that has already stopped. One stopped under
      // a former owner is written again: its record still holds token A while #take made token B
      // here, and release would fail in #current.
      if (!wasOwned || record.phase !== 'stopped') {
        await checkRoots(record);
        if (record.phase === 'armed') await this.#confirmArmedStopped(record, wasOwned);
        const owner = { ...(await selfIdentity(this.#table)), token: ownership.token };
        await this.#persist(place, ownership, { ...record, phase: 'stopped', owner });
      }
      return { ...heldExecutionOf(record), status: 'stopped' };
    } catch (error) {
      // Given back only when it was taken in this call, so that another attempt can take it; an
      // execution owned before stays owned.
      if (!wasOwned) await this.#drop(executionId);
      return { ...heldExecutionOf(known), status: 'blocked', message: messageOf(error) };
    }
  }

  /** Ends what still runs, unless that can't be told from somebody else's processes. */
  async #confirmArmedStopped(record: ShellCustodyRecord, isOwn: boolean): Promise<void> {
    // After a restart none of the registered processes can exist, and equal ids belong to others.
    // Returning counts as stopped.
    if ((await bootIdentity()) !== record.boot) return;
    const { root, supervisor, descendants } = record;
    const registered = [root!, supervisor!, ...descendants];
    const living = async () => {
      // A zombie has ended but keeps its row until its parent collects it. SIGKILL doesn't remove
      // it, so counting it could hold the loop below up to its deadline.
      const table = (await this.#table()).filter(({ zombie }) => !zombie);
      // Pid 4200 registered with start time A doesn't match a row 4200 with start time B: the
      // number was given away, and that process is left alone.
      const matching = registered.filter(({ pid, started }) =>
        table.some((row) => row.pid === pid && row.started === started),
      );
      return { table, matching };
    };

    const { table, matching } = await living();
    const isRunning = matching.includes(root!);
    if (isRunning) {
      const survivors = await terminateOwnedProcesses({
        root: root!.pid,
        group: root!.pid,
        deadlineMilliseconds: recoveryMilliseconds,
        table: this.#table,
      });
      if (survivors.length > 0) {
        throw new Error(
          `Registered shell processes survived termination: ${survivors.join(', ')}.`,
        );
      }
    } else if (table.some(({ pgid }) => pgid === root!.pid)) {
      // With the root gone, its pid as a group id proves nothing: the members may be left from
      // this program or belong to a newcomer. None is killed, and #recover answers blocked.
      throw new Error('The registered shell process group cannot be attributed to this execution.');
    }

    // What a program of this process leaves is looked at before the program counts as ended.
    const isAtRest = isOwn && !isRunning;
    // Counted from now: a program of this process that had already ended gets no patience, and
    // 5000 ms until the error. In the other cases the supervisor has up to 10,000 ms to finish,
    // and the error comes after 15,000 ms.
    const patience = performance.now() + (isAtRest ? 0 : supervisorMilliseconds);
    const deadline = patience + recoveryMilliseconds;
    for (;;) {
      const left = (await living()).matching;
      if (left.length === 0) return;
      const ids = left.map(({ pid }) => pid);
      if (performance.now() > deadline) {
        throw new Error(`Registered shell processes are still running: ${ids.join(', ')}.`);
      }
      // While the supervisor lives and its time lasts, nothing is killed here, not even the other
      // processes. Once it has ended or its time is over, whatever is left gets SIGKILL in each
      // round.
      const isAtWork = left.includes(supervisor!) && performance.now() < patience;
      for (const pid of isAtWork ? [] : ids) {
        try {
          process.kill(pid, 'SIGKILL');
        } catch {
          // It has just ended, or shows in the next round.
        }
      }
      await wait(20);
    }
  }

  /** The record, as long as nobody else has taken the execution over. */
  async #current(place: RecordPlace, executionId: string): Promise<ShellCustodyRecord> {
    const ownership = this.#owned.get(executionId);
    if (!ownership) throw new Error('Shell execution is not owned by this provider.');
    const record = await readRecord(place, executionId);
    if (!ownership.lock.isHeld() || record.owner.token !== ownership.token) {
      throw new Error('Shell custody ownership is no longer current.');
    }
    return record;
  }

  async #persist(
    place: RecordPlace,
    { lock }: Ownership,
    record: ShellCustodyRecord,
  ): Promise<void> {
    if (!lock.isHeld()) throw new Error('Shell custody ownership is no longer current.');
    await writeRecord(place, record);
  }

  async #take(place: RecordPlace, executionId: string): Promise<Ownership> {
    const lock = await FileLock.take(lockPath(place, executionId));
    const ownership = { lock, token: randomUUID() };
    // From here until #persist writes the new token, the record still names the former one, so
    // #recover reads a freshly taken record without #current.
    this.#owned.set(executionId, ownership);
    return ownership;
  }

  /**
   * Does nothing for an id that isn't held. Unlike release, it keeps the record, so a later
   * process can recover the execution.
   */
  async #drop(executionId: string): Promise<void> {
    const ownership = this.#owned.get(executionId);
    this.#owned.delete(executionId);
    await ownership?.lock.release();
  }

  #open(): Promise<RecordPlace> {
    const { directory, sessionDirectory } = this.#options;
    // The promise is kept rather than its result, so calls that come together share one mkdir and
    // one realpath.
    this.#place ??= (async () => {
      await mkdir(directory, { recursive: true, mode: 0o700 });
      return { directory, sessionDirectory: await realpath(sessionDirectory) };
    })();
    return this.#place;
  }
}

/** Folders that were replaced are not this execution's, so nothing is done to them. */
async function checkRoots(record: ShellCustodyRecord): Promise<void> {
  const { privateRoot, privateIdentity, resource, resourceIdentity } = record;
  // A private root that is gone passes, as no other folder has taken its place. The resource must
  // still exist: a missing one makes identityOf throw.
  const found = await identityOf(privateRoot).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  });
  if (found && !isSame(found, privateIdentity)) {
    throw new Error('Shell custody private root identity changed.');
  }
  if (resource && !isSame(await identityOf(resource.root), resourceIdentity!)) {
    throw new Error('Shell custody resource root identity changed.');
  }
}

type Identity = ShellCustodyRecord['privateIdentity'];

function isSame(one: Identity, other: Identity): boolean {
  return one.device === other.device && one.inode === other.inode;
}

export function heldExecutionOf({
  executionId,
  privateRoot,
  resource,
}: Pick<ShellCustodyRecord, keyof HeldExecution>): HeldExecution {
  return { executionId, privateRoot, ...(resource && { resource }) };
}

function lockPath({ directory }: RecordPlace, executionId: string): string {
  return join(directory, `${executionId}.lock`);
}

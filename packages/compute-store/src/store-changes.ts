import type { ActionDigest } from '@zorlen/runtime/compute';
import { readCounters, writeCounters, type Change } from './counters.ts';
import { isDiskFull, type StoreFile } from './store-file.ts';

/** Runs one task at a time, in the order in which they came. */
export type InTurn = <Result>(task: () => Promise<Result> | Result) => Promise<Result>;

type ChangeTask<Result> = (change: Change) => Promise<Result> | Result;

/** Milliseconds from a change or a read until the store is tidied; by then whoever waits for a result has it. */
const TIDY_DELAY = 1000;

/** The most pages in the log while the file shrinks, since a disk that is nearly full has room for little more. */
const FREED_PAGES_AT_ONCE = 1024;

/** Changes a store, each time as a whole or not at all, also when the process is killed. */
export class StoreChanges {
  readonly #file: StoreFile;
  readonly #inTurn: InTurn;
  /** When records were last read. The next change writes it down. */
  readonly #uses = new Map<ActionDigest, number>();
  #tidying: NodeJS.Timeout | undefined;

  constructor(file: StoreFile, inTurn: InTurn) {
    this.#file = file;
    this.#inTurn = inTurn;
  }

  change<Result>(task: ChangeTask<Result>): Promise<Result> {
    return this.#inTurn(() => this.#transact(task));
  }

  /** Answers once the disk has the change. */
  changeDurably<Result>(task: ChangeTask<Result>): Promise<Result> {
    const { database } = this.#file;
    return this.#inTurn(async () => {
      database.exec('PRAGMA synchronous = FULL');
      try {
        const result = await this.#transact(task);
        database.exec('PRAGMA wal_checkpoint(FULL)');
        return result;
      } finally {
        database.exec('PRAGMA synchronous = NORMAL');
      }
    });
  }

  markUsed(digest: ActionDigest): void {
    this.#uses.set(digest, Date.now());
    this.#tidySoon();
  }

  /** Gives freed pages back to the disk. */
  async shrink(): Promise<void> {
    const { database, write: sql } = this.#file;
    const freePages = () => Number(sql.get`PRAGMA freelist_count`!['freelist_count']);
    const isShrinking = (): boolean => {
      const before = freePages();
      database.exec(`PRAGMA incremental_vacuum(${FREED_PAGES_AT_ONCE})`);
      this.#emptyLog();
      return freePages() < before;
    };
    while (await this.#inTurn(isShrinking));
  }

  /** Moves what the log has into the database, and gives its space back to the disk. */
  emptyLog(): Promise<void> {
    return this.#inTurn(() => this.#emptyLog());
  }

  #emptyLog(): void {
    try {
      this.#file.database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    } catch (error) {
      if (!isDiskFull(error)) throw error; // once more is deleted, the database has room for it
    }
  }

  /** Has to be called in turn: nothing may be under way. */
  async close(): Promise<void> {
    try {
      await this.#transact(() => undefined);
    } finally {
      clearTimeout(this.#tidying);
      this.#file.close();
    }
  }

  async #transact<Result>(task: ChangeTask<Result>): Promise<Result> {
    const { database, write: sql } = this.#file;
    database.exec('BEGIN IMMEDIATE');
    try {
      for (const [digest, time] of this.#uses) {
        sql.run`UPDATE record SET used_at = ${time} WHERE action_digest = ${digest}`;
      }
      this.#uses.clear();
      const change = { sql, counters: readCounters(sql) };
      const result = await task(change);
      writeCounters(change);
      database.exec('COMMIT');
      this.#tidySoon();
      return result;
    } catch (error) {
      if (database.isTransaction) database.exec('ROLLBACK');
      throw error;
    }
  }

  /** A checkpoint stops the thread for as long as the disk takes, so it waits until others have their answers. */
  #tidySoon(): void {
    this.#tidying ??= setTimeout(() => {
      const tidy = async () => {
        try {
          if (this.#uses.size > 0) await this.#transact(() => undefined);
          this.#emptyLog();
        } finally {
          this.#tidying = undefined;
        }
      };
      this.#inTurn(tidy).catch(() => undefined); // there will be another time
    }, TIDY_DELAY).unref();
  }
}

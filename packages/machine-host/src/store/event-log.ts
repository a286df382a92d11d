/*
 * Keeps events as numbered lines in one file and reads them back after a restart of the process.
 * Opening recovers the file first, and the log object starts from the byte length and records
 * found there. Appends, replays, restarts and the close then pass through one serial queue,
 * because they share the file handle and the counters. The claim on the store is checked before
 * the steps that change the file. A separate reader takes what it can from a log without a claim
 * and without changing it.
 */
import { constants } from 'node:fs';
import { link, open, readFile, rm, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, createSerialQueue, randomUuid } from '@zorlen/core';
import { createSynced, renameOver, shortenLog, syncName } from '@zorlen/filesystem/atomic-write';
import { MachineError } from '../machine-error.ts';
import type { StoreClaim } from './claim.ts';
import { decodeFrame, encodeFrame, linesOf, type LogRecord } from './event-log-frames.ts';

export const maximumLogBytes = 16 * 1024 * 1024;

export interface EventLogOptions<Event> {
  readonly directory: string;
  readonly fileName: string;
  readonly owner: StoreClaim;
  readonly parse: (event: unknown) => Event;
}

export interface LogPage<Event> {
  readonly records: readonly LogRecord<Event>[];
  /**
   * The cursor for the next page. Replay is at its end once this reaches `endCursor`, which is the
   * number of events in the log.
   */
  readonly nextCursor: number;
  readonly endCursor: number;
}

/** An append-only log on disk. What was appended is there again after a crash. */
export interface MachineEventLog<Event> {
  /** Grows towards `maximumLogBytes`. */
  readonly byteLength: number;
  /** Settles once the event is safe on disk. */
  append(event: Event): Promise<void>;
  replay(page: { readonly cursor: number; readonly limit: number }): Promise<LogPage<Event>>;
  /** Goes on with a new log that holds these events. The old one stays beside it. */
  restart(events: readonly Event[]): Promise<void>;
  close(): Promise<void>;
}

export async function createNodeMachineEventLog<Event>(
  options: EventLogOptions<Event>,
): Promise<MachineEventLog<Event>> {
  const file = await openLogFile(options);
  try {
    const recovered = await recover(file, options);
    return new FileEventLog(options, file, recovered);
  } catch (error) {
    await file.close();
    throw error;
  }
}

interface Recovered<Event> {
  readonly byteLength: number;
  readonly records: readonly LogRecord<Event>[];
}

class FileEventLog<Event> implements MachineEventLog<Event> {
  readonly #options: EventLogOptions<Event>;
  readonly #alone = createSerialQueue();
  #file: FileHandle;
  #byteLength: number;
  /**
   * The number of events in the file, which is also the sequence number of the next one.
   */
  #length: number;
  /** What was read when the log was opened, kept until it is replayed. */
  #recovered: readonly LogRecord<Event>[] | undefined;
  /** Events that came while others were being written. They share the next write. */
  #waiting: { readonly event: Event; readonly done: PromiseWithResolvers<void> }[] = [];

  constructor(options: EventLogOptions<Event>, file: FileHandle, recovered: Recovered<Event>) {
    this.#options = options;
    this.#file = file;
    this.#byteLength = recovered.byteLength;
    this.#length = recovered.records.length;
    this.#recovered = recovered.records;
  }

  get byteLength(): number {
    return this.#byteLength;
  }

  append(event: Event): Promise<void> {
    const done = Promise.withResolvers<void>();
    this.#waiting.push({ event, done });
    // Only the event that finds the list empty asks for a write. If B and C arrive while A is
    // being written, B queues the next write and C joins it. The promise can be dropped because
    // `#write` hands its failures to the waiting callers.
    if (this.#waiting.length === 1) void this.#alone(() => this.#write());
    return done.promise;
  }

  async #write(): Promise<void> {
    // Emptying the list here lets the next append queue a write of its own.
    const batch = this.#waiting.splice(0);
    try {
      // With 5 events in the file, a batch of three gets the numbers 5, 6 and 7. An event too
      // large for a frame fails the whole batch before a byte is written.
      const lines = batch.map(({ event }, index) => encodeFrame(this.#length + index, event));
      const bytes = Buffer.concat(lines);
      if (this.#byteLength + bytes.length > maximumLogBytes) {
        throw new MachineError('MACHINE_EVENT_LOG_FILE_LIMIT');
      }
      this.#options.owner.assertCurrent();
      try {
        await this.#file.appendFile(bytes);
        await this.#file.datasync();
      } catch (error) {
        // Half a line before the next one would make the log corrupt.
        await shortenLog(pathOf(this.#options), this.#file, this.#byteLength);
        throw error;
      }
      // The counters move only after the data is synced. A failed batch leaves them as they were,
      // so its numbers are given out again.
      this.#byteLength += bytes.length;
      this.#length += batch.length;
      this.#recovered = undefined;
      for (const { done } of batch) done.resolve();
    } catch (error) {
      for (const { done } of batch) done.reject(error);
    }
  }

  replay({ cursor, limit }: { readonly cursor: number; readonly limit: number }) {
    return this.#alone(async (): Promise<LogPage<Event>> => {
      // The file is read and decoded once for a run of pages, not once for each. An append or a
      // restart drops the records, and the next page reads them again.
      this.#recovered ??= (await recover(this.#file, this.#options)).records;
      const records = this.#recovered.slice(cursor, cursor + limit);
      const nextCursor = cursor + records.length;
      // With 250 events and a limit of 100, the pages end at 100, 200 and 250. The last one frees
      // the memory.
      if (nextCursor >= this.#length) this.#recovered = undefined;
      return { records, nextCursor, endCursor: this.#length };
    });
  }

  restart(events: readonly Event[]): Promise<void> {
    return this.#alone(async () => {
      const { directory, fileName, owner } = this.#options;
      const path = pathOf(this.#options);
      const previous = join(directory, `previous-${fileName}`);
      const fresh = join(directory, `.${fileName}.${randomUuid()}.tmp`);
      // Numbering starts again at 0. Encoding comes first, so an event that can't be encoded fails
      // while the old log is untouched.
      const bytes = Buffer.concat(events.map((event, index) => encodeFrame(index, event)));
      try {
        owner.assertCurrent();
        await createSynced(fresh, 0o600, (file) => file.writeFile(bytes));
        owner.assertCurrent();
        // A link can't take a name that exists, so the earlier copy has to go first. The link
        // gives the present log a second name, under which it survives the rename below.
        await rm(previous, { force: true });
        await link(path, previous);
        await this.#file.close(); // Windows replaces no open file
        try {
          await renameOver(fresh, path);
        } finally {
          // The old handle is closed by now, so the log needs a new one even if the rename failed.
          // In that case the path still names the old file, and the unchanged counters fit it.
          this.#file = await openExisting(path);
        }
      } catch (error) {
        await rm(fresh, { force: true }).catch(() => undefined);
        throw error;
      }
      // From here the path names the new file, so the counters must follow before `syncName` gets
      // a chance to fail.
      this.#byteLength = bytes.length;
      this.#length = events.length;
      this.#recovered = undefined;
      await syncName(path);
    });
  }

  close(): Promise<void> {
    return this.#alone(() => this.#file.close());
  }
}

const pathOf = ({ directory, fileName }: Omit<EventLogOptions<never>, 'parse'>) =>
  join(directory, fileName);

/**
 * Node.js doesn't define `O_NOFOLLOW` on every platform; 0 then adds no flag.
 */
const { O_APPEND, O_RDWR, O_CREAT, O_EXCL, O_NOFOLLOW = 0 } = constants;

/**
 * Without `O_CREAT`, a log that has vanished is an error and not a new, empty log.
 */
const openExisting = (path: string) => open(path, O_APPEND | O_RDWR | O_NOFOLLOW);

async function openLogFile(options: Omit<EventLogOptions<never>, 'parse'>): Promise<FileHandle> {
  const { owner } = options;
  const path = pathOf(options);
  owner.assertCurrent();
  let file: FileHandle;
  try {
    // `O_EXCL` tells a new file from one that was there: only the new one goes on to `syncName`,
    // and EEXIST leads to a plain open.
    file = await open(path, O_APPEND | O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW, 0o600);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return openExisting(path);
    throw error;
  }
  try {
    await syncName(path);
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Cuts off what a crash left half written. A damaged line before the end is never mended. */
async function recover<Event>(
  file: FileHandle,
  options: EventLogOptions<Event>,
): Promise<Recovered<Event>> {
  const { owner, parse } = options;
  owner.assertCurrent();
  const stats = await file.stat();
  // The size is checked before the buffer is allocated, so a huge file costs no memory.
  if (!stats.isFile() || stats.size > maximumLogBytes) {
    throw new MachineError('MACHINE_EVENT_LOG_FILE_LIMIT');
  }
  const bytes = Buffer.alloc(stats.size);
  for (let read = 0; read < bytes.length;) {
    const { bytesRead } = await file.read(bytes, read, bytes.length - read, read);
    // A read may give less than was asked for, hence the loop. Zero bytes before the end mean that
    // the file is now shorter than its stated size.
    if (bytesRead === 0) throw new MachineError('MACHINE_EVENT_LOG_SHORT_READ');
    read += bytesRead;
  }
  // For `aaa` with its line end and then `bb`, 6 bytes in all, this is 4. Without any line end it
  // is -1 + 1 = 0, and the log becomes empty.
  const byteLength = bytes.lastIndexOf(10) + 1;
  if (byteLength < bytes.length) {
    owner.assertCurrent();
    await shortenLog(pathOf(options), file, byteLength);
    await file.sync();
  }
  // A line's position is the number it must carry, so a missing or swapped line fails to decode.
  // `linesOf` stops at the last line end and never gives the piece cut off above.
  const records = Array.from(linesOf(bytes), (line, sequence) => ({
    sequence,
    event: decodeFrame(line, sequence, parse),
  }));
  return Object.freeze({ byteLength, records });
}

/** What can be read of a log that somebody else owns. It stays as it is. */
export async function readMachineEventLogPrefix(
  path: string,
): Promise<{ readonly events: readonly unknown[]; readonly complete: boolean }> {
  let bytes: Uint8Array;
  try {
    bytes = await readFile(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { events: [], complete: true };
    throw error;
  }
  const events: unknown[] = [];
  for (const line of linesOf(bytes)) {
    try {
      // The count of events so far is the number this line must have. The events come back
      // unparsed, so the caller has to check their shape.
      events.push(decodeFrame(line, events.length, (event) => event));
    } catch {
      return { events, complete: false };
    }
  }
  return { events, complete: true };
}

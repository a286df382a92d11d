import { mkdirSync, renameSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname, join } from 'node:path';

export type LogLevel = 'info' | 'warn' | 'error';

/** The one log of the application's processes. */
export interface DiagnosticsLog {
  /** `event` is a dotted name such as "services.forked"; `detail` may be anything, also an error. */
  log(level: LogLevel, event: string, detail?: unknown): void;
  /** Settles once everything logged so far is in the file. */
  flush(): Promise<void>;
  readonly filePath: string;
}

export interface DiagnosticsLogOptions {
  readonly directory: string;
  /** The process that writes: "main", "kernel", "services". */
  readonly producer: string;
}

/** At this size the file moves aside, in place of the one that did before. */
const MAX_FILE_BYTES = 8 * 1024 * 1024;
/** Lines that a stuck disk holds back; further ones are counted and dropped. */
const MAX_PENDING_CHARACTERS = 4 * 1024 * 1024;
/** A longer line is some document that slipped in, not a diagnosis. */
const MAX_LINE_CHARACTERS = 32 * 1024;

/**
 * All processes append to one file: each batch of whole lines is one write to its end, which the system
 * keeps in one piece. A log that can't be written is given up silently; it must never stop the program.
 */
export function createDiagnosticsLog({
  directory,
  producer,
}: DiagnosticsLogOptions): DiagnosticsLog {
  const filePath = join(directory, 'qiv.log');
  createFolder(directory);

  let pending: string[] = [];
  let pendingCharacters = 0;
  let dropped = 0;
  let writing: Promise<void> | undefined;

  const writeAll = async (): Promise<void> => {
    while (pending.length > 0) {
      const lines = pending;
      if (dropped > 0) lines.push(lineOf('warn', producer, 'log.dropped', { lines: dropped }));
      pending = [];
      pendingCharacters = 0;
      dropped = 0;
      if (producer === 'main') moveAsideIfLarge(filePath); // two would move a fresh file over the old one
      await append(filePath, lines.join('')).catch(() => undefined);
    }
    writing = undefined;
  };

  return {
    filePath,
    log(level, event, detail) {
      const line = lineOf(level, producer, event, detail);
      if (pendingCharacters + line.length > MAX_PENDING_CHARACTERS) {
        dropped += 1;
        return;
      }
      pending.push(line);
      pendingCharacters += line.length;
      writing ??= writeAll();
    },
    async flush() {
      await writing;
    },
  };
}

/** Node.js's own `appendFile` cuts long texts, and then lines of other processes land in ours. */
async function append(filePath: string, text: string): Promise<void> {
  await using file = await open(filePath, 'a');
  await file.write(text);
}

function createFolder(directory: string): void {
  try {
    mkdirSync(directory, { recursive: true });
  } catch {
    // There will be no log.
  }
}

function moveAsideIfLarge(filePath: string): void {
  try {
    if (statSync(filePath).size > MAX_FILE_BYTES) {
      renameSync(filePath, join(dirname(filePath), 'qiv.old.log'));
    }
  } catch {
    // No file yet, or no log at all.
  }
}

function lineOf(level: LogLevel, producer: string, event: string, detail: unknown): string {
  const head = `${new Date().toISOString()} ${level.padEnd(5)} ${producer} ${event}`;
  const text = detail === undefined ? '' : ` ${detailText(detail)}`;
  return `${(head + text).slice(0, MAX_LINE_CHARACTERS)}\n`;
}

function detailText(detail: unknown): string {
  try {
    return JSON.stringify(detail, readableErrors) ?? String(detail);
  } catch (error) {
    return JSON.stringify({ unreadable: String(error) }); // cyclic, or a getter that throws
  }
}

/** `JSON.stringify` sees nothing in an error, since its fields are hidden members. */
function readableErrors(_key: string, value: unknown): unknown {
  if (typeof value === 'bigint') return String(value);
  if (!(value instanceof Error)) return value;
  const { name, message, stack, cause } = value;
  return { ...value, name, message, stack, ...(cause === undefined ? {} : { cause }) };
}

import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { promisify } from 'node:util';

export interface ProcessRow {
  readonly pid: number;
  readonly ppid: number;
  /** The id of its process group. */
  readonly pgid: number;
  /** It has ended or is ending, and only its entry is left. */
  readonly zombie: boolean;
  /** When it started. With the id it names one process, also after the id was given to another. */
  readonly started: string;
}

export type ProcessTable = readonly ProcessRow[];
export type ReadProcessTable = () => Promise<ProcessTable>;

/** The processes of this computer. */
export const readProcessTable: ReadProcessTable = coalesceReads(() =>
  process.platform === 'linux' ? readProc() : readPs(),
);

/**
 * Has callers share reads, though never one that had begun before they called: such a table may lack a process that
 * they know of.
 */
export function coalesceReads<Result>(read: () => Promise<Result>): () => Promise<Result> {
  let current: Promise<Result> | undefined;
  let next: Promise<Result> | undefined;
  const start = (): Promise<Result> => {
    const reading = read().finally(() => {
      if (current === reading) current = undefined;
    });
    current = reading;
    return reading;
  };
  return () => {
    if (!current) return start();
    next ??= current
      .catch(() => undefined)
      .then(() => {
        next = undefined;
        return start();
      });
    return next;
  };
}

/** Reads the text of "/proc/{pid}/stat". Returns nothing when it is cut off. */
export function parseStat(pid: number, line: string): ProcessRow | undefined {
  const nameEnd = line.lastIndexOf(')'); // the name may itself hold blanks and parentheses
  if (nameEnd < 0) return undefined;
  const fields = line.slice(nameEnd + 2).split(' ');
  const [state, ppid, pgid] = fields;
  if (!state || !ppid || !pgid) return undefined;
  return {
    pid,
    ppid: Number(ppid),
    pgid: Number(pgid),
    zombie: state === 'Z' || state === 'X',
    started: fields[19]?.trim() ?? '',
  };
}

/** As many processes as are read in one go: about 2 ms. */
const readAtOnce = 100;

/**
 * These files lie in memory, so reading one takes less than handing it to another thread, which on a busy computer
 * takes longer than the callers wait.
 */
async function readProc(): Promise<ProcessTable> {
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  const rows: ProcessRow[] = [];
  for (const [index, id] of ids.entries()) {
    if (index > 0 && index % readAtOnce === 0) await setImmediate();
    const row = readStat(Number(id));
    if (row) rows.push(row);
  }
  return rows;
}

function readStat(pid: number): ProcessRow | undefined {
  try {
    return parseStat(pid, readFileSync(`/proc/${pid}/stat`, 'utf8')); // Node.js reads this encoding fastest
  } catch {
    return undefined; // it has ended
  }
}

const run = promisify(execFile);

async function readPs(): Promise<ProcessTable> {
  const columns = 'pid=,ppid=,pgid=,stat=,lstart=';
  const { stdout } = await run('/bin/ps', ['-axo', columns], {
    env: { LC_ALL: 'C' },
    maxBuffer: 16 * 1024 * 1024,
  });
  return Array.from(
    stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(.+?)\s*$/gm),
    ([, pid, ppid, pgid, state = '', started = '']) => ({
      pid: Number(pid),
      ppid: Number(ppid),
      pgid: Number(pgid),
      zombie: state.startsWith('Z'),
      started,
    }),
  );
}

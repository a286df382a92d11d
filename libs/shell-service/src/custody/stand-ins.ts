// The sandbox can only mask what exists. Where a protected path doesn't exist yet, an empty file or folder stands in
// for it, and a journal has it removed after a crash. Links are put back when the command has ended.

import { randomUUID } from 'node:crypto';
import {
  link,
  lstat,
  mkdir,
  mkdtemp,
  open,
  readFile,
  readlink,
  rename,
  rmdir,
  symlink,
  unlink,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { createSerialQueue, isPlainRecord } from '@zorlen/core';
import { liesWithin } from '@zorlen/filesystem/location';

export interface StandIn {
  readonly path: string;
  readonly directory: boolean;
  readonly dev: string;
  readonly ino: string;
}

/** The sandbox can't keep a link from being replaced, so it is put back. */
interface KeptLink {
  readonly path: string;
  readonly target: string;
}

export interface ClaimOptions {
  /** Nothing is made outside of this folder. */
  readonly root: string;
  readonly protectedPaths: ReadonlySet<string>;
  /** Paths that are folders. */
  readonly directories: ReadonlySet<string>;
  /** What this claim holds; more is added to it. */
  readonly claimed: string[];
}

/** The stand-ins of this process. */
export class StandIns {
  readonly #journal: string | undefined;
  readonly #held = new Map<string, (StandIn | KeptLink) & { holders: number }>();
  readonly #inOrder = createSerialQueue(); // so that no claim takes another one's stand-in for somebody's file
  #taken: Promise<void> | undefined;

  constructor(journal?: string) {
    this.#journal = journal;
  }

  /** Removes what an earlier process has left. */
  useStandInJournal(): Promise<void> {
    this.#taken ??= this.#clearJournal();
    return this.#taken;
  }

  /** Makes what is missing on the way to a path, and keeps it until the claim is released. */
  claimSteps(path: string, options: ClaimOptions): Promise<void> {
    return this.#inOrder(() => this.#claim(path, options));
  }

  release(claimed: readonly string[]): Promise<void> {
    return this.#inOrder(() => this.#release(claimed));
  }

  async #claim(path: string, options: ClaimOptions): Promise<void> {
    const { root, protectedPaths, directories, claimed } = options;
    for (const step of stepsTo(path, root)) {
      const held = this.#held.get(step);
      if (held) {
        held.holders += 1;
        claimed.push(step);
        continue;
      }
      const found = await lstat(step).catch(() => undefined);
      if (found?.isSymbolicLink()) {
        this.#held.set(step, { path: step, target: await readlink(step), holders: 1 });
        claimed.push(step);
        return;
      }
      if (found) {
        if (step === path || !found.isDirectory() || protectedPaths.has(step)) return;
        continue;
      }
      const made = await makeStandIn(step, step !== path || directories.has(step));
      if (!made) return;
      this.#held.set(step, { ...made, holders: 1 });
      claimed.push(step);
      await this.writeJournal();
    }
  }

  async #release(claimed: readonly string[]): Promise<void> {
    let hasRemoved = false;
    for (const path of claimed.toSorted((one, other) => other.length - one.length)) {
      const held = this.#held.get(path);
      if (!held) continue;
      held.holders -= 1;
      if (held.holders > 0) continue;
      this.#held.delete(path);
      await ('target' in held ? putBack(held) : removeStandIn(held));
      hasRemoved = true;
    }
    if (hasRemoved) await this.writeJournal();
  }

  async writeJournal(): Promise<void> {
    if (this.#journal === undefined) return;
    // A link may have been changed for good by the time somebody reads this.
    const standIns = this.#held.values().filter((held) => 'ino' in held);
    const rows = Array.from(standIns, ({ path, directory, dev, ino }) => {
      return { path, directory, dev, ino };
    });
    const temporary = `${this.#journal}.${process.pid}.tmp`;
    try {
      await mkdir(dirname(this.#journal), { recursive: true });
      await writeFile(temporary, `${JSON.stringify(rows)}\n`, { mode: 0o600 });
      await rename(temporary, this.#journal);
    } catch {
      // At worst an empty file is left in a project after a crash.
    }
  }

  async #clearJournal(): Promise<void> {
    if (this.#journal === undefined) return;
    const rows = await readJournal(this.#journal);
    for (const row of rows.toSorted((one, other) => other.path.length - one.path.length)) {
      if (isAbsolute(row.path) && !this.#held.has(row.path)) await removeStandIn(row);
    }
    await this.writeJournal();
  }
}

async function readJournal(path: string): Promise<StandIn[]> {
  try {
    const rows: unknown = JSON.parse(await readFile(path, 'utf8'));
    return Array.isArray(rows)
      ? rows.filter((row): row is StandIn => isPlainRecord(row) && typeof row.path === 'string')
      : [];
  } catch {
    return [];
  }
}

/** The path and the folders above it, from the top, without the root. */
function stepsTo(path: string, root: string): string[] {
  const steps: string[] = [];
  for (let step = path; step !== root && liesWithin(step, root); step = dirname(step)) {
    steps.unshift(step);
  }
  return steps;
}

async function makeStandIn(path: string, directory: boolean): Promise<StandIn | undefined> {
  try {
    if (directory) await mkdir(path);
    else await (await open(path, 'wx')).close();
    const { dev, ino } = await lstat(path, { bigint: true });
    return { path, directory, dev: String(dev), ino: String(ino) };
  } catch {
    return undefined;
  }
}

/** Moves aside what stands there now, which may be somebody's work. */
async function putBack({ path, target }: KeptLink): Promise<void> {
  if ((await readlink(path).catch(() => undefined)) === target) return;
  await rename(path, `${path}.${randomUUID()}`).catch(() => undefined); // there may be nothing
  await symlink(target, path).catch(() => undefined);
}

/** Leaves whatever somebody has put there or written into it meanwhile. */
export async function removeStandIn(row: StandIn): Promise<void> {
  try {
    if (!(await isStandIn(row.path, row))) return;
    if (row.directory) return await rmdir(row.path); // fails unless it is empty
    const beside = join(dirname(row.path), `.${basename(row.path)}.qiv-stand-in-`);
    const folder = await mkdtemp(beside);
    try {
      const moved = join(folder, 'entry');
      await rename(row.path, moved); // from here on nobody replaces it unnoticed
      if (!(await isStandIn(moved, row))) await link(moved, row.path);
      await unlink(moved);
    } finally {
      await rmdir(folder); // fails when the file could go neither back nor away, and so keeps it
    }
  } catch {
    // It is gone, or in use.
  }
}

async function isStandIn(path: string, { directory, dev, ino }: StandIn): Promise<boolean> {
  const stats = await lstat(path, { bigint: true });
  if (String(stats.dev) !== dev || String(stats.ino) !== ino) return false;
  return directory ? stats.isDirectory() : stats.isFile() && stats.size === 0n;
}

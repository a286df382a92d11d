import { readFile } from 'node:fs/promises';

const maxLevels = 10;
const maxProcesses = 32;

/** Lists the processes below one, and itself first. Nothing when it can't be read. */
export async function linuxChildrenTree(
  root: number,
  childrenOf: (pid: number) => Promise<readonly number[]> = readChildren,
): Promise<number[] | undefined> {
  let level: readonly number[];
  try {
    level = await childrenOf(root);
  } catch {
    return undefined;
  }
  const tree = new Set([root]);
  for (let depth = 1; depth <= maxLevels && level.length > 0; depth += 1) {
    const fresh = level.filter((pid) => !tree.has(pid));
    for (const pid of fresh) {
      tree.add(pid);
      if (tree.size === maxProcesses) return [...tree];
    }
    const below = await Promise.all(fresh.map((pid) => childrenOf(pid).catch(() => [])));
    level = below.flat();
  }
  return [...tree];
}

/** The memory that a process and all below it hold, in bytes. */
export async function sampleLinuxResident(root: number): Promise<number | undefined> {
  const tree = await linuxChildrenTree(root);
  if (!tree) return undefined;
  const sizes = await Promise.all(tree.map((pid) => residentBytes(pid).catch(() => 0)));
  return sizes.reduce((sum, size) => sum + size, 0);
}

async function readChildren(pid: number): Promise<number[]> {
  const text = await readFile(`/proc/${pid}/task/${pid}/children`, 'utf8');
  return text.split(' ').filter(Boolean).map(Number);
}

/** Forks share most of their memory, so each counts its part of that. */
async function residentBytes(pid: number): Promise<number> {
  const rollup = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8');
  return Number(/^Pss:\s*(\d+) kB/m.exec(rollup)?.[1] ?? 0) * 1024;
}

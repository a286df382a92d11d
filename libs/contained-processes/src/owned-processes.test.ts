/*
 * Checks how the processes of a launch are found, tracked and ended. The early cases use made-up
 * table rows and hand-settled promises, so parsing, ownership and shared reads are tested without
 * real processes. The shell cases start real ones and read the table of the computer. Both kinds
 * pass through `ownedProcesses`, which decides what belongs to a root and its group.
 */
import { spawn } from 'node:child_process';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { boundedTable, ownedProcesses, terminateOwnedProcesses } from './owned-processes.ts';
import { coalesceReads, parseStat, readProcessTable, type ProcessRow } from './process-table.ts';
import { trackDescendants } from './track-descendants.ts';

const row = (pid: number, ppid: number, rest: Partial<ProcessRow> = {}): ProcessRow => ({
  pid,
  ppid,
  pgid: pid,
  zombie: false,
  started: '1',
  ...rest,
});

test('a line of the process table is read after the name of the program', () => {
  // Begins with the state, as the text after the last ")" does: "R" is field 0, parent 7 field 1,
  // group 8 field 2, and the start time 4711 field 19.
  const rest = 'R 7 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 0 4711 0';
  expect(parseStat(9, `9 (odd) R (name) ${rest}`)).toEqual({
    pid: 9,
    ppid: 7,
    pgid: 8,
    zombie: false,
    started: '4711',
  });
  expect(parseStat(9, '9 (x) Z 1 1')).toMatchObject({ zombie: true });
  expect(parseStat(9, '9 (x) Z')).toBeUndefined();
  expect(parseStat(9, '9 x')).toBeUndefined();
});

test('a process owns its descendants and its group, as far as they live', () => {
  const table = [
    row(10, 1),
    row(11, 10),
    row(12, 11),
    row(13, 1, { pgid: 10 }),
    row(14, 10, { zombie: true }),
    row(20, 1),
  ];
  // 11 and 12 come by descent, 13 by its group alone; 14 is a child but a zombie, and 20 has no
  // tie.
  expect([...ownedProcesses(table, 10, 10)].toSorted()).toEqual([10, 11, 12, 13]);
});

test('callers share a read, but none that began before they asked', async () => {
  const reads: PromiseWithResolvers<number>[] = [];
  const read = coalesceReads(() => {
    reads.push(Promise.withResolvers());
    return reads.at(-1)!.promise;
  });
  const first = read();
  // Both come while the first read runs, so they share one later read. It begins once the first
  // has settled, even by failing.
  const others = [read(), read()];
  reads[0]!.reject(new Error('once'));
  await expect(first).rejects.toThrow('once');
  await eventually(() => expect(reads).toHaveLength(2));
  reads[1]!.resolve(2);
  expect(await Promise.all(others)).toEqual([2, 2]);
});

test('a table that is never read fails the termination', async () => {
  const table = () => new Promise<never>(() => undefined);
  await expect(boundedTable(table, 1)).rejects.toThrow('process termination is unconfirmed');
});

// A group is signalled by its negated id: group 0 would mean the caller's own, and a target of -1
// nearly every process.
test.each([
  [1, 5],
  [5, 0],
  [-1, 5],
])('nothing is signalled for root %i and group %i', async (root, group) => {
  const kill = vi.spyOn(process, 'kill');
  onTestFinished(() => kill.mockRestore());
  expect(await terminateOwnedProcesses({ root, group, deadlineMilliseconds: 100 })).toEqual([]);
  expect(kill).not.toHaveBeenCalled();
});

test.runIf(process.platform === 'linux').each([
  ['ignores signals', `trap '' TERM INT HUP; while :; do sleep 0.01; done`],
  ['leaves its session', `setsid sh -c 'echo $$; exec sleep 600' & wait`],
  ['forks without end', `f() { sleep 0.02; f & f & wait; }; f & sleep 0.2; kill $!; f & wait`],
])('a program that %s is ended with all that it started', async (_, script) => {
  // `detached` makes the shell the leader of a new group, so its id serves as root and group
  // alike. The limit bounds the script that forks without end.
  const child = spawn('sh', ['-c', `ulimit -u 4000; ${script}`], { detached: true });
  const root = child.pid!;
  const exited = new Promise((resolve) => child.once('exit', resolve));
  onTestFinished(() => void child.kill('SIGKILL'));
  // Ending the shell before it has started anything would prove nothing about its descendants.
  await eventually(async () => {
    expect(ownedProcesses(await readProcessTable(), root, root).size).toBeGreaterThan(1);
  });
  const survivors = await terminateOwnedProcesses({
    root,
    group: root,
    deadlineMilliseconds: 60_000,
  });
  expect(survivors).toEqual([]);
  await exited;
});

test('a process that lost its parent stays with the launch, until its id is another one’s', async () => {
  let table = [row(10, 1), row(11, 10), row(12, 11)];
  const tracker = trackDescendants(10, async () => table);
  onTestFinished(() => tracker.stop());
  // This read records 11 and 12 as descendants; without it, nothing would tie 12 to the root once
  // 11 is gone.
  await tracker.table();
  table = [row(10, 1), row(12, 1)];
  expect(ownedProcesses(await tracker.table(), 10, 10)).toContain(12);
  // The same id with another start time is another process, so the tracker forgets it and leaves
  // its parent at 1.
  table = [row(10, 1), row(12, 1, { started: '2' })];
  expect(ownedProcesses(await tracker.table(), 10, 10)).not.toContain(12);
});

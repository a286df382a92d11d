import { fork } from 'node:child_process';
import { once } from 'node:events';
import { link, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ProcessRow } from '@zorlen/contained-processes';
import { canRun, eventually } from '@zorlen/core/testing';
import { describe, expect, onTestFinished, test } from 'vitest';
import { openProvider } from '../fixtures/provider.ts';
import { createSessionRoots } from '../session-roots.ts';
import { createShellCustody } from './custody.ts';
import { StandIns } from './stand-ins.ts';

/** The ids of all processes with this word among their arguments. */
async function processesWith(word: string): Promise<string[]> {
  // In /proc, the folders with numeric names are the processes.
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    ids.map(async (id) => {
      // A process may end between the listing and this read, and then counts as having no
      // arguments. The arguments are separated by NUL, so the word has to match a whole one.
      const words = await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '');
      return words.split('\0').includes(word) ? id : [];
    }),
  );
  return found.flat();
}

describe.runIf(canRun('bwrap', 'socat', 'rg'))('executions of an earlier process', () => {
  test.each([
    ['the host', false],
    ['the host and its supervisor', true],
  ])('end when %s was killed', async (_, killsSupervisor) => {
    const { folder, custody } = await openProvider();
    // This number doubles as the mark by which the processes are found. With process id 1234 it is
    // 98765.12340 in the first case and 98765.12341 in the second, so the cases don't find each
    // other's processes.
    const seconds = `98765.${process.pid}${Number(killsSupervisor)}`;
    const script = fileURLToPath(new URL('../fixtures/crashing-host.ts', import.meta.url));
    const host = fork(script, [folder, seconds]);
    const [{ executionId, status }] = (await once(host, 'message')) as [
      { executionId: string; status: string },
    ];
    expect(status).toBe('started');
    await eventually(async () => expect((await processesWith(seconds)).length).toBeGreaterThan(1));
    // The ids are read while everything runs, since they are needed to kill the supervisor and to
    // check later that each process is gone.
    const record = JSON.parse(await readFile(join(folder, 'c', `${executionId}.json`), 'utf8')) as {
      readonly supervisor: { readonly pid: number };
      readonly descendants: readonly { readonly pid: number }[];
    };
    // The supervisor goes first, so that it can't clean up after the death of the host.
    if (killsSupervisor) process.kill(record.supervisor.pid, 'SIGKILL');
    host.kill('SIGKILL');
    await once(host, 'exit');

    expect(await custody.inventory()).toMatchObject([{ executionId }]);
    expect(await custody.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
    expect(await processesWith(seconds)).toEqual([]);
    // Signal 0 only asks whether a process exists. One that was killed still does until its parent
    // has collected it, hence the repeated tries.
    for (const { pid } of [record.supervisor, ...record.descendants]) {
      await eventually(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
    }
    await custody.release(executionId);
    expect(await custody.inventory()).toEqual([]);
    // Only the supervisor knows which repositories are new.
    const inRepository = await readdir(join(folder, 'work/sub/.git'));
    // A supervisor that outlived the host has taken the new repository out of use, so its HEAD is
    // gone. Where it was killed too, HEAD is still there.
    expect(inRepository.includes('HEAD')).toBe(killsSupervisor);
  });
});

describe('records', () => {
  // Prepares an execution with one custody, closes that, merges the change into the record on disk
  // and opens a second custody on the same folder. The second one sees only the given table
  // besides this process.
  async function openRecord(change: object, table: readonly ProcessRow[] = []) {
    const { folder, sessions } = await openProvider();
    const self = { pid: process.pid, ppid: 1, pgid: process.pid, zombie: false, started: '1' };
    const options = { directory: join(folder, 'c'), sessionDirectory: sessions };
    const former = createShellCustody({ ...options, table: async () => [self] });
    const { root: privateRoot } = await createSessionRoots(sessions);
    const { executionId } = await former.prepare({ privateRoot });
    await former.close();
    const path = join(folder, 'c', `${executionId}.json`);
    const record = JSON.parse(await readFile(path, 'utf8')) as object;
    await writeFile(path, JSON.stringify({ ...record, ...change }));
    const custody = createShellCustody({ ...options, table: async () => [self, ...table] });
    onTestFinished(() => custody.close());
    return { custody, executionId, path, folder };
  }
  const armed = {
    phase: 'armed',
    root: { pid: 4_000_001, started: '5' },
    supervisor: { pid: 4_000_002, started: '6' },
  };
  // Its process group has the id of the armed root, but its own id and start time are those of
  // neither root nor supervisor. So it can't be told whether it belongs to the execution, unless
  // the record is from another boot.
  const stranger = { pid: 4_000_003, ppid: 1, pgid: 4_000_001, zombie: false, started: '9' };

  test.each([
    ['nothing runs any more', armed, [], 'stopped'],
    ['the computer was started anew', { ...armed, boot: 'before' }, [stranger], 'stopped'],
    ['its group may be a stranger’s', armed, [stranger], 'blocked'],
  ] as const)('where %s, an execution is %3$s', async (_, change, table, status) => {
    const { custody, executionId } = await openRecord(change, table);
    expect(await custody.recover([executionId])).toMatchObject([{ status }]);
  });

  test('name what runs of a launch, which needs its program and its supervisor', async () => {
    const { folder, sessions } = await openProvider();
    const row = (pid: number, zombie = false) => ({
      pid,
      ppid: 1,
      pgid: pid,
      zombie,
      started: '1',
    });
    const custody = createShellCustody({
      directory: join(folder, 'c'),
      sessionDirectory: sessions,
      // Processes 4, 5 and 6 run, 7 is a zombie, and 8 doesn't exist.
      table: async () => [process.pid, 4, 5, 6].map((pid) => row(pid)).concat(row(7, true)),
    });
    onTestFinished(() => custody.close());
    const { root: privateRoot } = await createSessionRoots(sessions);
    const { executionId } = await custody.prepare({ privateRoot });
    const arm = (root: number, supervisor: number) =>
      custody.arm(executionId, { root, supervisor, descendants: [6, 7, 8] });
    // Here the program is missing, and in the next call the supervisor is a zombie, which counts
    // as not running either.
    await expect(arm(8, 5)).rejects.toThrow('not running');
    await expect(arm(4, 7)).rejects.toThrow('not running');
    await arm(4, 5);
    const record = await readFile(join(folder, 'c', `${executionId}.json`), 'utf8');
    // Descendants that don't run are dropped without an error: of 6, 7 and 8 only 6 is recorded.
    expect(JSON.parse(record)).toMatchObject({ phase: 'armed', descendants: [{ pid: 6 }] });
  });

  test('that somebody could have changed are not believed', async () => {
    // The changed record names a folder outside of the sessions. recover has to fail, since
    // finishing an execution removes its private folder.
    const elsewhere = await openRecord({ privateRoot: '/home' });
    await expect(elsewhere.custody.recover([elsewhere.executionId])).rejects.toThrow(
      'outside the configured session parent',
    );
    expect(await elsewhere.custody.inventory()).toEqual([]);
    const linked = await openRecord({});
    // A hard link gives the record a second name, through which it could be changed from
    // elsewhere.
    await link(linked.path, join(linked.folder, 'other name'));
    await expect(linked.custody.recover([linked.executionId])).rejects.toThrow(
      'not an owned regular file',
    );
  });
});

test('what stands in for a missing path goes with its last holder, unless somebody has used it', async () => {
  const { project: root, folder } = await openProvider();
  const journal = join(folder, 'journal.json');
  const standIns = new StandIns(journal);
  const options = { root, protectedPaths: new Set<string>(), directories: new Set<string>() };
  // claimSteps notes in these arrays what each holder has claimed, and release takes them back.
  // Both hold a/b, only the second holds c.
  const [first, second]: string[][] = [[], []];
  await standIns.claimSteps(join(root, 'a/b'), { ...options, claimed: first! });
  await standIns.claimSteps(join(root, 'a/b'), { ...options, claimed: second! });
  await standIns.claimSteps(join(root, 'c'), { ...options, claimed: second! });
  await standIns.release(first!);
  // The second holder still needs a, so the first release removes nothing.
  expect(await readdir(root)).toEqual(['a', 'c']);
  await writeFile(join(root, 'c'), 'mine now');
  await standIns.release(second!);
  // Now a goes with its last holder, but c has content and stays.
  expect(await readdir(root)).toEqual(['c']);

  await new StandIns(journal).claimSteps(join(root, 'd'), { ...options, claimed: [] });
  await mkdir(join(root, 'e'));
  await new StandIns(journal).useStandInJournal(); // after a crash
  expect(await readdir(root)).toEqual(['c', 'e']);
});

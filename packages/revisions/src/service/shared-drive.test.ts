import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openSharedDrive } from '../fixtures/shared-drive.ts';
import { openComputer, type Computer } from '../fixtures/two-computers.ts';

const endings = [' (conflicted copy)', '.sync-conflict-20270101-120000-ABCDEFG'];

/** Commands of Git, over and over, would hold up the projects, which work in this process. */
const headOf = ({ folder }: Computer) =>
  readFileSync(join(folder, '.git/refs/heads/main'), 'utf8').trim();

/** Room for people with one backup, which a drive keeps alike on their computers. */
function openTeam(size: number) {
  const drive = openSharedDrive(size, (path) => path + endings[drive.collisions() % 2]!);
  gitIn(drive.folders[0]!)('init', '--quiet', '--bare', '--initial-branch=main');
  const people: Computer[] = [];
  const written: string[] = [];
  const questions: unknown[] = [];
  const listen = ({ revisions }: Computer) =>
    revisions.frames.subscribe(() => {
      const { rewritten } = revisions.status.sync;
      if (rewritten) questions.push(rewritten);
    });
  return {
    drive,
    people,
    /** Whoever is new begins with an empty folder. */
    async add(): Promise<Computer> {
      drive.sync();
      const folder = join(temporaryFolder(), `person-${people.length}`);
      mkdirSync(folder);
      const person = await openComputer(folder);
      const url = `file://${drive.folders[people.length]}`;
      person.revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
      await eventually(() =>
        expect(person.revisions.status.remote).toMatchObject({ phase: 'connected' }),
      );
      await person.restart(); // it has become the project that is kept there
      listen(person);
      people.push(person);
      return person;
    },
    write({ folder }: Computer): void {
      const name = `${written.length}.md`;
      written.push(name);
      writeFileSync(join(folder, name), '');
    },
    async restart(person: Computer): Promise<void> {
      await person.restart();
      listen(person);
    },
    /** Has one after the other look until all have everything, and nobody was asked for anything. */
    async meet(): Promise<void> {
      await eventually(async () => {
        for (const { look, revisions } of people) {
          drive.sync();
          look();
          const isAtIt = () => /pending|checking/.test(revisions.status.sync.state);
          await eventually(() => expect(isAtIt()).toBe(false));
          expect(revisions.status.sync.state).toBe('backedUp'); // or the drive has yet to bring something
        }
        expect(new Set(people.map(headOf)).size).toBe(1);
      });
      for (const { folder } of people) {
        expect(readdirSync(folder)).toEqual(expect.arrayContaining(written));
      }
      expect(questions).toEqual([]);
    },
  };
}

test('people whose drive keeps a second file of two saves at once go on, and others join', async () => {
  const { drive, add, write, restart, meet } = openTeam(3);
  const one = await add();
  const other = await add();
  const saveBoth = async () => {
    const before = drive.collisions();
    for (const person of [one, other]) write(person);
    await Promise.all([one.isBackedUp(), other.isBackedUp()]);
    return () => expect(drive.collisions()).toBeGreaterThan(before);
  };
  for (const _ of endings) {
    const haveMet = await saveBoth();
    await meet();
    haveMet();
  }
  // One is closed before the drive is at it, and the other goes on.
  const haveMet = await saveBoth();
  await other.close();
  drive.sync();
  haveMet();
  write(one);
  await one.isBackedUp();
  await restart(other);
  for (const folder of drive.folders) writeFileSync(join(folder, 'refs/heads/desktop.ini'), '[x]');
  await add();
  await meet();
});

test.each(trialSeeds(1))(
  'people lose nothing, and are asked nothing, however late their drive is (%i)',
  async (seed) => {
    const random = createRandom(seed * 7919);
    const { drive, people, add, write, restart, meet } = openTeam(3);
    while (people.length < 3) await add();
    for (let step = 0; step < 40; step += 1) {
      const person = people[random(3)]!;
      const kind = random(6);
      if (kind < 2) {
        write(person);
        void person.revisions.save();
      } else if (kind === 2) person.look();
      else if (kind === 3) await restart(person);
      else drive.sync([drive.folders[random(3)]!]);
      await wait(random(4) * 50); // so that saves and transfers meet the drive in other ways each time
    }
    for (const { revisions } of people) await revisions.save();
    await meet();
  },
);

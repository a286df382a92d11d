/*
 * Plays random visits of three computers that share one backup, and checks that they end with the
 * same text and that no line is gone except those noted as taken out. Edits are made while the
 * computers are closed; a visit restarts one, waits until it is at rest, sometimes takes back a
 * change, and closes it again. One random source, one line counter, one set of taken lines and one
 * log serve all three. Closing rounds spread what is left before the texts are compared.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { gitIn } from '../fixtures/git-folder.ts';
import { openTwoComputers, type Computer } from '../fixtures/two-computers.ts';

const path = 'plate.scad';

/** Each seed does other things, so more of them find more than longer ones. */
const visits = 8;

const patienceMilliseconds = 900_000; // many programs are started, and a busy machine starts them slowly

type Texts = Readonly<Record<'base' | 'ours' | 'theirs', string>>;

/**
 * Empty lines are dropped, and an empty text gives an empty list instead of null.
 */
const linesOf = (text: string): readonly string[] => text.match(/[^\n]+/g) ?? [];
const textIn = ({ folder }: Computer) => readFileSync(join(folder, path), 'utf8');

/** The lines that go with the other side. All texts have as many, so each stays in its place. */
function leftOut({ base, ours, theirs }: Texts, side: 'ours' | 'theirs'): string[] {
  // The base comes first, then the side that is chosen, then the one that loses.
  const [before, kept, left] = [base, ...(side === 'ours' ? [ours, theirs] : [theirs, ours])].map(
    linesOf,
  );
  const isChanged = (lines: readonly string[], at: number) => lines[at] !== before![at];
  return left!.filter((_, at) => {
    if (!isChanged(left!, at)) return false;
    // Changed lines that follow on each other are one change.
    let [from, to] = [at, at];
    while (from > 0 && isChanged(left!, from - 1)) from -= 1;
    while (to < left!.length - 1 && isChanged(left!, to + 1)) to += 1;
    return kept!.some((_line, other) => other >= from && other <= to && isChanged(kept!, other));
  });
}

/** People who change single lines while they are apart, and a log of what they did. */
function createPeople(seed: number) {
  const random = createRandom(seed * 104_729);
  const takenOut = new Set<string>();
  const log: string[] = [];
  let count = 0;
  const line = () => `line-${(count += 1)}\n`;
  const note = (who: Computer, what: string) =>
    log.push(`${who.name} ${what}: ${linesOf(textIn(who)).join(', ')}`);
  return {
    random,
    line,
    takenOut,
    log,
    // Lines are numbered from 1 without gaps, so the counter is enough to name them all.
    written: () => Array.from({ length: count }, (_, index) => `line-${index + 1}`),

    edit(computer: Computer): void {
      const lines = linesOf(textIn(computer));
      const at = random(lines.length);
      // The old line is noted before the file is written. One line replaces one other, so the
      // number of lines stays the same, on which leftOut relies.
      takenOut.add(lines[at]!);
      const text = lines.with(at, line().trim()).map((one) => `${one}\n`);
      writeFileSync(join(computer.folder, path), text.join(''));
      note(computer, 'writes');
    },

    /** Takes back one change, and nothing but its lines may go. */
    async undo(computer: Computer): Promise<void> {
      // This has to be asked before going back, which may itself become the last change.
      const { before, revisionId } = (await computer.revisions.lastChange()) ?? {};
      if (before !== undefined) {
        const [then, now] = [before, revisionId].map((id) => computer.git('show', `${id}:${path}`));
        // Lines that the change brought in go with it, whoever wrote them, so they count as taken
        // out.
        for (const one of linesOf(now!)) if (!linesOf(then!).includes(one)) takenOut.add(one);
      }
      await computer.goBack(undefined);
      note(computer, 'takes back a change');
    },

    /** Decides what another computer has left to decide, once it is read. */
    async decide({ name, revisions }: Computer): Promise<void> {
      const conflict = revisions.status.conflicts.findLast(({ foreign }) => foreign);
      const { revisionId = '', resolution } = conflict ?? {};
      // Without a conflict the resolution is undefined, and this returns as well. The caller
      // polls, so a conflict that is not ready yet gets its turn later.
      if (!resolution?.labels || resolution.busy || resolution.finishing) return;
      const { files } = await revisions.conflicts.readConflict(revisionId);
      for (const { base = '', ours = '', theirs = '' } of files) {
        const side = random(2) === 0 ? 'ours' : 'theirs';
        const left = leftOut({ base, ours, theirs }, side);
        for (const one of left) takenOut.add(one);
        revisions.send({ type: 'resolution', revisionId, event: { type: 'choose', path, side } });
        log.push(`${name} decides for ${side}, without ${left.join(', ')}`);
      }
      revisions.send({ type: 'resolution', revisionId, event: { type: 'finish' } });
    },
  };
}

test.each(trialSeeds(2, 5))(
  'three computers that come and go lose no line that nobody took out (%i)',
  async (seed) => {
    const people = createPeople(seed);
    const { random, line, log, takenOut } = people;
    const opened = await openTwoComputers({ [path]: line() + line() + line() });
    const computers = [opened.one, opened.other, await opened.openAnother('third')];
    // All start closed, so that a service runs only during a visit and edits in between meet none.
    for (const { close } of computers) await close();

    const atHost = gitIn(opened.server.folderOf('project.git'));
    // Names and object ids come as one text, so two repositories can be compared with a plain ===.
    const conflictsAt = (git: Computer['git'], ...filter: string[]) =>
      git(
        'for-each-ref',
        '--format=%(refname:short) %(objectname)',
        ...filter,
        'refs/heads/conflicts',
      );
    /** Whether it has all that the host has, unless somebody else has to decide about its own changes before. */
    const isDone = ({ git, revisions }: Computer) => {
      const { dirty, conflicts, sync } = revisions.status;
      const head = atHost('rev-parse', 'main');
      const isTold =
        conflictsAt(git) === conflictsAt(atHost) &&
        git('rev-parse', 'refs/remotes/backup/main') === head;
      if (!isTold || dirty || conflicts.some(({ foreign }) => foreign)) return false;
      // What is merged into neither the local main nor that of the backup still waits for a
      // decision.
      const decided = ['main', 'refs/remotes/backup/main'].map((name) => `--no-merged=${name}`);
      const undecided = conflictsAt(git, ...decided);
      // Foreign conflicts have returned false above, so a match here is one that this computer
      // leaves to others, and it may rest.
      if (conflicts.some((conflict) => undecided.includes(conflict.line))) return true;
      return undecided === '' && sync.state === 'backedUp' && git('rev-parse', 'main') === head;
    };
    const settle = async (computer: Computer) => {
      // A sixth of the whole time is 150,000 ms, so a stuck visit fails with its log before the
      // test itself runs out of time.
      const deadline = performance.now() + patienceMilliseconds / 6;
      while (!isDone(computer)) {
        const { status } = computer.revisions;
        if (performance.now() > deadline) {
          expect.fail(`It doesn’t come to rest: ${JSON.stringify(status)}\n${log.join('\n')}`);
        }
        // One step is taken in each pass, and a decision goes before a save. A sync that is under
        // way is left alone.
        if (status.conflicts.some(({ foreign }) => foreign)) await people.decide(computer);
        else if (status.dirty) await computer.revisions.save();
        else if (!/pending|checking/.test(status.sync.state)) computer.look();
        await wait(50);
      }
    };
    const visit = async (computer: Computer, mayUndo: boolean) => {
      log.push(`${computer.name} comes`);
      await computer.restart();
      await settle(computer);
      // The closing rounds pass false, so they make no new changes by undoing.
      if (mayUndo && random(4) === 0) {
        await people.undo(computer);
        await settle(computer);
      }
      await computer.close();
    };

    for (let count = 0; count < visits; count += 1) {
      // Any of the three may change its file, not just the one that is visited next, so changes
      // pile up apart from each other.
      for (const computer of computers) if (random(3) === 0) people.edit(computer);
      await visit(computers[random(3)]!, true);
    }
    // Each may leave something to decide, and all others have to hear of that.
    const places = () => new Set(computers.map(({ git }) => git('rev-parse', 'main')));
    // Two rounds are always made; up to three more follow while the heads of main differ.
    for (let round = 0; round < 2 || (round < 5 && places().size > 1); round += 1) {
      for (const computer of computers) await visit(computer, false);
    }

    const said = log.join('\n');
    const [text = '', ...others] = computers.map(textIn);
    expect(others, said).toEqual([text, text]);
    const lines = linesOf(text);
    // A taken line may still be there. Only one that is absent and was never noted counts as lost.
    const lost = people.written().filter((one) => !lines.includes(one) && !takenOut.has(one));
    expect(lost, said).toEqual([]);
  },
  patienceMilliseconds,
);

/*
 * Checks that what people and agents write survives when Git stashes it, switches branches or
 * resets the folder while turns run. openProject builds a repository and opens it; begin places an
 * agent's turn and settle ends it, and between the two the tests mix writes, saves and real Git
 * commands. The person writes through the page, agents through their placement's tools or straight
 * to disk. The last test plays random stories of such steps, comparing the files after each round
 * and the whole history at the end.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { serializeParameterRecord } from '@zorlen/parameters';
import type { FileSystemProvider, TurnKey, TurnPlacement } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistoryWithPage } from '../fixtures/open-history.ts';

interface Agent {
  /**
   * Carried along because settle must name the very attempt that begin had admitted.
   */
  readonly key: TurnKey;
  readonly isOutside: boolean;
  readonly placement: TurnPlacement<FileSystemProvider>;
}

/** A project with a branch "side", in which two agents can work. Nothing is saved unasked. */
async function openProject(start: Readonly<Record<string, string>>) {
  const { folder, git } = createRepository();
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  // Both chats get their file before the first commit, but the ignore rule written below keeps
  // them out of it, so Git commands and status checks never touch them.
  for (const chat of [0, 1]) write(`.qiv/chats/${chat}/events.jsonl`, '');
  for (const [path, text] of Object.entries(start)) write(path, text);
  write('.gitignore', '/.qiv/chats\n');
  git('add', '.');
  git('commit', '--quiet', '--message=Start');
  // Branched off right after the first commit, so "side" lacks whatever is saved on main later;
  // switching there really takes the changes out of the folder.
  git('branch', 'side');
  const { revisions, page } = await openHistoryWithPage(folder, 1_000_000);
  // Closing happens once at most. A test may close early to look at the final history, and the
  // hook at its end then gets the same promise again.
  let closing: Promise<void> | undefined;
  const close = () => (closing ??= revisions.close());
  onTestFinished(close);
  const port = revisions.turns.placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  return {
    git,
    revisions,
    page,
    write,
    close,
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    isThere: (path: string) => existsSync(join(folder, path)),
    // Read anew from disk at each call, so a file that Git has put away is missing until it comes
    // back.
    models: () => readdirSync(folder).filter((name) => name.endsWith('.scad')),
    async begin(chat: number, turn: number, isOutside: boolean): Promise<Agent> {
      const key = { chatId: `${chat}`, turnId: `${turn}`, runId: `${turn}`, attempt: 1 };
      const answer = await port.admit({ requestId: 'a', key, request: `Turn ${turn}`, isOutside });
      // A refusal throws here, so a test can't go on with an agent that was never placed.
      if (answer.status === 'refused') throw new Error(answer.message);
      return { key, isOutside, placement: answer.placement };
    },
    async settle({ key }: Agent) {
      // With "cut" the turn's files are saved before it ends. Only "applied" will do: a turn that
      // has already settled would answer "replayed" and fail the test.
      const completed = await port.complete({ requestId: 'c', key, cut: true });
      expect(completed).toMatchObject({ status: 'applied' });
      await port.acknowledge({ requestId: 'd', key });
    },
  };
}

const record = '.qiv/parameters/plate.scad.json';
/**
 * Gives the record as text, in the serializer's own layout, so that it can be compared exactly
 * with what is read back from the file.
 */
const recordWith = (wall: number) =>
  Buffer.from(
    serializeParameterRecord({ activeGroup: 'default', groups: { default: { values: { wall } } } }),
  ).toString();

/**
 * Empty commits are allowed because an earlier save may have left nothing to commit. Git would
 * fail then, and the switch after it would not be reached.
 */
const commitAll = ['commit', '--quiet', '--allow-empty', '--message=By hand'];

// Each "away" is a list of commands and "back" a single one. A plain stash leaves untracked files
// in the folder, the second case takes them too, and the third moves everything into a commit on
// main.
test.each([
  { away: [['stash']], back: ['stash', 'pop'] },
  { away: [['stash', '--include-untracked']], back: ['stash', 'pop'] },
  { away: [['add', '.'], commitAll, ['switch', '--quiet', 'side']], back: ['switch', 'main'] },
])(
  'what the person has changed beside an agent comes back with "git $back.0 $back.1", and is theirs ($away)',
  async ({ away, back }) => {
    // Both kinds of agent go through the same steps, each in a repository of its own.
    for (const isOutside of [true, false]) {
      const project = await openProject({
        'plate.scad': 'a;\nb;\nc;\n',
        'lid.scad': 'a;\nb;\nc;\n',
        'old.scad': 'old;\n',
        [record]: recordWith(2),
      });
      const { git, page, revisions, read, isThere } = project;
      const agent = await project.begin(0, 1, isOutside);
      await page.writeFile('plate.scad', 'a;\nmine;\nb;\nc;\n');
      // The agent's line goes straight to disk, next to the person's unsaved one. The file now
      // holds changes of two authors, which must come back together.
      project.write('plate.scad', 'a;\nagent;\nmine;\nb;\nc;\n');
      await page.writeFile(record, recordWith(3));
      await page.writeFile('new.scad', 'new;\n');
      await page.writeFile('empty.scad', '');
      // Changed first and deleted after, so that it is the deletion that has to survive, not the
      // text before it.
      await page.writeFile('old.scad', 'mine;\n');
      await page.unlink('old.scad');
      // Edited and then renamed: the new name must keep the edit, and the old name must stay away.
      await page.writeFile('lid.scad', 'a;\nb;\nmine;\nc;\n');
      await page.rename('lid.scad', 'cover.scad');

      for (const command of away) git(...command);
      // This save runs while the changes are away. If it took their absence for the person's wish,
      // the next command could not bring them back whole.
      await revisions.save();
      git(...back);
      await revisions.save();
      expect(read('plate.scad')).toBe('a;\nagent;\nmine;\nb;\nc;\n');
      expect(read(record)).toBe(recordWith(3));
      expect(read('new.scad')).toBe('new;\n');
      expect(isThere('empty.scad')).toBe(true);
      expect(read('cover.scad')).toBe('a;\nb;\nmine;\nc;\n');
      expect(['old.scad', 'lid.scad'].filter(isThere)).toEqual([]);

      await project.settle(agent);
      // Closed before the checks, so that the history is final and a clean status shows that
      // nothing was left uncommitted.
      await project.close();
      expect(git('status', '--porcelain')).toBe('');
      // Of all these files only plate.scad was touched by the agent, so no other name may stand in
      // an agent's commit. An empty list is fine too, since the commit by hand in the third case
      // takes in the agent's line.
      const byAgents = git('log', '--committer=Agent', '--name-only', '--format=', 'main');
      expect(['', 'plate.scad']).toContain(byAgents);
    }
  },
);

test('what is stashed while a save has just read it comes back', async () => {
  const { git, page, revisions, begin, read } = await openProject({ 'plate.scad': 'a;\n' });
  await begin(0, 1, true);
  await page.writeFile('plate.scad', 'a;\nmine;\n');
  // Taken before the spy replaces it; looked up inside the mock, it would be the spy itself.
  const { writeRevision } = revisions.port;
  // Puts the stash exactly between the moment the save has read the files and the moment it writes
  // them. Only the first call is caught, later ones go straight through.
  vi.spyOn(revisions.port, 'writeRevision').mockImplementationOnce((revision) => {
    git('stash');
    return writeRevision(revision);
  });
  await revisions.save();
  git('stash', 'pop');
  expect(read('plate.scad')).toBe('a;\nmine;\n');
});

test('a line that is stashed comes back whole, though a save has read half of it', async () => {
  for (const isOutside of [true, false]) {
    const { git, page, revisions, begin, read } = await openProject({ 'plate.scad': 'a;\n' });
    await begin(0, 1, isOutside);
    // Half a line without its line break, as a save may meet it while somebody types.
    await page.writeFile('plate.scad', 'a;\nmi');
    const { writeRevision } = revisions.port;
    // The line is completed and stashed after the save has read "mi". Had "mi" stayed in a commit,
    // the pop would find "mi" and "mine;" at the same place and end in a conflict, which makes git
    // throw.
    vi.spyOn(revisions.port, 'writeRevision').mockImplementationOnce(async (revision) => {
      await page.writeFile('plate.scad', 'a;\nmine;\n');
      git('stash');
      return writeRevision(revision);
    });
    await revisions.save();
    await revisions.save();
    git('stash', 'pop');
    expect(read('plate.scad')).toBe('a;\nmine;\n');
  }
});

test('what an agent has changed comes back from a stash, though its turn has ended', async () => {
  // Six lines, so that the two insertions lie apart: "one;" comes after a, "other;" after e. With
  // four untouched lines between them Git can merge both without a conflict.
  const start = { 'plate.scad': 'a;\nb;\nc;\nd;\ne;\nf;\n' };
  const { git, begin, settle, read } = await openProject(start);
  const [one, other] = [await begin(0, 1, false), await begin(1, 2, false)];
  await one.placement.tools.writeFile('plate.scad', 'a;\none;\nb;\nc;\nd;\ne;\nf;\n');
  git('stash');
  // This text has no "one;", as the stash has just taken it out of the folder.
  await other.placement.tools.writeFile('plate.scad', 'a;\nb;\nc;\nd;\ne;\nother;\nf;\n');
  await settle(one);
  expect(() => git('stash', 'pop')).toThrow('would be overwritten'); // the other's line isn't saved yet
  // Ending the second turn saves its line. The file is then unchanged in Git's eyes, and the same
  // pop that was refused above goes through.
  await settle(other);
  git('stash', 'pop');
  expect(read('plate.scad')).toBe('a;\none;\nb;\nc;\nd;\ne;\nother;\nf;\n');
});

// Each line is written once: "w" by the person in the window, "a" by an agent. Git is used in a terminal, or by an agent.
test.each(trialSeeds(1, 13, 41))(
  'nothing is lost that Git puts away while agents work (seed %i)',
  async (seed) => {
    // All choices below come from this one generator, so a seed that fails can be played again.
    const random = createRandom(seed * 7919 + 1);
    const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    const textOf = (name: string) =>
      Array.from({ length: 12 }, (_, n) => `${name}${n};\n`).join('');
    const project = await openProject({
      'plate.scad': textOf('plate'),
      'lid.scad': textOf('lid'),
      'pin.scad': textOf('pin'),
    });
    const { git, revisions, page, read, write, models } = project;

    // Every step is noted here and shown when a check fails; without it a random failure could
    // hardly be followed.
    const story: string[] = [];
    const written: string[] = [];
    /** Lines that an agent or "git reset --hard" has taken out. */
    const gone = new Set<string>();
    // All lines of all models as one set, so a line may move to another place or file without
    // counting as lost.
    const linesNow = () => new Set(models().flatMap((path) => read(path).split('\n')));
    const noteGone = (before: ReadonlySet<string>) => {
      for (const line of before.difference(linesNow())) gone.add(line);
    };
    // Puts a new line at a random place, the very start and end included. The number is the count
    // of lines so far: the first is perhaps "w0;", the next "a1;", so no two are alike and each
    // can be traced.
    const withLine = (text: string, who: string) => {
      const lines = text.match(/.*\n/g) ?? [];
      written.push(`${who}${written.length};`);
      return lines.toSpliced(random(lines.length + 1), 0, `${written.at(-1)}\n`).join('');
    };
    const type = async () => {
      // One time in five a new file. Its number is that of the line about to be written, so "w4;"
      // would go into new4.scad and never into an older file.
      const path = random(5) === 0 ? `new${written.length}.scad` : oneOf(models());
      const text = withLine(project.isThere(path) ? read(path) : '', 'w');
      story.push(`types ${written.at(-1)} in ${path}`);
      await page.writeFile(path, text);
    };
    const save = async () => void story.push(`save: ${(await revisions.save()).status}`);

    const agents = new Map<number, Agent>();
    let turns = 0;
    const begin = async (chat: number) => {
      turns += 1;
      const agent = await project.begin(chat, turns, random(2) === 0);
      agents.set(chat, agent);
      story.push(`begins ${turns} ${agent.isOutside ? 'outside' : ''}`);
    };
    const work = async ({ key, isOutside, placement }: Agent) => {
      const path = oneOf(models());
      // Both are read before the write, since the lines missing afterwards are the ones this agent
      // took out.
      const [all, before] = [linesNow(), read(path)];
      // One write in eight drops the person's lines from the file, and one in four drops the first
      // line that is left. Such losses are meant and go into "gone".
      const kept = random(8) === 0 ? before.replace(/w\d+;\n/g, '') : before;
      const after = withLine(random(4) === 0 ? kept.replace(/.*\n/, '') : kept, 'a');
      story.push(`${key.turnId} writes ${written.at(-1)} in ${path}`);
      // An agent outside writes to disk by itself and then has to tell what it changed; one inside
      // uses tools that know whose write it is.
      if (isOutside) {
        write(path, after);
        await placement.noteChanges!([path], [{ path, before, after }]);
      } else await placement.tools.writeFile(path, after);
      noteGone(all);
    };
    const settle = async (chat: number) => {
      await project.settle(agents.get(chat)!);
      story.push(`ended ${agents.get(chat)!.key.turnId}`);
      agents.delete(chat);
    };
    const settleAll = async () => {
      // settle deletes the entry it has just ended, which a Map allows while its keys are walked.
      for (const chat of agents.keys()) await settle(chat);
      await eventually(async () =>
        expect(await revisions.save()).toEqual({ status: 'nothingToSave' }),
      );
    };
    const workSomewhat = async () => {
      // Up to four steps. Without any agent the numbers 0 to 4 all save, because typing needs one
      // at work. For a chat without an agent 5 to 9 begin a turn; otherwise 5 to 8 write and 9
      // ends it.
      for (let left = random(5); left > 0; left -= 1) {
        const [chat, what] = [random(2), random(10)];
        const agent = agents.get(chat);
        if (what < 3 && agents.size > 0) await type();
        else if (what < 5) await save();
        else if (!agent) await begin(chat);
        else if (what < 9) await work(agent);
        else await settle(chat);
      }
    };

    const useGit = async (...commands: readonly (readonly string[])[]) => {
      // About half the time the command runs in the name of an agent inside, if there is one, and
      // otherwise as if typed in a terminal.
      const agent = random(2) ? agents.values().find(({ isOutside }) => !isOutside) : undefined;
      const execution = agent && { key: agent.key, executionId: 'x' };
      if (execution) await revisions.turns.executions.hold(execution);
      try {
        for (const command of commands) {
          story.push(`git ${command.join(' ')}${agent ? ` by ${agent.key.turnId}` : ''}`);
          git(...command);
        }
      } finally {
        // Released even when Git fails. A turn whose command is still held can't be completed, and
        // settle would fail later.
        if (execution) await revisions.turns.executions.release(execution);
      }
    };
    /** Git refuses to write over unsaved changes. So where it does, the agents end first. */
    const bringBack = async (...command: readonly string[]) => {
      const isDone = await useGit(command).then(
        () => true,
        () => false,
      );
      // Unmerged files tell a conflict from a refusal, as Git fails in both cases.
      const torn = git('diff', '--name-only', '--diff-filter=U').split('\n').filter(Boolean);
      if (isDone) return;
      // Nothing is torn, so Git has refused to start. Once the agents have ended and all is saved,
      // the same command is tried again.
      if (torn.length === 0) {
        await settleAll();
        return bringBack(...command);
      }
      // Both sides of the conflict are kept and only the marker lines go, so each line survives
      // whichever side it was on.
      for (const path of torn) {
        const lines = read(path).match(/.*\n/g) ?? [];
        write(path, lines.filter((line) => !/^[<=>|]{7}/.test(line)).join(''));
      }
      // A pop that ends in a conflict leaves the files unmerged in the index and keeps its stash.
      // Both are cleared, or the next commands would trip over them.
      git('reset', '--quiet');
      git('stash', 'drop');
    };
    const countStashes = () => git('stash', 'list').split('\n').filter(Boolean).length;

    for (let round = 1; round <= 8; round += 1) {
      if (agents.size === 0) await begin(0);
      await workSomewhat();
      if (random(3) > 0 && agents.size > 0) await type();
      // Only lines present now are checked after this round. Those written on "side" meanwhile
      // stay there when the branch is switched back.
      const before = linesNow();
      const what = random(10);
      if (what < 5) {
        // With nothing to stash Git succeeds without making an entry. A pop would then find none,
        // or take one that isn't of this round.
        const stashes = countStashes();
        await useGit(['stash']);
        if (random(2)) await save();
        await workSomewhat();
        if (countStashes() > stashes) await bringBack('stash', 'pop');
      } else if (what < 8) {
        // Not always main: a branch made in an earlier round stays the current one.
        const home = git('branch', '--show-current');
        await useGit(['add', '.'], commitAll, ['switch', '--quiet', 'side']);
        if (random(2)) await save();
        await workSomewhat();
        await bringBack('switch', '--quiet', home);
      } else if (what === 8) await useGit(['switch', '--quiet', '--create', `new${round}`]);
      else {
        await useGit(['reset', '--quiet', '--hard']);
        // What the reset has thrown away isn't expected in the folder any more.
        noteGone(before);
      }
      await save();
      const lost = before.difference(gone).difference(linesNow());
      expect([...lost], story.join('\n')).toEqual([]);
    }
    await settleAll();
    await project.close();

    expect(git('status', '--porcelain')).toBe('');
    // Looks through every branch, and through merges against each of their parents, for lines that
    // were added.
    const history = git('log', '--all', '-p', '-m', '--format=').split('\n');
    // Here "gone" excuses nothing: a line typed in the window must be in some commit even if an
    // agent or a reset took it out later. Lines of agents are not asked for.
    const unsaved = written.filter((line) => line.startsWith('w') && !history.includes(`+${line}`));
    expect(unsaved, story.join('\n')).toEqual([]);
  },
);

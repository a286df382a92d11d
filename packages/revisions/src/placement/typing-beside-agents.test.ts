/*
 * Runs random interleavings of typing, editor writes, tool writes and commands over two files in a
 * temporary-style Git folder, then checks who the history credits for each line. Every new line
 * gets a number from one shared counter and goes into `written`, which is compared at the end with
 * the lines added in the Git log. Each turn is admitted, takes its random steps, is completed and
 * then acknowledged, and the next one starts only once there is nothing left to save. The step log
 * serves as the failure message, so that a failing seed can be followed.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { FileSystemProvider, TurnKey } from '@zorlen/types';
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

const paths = ['plate.scad', 'lid.scad'];

// Each line is written once, and begins with who has written it: "w" the person in the window, "e" their other editor,
// "a" the agent's tools and "c" its commands.
test.each(trialSeeds(101, 166, 203))(
  'a person and an agent write the same files (seed %i)',
  async (seed) => {
    const random = createRandom(seed * 7919 + 1);
    const { folder, git } = createRepository();
    const read = (path: string) => readFileSync(join(folder, path), 'utf8');
    const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
    const start = Array.from({ length: 12 }, (_, line) => `start${line};\n`).join('');
    for (const path of paths) write(path, start);
    mkdirSync(join(folder, '.qiv/chats/c'), { recursive: true });
    write('.qiv/chats/c/events.jsonl', '');
    // Keeps the chat's event file out of Git, so the empty `git status` expected after each turn
    // speaks of the other files.
    write('.gitignore', '/.qiv/chats\n');
    git('add', '.');
    git('commit', '--quiet', '--message=Start');
    const revisions = await openHistory(folder);
    const port = revisions.turns.placement<FileSystemProvider>({
      open: ({ root, view }) => view.over(new NodeFsProvider(root)),
      leave: () => undefined,
    });

    let count = 0;
    const log: string[] = [];
    const written: string[] = [];
    // Records the line before it is written, so a step that then gives up leaves a number that
    // appears in no file.
    const lineOf = (who: string) => {
      count += 1;
      written.push(`${who}${count};`);
      return `${who}${count};\n`;
    };
    const withLine = (text: string, line: string) => {
      const lines = text.match(/.*\n/g) ?? [];
      // The position may be one past the last line, where a replacement removes nothing: with two
      // lines, position 2 appends even when the delete count is 1.
      return lines.toSpliced(random(lines.length + 1), random(5) === 0 ? 1 : 0, line).join('');
    };
    /** People take out no line of their own here, so that all of them are to be found. */
    const withPersonsLine = (text: string, line: string) => {
      const lines = text.match(/.*\n/g) ?? [];
      return lines.toSpliced(random(lines.length + 1), 0, line).join('');
    };
    const typeInWindow = (path: string) => {
      const before = read(path);
      const after = withPersonsLine(before, lineOf('w'));
      // Reading, writing and noting happen without an await between them, so no other step of this
      // test can change the file between `before` and `after`.
      write(path, after);
      revisions.noteTyped({ path, before, after });
    };
    // The work has already started when it is passed in, so the typing lands while it is under way
    // or just after it has finished.
    const meanwhile = async <Result>(path: string, work: Promise<Result>): Promise<Result> => {
      if (random(2) === 0) return work;
      await wait(random(60)); // milliseconds
      typeInWindow(path);
      return work;
    };
    // Outlives the turns, so a later turn can write from text read in an earlier one, without
    // lines added since.
    const known = new Map<string, string>();
    let turns = 0;
    for (let turn = 0; turn < 3; turn += 1) {
      turns += 1;
      const key: TurnKey = { chatId: 'c', turnId: `t${turns}`, runId: `r${turns}`, attempt: 1 };
      const isOutside = random(4) === 0;
      log.push(`turn ${turns} ${isOutside ? 'outside' : ''}`);
      const answer = await port.admit({ requestId: 'a', key, request: `Turn ${turns}`, isOutside });
      if (answer.status === 'refused') throw new Error(answer.message);
      const { tools } = (answer as unknown as { placement: { tools: FileSystemProvider } })
        .placement;
      for (let step = 0; step < 6; step += 1) {
        const path = paths[random(2)]!;
        // Outside turns draw only 0 to 2: typing, reading, or a command that writes without a
        // hold. Other turns also draw 3 for a tool, 4 for a save, and 5 or 6 for a held command.
        const kind = random(isOutside ? 3 : 7);
        log.push(`${kind} ${path} ${count + 1}`);
        if (kind === 0) typeInWindow(path);
        else if (kind === 1) known.set(path, read(path));
        else if (kind === 2 && isOutside)
          write(path, withLine(known.get(path) ?? read(path), lineOf('c')));
        else if (kind === 2) write(path, withPersonsLine(read(path), lineOf('e')));
        else if (kind === 3) {
          // A tool writes only over the text that the agent knows.
          const expected = new TextEncoder().encode(known.get(path) ?? read(path));
          const text = withLine(new TextDecoder().decode(expected), lineOf('a'));
          const data = new TextEncoder().encode(text);
          // If the agent knows 12 lines and a person has since added a thirteenth, the texts
          // differ and the step is skipped, though its line number is already used up.
          if (read(path) !== new TextDecoder().decode(expected)) continue;
          await tools.writeFile(path, data);
          known.set(path, text);
        } else if (kind === 4) await revisions.save();
        else {
          const { hold, release } = revisions.turns.executions;
          await meanwhile(path, hold({ key, executionId: `x${step}` }));
          // Kind 5 starts from the current file and kind 6 from what the agent last read. Typing
          // before the write below is overwritten on disk in both cases, yet the person's line
          // must still turn up in the history.
          const before = kind === 5 ? read(path) : (known.get(path) ?? read(path));
          if (random(2)) typeInWindow(path);
          write(path, withLine(before, lineOf('c')));
          if (random(2)) typeInWindow(path);
          await meanwhile(path, release({ key, executionId: `x${step}` }));
        }
      }
      await port.complete({ requestId: 'c', key, cut: true });
      // Checked before the acknowledgement: completing the turn must already have left everything
      // committed.
      expect(git('status', '--porcelain'), log.join('\n')).toBe('');
      await port.acknowledge({ requestId: 'd', key });
      await eventually(async () =>
        expect(await revisions.save()).toEqual({ status: 'nothingToSave' }),
      );
    }
    await revisions.close();

    const broughtBy = new Map<string, string>();
    let committer = '';
    for (const line of git('log', '--reverse', '-p', '--format=by %cn').split('\n')) {
      // Oldest commits come first and `getOrInsert` keeps the first entry, so a line that is
      // removed and later added back stays with the committer who first brought it.
      if (line.startsWith('by ')) committer = line.slice(3);
      else if (/^\+[weac]\d+;$/.test(line)) broughtBy.getOrInsert(line.slice(1), committer);
    }
    // A person's line must have been committed, and first by someone other than Agent. An agent's
    // line may be absent, but not under another name.
    const astray = written.filter((line) => {
      const by = broughtBy.get(line);
      // The agent may have replaced a line of its own before it was saved.
      return isPersons(line)
        ? by === undefined || by === 'Agent'
        : by !== undefined && by !== 'Agent';
    });
    expect(astray, log.join('\n')).toEqual([]);
    for (const path of paths) {
      const lines = read(path).split('\n');
      // No line may occur twice, as could happen if a merge put one back beside itself. The empty
      // string after the final newline counts once on both sides.
      expect(new Set(lines).size, `${read(path)}${log.join('\n')}`).toBe(lines.length);
    }
  },
);

const isPersons = (line: string) => /^[we]\d/.test(line);

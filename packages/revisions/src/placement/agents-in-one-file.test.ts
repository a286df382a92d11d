/*
 * Lets two agents and a person change the same three files at random, then undoes the changes one
 * by one until none is left. While the turns run, a map keeps the writer of each new line; in the
 * undo loop it tells whose lines may vanish. Agents write either through the tools of their
 * placement or straight to disk with a report of the change. Texts are handled with plain line
 * feeds throughout, and the file with Windows line ends is converted on its way in and out.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { FileSystemProvider, TurnKey, TurnPlacement } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { RevisionRow } from '../contract/history.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

interface Agent {
  readonly key: TurnKey;
  readonly isOutside: boolean;
  readonly placement: TurnPlacement<FileSystemProvider>;
}

const contextLines = 3; // around a change that another maker's agent tells

// A plain model: each line is written once, and has one writer.
test.each(trialSeeds(3, 40))(
  'of two agents and a person in the same files, each undo takes back one’s own lines alone (seed %i)',
  async (seed) => {
    const random = createRandom(seed * 7919 + 1);
    const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    const start = Array.from({ length: 12 }, (_, line) => `start${line};\n`).join('');
    const project = await openWorkedProject(undefined, {
      'plate.scad': start,
      'lid.scad': start.replaceAll('\n', '\r\n'), // as Git for Windows writes it
      '.gitattributes': '* text=auto\n',
      '.qiv/chats/0/events.jsonl': '',
      '.qiv/chats/1/events.jsonl': '',
    });
    const paths = ['plate.scad', 'lid.scad', 'new.scad'];
    const { revisions, folder, git } = project;
    const isThere = (path: string) => existsSync(join(folder, path));
    // A missing file reads as empty, and line ends are made plain, so that the splitting and
    // comparing below needn't know of the two forms.
    const read = (path: string) =>
      isThere(path) ? project.read(path).replaceAll('\r\n', '\n') : '';
    const formed = (path: string, text: string) =>
      path === 'lid.scad' ? text.replaceAll('\n', '\r\n') : text;
    const write = (path: string, text: string) => project.write(path, formed(path, text));
    await project.save();
    const port = revisions.turns.placement<FileSystemProvider>({
      open: ({ root, view }) => view.over(new NodeFsProvider(root)),
      leave: () => undefined,
    });

    const story: string[] = [];
    const writers = new Map<string, string>();
    // Works out a change without writing it: the new text, and the excerpt that an outside agent
    // reports. With 12 lines, replacing the one at 5 gives "from" 2 and "to" 9: seven lines
    // before, and seven after with the new one in the middle. Near an end of the file the excerpt
    // is shorter.
    const change = (path: string, writer: string) => {
      const line = `x${writers.size};`;
      writers.set(line, writer);
      const lines = read(path).match(/.*\n/g) ?? [];
      const at = random(lines.length + 1);
      // One in four changes replaces a line; at the end of the file there is none, so the line is
      // added.
      const end = random(4) === 0 ? Math.min(at + 1, lines.length) : at;
      story.push(`${writer}: ${line} in ${path} for ${lines.slice(at, end).join('')}`);
      const [from, to] = [Math.max(0, at - contextLines), end + contextLines];
      // Null tells that the file didn't exist, which an empty text wouldn't.
      const before = isThere(path) ? lines.slice(from, to).join('') : null;
      const after = [...lines.slice(from, at), `${line}\n`, ...lines.slice(end, to)].join('');
      return {
        text: lines.toSpliced(at, end - at, `${line}\n`).join(''),
        told: { path, before, after },
      };
    };
    const type = (path: string) => {
      // A file that an agent has just made is saved whole with what the person types in it.
      if (git('ls-files', '--with-tree=HEAD', '--', path) === '') return;
      const before = read(path);
      const { text } = change(path, 'person');
      write(path, text);
      if (agents.size > 0) revisions.noteTyped({ path, before, after: text });
    };
    const agents = new Map<number, Agent>();
    const begin = async (chat: number, turn: number) => {
      const key = { chatId: `${chat}`, turnId: `${turn}`, runId: `${turn}`, attempt: 1 };
      const isOutside = random(2) === 0;
      const request = `Turn ${turn}`;
      const answer = await port.admit({ requestId: 'a', key, request, isOutside });
      if (answer.status === 'refused') throw new Error(answer.message);
      const { placement } = answer as unknown as Agent;
      agents.set(chat, { key, isOutside, placement });
      story.push(`begins ${turn} ${isOutside ? 'outside' : ''}`);
    };
    // An agent with tools just writes, with the file's own line ends. An outside one writes to
    // disk first and then tells the path with the excerpt, in plain line feeds.
    const work = async ({ key, isOutside, placement }: Agent) => {
      const path = oneOf(paths);
      const { text, told } = change(path, `Turn ${key.turnId}`);
      if (!isOutside) {
        return placement.tools.writeFile(path, new TextEncoder().encode(formed(path, text)));
      }
      write(path, text);
      await placement.noteChanges!([path], [told]);
    };
    // Ending a turn must leave the files as they are, so their texts are compared from before the
    // completion to after the acknowledgement.
    const settle = async (chat: number) => {
      const { key } = agents.get(chat)!;
      const before = paths.map(read);
      const completed = await port.complete({ requestId: 'c', key, cut: true });
      expect(completed).toMatchObject({ status: 'applied' });
      await port.acknowledge({ requestId: 'd', key });
      agents.delete(chat);
      story.push(`ended ${key.turnId}`);
      expect(paths.map(read), story.join('\n')).toEqual(before);
    };

    for (let step = 0; step < 30; step += 1) {
      const [chat, what] = [random(2), random(20)];
      const agent = agents.get(chat);
      // Draws 0 to 3 type and 4 saves. The others begin a turn where the chat has none; otherwise
      // 5 to 17 work and 18 or 19 settle.
      if (what < 4) type(oneOf(paths));
      else if (what === 4) await revisions.save();
      else if (!agent) await begin(chat, step);
      else if (what < 18) await work(agent);
      else await settle(chat);
    }
    for (const chat of agents.keys()) await settle(chat);
    await eventually(async () =>
      expect(await revisions.save()).toEqual({ status: 'nothingToSave' }),
    );

    // The path goes before each line because the files share their start lines: "start0;" in two
    // files must count as two.
    const linesNow = () =>
      paths.flatMap(
        (path) =>
          read(path)
            .match(/.+/g)
            ?.map((line) => `${path} ${line}`) ?? [],
      );
    const written = linesNow().length;
    for (;;) {
      const before = linesNow();
      // Asked before the undo, since afterwards the last change is another one and its summary
      // would name the wrong writer.
      const row = (await project.ask({ type: 'lastChange' })) as RevisionRow | undefined;
      if (!row) break;
      expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
      const undone = row.summary.startsWith('Turn') ? row.summary : 'person';
      story.push(`undone: ${undone}`);
      const after = linesNow();
      // An undo may bring lines back, but none of them twice into the same file.
      expect(new Set(after).size, story.join('\n')).toBe(after.length);
      const lost = before.filter((line) => !after.includes(line));
      const othersLost = lost.filter((line) => {
        // "lid.scad x7;" gives "x7;". Start lines have no writer in the map, so losing one isn't
        // held against the undo.
        const writer = writers.get(line.split(' ')[1]!);
        return writer !== undefined && writer !== undone;
      });
      expect(othersLost, story.join('\n')).toEqual([]);
    }
    // Had there been nothing to undo, the loop would have ended at once with the count unchanged,
    // and this would fail.
    expect(linesNow().length, story.join('\n')).toBeLessThan(written);
  },
);

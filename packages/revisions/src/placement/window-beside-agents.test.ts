/*
 * Plays a random story of window actions, agent turns, saves and outside edits in a real
 * repository, then compares the git log with a model of who wrote what. Helpers change the files
 * and enter the expected writer in one map under a line's text, a picture's path, or a deleted
 * path with a leading minus. The log is read back into a second map with the same keys, and the
 * two must agree. The folder and the host are replaced midway, so helpers read both variables anew
 * at each call. The collected story is the message of the main checks.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { BatchEntry, FileSystemProvider, TurnKey, TurnPlacement } from '@zorlen/types';
import { expect, test } from 'vitest';
import { createRepository, gitIn, projectFolder } from '../fixtures/git-folder.ts';
import { openHistoryWithPage } from '../fixtures/open-history.ts';

interface Agent {
  readonly key: TurnKey;
  readonly isOutside: boolean;
  readonly placement: TurnPlacement<FileSystemProvider>;
}

async function openHost(folder: string) {
  const { revisions, page } = await openHistoryWithPage(folder);
  const port = revisions.turns.placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  return { revisions, page, port };
}

// A plain model: each line and each picture has one writer, and each file that is gone somebody who deleted it. Agents work in
// folders of their own, the person in all of them.
test.each(trialSeeds(6, 40))(
  'whatever the person does with files in the window is theirs, and the rest each agent’s (seed %i)',
  async (seed) => {
    // All choices come from this one generator, so a seed replays the same choices as long as the
    // order of the draws stays the same.
    const random = createRandom(seed * 7919 + 1);
    // An empty list gives undefined in spite of the type, which is why callers check for it where
    // files may have run out.
    const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    let { folder } = createRepository();
    const read = (path: string) => readFileSync(join(folder, path), 'utf8');
    const write = (path: string, data: string | Uint8Array) => {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), data);
    };
    // Gives paths relative to the folder, as git names them; the extra 1 cuts the separator. A
    // home that doesn't exist counts as empty.
    const filesIn = (where: string) =>
      existsSync(join(folder, where))
        ? readdirSync(join(folder, where), { recursive: true, withFileTypes: true })
            .filter((entry) => entry.isFile())
            .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
        : [];
    const homes = ['home0', 'home1', 'home2'];
    const all = () => [...homes, 'mine'].flatMap(filesIn);
    for (const [chat, home] of homes.entries()) {
      write(`.qiv/chats/${chat}/events.jsonl`, '');
      for (const name of ['a', 'b', 'c']) {
        write(
          `${home}/${name}.scad`,
          Array.from({ length: 6 }, (_, n) => `${home}${name}${n};\n`).join(''),
        );
      }
    }
    write('.gitignore', '/.qiv/chats\n');
    gitIn(folder)('add', '.');
    gitIn(folder)('commit', '--quiet', '--message=Start');

    let host = await openHost(folder);
    const agents = new Map<number, Agent>();
    const story: string[] = [];
    const writers = new Map<string, string>();
    let count = 0;
    // The shared counter makes the line unique in the whole story, so its text alone identifies it
    // in the log. The key has no line break, as lines are compared after splitting.
    const newLine = (writer: string) => {
      count += 1;
      writers.set(`x${count};`, writer);
      return `x${count};\n`;
    };
    // The place is drawn from 0 to the number of lines, both ends included, so a line may also
    // come first or last. Empty text has no match and becomes just the new line.
    const withLine = (text: string, writer: string) => {
      const lines = text.match(/.*\n/g) ?? [];
      return lines.toSpliced(random(lines.length + 1), 0, newLine(writer)).join('');
    };
    const apply = async (entry: BatchEntry) => {
      const [receipt] = await host.page.applyBatch([entry]);
      expect(receipt).toMatchObject({ outcome: 'applied' });
    };
    const newName = () => `${oneOf([...homes, 'mine'])}/n${(count += 1)}`;
    const texts = () => all().filter((path) => !path.endsWith('.png'));
    const window = {
      async type() {
        const path = oneOf(texts());
        if (path === undefined) return;
        const before = read(path);
        // A file that an agent has just made is saved whole with what the person types in it.
        const isNew = gitIn(folder)('ls-files', '--with-tree=HEAD', '--', path) === '';
        // Such lines may rightly appear under the person's title, so they leave the model and are
        // no longer checked.
        if (isNew) for (const line of before.split('\n')) writers.delete(line);
        const data = new TextEncoder().encode(withLine(before, 'person'));
        const preconditions = [{ path, expected: new TextEncoder().encode(before) }];
        story.push(`types ${path}`);
        expect(await host.page.writeFileChecked({ path, data, preconditions })).toMatchObject({
          status: 'applied',
        });
      },
      async make() {
        const path = `${newName()}.scad`;
        story.push(`makes ${path}`);
        await host.page.mkdir(dirname(path), { recursive: true });
        const data = new TextEncoder().encode(newLine('person'));
        await apply({ op: 'write', path, data, create: true });
      },
      async importPicture() {
        const path = `${newName()}.png`;
        story.push(`imports ${path}`);
        writers.set(path, 'person');
        await host.page.mkdir(dirname(path), { recursive: true });
        // The counter in two bytes makes pictures differ: 300 gives 44 and 1. The zero byte makes
        // git treat the file as binary, so the log shows no lines of it.
        await host.page.writeFile(path, Uint8Array.from([0, 1, 2, count % 256, count >> 8]));
      },
      async move() {
        const from = oneOf(all());
        if (from === undefined) return;
        // What two agents have changed in one file is saved with the turn that ends first.
        const to = `${oneOf([dirname(from), 'mine'])}/m${(count += 1)}${extname(from)}`;
        story.push(`moves ${from} to ${to}`);
        await host.page.mkdir(dirname(to), { recursive: true });
        await apply({ op: 'move', from, to });
        // The log is read without renames, so a move shows as a deletion of the old path. Text
        // lines keep their first writer, but a picture is known by its path and needs a new entry.
        writers.set(`-${from}`, 'person');
        if (to.endsWith('.png')) writers.set(to, 'person');
      },
      async remove() {
        const path = oneOf(all());
        if (path === undefined) return;
        story.push(`deletes ${path}`);
        await apply({ op: 'delete', path, recursive: true });
        writers.set(`-${path}`, 'person');
      },
    };
    const begin = async (chat: number, turn: number) => {
      const key = { chatId: `${chat}`, turnId: `${turn}`, runId: `${turn}`, attempt: 1 };
      const isOutside = random(2) === 0;
      const request = `Turn ${turn}`;
      const answer = await host.port.admit({ requestId: 'a', key, request, isOutside });
      if (answer.status === 'refused') throw new Error(answer.message);
      const { placement } = answer as unknown as Agent;
      agents.set(chat, { key, isOutside, placement });
      story.push(`begins ${turn} ${isOutside ? 'outside' : ''} in home${chat}`);
    };
    const work = async (chat: number, { key, isOutside, placement }: Agent) => {
      const own = filesIn(homes[chat]!).filter((path) => !path.endsWith('.png'));
      const isNew = own.length === 0 || random(4) === 0;
      // The counter rises for the name and again for the line: from 19, the file is t20.scad and
      // its line x21. The story entry below must therefore follow withLine.
      const path = isNew ? `${homes[chat]}/t${(count += 1)}.scad` : oneOf(own);
      const text = withLine(isNew ? '' : read(path), `Turn ${key.turnId}`);
      story.push(`${key.turnId} writes ${path} x${count}`);
      // An outside agent writes straight to the disk, so the path is announced before the bytes
      // change. Other agents write with the tools of their placement.
      if (isOutside) {
        await placement.noteChanges!([path]);
        write(path, text);
      } else {
        mkdirSync(join(folder, homes[chat]!), { recursive: true });
        await placement.tools.writeFile(path, new TextEncoder().encode(text));
      }
    };
    const settle = async (chat: number) => {
      const { key } = agents.get(chat)!;
      // Ending a turn may record files but not alter them. Latin1 maps each byte to one character,
      // so pictures are compared exactly too.
      const before = all().map((path) => [path, readFileSync(join(folder, path), 'latin1')]);
      const completed = await host.port.complete({ requestId: 'c', key, cut: true });
      expect(completed, story.join('\n')).toMatchObject({ status: 'applied' });
      await host.port.acknowledge({ requestId: 'd', key });
      agents.delete(chat);
      story.push(`ended ${key.turnId}`);
      expect(all().map((path) => [path, readFileSync(join(folder, path), 'latin1')])).toEqual(
        before,
      );
    };
    const kill = async () => {
      await eventually(() => expect(existsSync(join(folder, '.git/qiv'))).toBe(true));
      const left = projectFolder();
      await host.revisions.save();
      // The copy is taken while the host is still open and turns are unfinished, so the next host
      // finds what a sudden stop would leave.
      cpSync(folder, left, { recursive: true });
      await host.revisions.close(); // in the folder that nobody looks at any more
      folder = left;
      host = await openHost(folder);
      story.push('killed');
      // Their placements belong to the old host, so these turns end before any further work.
      // Deleting the current key while iterating a Map skips no other.
      for (const chat of agents.keys()) await settle(chat);
    };

    /** In another editor and a terminal. Nobody can tell whose that is while agents work. */
    const writeOutside = () => {
      const path = 'notes.txt';
      write(path, `${existsSync(join(folder, path)) ? read(path) : ''}note ${(count += 1)}\n`);
      story.push(`${path} outside`);
      if (random(2) === 0) return;
      // Naming the path keeps the agents' and the person's other changes out of this commit.
      gitIn(folder)('add', path);
      gitIn(folder)('commit', '--quiet', '--message=By hand', '--', path);
    };

    for (let step = 0; step < 45; step += 1) {
      // With an agent in the drawn chat, 0 to 7 is a window action, 10 to 17 work and 18 or 19 the
      // end of the turn. Without one, numbers from 10 begin a turn, and so do lower ones than 8
      // when nobody works.
      const [chat, what] = [random(3), random(20)];
      const agent = agents.get(chat);
      if (step === 30) await kill();
      else if (what < 8 && agents.size > 0) await oneOf(Object.values(window))();
      else if (what === 8) {
        story.push('saves');
        await host.revisions.save();
      } else if (what === 9) writeOutside();
      else if (!agent) await begin(chat, step);
      else if (what < 18) await work(chat, agent);
      else await settle(chat);
    }
    for (const chat of agents.keys()) await settle(chat);
    await eventually(() => expect(gitIn(folder)('status', '--porcelain')).toBe(''));
    await host.revisions.close();

    const broughtBy = new Map<string, string>();
    let title = '';
    let file = '';
    // Oldest first, so that getOrInsert keeps the commit that first brought a line, even if a move
    // adds it again later.
    const log = gitIn(folder)('log', '--reverse', '-p', '--no-renames', '--format=by %s');
    for (const line of log.split('\n')) {
      // For example, "by Turn 12", a diff ending in " b/home0/t20.scad" and "+x21;" credit x21; to
      // Turn 12. Titles of other kinds count as the person's.
      if (line.startsWith('by ')) title = line.startsWith('by Turn') ? line.slice(3) : 'person';
      else if (line.startsWith('diff ')) file = line.slice(line.indexOf(' b/') + 3);
      else if (/^\+x\d/.test(line)) broughtBy.getOrInsert(line.slice(1), title);
      else if (line.startsWith('new file') && file.endsWith('.png'))
        broughtBy.getOrInsert(file, title);
      else if (line.startsWith('deleted file')) broughtBy.set(`-${file}`, title);
    }
    const astray = [...broughtBy].filter(
      ([what, by]) => writers.has(what) && writers.get(what) !== by,
    );
    expect(astray, story.join('\n')).toEqual([]);
    // What was never saved isn't there any more either.
    const kept = texts().map(read).join('');
    // Paths in the model never match a whole line of text, so this concerns written lines that are
    // still on disk but in no commit.
    const lost = [...writers.keys()].filter(
      (line) => kept.includes(`\n${line}\n`) && !broughtBy.has(line),
    );
    expect(lost, story.join('\n')).toEqual([]);
  },
);

/*
 * Plays random trials of three agents, a person and another editor on one Git folder, then judges
 * them by the log. A trial commits a start, opens a host on the folder and draws steps that admit
 * a turn, write, save or settle. Written lines carry a running number, so a line in the log leads
 * back to its writer. Partway, the folder is copied and a second host opened on the copy, which
 * has to settle turns that the first one admitted. The first test asks who committed the typed
 * lines, the second under which title a line came in.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { FileSystemProvider, TurnKey } from '@zorlen/types';
import { expect, test } from 'vitest';
import { createRepository, gitIn, projectFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

const paths = ['plate.scad', 'lid.scad', 'pin.scad'];

interface Agent {
  readonly key: TurnKey;
  readonly tools: FileSystemProvider;
  /** The texts that it has read last. */
  readonly known: Map<string, string>;
  /**
   * Stays true from one step to the next while the execution is held, so that the next command
   * doesn't hold it a second time.
   */
  isCommandRunning: boolean;
}

async function openHost(folder: string) {
  const revisions = await openHistory(folder);
  const port = revisions.turns.placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  return { revisions, port, executions: revisions.turns.executions };
}

// Each line is written once, and begins with who has written it: "w" the person in the window, "e" another editor, "a" the
// agents' tools and "c" their commands, which may write over what they haven't read.
test.each(trialSeeds(6, 40))(
  'with three agents at once and a kill, all is saved, and what the person types is theirs (seed %i)',
  async (seed) => {
    // One generator makes the choices of the whole trial, so a call added or taken out shifts what
    // every later step does for the same seed.
    const random = createRandom(seed * 7919 + 1);
    // The kill puts another folder here; read and write look the variable up at each call and so
    // follow it.
    let { folder } = createRepository();
    const read = (path: string) => readFileSync(join(folder, path), 'utf8');
    const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
    const start = Array.from({ length: 12 }, (_, line) => `start${line};\n`).join('');
    for (const path of paths) write(path, start);
    for (const chat of [0, 1, 2]) {
      mkdirSync(join(folder, `.qiv/chats/${chat}`), { recursive: true });
      write(`.qiv/chats/${chat}/events.jsonl`, '');
    }
    // Written before the first commit, so the chat logs stay out of it and out of the status that
    // has to be empty at the end.
    write('.gitignore', '/.qiv/chats\n');
    gitIn(folder)('add', '.');
    gitIn(folder)('commit', '--quiet', '--message=Start');

    let host = await openHost(folder);
    // Holds at most one turn for a chat, from its admission until it is settled. Its size also
    // decides whether typing counts as the window's.
    const agents = new Map<number, Agent>();
    const story: string[] = [];
    const typed: string[] = [];
    let lines = 0;
    // Puts a new line at a random place and returns the text without writing it. In one of five
    // cases an agent's line takes the place of the one there; at the very end there is nothing to
    // replace, so it is just added. With 12 lines, the place is from 0 to 12.
    const withLine = (text: string, who: string) => {
      // Lines keep their line break, so joining them gives the text back. An empty text has no
      // match, hence the empty list.
      const before = text.match(/.*\n/g) ?? [];
      const isPersons = who === 'w' || who === 'e'; // people take out no line here, so that all are to be found
      const replaced = !isPersons && random(5) === 0 ? 1 : 0;
      lines += 1;
      if (who === 'w') typed.push(`${who}${lines};`);
      return before.toSpliced(random(before.length + 1), replaced, `${who}${lines};\n`).join('');
    };
    const type = (path: string) => {
      const before = read(path);
      // Without a turn in progress the line is marked "e": it is neither noted to the host nor
      // looked for at the end.
      const after = withLine(before, agents.size > 0 ? 'w' : 'e');
      write(path, after);
      if (agents.size > 0) host.revisions.noteTyped({ path, before, after });
    };
    const begin = async (chat: number, turn: number) => {
      // The step serves as the turn's number. A step begins one turn at most, so no two turns of a
      // trial share a key.
      const key = { chatId: `${chat}`, turnId: `${turn}`, runId: `${turn}`, attempt: 1 };
      const isOutside = random(4) === 0;
      const answer = await host.port.admit({ requestId: 'a', key, isOutside });
      if (answer.status === 'refused') throw new Error(answer.message);
      const { tools } = (answer as unknown as { placement: { tools: FileSystemProvider } })
        .placement;
      agents.set(chat, { key, tools, known: new Map(), isCommandRunning: false });
    };
    // An agent whose copy is out of date does nothing here until a step that draws 7 to 9 reads
    // the file again. One that has read nothing yet starts from the file as it is.
    const useTool = async ({ tools, known }: Agent, path: string) => {
      const before = known.get(path) ?? read(path);
      if (read(path) !== before) return; // the tools write only over what the agent knows
      const after = withLine(before, 'a');
      await tools.writeFile(path, new TextEncoder().encode(after));
      known.set(path, after);
    };
    const runCommand = async (agent: Agent, path: string) => {
      const { key, known } = agent;
      if (!agent.isCommandRunning) await host.executions.hold({ key, executionId: 'x' });
      // Starts from the text last read even where the file has changed since, so lines that came
      // in between vanish from the file. Typed ones must still turn up in the log. What the agent
      // knows isn't updated, so its tools then find another text and hold back.
      if (random(3) > 0) write(path, withLine(known.get(path) ?? read(path), 'c'));
      agent.isCommandRunning = random(3) === 0;
      if (!agent.isCommandRunning) await host.executions.release({ key, executionId: 'x' });
    };
    // The release comes first, also for a turn that holds nothing at the time. After a kill, these
    // calls go to the new host, with a key that the old one admitted.
    const settle = async (key: TurnKey) => {
      await host.executions.release({ key, executionId: 'x' });
      expect(await host.port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
        status: 'applied',
      });
      await host.port.acknowledge({ requestId: 'd', key });
    };
    const kill = async () => {
      // A typed line that only the old host's memory has would be missing from the copy, so this
      // waits until each is in a commit or in the file of typed texts. The semicolon ends the
      // number: "w1;" isn't found in "w11;".
      await eventually(() => {
        const log = gitIn(folder)('log', '-p', '--format=');
        const kept = readFileSync(join(folder, '.git/qiv/typed.json'), 'utf8');
        for (const line of typed) expect(log + kept).toContain(line);
      });
      const left = projectFolder();
      // Copied while the old host is still open, so the copy has what a sudden end would leave.
      // Closing first could save more into it.
      cpSync(folder, left, { recursive: true });
      await host.revisions.close(); // in the folder that nobody looks at any more
      folder = left;
      host = await openHost(folder);
      // The turns stay in the map until the loop is over, so what is typed here still counts as
      // the window's and is noted to the new host.
      for (const { key } of agents.values()) {
        if (random(2) === 0) type(paths[random(3)]!);
        await settle(key);
      }
      agents.clear();
    };

    // Of the 20 draws, 0 to 4 type, 5 is the other editor and 6 saves. The rest need a turn in
    // that chat: a draw of 11 begins one if there is none, and otherwise uses a tool.
    for (let step = 0; step < 40; step += 1) {
      const [path, chat, what] = [paths[random(3)]!, random(3), random(20)];
      const agent = agents.get(chat);
      story.push(`${step}: ${what} ${path} by ${chat}, line ${lines + 1}`);
      // Where nothing was typed by step 25, there is no kill and the step goes on as any other.
      if (step === 25 && typed.length > 0) await kill();
      else if (what < 5) type(path);
      else if (what === 5) write(path, withLine(read(path), 'e'));
      else if (what === 6) await host.revisions.save();
      else if (!agent) await begin(chat, step);
      else if (what < 10) agent.known.set(path, read(path));
      else if (what < 13) await useTool(agent, path);
      else if (what < 18) await runCommand(agent, path);
      else {
        await settle(agent.key);
        agents.delete(chat);
      }
    }
    for (const { key } of agents.values()) await settle(key);
    await eventually(async () =>
      expect(await host.revisions.save()).toEqual({ status: 'nothingToSave' }),
    );
    await host.revisions.close();

    const git = gitIn(folder);
    expect(git('status', '--porcelain'), story.join('\n')).toBe('');
    const broughtBy = new Map<string, string>();
    let committer = '';
    // Goes from the oldest commit on and keeps the first committer, as a line can be added again
    // by a later commit.
    for (const line of git('log', '--reverse', '-p', '--format=by %cn').split('\n')) {
      if (line.startsWith('by ')) committer = line.slice(3);
      else if (line.startsWith('+w')) broughtBy.getOrInsert(line.slice(1), committer);
    }
    // A line that no commit brought counts as the agent's, so a lost line fails just as one with
    // the wrong committer.
    const astray = typed.filter((line) => (broughtBy.get(line) ?? 'Agent') === 'Agent');
    expect(astray, story.join('\n')).toEqual([]);
  },
);

// Here, each agent has files of its own, and the person changes the one of them that was saved before. Lines begin as above.
test.each(trialSeeds(2, 5, 9))(
  'with three agents in files of their own, each turn has the lines of its agent alone (seed %i)',
  async (seed) => {
    const random = createRandom(seed * 7919 + 1);
    let { folder } = createRepository();
    // Two of the three files of an agent don't exist at first; they read as empty until it writes
    // them.
    const read = (path: string) =>
      existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'utf8') : '';
    const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
    const log = (...format: string[]) => gitIn(folder)('log', '--reverse', '-p', ...format);
    const filesOf = (chat: number) => [`part${chat}.scad`, `new${chat}.scad`, `lib${chat}/a.scad`];
    for (const chat of [0, 1, 2]) {
      for (const made of [`.qiv/chats/${chat}`, `lib${chat}`]) {
        mkdirSync(join(folder, made), { recursive: true });
      }
      write(`.qiv/chats/${chat}/events.jsonl`, '');
      write(`part${chat}.scad`, 'start0;\nstart1;\nstart2;\n');
    }
    write('.gitignore', '/.qiv/chats\n');
    gitIn(folder)('add', '.');
    gitIn(folder)('commit', '--quiet', '--message=Start');

    let host = await openHost(folder);
    const agents = new Map<number, Pick<Agent, 'key' | 'tools'>>();
    const story: string[] = [];
    /** Who has written each line: the title of a turn, or the person. */
    const writers = new Map<string, string>();
    // Only ever adds a line, so that each one written can be expected in the log. The count of
    // writers numbers it: the third line of an agent is "a2;".
    const withLine = (path: string, who: string, writer: string) => {
      const line = `${who}${writers.size};`;
      writers.set(line, writer);
      story.push(`${line} ${path} ${writer}`);
      const lines = read(path).match(/.*\n/g) ?? [];
      return lines.toSpliced(random(lines.length + 1), 0, `${line}\n`).join('');
    };
    const begin = async (chat: number, turn: number) => {
      const key = { chatId: `${chat}`, turnId: `${turn}`, runId: `${turn}`, attempt: 1 };
      const answer = await host.port.admit({ requestId: 'a', key, request: `Turn ${turn}` });
      if (answer.status === 'refused') throw new Error(answer.message);
      const { tools } = (answer as unknown as { placement: { tools: FileSystemProvider } })
        .placement;
      agents.set(chat, { key, tools });
      story.push(`begins ${turn}`);
    };
    const settle = async (chat: number) => {
      const { key } = agents.get(chat)!;
      const completed = await host.port.complete({ requestId: 'c', key, cut: true });
      expect(completed).toMatchObject({ status: 'applied' });
      await host.port.acknowledge({ requestId: 'd', key });
      agents.delete(chat);
      story.push(`ended ${key.runId}`);
    };
    const kill = async () => {
      // The person's lines are written to disk here without a note to the host, so they are saved
      // before the copy is made.
      await host.revisions.save();
      const left = projectFolder();
      cpSync(folder, left, { recursive: true });
      await host.revisions.close(); // in the folder that nobody looks at any more
      folder = left;
      host = await openHost(folder);
      // Settling deletes the chat from the map during the loop, which a Map allows for the key
      // just visited.
      for (const chat of agents.keys()) await settle(chat);
    };

    for (let step = 0; step < 45; step += 1) {
      const [chat, what] = [random(3), random(20)];
      const path = filesOf(chat)[random(3)]!;
      const agent = agents.get(chat);
      if (step === 30) await kill();
      else if (what < 3) write(`part${chat}.scad`, withLine(`part${chat}.scad`, 'e', 'person'));
      else if (what === 3) await host.revisions.save();
      else if (!agent) await begin(chat, step);
      else if (what < 17) {
        const text = withLine(path, 'a', `Turn ${agent.key.runId}`);
        await agent.tools.writeFile(path, new TextEncoder().encode(text));
      } else await settle(chat);
    }
    for (const chat of agents.keys()) await settle(chat);
    // Nothing asks for a save here: the host has to bring the folder to a clean status by itself.
    await eventually(() => expect(gitIn(folder)('status', '--porcelain')).toBe(''));
    await host.revisions.close();

    const broughtBy = new Map<string, string>();
    let title = '';
    // "by Turn 12" gives "Turn 12", and any other subject counts as the person. The pattern passes
    // over the start lines and the file headers of the diff.
    for (const line of log('--format=by %s').split('\n')) {
      if (line.startsWith('by ')) title = line.startsWith('by Turn') ? line.slice(3) : 'person';
      else if (/^\+[ea]\d/.test(line)) broughtBy.getOrInsert(line.slice(1), title);
    }
    // Compares both ways: a line missing from the log fails, and so does one under another title.
    expect(Object.fromEntries(broughtBy), story.join('\n')).toEqual(Object.fromEntries(writers));
  },
);

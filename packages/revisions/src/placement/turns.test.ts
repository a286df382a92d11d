/*
 * Runs turns of agents on real Git repositories in temporary folders and checks which change ends
 * up in which commit. The usual path is createProject, then open, then admit, which places a turn;
 * files are then changed through the turn's tools, by a command or straight on the disk, and
 * complete saves the turn, after which acknowledge gives up its hold on the files. Settlement
 * facts gather in the background, so rowOf has to wait for them. A kill is imitated by closing the
 * history, or copying the folder, while a turn is still held, and opening it again.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { serializeParameterRecord } from '@zorlen/parameters';
import type { FileSystemProvider, SettlementFact, TurnKey } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { readHistory } from '../history/listings.ts';
import type { ProjectRevisions } from '../service/service.ts';
import type { RevocableView } from './revocable-view.ts';

const chatId = 'chat-1';
/**
 * Nine short lines, so that edits of 1, 5 and 9 lie apart from each other. What git prints is
 * compared without its last line end, which is why expected texts are trimmed.
 */
const lines = '1\n2\n3\n4\n5\n6\n7\n8\n9\n';
/**
 * The turn id is the same throughout, so tests tell turns apart by their run id. Attempt 2 of a
 * run is another key than attempt 1 and competes with it for the same files.
 */
const keyOf = (runId: string, attempt = 1): TurnKey => ({ chatId, turnId: 't', runId, attempt });

/** A project with a saved file, and a chat. */
function createProject() {
  // The chat needs its log, even an empty one, because retireLeasesWithoutChat takes a chat
  // without a log for deleted. The ignore rule keeps chats out of Git, so a test can write a
  // chat.json at any time without adding a commit or a line to the status.
  const { folder, git } = createRepository();
  mkdirSync(join(folder, '.qiv/chats', chatId), { recursive: true });
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  write(`.qiv/chats/${chatId}/events.jsonl`, '');
  write('.gitignore', '/.qiv/chats\n');
  write('part', '1');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  // The newest title comes first, so titles()[0] belongs to HEAD and titles()[n] to HEAD~n.
  return { folder, git, write, titles: () => git('log', '--format=%s').split('\n') };
}

/**
 * A long quiet time keeps the history from saving on its own before the step that a test is about.
 * Tests that wait for such a save leave it out.
 */
async function open(folder: string, quietMilliseconds?: number) {
  const revisions = await openHistory(folder, quietMilliseconds);
  return { revisions, ...placeTurns(revisions) };
}

/** The agent's tools are the files themselves. */
function placeTurns(revisions: ProjectRevisions) {
  // Kept by run id for the tests that call during themselves, as a tool does that writes model
  // values without going through the wrapped file provider.
  const views = new Map<string, Pick<RevocableView, 'during'>>();
  // Asking for a placement aborts the session of the one before. A second call of placeTurns on
  // the same revisions therefore fences off the first port, which one of the tests below relies
  // on.
  const port = revisions.turns.placement<FileSystemProvider>({
    open({ key, root, view }) {
      views.set(key.runId, view);
      return view.over(new NodeFsProvider(root));
    },
    leave: () => undefined,
  });
  // Filled by a loop that nobody awaits. It has to be ended by the abort when the test finishes,
  // since the stream of settlements has no end of its own while the history is open.
  const facts: SettlementFact[] = [];
  const left = new AbortController();
  onTestFinished(() => left.abort());
  void (async () => {
    for await (const fact of port.settlements({ signal: left.signal })) facts.push(fact);
  })();
  const admit = async (key: TurnKey, more: object = {}) => {
    // Only the first of these two lines is expected as the title of the commit, "Make it thicker".
    // A test that passes its own request in more replaces both.
    const request = 'Make it thicker\nplease';
    const answer = await port.admit({ requestId: 'a', key, request, ...more });
    // A refusal becomes an exception here, so tests that expect one call port.admit directly and
    // look at its code.
    if (answer.status === 'refused') throw new Error(answer.message);
    return answer.placement;
  };
  /** What a command of the agent does. */
  const command = async (key: TurnKey, run: () => void | Promise<void>) => {
    // What run writes goes straight to the disk, past the view, so the hold is all that tells of
    // the agent being at work. While it lasts, complete is refused with EXECUTION_HELD. The
    // execution id is fixed, so a turn can have one such command at a time.
    const { hold, release } = revisions.turns.executions;
    expect(await hold({ key, executionId: 'x' })).toEqual({ status: 'applied' });
    await run();
    expect(await release({ key, executionId: 'x' })).toEqual({ status: 'applied' });
  };
  const rowOf = async (key: TurnKey) =>
    eventually(() => {
      // Takes the first settled fact of the run, whatever its attempt. As long as there is none,
      // the expectation below throws and eventually tries again, which is also why the cast to a
      // found fact holds on return.
      const fact = facts.find(
        (one) => one.kind === 'settled' && one.key.runId === key.runId,
      ) as Extract<SettlementFact, { readonly kind: 'settled' }>;
      expect(fact).toBeDefined();
      return fact.row;
    });
  return { port, facts, admit, command, rowOf, views };
}

test('a turn becomes one revision titled by its request, and what stood there before another', async () => {
  const { folder, git, write, titles } = createProject();
  const { revisions, port, facts, admit, command, rowOf } = await open(folder, 3000); // the turn saves first
  const key = keyOf('r1');
  // Written before the turn is admitted, so admit has to save it in a commit of its own. That
  // commit is then HEAD and the base revision of the turn, which keeps the file out of the turn's
  // changed paths.
  write('mine', 'by hand');
  const placement = await admit(key);
  expect(placement).toMatchObject({ checkoutId: 'live', branch: 'main', mode: 'direct' });
  expect(titles()[0]).toBe('Saved before the agent’s changes');
  expect(git('show', '--format=', '--name-only')).toBe('mine');
  expect(placement.baseRevisionId).toBe(git('rev-parse', 'HEAD'));

  await placement.tools.writeFile('part', '2');
  await command(key, () => write('from-a-command', '3'));
  await eventually(() => expect(facts.map(({ kind }) => kind)).toEqual(['changed']));
  // The files now differ from HEAD by what the agent has made, so an ordinary save must wait
  // instead of taking that for the person's work.
  expect(await revisions.save()).toEqual({ status: 'waiting' });
  // The same key under another request id is let in again rather than refused as already leased,
  // and it adds no commit.
  expect(await port.admit({ requestId: 'b', key })).toMatchObject({ status: 'applied' });

  expect(await port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
    status: 'applied',
  });
  // Completing revokes the view, and its tools are refused from then on. For writeFile that is a
  // rejected promise; only calls whose name ends in Stream throw at once.
  await expect(placement.tools.writeFile('part', 'late')).rejects.toThrow('This turn is over');
  expect(titles().slice(0, 2)).toEqual(['Make it thicker', 'Saved before the agent’s changes']);
  // The committer sets the two commits apart: the turn's is by Agent, while the one saved before
  // it keeps another name.
  expect(git('show', '-s', '--format=%cn')).toBe('Agent');
  expect(git('show', '-s', '--format=%cn', 'HEAD~1')).not.toBe('Agent');
  const row = await rowOf(key);
  expect(row).toMatchObject({
    type: 'turn.finalized',
    revisionId: git('rev-parse', 'HEAD'),
    changedPaths: ['from-a-command', 'part'],
    attempt: 1,
  });
  // A repeated completion is answered from what was settled and makes no second commit. That
  // answer lasts only until the turn is acknowledged.
  expect(await port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
    status: 'replayed',
  });

  // Acknowledging removes the lease file, and only then are the files free again. The next write
  // to mine is therefore saved without a turn, as the fourth commit after By hand, the one saved
  // before the agent and the turn itself.
  expect(await port.acknowledge({ requestId: 'd', key })).toMatchObject({ status: 'applied' });
  expect(await port.acknowledge({ requestId: 'd', key })).toMatchObject({ status: 'replayed' });
  expect(readdirSync(join(folder, '.git/qiv/leases'))).toEqual([]);
  write('mine', 'again');
  await eventually(() => expect(titles()).toHaveLength(4));
  await revisions.close();
});

// The part file is changed past the tools of the first agent, so it belongs to neither turn.
// Admitting the second turn saves it, and that commit has to remember the chat at work beside it.
// The history is closed and opened before the listing is read, so the link can't live in memory
// alone.
test('what changes while an agent works and another begins is found by its chat, also after a restart', async () => {
  const { folder, write, titles } = createProject();
  mkdirSync(join(folder, '.qiv/chats/chat-2'));
  write('.qiv/chats/chat-2/events.jsonl', '');
  write(`.qiv/chats/${chatId}/chat.json`, '{"title":"Wider part"}');
  const first = await open(folder);
  const [a, b] = [keyOf('a'), { ...keyOf('b'), chatId: 'chat-2' }];
  await first.admit(a);
  write('part', 'by another program');
  await first.admit(b);
  expect(titles()[0]).toBe('Saved before the agent’s changes');
  for (const key of [a, b]) await first.port.complete({ requestId: key.runId, key, cut: true });
  await first.revisions.close();

  const { revisions } = await open(folder);
  const rows = await revisions.runChats.addTo(await readHistory(revisions.port));
  const saved = rows.find(({ summary }) => summary === 'Saved before the agent’s changes');
  expect(saved).toMatchObject({ changed: { names: ['part'] }, besideChats: ['Wider part'] });
  // The last row is the oldest commit, By hand, made before any agent was there.
  expect(rows.at(-1)).not.toHaveProperty('besideChats');
  await revisions.close();
});

/**
 * An agent of another maker that writes straight to the disk and then names the files it has
 * changed.
 */
const telling = { isOutside: true, isTelling: true };

// Of each agent: whether it is another maker's, whether it then tells what it has changed, and whether it runs a command.
test.each([
  ['Qiv’s agents', {}, {}],
  ['Qiv’s agents, one with a command', { hasCommand: true }, {}],
  ['Qiv’s agent and another maker’s', {}, { isOutside: true }],
  ['another maker’s agent and Qiv’s with a command', { isOutside: true }, { hasCommand: true }],
  ['Qiv’s agent with a command and another maker’s', { hasCommand: true }, telling],
  ['two agents of other makers', telling, telling],
])('of %s at once, each turn has what its agent changed', async (_who, one, other) => {
  // Every pair runs twice in a fresh project: once to its end in one history, and once carried on
  // from a copy of the folder, as after a kill.
  for (const isKilled of [false, true]) {
    const { folder, write } = createProject();
    mkdirSync(join(folder, '.qiv/chats/chat-2'));
    write('.qiv/chats/chat-2/events.jsonl', '');
    const first = await open(folder);
    const begin = async (
      runId: string,
      { isTelling = false, isOutside = false, hasCommand = false },
    ) => {
      // Each run has its own chat and writes one file named after itself. The changed paths of a
      // turn must thus be exactly its run id, and a foreign file among them shows at once.
      const key = { ...keyOf(runId), chatId: runId === 'a' ? chatId : 'chat-2' };
      const { tools, noteChanges } = await first.admit(key, { isOutside });
      if (hasCommand) await first.command(key, () => undefined);
      // Qiv's own agent writes through its tools, where the view sees it. One from outside writes
      // to the disk, and unless it is a telling one nobody hears of it, so its changes have to be
      // found by other means.
      const change = async (text: string) => {
        if (!isOutside) return tools.writeFile(runId, text);
        write(runId, text);
        if (isTelling) await noteChanges!([runId]);
      };
      await change('first');
      return { key, change };
    };
    // The second agent begins only after the first has written, so its admission meets a changed
    // file that must not be saved as the person's.
    const agents = [await begin('a', one), await begin('b', other)];
    for (const { change } of agents) await change('second');

    let [host, left] = [first, folder];
    if (isKilled) {
      left = join(temporaryFolder(), 'project');
      // Copied before the close, so the copy holds what a kill at this moment would leave, with
      // nothing that closing might still write.
      cpSync(folder, left, { recursive: true });
      await first.revisions.close();
      host = await open(left);
    }
    // The turns end in the order they began after a kill and in reverse order otherwise, so
    // neither order may matter to who gets which file.
    for (const { key } of isKilled ? agents : agents.toReversed()) {
      await host.port.complete({ requestId: 'c', key, cut: true });
      expect(await host.rowOf(key)).toMatchObject({ changedPaths: [key.runId] });
      await host.port.acknowledge({ requestId: 'd', key });
    }
    const git = gitIn(left);
    // Three commits and no more: a fourth, titled as saved before the agent's changes, would mean
    // that the work of one agent was taken for the person's when the other began.
    expect(git('log', '--format=%s')).toBe('Make it thicker\nMake it thicker\nBy hand');
    expect(git('status', '--porcelain')).toBe('');
    await host.revisions.close();
  }
});

test('a file that an agent moves is saved with its turn alone, also where it tells only the new name', async () => {
  const { folder, write } = createProject();
  const { revisions, port, admit, rowOf } = await open(folder, 3000); // the turns save first
  const [a, b] = [keyOf('a'), keyOf('b')];
  const [first, second] = [await admit(a, telling), await admit(b, telling)];
  write('lid', 'new');
  await first.noteChanges!(['lid']);
  // The move is made on the disk, and the agent tells only of plate. That part is gone has to be
  // put down to the same agent, although it never named it.
  renameSync(join(folder, 'part'), join(folder, 'plate'));
  await second.noteChanges!(['plate']);
  // The turn of a ends first, while the removal of part is still unsaved. Its row must list lid
  // alone, and both names of the moved file must be left for b.
  for (const [key, changedPaths] of [
    [a, ['lid']],
    [b, ['part', 'plate']],
  ] as const) {
    await port.complete({ requestId: 'c', key, cut: true });
    expect(await rowOf(key)).toMatchObject({ changedPaths });
  }
  await revisions.close();
});

test('of agents that change the values of one model each, each turn has those of its own', async () => {
  const { folder, write, titles } = createProject();
  const { revisions, port, admit, rowOf, views } = await open(folder);
  const keys = [keyOf('a'), keyOf('b')];
  mkdirSync(join(folder, '.qiv/parameters'));
  for (const key of keys) await admit(key);
  // The view builds the same path from the model name: for a.ts, during announces
  // .qiv/parameters/a.ts.json as the one file that may change.
  const recordOf = ({ runId }: TurnKey) => `.qiv/parameters/${runId}.ts.json`;
  for (const key of keys) {
    // The write itself goes past the wrapped tools. Only the call of during links it to the run,
    // from the moment it begins to its end.
    await views.get(key.runId)!.during(async () => write(recordOf(key), '{}'), `${key.runId}.ts`);
  }
  for (const key of keys) {
    await port.complete({ requestId: 'c', key, cut: true });
    expect(await rowOf(key)).toMatchObject({ changedPaths: [recordOf(key)] });
  }
  // By hand and one commit for each turn. Another one would hold values that were put down to
  // nobody.
  expect(titles()).toHaveLength(3);
  await revisions.close();
});

test('of agents that change values of the same model, each turn has those that its own has changed', async () => {
  const { folder, git, write } = createProject();
  const { revisions, port, admit, views } = await open(folder);
  const path = '.qiv/parameters/part.ts.json';
  mkdirSync(join(folder, '.qiv/parameters'));
  // Shared by both agents, so every write stores all values so far: first wall, then wall and
  // height, then all three. The file never shows who set which; that has to follow from what each
  // single write changed.
  const values: Record<string, number> = {};
  for (const [runId, name] of [
    ['a', 'wall'],
    ['b', 'height'],
    ['a', 'corner'],
  ] as const) {
    // The second agent is admitted only when its turn comes, after the first has already written
    // wall. That value must stay with the first and not be saved as something found there.
    if (!views.has(runId)) await admit(keyOf(runId));
    const setValue = async () => {
      values[name] = 4;
      const groups = { default: { values } };
      const record = serializeParameterRecord({ activeGroup: 'default', groups });
      write(path, new TextDecoder().decode(record));
    };
    await views.get(runId)!.during(setValue, 'part.ts');
  }
  const valuesSaved = () => JSON.parse(git('show', `HEAD:${path}`)).groups.default.values;
  await port.complete({ requestId: 'c', key: keyOf('a'), cut: true });
  // The file on the disk holds height too at this point, but the turn that set it is still open,
  // so it must be missing from the commit.
  expect(valuesSaved()).toEqual({ wall: 4, corner: 4 });
  await port.complete({ requestId: 'd', key: keyOf('b'), cut: true });
  expect(valuesSaved()).toEqual(values);
  await revisions.close();
});

test('where two agents have put blocks that begin alike side by side, no turn has a half of one', async () => {
  const { folder, git } = createProject();
  const { revisions, port, admit } = await open(folder);
  // Both blocks have the same first and last line. A comparison by lines can therefore take the
  // added text for "lid(); } union() {" instead of a whole block, and leaving that out or in would
  // tear a block apart.
  const blockOf = (name: string) => `union() {\n  ${name}();\n}\n`;
  const [a, b] = [await admit(keyOf('a')), await admit(keyOf('b'))];
  await a.tools.writeFile('part', `1\n${blockOf('pin')}`);
  await b.tools.writeFile('part', `1\n${blockOf('lid')}${blockOf('pin')}`);
  // The agent that wrote last ends first, so its commit has to be made while the other one's block
  // still stands unsaved in the same file.
  for (const runId of ['b', 'a']) {
    await port.complete({ requestId: runId, key: keyOf(runId), cut: true });
    const saved = git('show', 'HEAD:part');
    expect(saved).toContain(blockOf('lid').trim());
    // As many opening as closing braces means that no half of a block was saved. Whether the pin
    // block is already there after the first turn is left open.
    expect(saved.split('{')).toHaveLength(saved.split('}').length);
  }
  await revisions.close();
});

interface SharedWork {
  /** Writes the whole file with a tool. */
  readonly put: (runId: 'a' | 'b', path: string, text: string) => Promise<void>;
  /** Edits the file by other means, and returns what tells of it. */
  readonly edit: (
    runId: 'a' | 'b',
    path: string,
    before: string | null,
    after: string,
  ) => () => Promise<void>;
  /**
   * These are the tools of agent a, so an unlink or rename through them counts as done by a.
   */
  readonly tools: FileSystemProvider;
}

// Each row names the file to look at, the agent whose turn ends first, and the text that HEAD must
// hold right after that, without its last line end.
test.each<
  [what: string, path: string, first: string, saved: string, work: (on: SharedWork) => unknown]
>([
  [
    'tells of two edits once both are made',
    'part',
    'b',
    '1\n2\n3\n4\n5\n6\n7\n8\nB',
    async ({ edit }) => {
      // Both edits stand in the file before either is told, so when the first telling arrives the
      // file already has A5 as well. The turn of b is saved first and must hold 1 and 5 as they
      // were, with only its own B at the end.
      const tellings = [edit('a', 'part', '1\n', 'A\n'), edit('a', 'part', '5\n', 'A5\n')];
      for (const tell of tellings) await tell();
      await edit('b', 'part', '9\n', 'B\n')();
    },
  ],
  [
    'writes its new file a second time',
    'new',
    'a',
    'one\ntwo',
    async ({ edit }) => {
      // With null as the text before, after is the whole file. The second telling thus replaces
      // early and late altogether, and b then changes two to B. The turn of a must still be saved
      // with two, although that line no longer stands on the disk.
      await edit('a', 'new', null, 'early\nlate\n')();
      await edit('a', 'new', null, 'one\ntwo\n')();
      await edit('b', 'new', 'two\n', 'B\n')();
    },
  ],
  [
    'makes a file anew',
    'part',
    'a',
    'one\ntwo',
    async ({ put, tools }) => {
      // The text of b is gone once a has deleted the file and written it anew. The turn of a is
      // then saved as one and two, with nothing left over from the nine lines or from b.
      await put('b', 'part', lines.replace('9', 'B'));
      await tools.unlink('part');
      await put('a', 'part', 'one\ntwo\n');
    },
  ],
  [
    'moves a file',
    'moved',
    'a',
    'A\n2\n3\n4\n5\n6\n7\n8\n9',
    async ({ put, tools }) => {
      // Here b writes under the new name, and a then writes a text that contains the B of the
      // other. Saved alone, the turn of a must still end in 9, so what a merely carried along
      // isn't put down to it.
      await tools.rename('part', 'moved');
      await put('b', 'moved', lines.replace('9', 'B'));
      await put('a', 'moved', lines.replace('9', 'B').replace('1', 'A'));
    },
  ],
])('where an agent %s, no turn has lines that never stood together', async (...row) => {
  const [, path, first, saved, work] = row;
  const { folder, git, write } = createProject();
  // Left uncommitted, so the nine lines are saved when the first agent is admitted and are the
  // common ground of both turns.
  write('part', lines);
  const { revisions, port, admit } = await open(folder, 3000); // the turns save first
  // True for the first two rows only, the ones that use edit: they need noteChanges and so agents
  // from outside. The other two work through tools.
  const isOutside = first === 'b' || path === 'new';
  const places = {
    a: await admit(keyOf('a'), { isOutside }),
    b: await admit(keyOf('b'), { isOutside }),
  };
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  await work({
    tools: places.a.tools,
    put: (runId, name, text) => places[runId].tools.writeFile(name, new TextEncoder().encode(text)),
    // Writes at once but tells only when the returned function is called, so a row can put other
    // edits between the two. The replacement takes the first match alone.
    edit(runId, name, before, after) {
      write(name, before === null ? after : read(name).replace(before, after));
      return () => places[runId].noteChanges!([name], [{ path: name, before, after }]);
    },
  });
  // The file as both agents have left it. Neither completion may touch it on the disk, and after
  // the second one HEAD must hold the very same text.
  const now = read(path);
  await port.complete({ requestId: 'c', key: keyOf(first), cut: true });
  expect(git('show', `HEAD:${path}`)).toBe(saved);
  await port.complete({ requestId: 'd', key: keyOf(first === 'a' ? 'b' : 'a'), cut: true });
  expect(`${git('show', `HEAD:${path}`)}\n`).toBe(now);
  expect(read(path)).toBe(now);
  await revisions.close();
});

test('no turn has a line twice where a person and commands write between the lines of two agents', async () => {
  const { folder, git, write } = createProject();
  // Makes one line of each word, so "1 2 3" becomes three lines. A whole state of the file then
  // fits in one row of the table below.
  const textOf = (line: string) => `${line.replaceAll(' ', '\n')}\n`;
  write('part', textOf('1 2 3 4 p0'));
  const { revisions, port, admit } = await open(folder, 3000); // the turns save first
  const places = {
    a: await admit(keyOf('a'), { isOutside: true }),
    b: await admit(keyOf('b'), { isOutside: true }),
  };
  let before = textOf('1 2 3 4 p0');
  // Each row is the whole file after one writer. The agents and the person tell of theirs, while
  // nobody tells of the command's lines u2 and u3. The fourth row also has a put a5 where u2
  // stood, so an untold line vanishes under a told change.
  for (const [writer, line] of [
    ['a', '1 2 3 a1 4 p0'],
    ['command', 'u3 1 2 3 u2 a1 4 p0'],
    ['b', 'u3 1 2 3 u2 a1 4 p0 b4'],
    ['a', 'u3 1 2 3 a5 a1 4 p0 b4'],
    ['person', 'u3 1 2 3 a5 a1 p6 4 p0 b4'],
  ] as const) {
    const after = textOf(line);
    write('part', after);
    if (writer === 'person') revisions.noteTyped({ path: 'part', before, after });
    else if (writer !== 'command') {
      await places[writer].noteChanges!(['part'], [{ path: 'part', before, after }]);
    }
    before = after;
  }
  await port.complete({ requestId: 'c', key: keyOf('a'), cut: true });
  const saved = git('show', 'HEAD:part').split('\n');
  // No line occurs twice in any of the states above, so a repeated line in the commit can only
  // come from putting the changes together wrongly. Which lines are there isn't checked.
  expect(saved).toEqual([...new Set(saved)]);
  await revisions.close();
});

test.each(['the person', 'another agent'])(
  'an agent changes two sizes and %s the first one again: it stands there once, also without the agent’s turn',
  async (who) => {
    const { folder, git, write } = createProject();
    write('part', 'wall = 2;\nlid = 1;\n');
    const { revisions, port, admit } = await open(folder);
    const [a, b] = [await admit(keyOf('a')), await admit(keyOf('b'))];
    // The file begins with wall 2 and lid 1. The agent sets 3 and 7, then the other writer changes
    // the wall alone, from 3 to 4. The text it leaves carries the agent's lid along without having
    // changed it.
    const [before, after] = ['wall = 3;\nlid = 7;\n', 'wall = 4;\nlid = 7;\n'];
    await a.tools.writeFile('part', before);
    if (who === 'the person') {
      write('part', after);
      revisions.noteTyped({ path: 'part', before, after });
      await revisions.save();
    } else {
      await b.tools.writeFile('part', after);
      await port.complete({ requestId: 'b', key: keyOf('b'), cut: true });
    }
    // What the other one did is saved alone: its wall of 4, but the lid still 1, since the 7
    // belongs to a turn that isn't done.
    expect(git('show', 'HEAD:part')).toBe('wall = 4;\nlid = 1;');
    await port.complete({ requestId: 'a', key: keyOf('a'), cut: true });
    // The agent's turn then adds its lid. Its wall of 3 has been overtaken and must neither come
    // back nor stand beside the 4.
    expect(git('show', 'HEAD:part')).toBe('wall = 4;\nlid = 7;');
    await revisions.close();
  },
);

test('a long file that two agents have changed is saved with all that one of them has left there', async () => {
  const { folder, git, write } = createProject();
  // Ninety thousand lines, of which many are alike, so finding what changed by comparing line by
  // line is costly and ambiguous.
  const long = lines.repeat(10_000);
  write('part', long);
  const { revisions, port, admit } = await open(folder);
  const [a, b] = [await admit(keyOf('a')), await admit(keyOf('b'))];
  const encoder = new TextEncoder();
  // Both agents put one line on top of the same long text. The second write replaces the B of the
  // first with an A, so the turn of a must be saved with A and without any trace of B.
  await b.tools.writeFile('part', encoder.encode(`B\n${long}`));
  await a.tools.writeFile('part', encoder.encode(`A\n${long}`));
  write('mine', 'by hand');
  await revisions.save(); // its bytes lie in the store from then on
  await port.complete({ requestId: 'c', key: keyOf('a'), cut: true });
  expect(`${git('show', 'HEAD:part')}\n`).toBe(`A\n${long}`);
  await revisions.close();
});

test('what an agent writes with other line ends than Git stores is saved with its turn', async () => {
  const { folder, write, titles } = createProject();
  // With this attribute Git stores the text with plain line feeds: 1\r\n3\r\n on the disk becomes
  // 1\n3\n in the commit. The bytes a tool writes are therefore never those of the stored file,
  // and a comparison must allow for that.
  write('.gitattributes', '* text=auto\n');
  write('part', '1\r\n2\r\n');
  const { revisions, port, admit } = await open(folder, 3000); // the turn saves first
  const { tools } = await admit(keyOf('a'));
  // The second write starts from the text that the first left unsaved, so line ends have to match
  // up between two tool writes as well as against the commit.
  for (const text of ['1\r\n3\r\n', '1\r\n4\r\n']) {
    await tools.writeFile('part', new TextEncoder().encode(text));
  }
  await port.complete({ requestId: 'c', key: keyOf('a'), cut: true });
  // A commit between the turn and what was saved before it would mean that the difference in line
  // ends was taken for somebody else's change.
  expect(titles()).toEqual(['Make it thicker', 'Saved before the agent’s changes', 'By hand']);
  await revisions.close();
});

test('what another program changes beside an agent is the person’s, also once a second agent begins', async () => {
  const { folder, git, write, titles } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const { revisions, port, admit } = await open(folder, 3000); // the turns save first
  const [a, b] = [keyOf('a'), keyOf('b')];
  const { tools } = await admit(a);
  // The tool changes the first line; after that the ninth line and the note are changed past the
  // tools. One file now holds work of both kinds, which the admission of b makes it necessary to
  // tell apart.
  await tools.writeFile('part', lines.replace('1', 'one'));
  write('part', lines.replace('1', 'one').replace('9', 'mine'));
  write('note', 'mine');
  await admit(b);
  for (const key of [a, b]) await port.complete({ requestId: 'c', key, cut: true });
  // The second turn changed nothing, so it leaves no commit: the newest is that of the first
  // agent, right on top of the person's.
  const [turn, beside, before] = titles();
  expect([turn, beside, before]).toEqual([
    'Make it thicker',
    'part',
    'Saved before the agent’s changes',
  ]);
  // The person's commit has the changed ninth line but still the old first one, because "one" came
  // from a tool of the agent.
  expect(git('show', 'HEAD~1:part')).toBe(lines.replace('9', 'mine').trimEnd());
  await revisions.close();
});

test.each<[what: string, typed: string, made: string, saved: string, undone: string]>([
  // What the person types into the file of nine lines, what the agent's command makes of it then, what was saved as the
  // person's before, and what an undo of the turn leaves.
  [
    'in a file that the agent had changed before',
    lines.replace('1', 'one').replace('9', 'mine'),
    lines.replace('1', 'one').replace('5', 'five'),
    lines.replace('9', 'mine'),
    lines.replace('9', 'mine'),
  ],
  [
    'in the agent’s own line',
    lines.replace('1', 'One'),
    lines,
    lines.replace('1', 'One'),
    lines.replace('1', 'One'),
  ],
])('what the person has typed %s is theirs', async (_what, typed, made, saved, undone) => {
  const { folder, git, write, titles } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const { revisions, port, admit, command, rowOf } = await open(folder);
  const key = keyOf('r1');
  const { tools } = await admit(key);
  await tools.writeFile('part', lines.replace('1', 'one'));
  write('part', typed);
  write('note', 'mine');
  // The command overwrites what was typed: in the first row the ninth line is back to 9
  // afterwards, in the second the whole file is as before. The typed text must have been saved by
  // then, which is checked as soon as the command is over.
  await command(key, () => write('part', made));
  expect(git('show', 'HEAD:part')).toBe(saved.trimEnd());
  // Written after the command has ended, without a tool and without a hold, so it is the person's.
  // It gets its own commit below that of the turn.
  write('late', 'mine too');
  await port.complete({ requestId: 'c', key, cut: true });
  expect(await rowOf(key)).toMatchObject({ changedPaths: ['part'] });
  expect(titles()).toEqual(['Make it thicker', 'late', 'note, part', 'Lines', 'By hand']);
  expect(git('status', '--porcelain')).toBe('');
  await port.acknowledge({ requestId: 'd', key });

  // Sends an undo and answers with the first toast that follows, whether it tells of success or of
  // a refusal. The subscription is made before the sending, so that a quick answer isn't missed.
  const undo = async () => {
    const toast = Promise.withResolvers<unknown>();
    const stop = revisions.frames.subscribe(({ value }) => {
      if ('type' in value && value.type.startsWith('toast.')) toast.resolve(value);
    });
    revisions.send({ type: 'restore', event: { type: 'undo' } });
    return toast.promise.finally(stop);
  };
  // Until the window knows that the agent is done, the undo is refused.
  await eventually(async () => expect(await undo()).toMatchObject({ type: 'toast.undone' }));
  // Only the turn is undone: the file goes back to the person's text and not to the nine lines,
  // and their later file stays.
  expect(readFileSync(join(folder, 'part'), 'utf8')).toBe(undone);
  expect(readFileSync(join(folder, 'late'), 'utf8')).toBe('mine too');
  await revisions.close();
});

test('what the person types while an agent only answers is no change of the agent', async () => {
  const { folder, write, titles } = createProject();
  const { revisions, port, admit, rowOf } = await open(folder);
  const key = keyOf('r1');
  await admit(key);
  write('part', 'mine');
  await revisions.save();
  revisions.noteTyped({ path: 'part', before: '1', after: 'mine' }); // the save was quicker
  await port.complete({ requestId: 'c', key, cut: true });
  // A turn without changes still ends as finalized, only with an empty list, and adds no commit.
  expect(await rowOf(key)).toMatchObject({ type: 'turn.finalized', changedPaths: [] });
  expect(titles()).toEqual(['part', 'By hand']);
  await port.acknowledge({ requestId: 'd', key });

  // Of another maker's agent, nobody hears when it writes.
  const outside = keyOf('r2');
  await admit(outside, { isOutside: true });
  write('part', 'of the agent');
  // The same write that was saved at once beside Qiv's own agent has to wait here, since it may be
  // the agent's. It ends up in the turn.
  expect(await revisions.save()).toEqual({ status: 'waiting' });
  await port.complete({ requestId: 'c', key: outside, cut: true });
  expect(titles()).toEqual(['Make it thicker', 'part', 'By hand']);
  await revisions.close();
});

test.each([
  ['an outside agent writes', true, lines.replace('1', 'one')],
  ['a command writes', false, lines.replace('1', 'one')],
  ['a command puts the file back', false, lines],
])('what the person types in the window while %s is theirs', async (_what, isOutside, made) => {
  const { folder, git, write, titles } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const { revisions, port, admit, command } = await open(folder);
  const key = keyOf('r1');
  await admit(key, { isOutside });
  await command(key, async () => {
    write('part', lines.replace('1', 'one'));
    const before = lines.replace('1', 'one');
    const typed = before.replace('9', 'mine');
    write('part', typed);
    revisions.noteTyped({ path: 'part', before, after: typed });
    write('part', made); // it has read the file before that
    await eventually(() => expect(titles()[0]).toBe('part')); // although it goes on
  });
  // The person's commit has their ninth line but not the agent's first one, although both stood in
  // the file when they typed.
  expect(git('show', 'HEAD:part')).toBe(lines.replace('9', 'mine').trimEnd());
  await port.complete({ requestId: 'c', key, cut: true });
  expect(titles()).toEqual(['Make it thicker', 'part', 'Lines', 'By hand']);
  // The turn holds what the agent left, without the typed line, because the agent did overwrite
  // it. The person's text remains in the commit below, also in the last row, where the turn brings
  // back the nine lines as they were.
  expect(git('show', 'HEAD:part')).toBe(made.trimEnd());
  expect(git('status', '--porcelain')).toBe('');
  await revisions.close();
});

test('what the person types while the same file is saved beside an agent is saved once', async () => {
  const { folder, git, write } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const { revisions, admit, command } = await open(folder);
  const key = keyOf('r1');
  await admit(key);
  const type = (before: string, after: string) => {
    write('part', after);
    revisions.noteTyped({ path: 'part', before, after });
  };
  // The second text puts its new line between 1 and the line typed before. Saving the two steps on
  // top of each other without care could leave "one" there twice.
  const [one, two] = [lines.replace('1', '1\none'), lines.replace('1', '1\ntwo\none')];
  const { updateRef } = revisions.port;
  // The person types again just as the branch is about to move to the first commit. By then that
  // commit's text is fixed, so the new line must be left for the next one. This happens once;
  // later moves go through unchanged.
  vi.spyOn(revisions.port, 'updateRef').mockImplementationOnce((move) => {
    type(one, two);
    return updateRef(move);
  });
  type(lines, one);
  await command(key, () => undefined);
  await revisions.save();
  // Two commits, each with exactly the text that stood there after one step of typing.
  expect(git('show', 'HEAD~:part')).toBe(one.trimEnd());
  expect(git('show', 'HEAD:part')).toBe(two.trimEnd());
  await revisions.close();
});

test.each([
  ['just after the files were looked at', 2],
  ['just before the files are looked at', 1],
])('what the person types %s stays apart from the agent’s', async (_what, typedAt) => {
  const { folder, git, write, titles } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const { revisions, port, admit, command } = await open(folder, 1_000_000); // no save but these looks at the files
  const key = keyOf('r1');
  await admit(key);
  await command(key, () => write('other', 'of the agent'));
  const typed = lines.replace('9', 'mine');
  const { indexMark } = revisions.port;
  let marks = 0; // one is read before the files, and the next one after them
  // The file changes at the first or the second mark, but the window reports it at the second in
  // both rows. In the second row the file is thus looked at with a change that nobody has told of
  // yet.
  vi.spyOn(revisions.port, 'indexMark').mockImplementation((place) => {
    marks += 1;
    if (marks === typedAt) write('part', typed);
    if (marks === 2) revisions.noteTyped({ path: 'part', before: lines, after: typed });
    return indexMark(place);
  });
  await port.complete({ requestId: 'c', key, cut: true });
  await port.acknowledge({ requestId: 'd', key });
  await revisions.save();
  const saved = titles(); // the files may be looked at again, so that the person’s change comes first
  expect(saved.toSorted()).toEqual(['By hand', 'Lines', 'Make it thicker', 'part']);
  // Titles are listed newest first, so the position is also the distance from HEAD: with the
  // person's part on top, the turn is at 1 and is read as HEAD~1.
  const agents = saved.indexOf('Make it thicker');
  // The turn must hold the command's file alone, wherever the person's commit lies in relation to
  // it.
  expect(git('show', '--format=', '--name-only', `HEAD~${agents}`)).toBe('other');
  expect(git('show', 'HEAD:part')).toBe(typed.trimEnd());
  await revisions.close();
});

test('a text that the person replaces while an agent works is kept, whoever has written it', async () => {
  const { folder, git, write } = createProject();
  const { revisions, port, admit, command } = await open(folder);
  const key = keyOf('r1');
  await admit(key);
  await command(key, async () => {
    write('part', 'of another program');
    write('other', 'of the agent');
    // With a command running, an ordinary save can't tell whose texts these are and waits. Asked
    // for the one path, it does save, so the text is in the history before the person writes over
    // it.
    expect(await revisions.save()).toEqual({ status: 'waiting' });
    expect(await revisions.save('save', 'part')).toMatchObject({ status: 'saved' });
    write('part', 'my text');
  });
  await port.complete({ requestId: 'c', key, cut: true });
  // Saving that one path must not have taken the agent's file along: it occurs in the turn's
  // commit and in no other.
  expect(git('log', '--format=%s', '--', 'other')).toBe('Make it thicker');
  expect(git('log', '-p', '--format=', '--', 'part')).toContain('+of another program');
  await revisions.close();
});

test('after its host was killed, a turn is saved once, with its title', async () => {
  const { folder, titles } = createProject();
  const first = await open(folder);
  const key = keyOf('r1');
  const { tools } = await first.admit(key);
  await tools.writeFile('part', '2');
  await first.revisions.close(); // leaves what the agent holds alone, as a kill does
  // Closing saves nothing of a turn that is still open, so the agent's text is on the disk but in
  // no commit.
  expect(titles()).toEqual(['By hand']);

  const second = await open(folder);
  // The new history finds the turn by what was kept on the disk and lists it as held, since the
  // one that held it is gone. It must be completed here before the files can be had by another.
  expect(await second.port.reconcile({ requestId: 'r' })).toMatchObject({
    held: [{ key, checkoutId: 'live' }],
  });
  // A second attempt of the same run isn't let in while the first still has its lease. Once that
  // one is acknowledged further below, the same key is admitted.
  const next = keyOf('r1', 2);
  expect(await second.port.admit({ requestId: 'a', key: next })).toMatchObject({
    code: 'TURN_ALREADY_LEASED',
  });
  await second.port.complete({ requestId: 'c', key, cut: true });
  expect(await second.rowOf(key)).toMatchObject({ type: 'turn.finalized' });
  expect(titles()).toEqual(['Make it thicker', 'By hand']);
  await second.revisions.close(); // before the chat has the settlement

  const third = await open(folder);
  await third.port.complete({ requestId: 'c', key, cut: true });
  // The settlement outlives the close because it wasn't acknowledged yet. The third history gives
  // the same row for it again, without another commit.
  expect(await third.rowOf(key)).toEqual(await second.rowOf(key));
  await third.port.acknowledge({ requestId: 'd', key });
  // After the acknowledgement nothing is kept of the turn, so the same request no longer counts as
  // a repetition.
  expect(await third.port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
    code: 'TURN_UNKNOWN',
  });
  expect(titles()).toEqual(['Make it thicker', 'By hand']);
  expect(await third.admit(next)).toMatchObject({ checkoutId: 'live' });
  await third.revisions.close();
});

test.each([
  ['goes on from there', lines.replace('1', 'one').replace('9', 'mine')],
  ['has overwritten it', lines.replace('1', 'one')],
  ['has put the file back', lines],
])('what the person typed just before a kill is theirs where the agent %s', async (_what, made) => {
  const { folder, git, write } = createProject();
  write('part', lines);
  git('commit', '--quiet', '--all', '--message=Lines');
  const first = await open(folder, 1_000_000);
  const key = keyOf('r1');
  await first.admit(key);
  // Held directly instead of through command, because the hold has to last beyond the copy: it is
  // released only in the second history, under the same id.
  await first.revisions.turns.executions.hold({ key, executionId: 'x' });
  // The typing is reported before the agent's text is written. In the last two rows the typed line
  // never reaches the disk in part itself, so the note of it is the only place it can be recovered
  // from.
  first.revisions.noteTyped({ path: 'part', before: lines, after: lines.replace('9', 'mine') });
  write('part', made);
  // The note is written in the background. Copying before it is there would leave nothing to
  // recover.
  await eventually(() =>
    expect(readFileSync(join(folder, '.git/qiv/typed.json'), 'utf8')).toContain('mine'),
  );
  const left = join(temporaryFolder(), 'project'); // as a kill would leave it now
  cpSync(folder, left, { recursive: true });
  await first.revisions.close();

  const second = await open(left);
  await second.revisions.turns.executions.release({ key, executionId: 'x' });
  await second.port.complete({ requestId: 'c', key, cut: true });
  await second.port.acknowledge({ requestId: 'd', key });
  await second.revisions.close();
  const there = gitIn(left);
  expect(there('log', '--format=%s')).toBe('Make it thicker\npart\nLines\nBy hand');
  expect(there('show', 'HEAD~:part')).toBe(lines.replace('9', 'mine').trimEnd());
  expect(there('show', 'HEAD:part')).toBe(made.trimEnd());
  // Once the typed text is committed its note must be gone, or the next start would take it up
  // again.
  expect(readFileSync(join(left, '.git/qiv/typed.json'), 'utf8').trim()).toBe('[]');
});

test('a second program hears when the one that holds files has ended, or has saved them', async () => {
  const { folder, write, titles } = createProject();
  const first = await open(folder);
  const settled = keyOf('r1');
  const left = keyOf('r2');
  await first.admit(settled);
  // Opened on the same folder while the first is still alive. The lease of r1 is in its sight, yet
  // it isn't listed as held, as its holder can still complete it.
  const second = await open(folder);
  const listed = () => second.port.reconcile({ requestId: 'r' });
  expect(await listed()).toMatchObject({ held: [] });
  await first.port.complete({ requestId: 'c', key: settled, cut: true });
  await first.port.acknowledge({ requestId: 'd', key: settled });
  await first.admit(left);
  expect(await listed()).toMatchObject({ held: [] });
  await first.revisions.close(); // leaves what the agent holds alone, as a kill does
  const held = { key: left, checkoutId: 'live' };
  // No call of the second history brings this about: it has to notice by itself that the holder
  // has ended, and tell its listeners which turn is now left over.
  await eventually(() => expect(second.facts).toContainEqual({ kind: 'leaseHeld', ...held }));
  expect(await listed()).toMatchObject({ held: [held] });
  await second.port.complete({ requestId: 'c', key: left, cut: true });
  await second.port.acknowledge({ requestId: 'd', key: left });
  write('part', '2');
  // This save shows that the files are free again for the second history, which never admitted a
  // turn itself.
  await eventually(() => expect(titles()).toEqual(['part', 'By hand']));
  await second.revisions.close();
});

test('a chat on another branch works in a folder of its own, and the person’s files stay', async () => {
  const { folder, git, write, titles } = createProject();
  writeFileSync(join(folder, '.gitattributes'), '*.txt text eol=crlf\n');
  write('lines.txt', 'a\nb\n');
  git('add', '.');
  git('commit', '--quiet', '--message=Lines');
  git('branch', 'wider/slot');
  const { revisions, port, admit, rowOf } = await open(folder);
  // The chat names its branch by a checkout id in chat.json, which is read when a turn is
  // admitted. Without that file the turn gets the project folder, as in the tests above.
  const checkoutId = await revisions.checkoutIdOf('wider/slot');
  write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId }));

  const key = keyOf('r1');
  const placement = await admit(key);
  expect(placement).toMatchObject({ checkoutId, branch: 'wider/slot', mode: 'candidate' });
  // Git stores these lines with plain line feeds, so the carriage returns show that the new folder
  // was filled according to the attributes and not with the bare stored bytes.
  expect(readFileSync(join(placement.root, 'lines.txt'), 'utf8')).toBe('a\r\nb\r\n');
  await placement.tools.writeFile('part', '2');
  // The person can look at the branch meanwhile, also by a switch, and stays where they are.
  expect(await revisions.openBranch('wider/slot')).toEqual({ root: placement.root });
  const events: unknown[] = [];
  revisions.frames.subscribe((frame) => events.push(frame.value));
  // While an agent has the branch, a switch to it only points the window at the agent's folder,
  // with the mode reroot. The project folder stays on main.
  await revisions.switchTo({ requestId: 'q', branch: 'wider/slot' });
  const looking = { type: 'switchResolved', mode: 'reroot', branch: 'wider/slot' };
  expect(events).toContainEqual(expect.objectContaining(looking));
  expect(revisions.status.line?.name).toBe('main');
  await port.complete({ requestId: 'c', key, cut: true });
  expect(await rowOf(key)).toMatchObject({ branch: 'wider/slot', changedPaths: ['part'] });
  // Written after the turn was saved but before its folder is given up. It must be committed to
  // the branch as a change of its own, since the folder is removed after the acknowledgement.
  writeFileSync(join(placement.root, 'late'), 'of a program that went on');
  await port.acknowledge({ requestId: 'd', key });

  await eventually(() => expect(existsSync(placement.root)).toBe(false));
  expect(git('log', '-2', '--format=%s', 'wider/slot')).toBe('late\nMake it thicker');
  expect(git('show', 'wider/slot:late')).toBe('of a program that went on');
  const { root } = await revisions.openBranch('wider/slot');
  expect(readFileSync(join(root, 'late'), 'utf8')).toBe('of a program that went on');
  // One line is the project folder itself: reading the branch again has brought back its files
  // without registering another worktree.
  expect(git('worktree', 'list').split('\n')).toHaveLength(1);
  expect(titles()).toEqual(['Lines', 'By hand']);
  expect(readFileSync(join(folder, 'part'), 'utf8')).toBe('1');

  const again = keyOf('r2');
  expect(await admit(again)).toMatchObject({ checkoutId, branch: 'wider/slot' });
  expect(await port.complete({ requestId: 'c', key: again, cut: true })).toMatchObject({
    status: 'applied',
  });
  await port.acknowledge({ requestId: 'd', key: again });
  await eventually(() => expect(existsSync(placement.root)).toBe(false));
  // Nobody works on the branch any more, so this time the switch is a real one and changes the
  // files of the project folder.
  await revisions.switchTo({ requestId: 's', branch: 'wider/slot' });
  await eventually(() => expect(git('branch', '--show-current')).toBe('wider/slot'));
  expect(readFileSync(join(folder, 'part'), 'utf8')).toBe('2');

  // An id that belongs to no branch is refused. Falling back to the project folder would let the
  // agent write to a branch its chat didn't choose.
  write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId: 'gone' }));
  expect(await port.admit({ requestId: 'a', key: keyOf('r3') })).toMatchObject({
    code: 'CHECKOUT_UNKNOWN',
  });
  await revisions.close();
});

/** The chat works on a branch, which has another text than the project folder. */
async function openWithBranch() {
  // The part file reads side on the branch and 1 on main, so its text tells which of the two the
  // project folder holds at a given moment.
  const project = createProject();
  const { folder, git, write } = project;
  git('switch', '--quiet', '--create', 'side');
  write('part', 'side');
  git('commit', '--quiet', '--all', '--message=Side');
  git('switch', '--quiet', 'main');
  const opened = await open(folder);
  const chooseBranch = async (branch: string) => {
    const checkoutId = await opened.revisions.checkoutIdOf(branch);
    write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId }));
  };
  return { ...project, ...opened, chooseBranch };
}

test('a switch to a branch on which an agent begins meanwhile is refused', async () => {
  const { folder, git, revisions, port, admit, chooseBranch } = await openWithBranch();
  await chooseBranch('side');
  const key = keyOf('r1');
  const { gitOperation } = revisions.port;
  let placed: ReturnType<typeof admit> | undefined;
  vi.spyOn(revisions.port, 'gitOperation').mockImplementation(async (root) => {
    // Once part reads side, the switch has replaced the files but is not through. The turn is
    // admitted at that point, and only once, since later calls find it already placed.
    const areReplaced = readFileSync(join(folder, 'part'), 'utf8') === 'side';
    if (areReplaced && !placed) await (placed = admit(key));
    return gitOperation(root);
  });
  await revisions.switchTo({ requestId: 'q', branch: 'side' });
  const error = 'An agent has begun to work on side. Wait until it is done, or stop it.';
  await eventually(() => expect(revisions.status.branchVerb).toMatchObject({ error }));
  // The refused switch must also put back the files it had replaced, so both the branch and the
  // text of part are those of main again.
  expect(git('branch', '--show-current')).toBe('main');
  expect(readFileSync(join(folder, 'part'), 'utf8')).toBe('1');

  await (await placed!).tools.writeFile('new', 'by the agent');
  await port.complete({ requestId: 'c', key, cut: true });
  await port.acknowledge({ requestId: 'd', key });
  expect(git('show', 'side:new')).toBe('by the agent');
  await revisions.close();
});

test('an agent works on the branch of its chat, also where the person leaves that just then', async () => {
  const { git, revisions, port, admit, chooseBranch } = await openWithBranch();
  await chooseBranch('main');
  const key = keyOf('r1');
  const { listWorktrees, setHead } = revisions.port;
  let looks = 0; // for the place of the turn, and for whether it is free
  let placed: ReturnType<typeof admit> | undefined;
  // The agent is admitted at the moment the switch is about to leave main. HEAD moves only after
  // the worktrees were listed twice, so the turn has already looked at a folder that still seemed
  // to be on main.
  vi.spyOn(revisions.port, 'setHead').mockImplementation(async (branch) => {
    vi.spyOn(revisions.port, 'listWorktrees').mockImplementation(async () => {
      const places = await listWorktrees();
      looks += 1;
      return places;
    });
    placed = admit(key);
    await eventually(() => expect(looks).toBeGreaterThan(1));
    return setHead(branch);
  });
  await revisions.switchTo({ requestId: 'q', branch: 'side' });
  await eventually(() => expect(git('branch', '--show-current')).toBe('side'));
  // The branch is still the one of the chat, but in a folder of its own, as the project folder has
  // gone on to side.
  expect(await placed).toMatchObject({ branch: 'main', mode: 'candidate' });
  await port.complete({ requestId: 'c', key, cut: true });
  await port.acknowledge({ requestId: 'd', key });
  await revisions.close();
});

test('an agent works on a branch of another device, and not on one that was deleted here', async () => {
  const { folder, git, write } = createProject();
  git('branch', 'other');
  const { revisions, port, admit } = await open(folder);
  const connect = { type: 'connect', kind: 'folder', url: temporaryFolder() } as const;
  revisions.send({ type: 'remote', event: connect });
  // From here on the other repository has the branch too, so it can be found there after the local
  // one is deleted.
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  const checkoutId = await revisions.checkoutIdOf('other');
  write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId }));
  git('branch', '--delete', '--force', 'other'); // as if this device had never had it

  const key = keyOf('r1');
  expect(await admit(key)).toMatchObject({ checkoutId, branch: 'other', mode: 'candidate' });
  await port.complete({ requestId: 'c', key, cut: true });
  await port.acknowledge({ requestId: 'd', key });
  await eventually(() => expect(git('worktree', 'list').split('\n')).toHaveLength(1));

  const discard = { type: 'discard', requestId: 'q', branch: 'other' } as const;
  // Unlike the plain Git command above, this discards the branch on purpose. The copy on the other
  // side must not bring it back, so the next turn is refused.
  revisions.send({ type: 'branch', event: discard });
  await eventually(() => expect(git('branch', '--list', 'other')).toBe(''));
  expect(await port.admit({ requestId: 'a', key: keyOf('r2') })).toMatchObject({
    code: 'CHECKOUT_UNKNOWN',
  });
  // Asking for the id again gives the same one as before and makes the branch usable, so the
  // admission that follows succeeds.
  expect(await revisions.checkoutIdOf('other')).toBe(checkoutId); // the person chooses it again
  expect(await admit(keyOf('r3'))).toMatchObject({ branch: 'other' });
  await revisions.close();
});

test.each([
  ['renamed', false, 'other'],
  ['moved with all around it', true, 'project'],
  ['moved so and renamed', true, 'other'],
])(
  'what an agent began on a branch is saved after its project was %s',
  async (_how, isAll, name) => {
    const { folder, git, write } = createProject();
    git('branch', 'other');
    const first = await open(folder);
    const checkoutId = await first.revisions.checkoutIdOf('other');
    write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId }));
    const key = keyOf('r1');
    const { tools } = await first.admit(key);
    await tools.writeFile('part', '2');
    await first.revisions.close(); // leaves what the agent holds alone, as a kill does

    // Either the project alone gets a new name or the folder around it moves too. In the second
    // row the name stays project, so the inner rename below changes nothing.
    const around = isAll ? join(temporaryFolder(), 'moved') : join(folder, '..');
    if (isAll) renameSync(join(folder, '..'), around);
    const moved = join(around, name);
    renameSync(join(around, 'project'), moved);
    const { revisions, port, admit, rowOf } = await open(moved);
    await port.complete({ requestId: 'c', key, cut: true });
    expect(await rowOf(key)).toMatchObject({ type: 'turn.finalized', changedPaths: ['part'] });
    await port.acknowledge({ requestId: 'd', key });
    // The git helper of createProject belongs to the old place, so a new one is made for the moved
    // folder.
    expect(gitIn(moved)('show', 'other:part')).toBe('2');
    expect(await admit(keyOf('r2'))).toMatchObject({ checkoutId, branch: 'other' });
    await revisions.close();
  },
);

test('a turn whose folder was deleted ends, and its branch gets a new one', async () => {
  const { folder, git, write } = createProject();
  git('branch', 'other');
  const { revisions, port, admit, rowOf } = await open(folder);
  const checkoutId = await revisions.checkoutIdOf('other');
  write(`.qiv/chats/${chatId}/chat.json`, JSON.stringify({ checkoutId }));
  const key = keyOf('r1');
  const { root } = await admit(key);
  // The turn is still held when its folder disappears. Completing it can't save anything, but it
  // must end, or the branch would stay taken.
  rmSync(root, { recursive: true });
  await port.complete({ requestId: 'c', key, cut: true });
  expect(await rowOf(key)).toMatchObject({
    type: 'turn.failed',
    reason: expect.stringContaining('was deleted'),
  });
  await port.acknowledge({ requestId: 'd', key });
  // The missing files must not be committed as deletions: the branch still has its one commit.
  expect(git('log', '--format=%s', 'other')).toBe('By hand');
  // The next turn gets a folder at the same path, filled again from the branch.
  expect(await admit(keyOf('r2'))).toMatchObject({ root });
  expect(readFileSync(join(root, 'part'), 'utf8')).toBe('1');
  rmSync(root, { recursive: true });
  await revisions.close();
});

test('a turn whose command still runs is not saved, and one that is dropped leaves its files', async () => {
  const { folder, write, titles } = createProject();
  const { revisions, port, admit, rowOf } = await open(folder);
  const key = keyOf('r1');
  await admit(key);
  const command = { key, executionId: 'x' };
  await revisions.turns.executions.hold(command);
  // The refusal leaves the turn open: once the command is released, the same request can be sent
  // again and goes through.
  expect(await port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
    code: 'CUT_FAILED',
    details: { cause: 'EXECUTION_HELD' },
  });
  await revisions.turns.executions.release(command);
  write('part', '2');
  // Without a cut the turn is given up instead of saved. It makes no commit and its row says
  // failed, but the changed file stays on the disk until the acknowledgement frees it for an
  // ordinary save.
  await port.complete({ requestId: 'c', key, cut: false });
  expect(await rowOf(key)).toMatchObject({ type: 'turn.failed', code: 'TURN_RELEASED' });
  expect(titles()).toEqual(['By hand']);
  await port.acknowledge({ requestId: 'd', key });
  await eventually(() => expect(titles()).toEqual(['part', 'By hand'])); // now they are the person's
  await revisions.close();
});

// The first id belongs to a chat that has no folder and so no log. The second is the chat that has
// one but is marked as purged. Either is enough for retireLeasesWithoutChat to give up the lease.
test.each(['deleted', chatId])('a run whose chat was deleted holds no files', async (id) => {
  const { folder, write, titles } = createProject();
  const first = await open(folder);
  const key = { ...keyOf('r1'), chatId: id };
  await first.admit(key);
  write('part', '2');
  await first.revisions.close();
  write(`.qiv/chats/${chatId}/chat.json`, '{"purged": true}'); // by another device, so its log is still here
  // The lease has outlived the close, so it is the next start that has to retire it. Only then is
  // part saved without a turn.
  expect(existsSync(join(folder, '.git/qiv/leases/r1.json'))).toBe(true);
  const second = await open(folder);
  await eventually(() => expect(titles()).toEqual(['part', 'By hand']));
  await second.revisions.close();
});

test('a newer session takes over, and the older one is refused', async () => {
  const { folder } = createProject();
  const { revisions, port, admit } = await open(folder);
  const key = keyOf('r1');
  await admit(key);
  // Placing turns a second time on the same revisions ends the first session. The newer port has
  // never admitted r1, yet it can complete it.
  const { port: newer, rowOf } = placeTurns(revisions);
  expect(await port.complete({ requestId: 'c', key, cut: true })).toMatchObject({
    code: 'SESSION_FENCED',
  });
  await newer.complete({ requestId: 'c', key, cut: true });
  expect(await rowOf(key)).toMatchObject({ type: 'turn.finalized', changedPaths: [] });
  await revisions.close();
});

test('a turn that is completed twice at once is saved once, and both are answered', async () => {
  const { folder, titles } = createProject();
  const { revisions, port, admit } = await open(folder);
  const key = keyOf('r1');
  await (await admit(key)).tools.writeFile('part', '2');
  const complete = () => port.complete({ requestId: 'c', key, cut: true });
  const first = Promise.withResolvers<void>();
  // Holds up the first completion while it closes the executions, so that the second one, begun
  // later, overtakes it and saves the turn. The first then finds the work done and has to answer
  // as a repetition instead of saving again.
  vi.spyOn(revisions.turns.executions, 'close').mockImplementationOnce(async () => {
    await first.promise;
    return 'closed';
  });
  const late = complete();
  expect(await complete()).toMatchObject({ status: 'applied' });
  first.resolve();
  expect(await late).toMatchObject({ status: 'replayed' });
  expect(titles()).toEqual(['Make it thicker', 'By hand']);
  await revisions.close();
});

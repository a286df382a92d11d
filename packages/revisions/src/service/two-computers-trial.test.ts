import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { canRun, createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { openTwoComputers, type Computer } from '../fixtures/two-computers.ts';

const seeds = trialSeeds(2, 61); // in the second one, both decide the same conflict

/** Each seed does other things, so more of them find more than longer ones. */
const rounds = 10;
const megabyte = 1024 * 1024;

const patienceMilliseconds = 300_000; // many programs are started, and a busy machine starts them slowly

/** The files of the project by their paths. */
function filesIn({ folder }: Computer): Map<string, Buffer> {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .filter((path) => !/^\.(?:git|qiv)\//.test(path));
  return new Map(paths.toSorted().map((path) => [path, readFileSync(join(folder, path))]));
}

/** Each line has one, by which it is known again wherever it ends up. */
const tokensIn = (text: Uint8Array | string) => String(text).match(/\bline-\d+\b/g) ?? [];

const textsOf = (files: ReadonlyMap<string, Buffer>) =>
  [...files].filter(([path]) => path.endsWith('.scad'));
const linesOf = (computer: Computer) =>
  textsOf(filesIn(computer)).flatMap(([, content]) => tokensIn(content));

/** People at both computers, and a log of what they did. */
function createHands(seed: number) {
  const random = createRandom(seed * 7919);
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)];
  const written = new Set<string>();
  const takenOut = new Set<string>();
  const scans: Buffer[] = [];
  /** Lines that were moved with their files. */
  const moved = new Set<string>();
  /** Lines that a return has brought back, maybe beside a copy under another name. */
  const returned = new Set<string>();
  const log: string[] = [];

  const line = () => {
    const token = `line-${written.size}`;
    written.add(token);
    return `${token}\n`;
  };
  const takeOut = (text: Uint8Array | string) => {
    for (const token of tokensIn(text)) takenOut.add(token);
  };
  /** Some programs write into a file, and others put a new one in its place. */
  const write = ({ folder }: Computer, path: string, content: string | Uint8Array) => {
    const target = join(folder, path);
    mkdirSync(dirname(target), { recursive: true });
    if (random(2) === 0) return writeFileSync(target, content);
    writeFileSync(join(folder, '.git/edit'), content);
    renameSync(join(folder, '.git/edit'), target);
  };

  const edit = (computer: Computer, path: string, content: Buffer) => {
    const lines = String(content).split(/(?<=\n)/);
    takeOut(lines.splice(random(lines.length + 1), random(2), line()).join(''));
    write(computer, path, lines.join(''));
  };
  const move = (computer: Computer, path: string) => {
    const content = filesIn(computer).get(path);
    if (!content) return;
    const target = join(computer.folder, `${pick(['', 'parts/', 'moved/'])}${random(10_000)}.scad`);
    mkdirSync(dirname(target), { recursive: true });
    for (const token of tokensIn(content)) moved.add(token);
    renameSync(join(computer.folder, path), target);
  };
  const scan = (computer: Computer) => {
    const content = Buffer.alloc(pick([3, 5, 6])! * megabyte, `scan ${scans.length} `);
    scans.push(content);
    write(computer, `scan-${random(2)}.step`, content);
  };
  const goBack = async (computer: Computer, isUndo: boolean) => {
    const { git } = computer;
    const [, ...earlier] = git('rev-list', '--first-parent', 'main').split('\n');
    await computer.goBack(isUndo ? undefined : pick(earlier));
    // What has just come from the other computer goes, too.
    const last = ['log', '-1', '--first-parent', '--extended-regexp', '--grep=^(Restored|Und)'];
    const revision = git(...last, '--format=%H', 'main');
    if (revision === '') return; // there was nothing to take back
    const linesAt = (id: string) => new Set(tokensIn(git('grep', '-h', 'line-', id)));
    const [before, after] = [linesAt(`${revision}~1`), linesAt(revision)];
    for (const token of before.difference(after)) takenOut.add(token);
    for (const token of after.difference(before)) returned.add(token);
  };

  return {
    random,
    pick,
    line,
    written,
    takenOut,
    scans,
    returned,
    log,
    moved,

    async act(computer: Computer): Promise<void> {
      const texts = textsOf(filesIn(computer));
      const [path = '', content = Buffer.of()] = pick(texts) ?? [];
      const kind = random(14);
      log.push(`${computer.name} does ${kind} with ${path}`);
      if (kind < 5 && path) edit(computer, path, content);
      else if (kind === 5) write(computer, `parts/${written.size}.scad`, line() + line() + line());
      else if (kind === 6 && texts.length > 2) {
        takeOut(content);
        rmSync(join(computer.folder, path));
      } else if (kind === 7 && path) move(computer, path);
      else if (kind < 10) scan(computer);
      else if (kind === 10) await computer.restart();
      else if (kind === 11) await computer.revisions.save();
      else await goBack(computer, kind === 12);
    },

    /** Decides the first conflict, if it is read already. */
    async decide({ name, revisions }: Computer): Promise<void> {
      const { revisionId, resolution } = revisions.status.conflicts[0]!;
      if (!resolution?.labels || resolution.busy || resolution.finishing) return;
      const { files } = await revisions.conflicts.readConflict(revisionId);
      for (const { path, ours = '', theirs = '' } of files) {
        const side = pick(['ours', 'theirs'] as const)!;
        const [kept, left] = side === 'ours' ? [ours, theirs] : [theirs, ours];
        const stays = new Set(tokensIn(kept));
        for (const token of tokensIn(left)) if (!stays.has(token)) takenOut.add(token);
        revisions.send({ type: 'resolution', revisionId, event: { type: 'choose', path, side } });
        log.push(`${name} decides for ${side} of ${path}`);
      }
      revisions.send({ type: 'resolution', revisionId, event: { type: 'finish' } });
    },
  };
}

/** Has both computers send, fetch and decide until nothing is left to do. */
async function settle(computers: readonly Computer[], hands: ReturnType<typeof createHands>) {
  const isDone = ({ revisions: { status } }: Computer) =>
    status.sync.state === 'backedUp' &&
    !status.largeFiles &&
    status.conflicts.length === 0 &&
    !status.dirty;
  const deadline = performance.now() + patienceMilliseconds / 2;
  for (;;) {
    const heads = new Set(computers.map(({ git }) => git('rev-parse', 'main')));
    if (heads.size === 1 && computers.every(isDone)) return;
    const statuses = computers.map(({ revisions: { status } }) => status);
    if (performance.now() > deadline) {
      expect.fail(`They don’t come to rest: ${JSON.stringify(statuses)}\n${hands.log.join('\n')}`);
    }
    for (const computer of computers) {
      const { sync, conflicts, dirty, largeFiles } = computer.revisions.status;
      if (conflicts.length > 0) await hands.decide(computer);
      else if (!/pending|checking/.test(sync.state)) computer.look();
      if (dirty) await computer.revisions.save();
      if (largeFiles?.state === 'failed') await computer.revisions.fetchLargeFiles();
    }
    await wait(100);
  }
}

test.runIf(canRun('git-lfs')).each(seeds)(
  'two computers with one backup lose nothing, and end with the same files (%i)',
  async (seed) => {
    const hands = createHands(seed);
    const { random, pick, line, log } = hands;
    const text = () => Array.from({ length: 6 }, line).join('');
    const files = { 'a.scad': text(), 'parts/b.scad': text(), 'parts/c.scad': text() };
    const { one, other, takesLargeFiles } = await openTwoComputers(files);
    const computers = [one, other];
    takesLargeFiles(seed % 2 === 0);
    for (let round = 0; round < rounds; round += 1) {
      await hands.act(pick(computers)!);
      if (random(3) === 0) pick(computers)!.look();
      await wait(random(4) * 100); // so that saves and transfers meet the next edits in other ways each time
    }
    takesLargeFiles(true);
    for (const { revisions } of computers) await revisions.save();
    await settle(computers, hands);

    const said = log.join('\n');
    const [here, there] = [filesIn(one), filesIn(other)];
    expect([...here.keys()], said).toEqual([...there.keys()]);
    const differing = [...here].filter(([path, content]) => !content.equals(there.get(path)!));
    expect(differing, said).toEqual([]);
    for (const { git } of computers) {
      expect(git('status', '--porcelain'), said).toBe('');
      expect(git('fsck', '--strict', '--no-dangling'), said).toBe('');
    }

    const lines = linesOf(one);
    const lost = hands.written.difference(new Set([...lines, ...hands.takenOut]));
    expect([...lost], said).toEqual([]);
    // A file that got two new names is there under both, and so is one that is replaced just while it is moved away.
    const mayBeTwice = hands.moved.union(hands.returned);
    const twice = lines.filter((token, index) => lines.indexOf(token) < index);
    expect([...new Set(twice).difference(mayBeTwice)], said).toEqual([]);
    const torn = [...here].filter(
      ([path, content]) =>
        path.endsWith('.step') && !hands.scans.some((scan) => scan.equals(content)),
    );
    expect(torn, said).toEqual([]);
  },
  patienceMilliseconds,
);

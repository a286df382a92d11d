// Several windows and another program at one file, in played time: each answer comes at a moment that a seed picks. Each line
// has a number of its own, which tells when one is lost or comes back though nobody wanted that.
import { createHash } from 'node:crypto';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { afterEach, expect, test, vi } from 'vitest';
import type { UnsavedText } from './crash-copy.ts';
import { TextFile, type TextStore } from './text-file.ts';

const STEPS = 25;
const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data).digest();
/**
 * Only digits with a line break count as a line, so null, undefined and the empty text all give an
 * empty list.
 */
const linesOf = (text: string | null | undefined) => text?.match(/\d+\n/g) ?? [];
const without = (lines: readonly string[], others: readonly string[]) =>
  lines.filter((line) => !others.includes(line));

/**
 * Time goes on only through pass. The timers of the pages and the delays of the store wait in one
 * map, so their order hangs on the seed and not on the speed of the machine.
 */
function playClock() {
  const due = new Map<number, { readonly at: number; readonly run: () => void }>();
  let now = 0;
  let count = 0;
  const after = (run: () => void, milliseconds = 0) => {
    due.set((count += 1), { at: now + milliseconds, run });
    return count;
  };
  vi.stubGlobal('setTimeout', after);
  vi.stubGlobal('clearTimeout', (id: number) => due.delete(id));
  // The real digest answers whenever it is ready, outside the played time. This one settles with
  // the other promises, so pass can't go past work that still waits for it.
  vi.spyOn(crypto.subtle, 'digest').mockImplementation(
    async (_, data) => new Uint8Array(sha256(data as Uint8Array)).buffer,
  );
  // Runs one timer at a time and lets promises settle before each choice, since they may set an
  // earlier one. With timers at 3, 40 and 400, pass(60) from 0 runs the first two and ends at 60.
  const pass = async (milliseconds: number) => {
    const end = now + milliseconds;
    for (;;) {
      await new Promise((resolve) => setImmediate(resolve)); // all that is ready goes on
      const [next] = [...due].toSorted(([, one], [, other]) => one.at - other.at);
      if (!next || next[1].at > end) break;
      due.delete(next[0]);
      now = next[1].at;
      next[1].run();
    }
    now = end;
  };
  return { after, pass };
}

async function play(seed: number): Promise<string[]> {
  const clock = playClock();
  const random = createRandom(seed * 7919);
  const chance = (percent: number) => random(100) < percent;
  // One limit for the whole run. With 400, an answer can take longer than the pause of 150
  // milliseconds before a save.
  const slowest = [3, 40, 400][random(3)]!;
  const problems: string[] = [];
  let count = 0;
  const newLine = () => `${(count += 1)}\n`;
  const edited = (text: string) => {
    const lines = [...linesOf(text)];
    const at = random(lines.length + 1);
    const takes = lines.length > 3 && chance(40);
    lines.splice(at, takes ? 1 : 0, ...(takes && chance(50) ? [] : [newLine()]));
    return lines.join('');
  };

  let disk: string | null = Array.from({ length: 6 }, newLine).join('');
  let otherBranch = disk;
  let isHalfWritten = false;
  let wasEmptied = false;
  // Only grows: it tells a new line from one that was on the disk before.
  const everSaved = new Set(linesOf(disk));
  const put = (text: string | null) => {
    disk = text;
    for (const line of linesOf(text)) everSaved.add(line);
    for (const window of windows) window.hear();
  };
  const windows: ReturnType<typeof openWindow>[] = [];
  for (let left = 1 + random(3); left > 0; left -= 1) windows.push(openWindow());

  // A window outlives its pages: its sets and its copy stay when a crash puts a new TextFile in
  // the place of the old one.
  function openWindow() {
    const typed = new Set<string>();
    const wanted = new Set<string>(); // lines that a write may put on the disk, though they were there before
    const givenUp = new Set<string>();
    let copy: UnsavedText | undefined;
    let page = 0;
    let read: () => Promise<void>;
    let file = open();

    function open(): TextFile {
      const own = (page += 1);
      // If the page has ended during the delay, the promise never settles. A write that hadn't
      // reached the disk then never does, and one that had stays unanswered.
      const answer = async () => {
        await new Promise<void>((resolve) => void clock.after(resolve, random(slowest)));
        if (own !== page) await new Promise(() => undefined); // nobody is there to hear it
      };
      const found = () => {
        if (disk === null) throw Object.assign(new Error('No such file'), { code: 'ENOENT' });
        return new TextEncoder().encode(disk);
      };
      const store: TextStore = {
        sizeOf: async () => answer().then(() => found().length),
        // The bytes are taken between two delays, so they may be out of date when the page gets
        // them.
        async read() {
          await answer();
          const bytes = found();
          await answer();
          return bytes;
        },
        async write({ data, preconditions: [expectation] }) {
          // From here to put nothing is awaited, so no other write comes between the check and the
          // replacement.
          await answer();
          const expected = (expectation as { expectedSha256?: string }).expectedSha256;
          const isExpected =
            expected === (disk === null ? undefined : sha256(disk).toString('hex'));
          if (!isExpected) return { status: 'conflict', conflicts: [] };
          const before = linesOf(disk);
          const text = new TextDecoder().decode(data as Uint8Array);
          const after = linesOf(text);
          // With 1, 2, 3 on the disk, a write of 1, 3 has lost 2, unless this window gave it up.
          // This must come before put, which adds every line of the text to everSaved.
          const back = without(after, before).filter((line) => everSaved.has(line));
          problems.push(
            ...without(before, [...after, ...givenUp]).map((line) => `lost ${line}`),
            ...without(back, [...wanted]).map((line) => `is back: ${line}`),
            ...(new Set(after).size < after.length ? ['has a line twice'] : []),
            ...(isHalfWritten ? ['replaced what was half written'] : []),
          );
          put(text);
          await answer();
          // The text is on the disk by now, so the page hears of a failure although its write has
          // worked.
          if (chance(5)) throw new Error('The connection has ended.');
          for (const line of after) wanted.delete(line);
          return { status: 'applied', content: data as Uint8Array };
        },
        keepSaved: answer,
        follow(_path, look) {
          read = look;
          void look();
          return () => undefined;
        },
        leftUnsaved: async () => answer().then(() => copy),
        async keepUnsaved(_path, unsaved) {
          // Set before the delay, so the copy counts even if the page ends meanwhile.
          copy = unsaved;
          await answer();
        },
      };
      return new TextFile('a', store);
    }

    return {
      typed,
      isDone: () => ['saved', 'closed'].includes(file.state.value.name),
      shows: () => (file.state.value.name === 'closed' ? null : file.text),
      // Looks up read only after the delay, so news from before a crash reaches the new page.
      hear: () => void clock.after(() => void read(), random(slowest)),
      type() {
        const { name } = file.state.value;
        if (name === 'loading' || name === 'closed') return;
        const { text: before } = file;
        const text = edited(before);
        for (const line of without(linesOf(text), linesOf(before))) {
          typed.add(line);
          wanted.add(line);
        }
        for (const line of without(linesOf(before), linesOf(text))) {
          givenUp.add(line);
          typed.delete(line);
        }
        file.edit(() => text);
      },
      // With 1, 8, 3 as the own text and 1, 3, 9 as theirs, choice 0 gives up 8, while choice 1
      // gives up 9 and wants 8 back on the disk. Choice 2 only turns the comparison on or off.
      decide(choice: number) {
        const { value: state } = file.state;
        if (state.name !== 'conflict') return;
        const mine = linesOf(file.text);
        const theirs = linesOf(state.theirs?.text);
        if (choice === 0) {
          for (const line of without(mine, theirs)) {
            givenUp.add(line);
            typed.delete(line);
          }
          file.takeTheirs();
        } else if (choice === 1) {
          for (const line of without(theirs, mine)) givenUp.add(line);
          for (const line of without(mine, theirs)) wanted.add(line);
          void file.keepMine();
        } else file.compare(!state.isCompared);
      },
      /** The page ends, and with it what was typed since the last copy. */
      crash() {
        for (const line of without([...typed], [...linesOf(copy?.text), ...everSaved]))
          typed.delete(line);
        file.close();
        file = open();
      },
      close: () => file.close(),
    };
  }

  function writeBeside(): void {
    if (disk === null || isHalfWritten) return;
    const before = disk;
    // 0 swaps the disk with the other branch, 1 edits in one go, 2 empties the file first and 3
    // deletes it first. Once a run has had its emptying, 2 deletes too.
    const way = random(4);
    if (way === 0) {
      put(otherBranch);
      otherBranch = before;
    } else if (way === 1) {
      put(edited(before));
    } else {
      const isEmptied = way === 2 && !wasEmptied; // twice within a second is taken for the end of its work
      wasEmptied ||= isEmptied;
      const text = edited(before);
      put(isEmptied ? '' : null);
      isHalfWritten = isEmptied;
      // Takes less than 100 milliseconds, well within the 500 that TextFile waits before it takes
      // a file for gone or empty.
      clock.after(() => {
        isHalfWritten = false;
        // A window may have written a deleted file again meanwhile; then its text stays.
        if (isEmptied || disk === null) put(text);
      }, random(100));
    }
  }

  for (let step = 0; step < STEPS; step += 1) {
    const window = windows[random(windows.length)]!;
    const hand = random(100);
    if (hand < 50) window.type();
    else if (hand < 75) writeBeside();
    else if (hand < 97) window.decide(random(3));
    else if (!isHalfWritten) window.crash(); // a new page can't know that there was more
    // Often no time passes at all, so that the next action meets saves and answers still under
    // way.
    await clock.pass(random(3) * [5, 60, 400][random(3)]!);
  }
  do {
    for (const window of windows) window.decide(random(2));
    // Longer than the pause, the retry and the wait for a replaced file together. The choice above
    // is never 2, which would leave a conflict open.
    await clock.pass(10_000);
  } while (!windows.every((window) => window.isDone()));
  for (const window of windows) {
    // Having been saved once is enough, as others may have removed the line since.
    const lost = without([...window.typed], [...everSaved]);
    if (lost.length > 0) problems.push(`never saved ${lost}`);
    if (window.shows() !== disk) problems.push('shows another text than the disk has');
    window.close();
  }
  return problems;
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('no line is lost or comes back, whoever is first', async () => {
  const failed: string[] = [];
  // One seed after the other, because each run replaces the same global timers.
  for (const seed of trialSeeds(82, 148, 418, 808, 1073)) {
    const problems = await play(seed);
    if (problems.length > 0) failed.push(`${seed}: ${problems.join()}`);
  }
  expect(failed).toEqual([]);
});

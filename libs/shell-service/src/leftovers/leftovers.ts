import { setTimeout as wait } from 'node:timers/promises';
import type { KnownBefore } from './known-before.ts';
import { findNewRepositories, type KnownRepositories } from './new-repositories.ts';
import { takeOutOfUse } from './take-out-of-use.ts';

export interface LeftoversOptions {
  readonly repositories: KnownRepositories;
  /** Which instructions for agents are new, and whom to tell. */
  readonly newInstructions: () => Promise<readonly string[]>;
  readonly noteInstructions: (names: readonly string[]) => Promise<void>;
  /** Called when the command goes on making what is taken out of use: somebody would look in time. */
  readonly endCommand: () => void;
}

const firstPause = 1000; // most commands have ended by then
const shortPause = 250;
/** How much longer than a look the pause after it takes: with many folders, a look takes a processor for seconds. */
const pausePerLook = 20;
const longPause = 10_000; // so long, what a command makes after many folders may stay in use
const leastPausePerLook = 4; // on a slow disk, a look may take half a minute
/** How often something is taken out of use before the command is ended. What it puts back ends it at once. */
const mostRounds = 5;

/** Looks at what a command makes that other programs obey: again and again as long as it runs, and once it has ended. */
export class Leftovers {
  readonly #options: LeftoversOptions;
  readonly #told = new Set<string>();
  readonly #disabled = new Set<string>();
  readonly #noted = new Set<string>();
  /** Whether the look before has found something. What Git itself lays out may look harmful for a moment. */
  #hasSuspicion = false;
  #rounds = 0;
  #isStubborn = false;
  readonly #stop = new AbortController();
  #watching: Promise<void> | undefined;
  #ended: Promise<string> | undefined;

  constructor(options: LeftoversOptions) {
    this.#options = options;
  }

  get known(): KnownBefore {
    return { repositories: this.#options.repositories };
  }

  /** To be called as the command begins. */
  watch(): void {
    this.#watching = this.#lookAgainAndAgain();
  }

  /** To be called once the command has ended. Answers what has to be said about it; later calls answer the same. */
  end(): Promise<string> {
    this.#ended ??= this.#lookAfterwards();
    return this.#ended;
  }

  async #lookAgainAndAgain(): Promise<void> {
    const { signal } = this.#stop;
    for (let pause = firstPause; ;) {
      await wait(unevenly(pause), undefined, { signal, ref: false }).catch(() => undefined);
      if (signal.aborted) return;
      const begun = performance.now();
      await this.#lookWhileRunning().catch(() => undefined); // the last look tells what is wrong
      pause = this.#hasSuspicion ? shortPause : pauseAfter(performance.now() - begun);
    }
  }

  async #lookWhileRunning(): Promise<void> {
    const { repositories, newInstructions, noteInstructions, endCommand } = this.#options;
    const fresh = (await newInstructions()).filter((name) => !this.#noted.has(name));
    if (fresh.length > 0) await noteInstructions(fresh);
    for (const name of fresh) this.#noted.add(name);

    const found = await findNewRepositories(repositories, 'at once');
    const wasSuspicious = this.#hasSuspicion;
    this.#hasSuspicion = found.length > 0;
    if (!wasSuspicious || !this.#hasSuspicion) return;
    this.#rounds += 1;
    const isPutBack = found.some((path) => this.#disabled.has(path));
    this.#isStubborn ||= isPutBack || this.#rounds > mostRounds;
    await this.#disable(found);
    if (this.#isStubborn) endCommand();
  }

  async #lookAfterwards(): Promise<string> {
    this.#stop.abort();
    await this.#watching;
    const { repositories, newInstructions, noteInstructions } = this.#options;
    const instructions = await newInstructions();
    if (instructions.length > 0) await noteInstructions(instructions);
    await this.#disable(await findNewRepositories(repositories, 'ever'));
    if (this.#told.size === 0) return '';
    const lines = [explanation, ...this.#told, ...(this.#isStubborn ? [endedFor] : [])];
    return `\n${lines.join('\n')}\n`;
  }

  async #disable(paths: readonly string[]): Promise<void> {
    for (const path of paths) {
      const told = await takeOutOfUse(path);
      if (told === undefined) continue;
      this.#disabled.add(path);
      this.#told.add(told);
    }
  }
}

function pauseAfter(look: number): number {
  const usual = Math.min(look * pausePerLook, longPause);
  return Math.max(firstPause, usual, look * leastPausePerLook);
}

/** A command that knew when the next look comes could hide what it makes for that moment. */
const unevenly = (pause: number): number => pause * (0.5 + Math.random());

const explanation =
  'Note of Qiv: Git would run programs because of these new files, so they are taken out of use. The person can rename them back:';

const endedFor = 'The command was ended, because it went on making them.';

// Git tells what objects consist of. Each start takes it longer than most answers, and a merge asks a dozen times, so one
// stays for a moment.

import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { stateAt } from './files.ts';
import { createAnswerReader, unreadableObject, type StoredObject } from './object-answers.ts';
import type { GitStore, RunOptions } from './store.ts';

/** "info": the type and the size alone. */
export type Question = 'contents' | 'info';

export type Answers = readonly (StoredObject | undefined)[];

/** Whoever asks for more gets a Git of their own, since all others would wait for it. */
const mostAsked = 2000;

/** One answer for each id, in order. Nothing stands for what the store lacks. */
export async function lookUpObjects(
  store: GitStore,
  question: Question,
  ids: readonly string[],
  options?: Pick<RunOptions, 'signal'>,
): Promise<Answers> {
  if (ids.length === 0) return [];
  const ask = lastingGits.getOrInsertComputed(store, keepGit);
  const answers = ids.length > mostAsked || options ? undefined : await ask(question, ids);
  return answers ?? askAlone(store, question, ids, options);
}

async function askAlone(
  store: GitStore,
  question: Question,
  ids: readonly string[],
  options?: Pick<RunOptions, 'signal'>,
): Promise<Answers> {
  const answers: (StoredObject | undefined)[] = [];
  const reader = createAnswerReader({
    hasContent: () => question === 'contents',
    onAnswer: (answer) => answers.push(answer),
  });
  await store.output(['cat-file', question === 'contents' ? '--batch' : '--batch-check'], {
    ...options,
    input: ids.map((id) => `${id}\n`),
    onOutput: reader.add,
  });
  if (reader.failure() !== undefined) throw reader.failure();
  if (answers.length < ids.length) throw unreadableObject();
  return answers;
}

type Ask = (question: Question, ids: readonly string[]) => Promise<Answers | undefined>;

const lastingGits = new WeakMap<GitStore, Ask>();

/** Answers nothing where a Git that stays can't be had, or has ended before it was done. */
function keepGit(store: GitStore): Ask {
  let current: (LastingGit & { readonly state: string }) | undefined;
  let isTooOld = false;

  return async (question, ids) => {
    const state = isTooOld ? undefined : await stateOfStore(store);
    if (state === undefined) return undefined;
    if (!current?.isOpen() || current.state !== state) {
      current?.end();
      const onUnknown = () => (isTooOld = true);
      current = { ...openLastingGit(store, onUnknown), state };
    }
    return current.ask(question, ids);
  };
}

/**
 * A text that changes when a Git that runs already would answer otherwise than a new one: it looks for new packs, but goes
 * on reading those that are gone. Nothing where other repositories have some of the objects, whose packs go unseen.
 */
async function stateOfStore({ gitFolder }: GitStore): Promise<string | undefined> {
  const paths = ['objects/pack', 'config', 'commondir', 'objects/info/alternates'];
  const states = await Promise.all(paths.map((path) => stateAt(join(gitFolder, path))));
  return states[0] === undefined || states[3] !== undefined ? undefined : JSON.stringify(states);
}

/** As long as it runs, Windows lets nobody move or delete the folder. */
const idleMilliseconds = process.platform === 'win32' ? 0 : 1000;

/** What Git exits with when it doesn't know an option. */
const usageStatus = 129;

interface Waiting {
  readonly question: Question;
  readonly count: number;
  readonly answers: (StoredObject | undefined)[];
  readonly settle: (answers: Answers | undefined) => void;
}

type LastingGit = ReturnType<typeof openLastingGit>;

/** It ends when nobody has asked for a while, and with this process, which holds its input. */
function openLastingGit(store: GitStore, onUnknown: () => void) {
  const input = new PassThrough();
  const waiting: Waiting[] = [];
  let isOpen = true;
  let idle: NodeJS.Timeout | undefined;

  const end = () => {
    clearTimeout(idle);
    isOpen = false;
    input.end(); // Git answers first what it was asked before
  };
  const giveUp = () => {
    end();
    for (const { settle } of waiting.splice(0)) settle(undefined);
  };
  const reader = createAnswerReader({
    hasContent: () => waiting[0]?.question === 'contents',
    onAnswer(answer) {
      const { answers, count, settle } = waiting[0]!;
      answers.push(answer);
      if (answers.length < count) return;
      waiting.shift();
      settle(answers);
      if (waiting.length === 0 && isOpen) idle = setTimeout(end, idleMilliseconds);
    },
  });
  const command = ['cat-file', '--batch-command', '--buffer']; // since Git 2.36
  const hear = (piece: Buffer) => {
    reader.add(piece);
    if (reader.failure() !== undefined) giveUp();
  };
  void store
    .run(command, { input, onOutput: hear })
    .then(({ exitCode }) => exitCode === usageStatus && onUnknown())
    .catch(() => undefined) // whoever asks alone then hears why
    .finally(giveUp);

  return {
    isOpen: () => isOpen,
    end,
    ask(question: Question, ids: readonly string[]): Promise<Answers | undefined> {
      clearTimeout(idle);
      const { promise, resolve } = Promise.withResolvers<Answers | undefined>();
      waiting.push({ question, count: ids.length, answers: [], settle: resolve });
      input.write(`${ids.map((id) => `${question} ${id}\n`).join('')}flush\n`);
      return promise;
    },
  };
}

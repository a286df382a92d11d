import { after } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import type { Captures } from '../saving/captures.ts';
import { rootOf } from '../saving/places.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { SaveCheckout } from './saves.ts';

/** Long enough for a thought between two edits. */
const defaultQuietMilliseconds = 5000;

/** Some programs write all the time, such as a simulation. */
const defaultLongestMilliseconds = 120_000;

/** A full disk or a missing program may be mended meanwhile. */
const retryMilliseconds = 60_000;

/** A commit whose message takes longer was probably given up, which Git tells nobody. */
const longestMessageMilliseconds = 600_000;

/** How soon somebody goes on with the files after a commit was given up. Formatters may write just before its message is asked for. */
const goingOnMilliseconds = 2000;

/** How often to look whether the commit is there. */
const lookMilliseconds = 1000;

export interface IdleSavesOptions {
  readonly port: Pick<RevisionPort, 'commitAskedAt'>;
  readonly project: Pick<RunningProject, 'facts' | 'state'>;
  readonly captures: Pick<Captures, 'hasUnread'>;
  readonly saveCheckout: SaveCheckout;
  /** How long nobody may have written anything. */
  readonly quietMilliseconds?: number | undefined;
  /** After so long, it is saved all the same. */
  readonly longestMilliseconds?: number | undefined;
}

export interface IdleSaves {
  /** Files were written. */
  changed(checkoutId: string): void;
  /** The person has typed beside an agent. What is theirs alone is saved, while the agent goes on. */
  typed(): void;
  stop(): void;
}

/** Saves each checkout once nobody has written into it for a while. */
export function createIdleSaves({
  port,
  project,
  captures,
  saveCheckout,
  quietMilliseconds = defaultQuietMilliseconds,
  longestMilliseconds = defaultLongestMilliseconds,
}: IdleSavesOptions): IdleSaves {
  const timers = new Map<string, () => void>();
  /** Since when the files of a checkout wait to be saved. */
  const dirty = new Map<string, number>();
  /** When files of a checkout were written last. */
  const written = new Map<string, number>();

  /** Whether the person writes the message of a commit. Git gives it up, words and all, if the branch moves meanwhile. */
  const isWordingCommit = async (checkoutId: string): Promise<boolean> => {
    const checkout = project.state.checkouts.find(({ id }) => id === checkoutId);
    const askedAt = checkout && (await port.commitAskedAt(rootOf(checkout)));
    if (askedAt === undefined) return false;
    const waited = Date.now() - askedAt; // negative where a network disk has a clock of its own
    const hasGoneOn = (written.get(checkoutId) ?? 0) > askedAt + goingOnMilliseconds;
    return waited >= 0 && waited < longestMessageMilliseconds && !hasGoneOn;
  };

  const saveAfter = (
    checkoutId: string,
    milliseconds: number,
    trigger: Extract<CutTrigger, 'idle' | 'hidden'> = 'idle',
  ) => {
    const timer = `${trigger} ${checkoutId}`;
    timers.get(timer)?.();
    const save = async () => {
      // What keeps Git from answering is told by the save itself.
      const isEarly = await isWordingCommit(checkoutId).catch(() => false);
      if (timers.get(timer) !== callOff) return; // it was put off, or all is over
      if (isEarly) return saveAfter(checkoutId, lookMilliseconds, trigger);
      if (dirty.has(checkoutId) && trigger === 'idle') dirty.set(checkoutId, performance.now());
      void saveCheckout(checkoutId, trigger);
    };
    const callOff = after(milliseconds, () => void save());
    timers.set(timer, callOff);
  };
  const saveOnceQuiet = (checkoutId: string) => {
    const now = performance.now();
    const left = dirty.getOrInsert(checkoutId, now) + longestMilliseconds - now;
    saveAfter(checkoutId, Math.max(0, Math.min(quietMilliseconds, left)));
  };

  const stopListening = project.facts.subscribe((fact) => {
    if (fact.type !== 'checkoutStatusChanged') return;
    const { checkoutId, status } = fact;
    if (status === 'dirty') return saveOnceQuiet(checkoutId);
    dirty.delete(checkoutId);
    // Nobody tells once the program is done that keeps a file to itself.
    const isPartlyRead = status === 'clean' && captures.hasUnread(checkoutId);
    if (status === 'failed' || isPartlyRead) saveAfter(checkoutId, retryMilliseconds);
  });

  return {
    changed(checkoutId) {
      written.set(checkoutId, Date.now());
      if (dirty.has(checkoutId)) saveOnceQuiet(checkoutId);
    },
    typed() {
      saveAfter(liveCheckoutId, quietMilliseconds, 'hidden');
    },
    stop() {
      stopListening();
      dirty.clear(); // writes that are still reported start no timer
      for (const callOff of timers.values()) callOff();
      timers.clear();
    },
  };
}

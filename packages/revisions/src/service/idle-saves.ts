import { after } from '@zorlen/core';
import { liveCheckoutId } from '../git/checkouts.ts';
import type { Captures } from '../saving/captures.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { SaveCheckout } from './saves.ts';

/** Long enough for a thought between two edits. */
const defaultQuietMilliseconds = 5000;

/** Some programs write all the time, such as a simulation. */
const defaultLongestMilliseconds = 120_000;

/** A full disk or a missing program may be mended meanwhile. */
const retryMilliseconds = 60_000;

export interface IdleSavesOptions {
  readonly project: Pick<RunningProject, 'facts'>;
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
  project,
  captures,
  saveCheckout,
  quietMilliseconds = defaultQuietMilliseconds,
  longestMilliseconds = defaultLongestMilliseconds,
}: IdleSavesOptions): IdleSaves {
  const timers = new Map<string, () => void>();
  /** Since when the files of a checkout wait to be saved. */
  const dirty = new Map<string, number>();
  let callOffTyped = () => {};

  const saveAfter = (checkoutId: string, milliseconds: number) => {
    timers.get(checkoutId)?.();
    timers.set(
      checkoutId,
      after(milliseconds, () => {
        if (dirty.has(checkoutId)) dirty.set(checkoutId, performance.now());
        void saveCheckout(checkoutId, 'idle');
      }),
    );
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
      if (dirty.has(checkoutId)) saveOnceQuiet(checkoutId);
    },
    typed() {
      callOffTyped();
      callOffTyped = after(quietMilliseconds, () => void saveCheckout(liveCheckoutId, 'hidden'));
    },
    stop() {
      stopListening();
      dirty.clear(); // writes that are still reported start no timer
      for (const callOff of timers.values()) callOff();
      callOffTyped();
    },
  };
}

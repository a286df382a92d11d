import { after } from '@zorlen/core';
import type { CheckoutStatusChanged } from '../workflows/facts.ts';

/** A full disk or a missing program may be mended meanwhile. */
const retryMilliseconds = 60_000;

/** Some programs write all the time, such as a simulation. */
const longestMilliseconds = 120_000;

export interface IdleSavesOptions {
  /** How long nobody may have written anything. */
  readonly quietMilliseconds: number;
  /** After so long, it is saved all the same. */
  readonly longestMilliseconds?: number | undefined;
  readonly save: (checkoutId: string) => void;
}

export interface IdleSaves {
  /** Files were written. */
  changed(checkoutId: string): void;
  hear(report: CheckoutStatusChanged): void;
  /** Tries later, since a file couldn't be read. */
  retry(checkoutId: string): void;
  stop(): void;
}

/** Asks for a save of each checkout once nobody has written into it for a while. */
export function createIdleSaves({
  quietMilliseconds,
  longestMilliseconds: longest = longestMilliseconds,
  save,
}: IdleSavesOptions): IdleSaves {
  const timers = new Map<string, () => void>();
  /** Since when the files of a checkout wait to be saved. */
  const dirty = new Map<string, number>();
  const saveAfter = (checkoutId: string, milliseconds: number) => {
    timers.get(checkoutId)?.();
    timers.set(
      checkoutId,
      after(milliseconds, () => {
        if (dirty.has(checkoutId)) dirty.set(checkoutId, performance.now());
        save(checkoutId);
      }),
    );
  };
  const saveOnceQuiet = (checkoutId: string) => {
    const left = dirty.getOrInsert(checkoutId, performance.now()) + longest - performance.now();
    saveAfter(checkoutId, Math.max(0, Math.min(quietMilliseconds, left)));
  };
  return {
    changed(checkoutId) {
      if (dirty.has(checkoutId)) saveOnceQuiet(checkoutId);
    },
    hear({ checkoutId, status }) {
      if (status === 'dirty') return saveOnceQuiet(checkoutId);
      dirty.delete(checkoutId);
      if (status === 'failed') saveAfter(checkoutId, retryMilliseconds);
    },
    retry: (checkoutId) => saveAfter(checkoutId, retryMilliseconds),
    stop() {
      for (const callOff of timers.values()) callOff();
    },
  };
}

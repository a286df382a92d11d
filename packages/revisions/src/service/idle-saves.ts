import { after } from '@zorlen/core';
import type { CheckoutStatusChanged } from '../workflows/facts.ts';

/** A full disk or a missing program may be mended meanwhile. */
const retryMilliseconds = 60_000;

export interface IdleSaves {
  /** Files were written. */
  changed(checkoutId: string): void;
  hear(report: CheckoutStatusChanged): void;
  stop(): void;
}

/** Asks for a save of each checkout once nobody has written into it for a while. */
export function createIdleSaves(
  quietMilliseconds: number,
  save: (checkoutId: string) => void,
): IdleSaves {
  const timers = new Map<string, () => void>();
  const dirty = new Set<string>();
  const saveAfter = (checkoutId: string, milliseconds: number) => {
    timers.get(checkoutId)?.();
    timers.set(
      checkoutId,
      after(milliseconds, () => save(checkoutId)),
    );
  };
  return {
    changed(checkoutId) {
      if (dirty.has(checkoutId)) saveAfter(checkoutId, quietMilliseconds);
    },
    hear({ checkoutId, status }) {
      dirty.delete(checkoutId);
      if (status === 'dirty') {
        dirty.add(checkoutId);
        saveAfter(checkoutId, quietMilliseconds);
      }
      if (status === 'failed') saveAfter(checkoutId, retryMilliseconds);
    },
    stop() {
      for (const callOff of timers.values()) callOff();
    },
  };
}

import type { CarriedStorage } from '../pages/protocol.ts';

const RUN = 'qiv.run'; // in localStorage: the run of the program that it belongs to

/**
 * Begins this run's `localStorage` with what earlier runs had there, and hands it on after each change. A document that
 * comes later in the run finds it as the one before has left it.
 */
export function carryStorage(
  { run, values }: CarriedStorage,
  handOn: (values: Record<string, string>) => void,
): void {
  if (localStorage.getItem(RUN) !== run) {
    localStorage.clear(); // on a Mac, another user's program may have had this port and written there
    for (const [name, value] of Object.entries(values)) localStorage.setItem(name, value);
    localStorage.setItem(RUN, run);
  }
  let isTold = true;
  const handOnSoon = () => {
    if (!isTold) return;
    isTold = false;
    queueMicrotask(() => {
      isTold = true;
      handOn({ ...localStorage });
    });
  };
  // Browsers tell only other documents of a change.
  const { prototype } = Storage;
  for (const name of ['setItem', 'removeItem', 'clear'] as const) {
    const change = prototype[name] as (...args: string[]) => void;
    prototype[name] = function (this: Storage, ...args: string[]) {
      change.apply(this, args);
      if (this === localStorage) handOnSoon();
    };
  }
}

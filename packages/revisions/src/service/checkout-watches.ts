/*
 * Keeps one file watch for each checkout in the project's state and turns what the watches report
 * into "changed" events. A new status compares the running watches with the checkouts, begins
 * those that are missing and ends those whose checkout is gone. The returned function ends them
 * all.
 */
import type { EndWatch, FileSystemProvider } from '@zorlen/types';
import type { Captures } from '../saving/captures.ts';
import type { CheckoutRecord } from '../workflows/facts.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import { watchCheckout } from './watching.ts';

export interface CheckoutChange {
  readonly checkoutId: string;
  /** Absent where any file may have changed. */
  readonly paths?: readonly string[];
}

export interface CheckoutWatchesOptions {
  readonly project: Pick<RunningProject, 'send' | 'state' | 'statuses'>;
  readonly captures: Pick<Captures, 'isIgnored'>;
  readonly filesOf: (checkout: Pick<CheckoutRecord, 'root'>) => Pick<FileSystemProvider, 'watch'>;
  /** Called once the project has heard of the change. */
  readonly changed: (change: CheckoutChange) => void;
  readonly warn: (message: string, error: unknown) => void;
}

/** Tells the project what is written into its checkouts. Settles once each of them is watched. */
export async function watchCheckouts(options: CheckoutWatchesOptions): Promise<EndWatch> {
  const { project, captures, filesOf, changed, warn } = options;
  const watches = new Map<string, Promise<EndWatch>>();
  const generations = new Map<string, number>();

  const tell = (checkoutId: string, reported: readonly string[] | undefined) => {
    // An undefined report stays undefined and passes the next line, since any file may have
    // changed. A report of two ignored paths becomes an empty list and is dropped without using up
    // a generation.
    const paths = reported?.filter((path) => !captures.isIgnored(checkoutId, path));
    if (paths?.length === 0) return;
    // Counts from 1 for each checkout. The count outlives the watch, so an id that comes back goes
    // on from its last number.
    const generation = (generations.get(checkoutId) ?? 0) + 1;
    generations.set(checkoutId, generation);
    const change = { checkoutId, ...(paths && { paths }) };
    project.send({ type: 'changed', generation, ...change });
    changed(change);
  };
  const end = async (id: string) => {
    const watch = watches.get(id);
    // Deleted before the await, so a second call for the same id finds nothing and can't end the
    // watch twice.
    watches.delete(id);
    const endWatch = await watch;
    await endWatch?.();
  };
  /** Begins to watch the checkouts that have come, and leaves those that are gone. */
  const keepUp = async () => {
    const { checkouts } = project.state;
    const gone = [...watches.keys()].filter((id) => checkouts.every((one) => one.id !== id));
    for (const checkout of checkouts) {
      const { id } = checkout;
      watches.getOrInsertComputed(id, () =>
        watchCheckout(filesOf(checkout), (paths) => tell(id, paths), warn),
      );
    }
    // Each end call deletes its entry before it first waits, so the values spread after it hold
    // just the watches that stay.
    await Promise.all([...gone.map(end), ...watches.values()]);
  };

  // Subscribed before the first round, so checkouts that come while it waits are picked up.
  const stopKeepingUp = project.statuses.subscribe(() => void keepUp());
  await keepUp();
  return async () => {
    // Stopped first, or a new status could begin watches while these are ending.
    stopKeepingUp();
    await Promise.all([...watches.keys()].map(end));
  };
}

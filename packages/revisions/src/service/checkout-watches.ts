import type { EndWatch, FileSystemProvider } from '@zorlen/types';
import type { CheckoutRecord } from '../workflows/facts.ts';
import { watchCheckout } from './watching.ts';

export interface CheckoutWatchesOptions {
  readonly filesOf: (checkout: Pick<CheckoutRecord, 'root'>) => Pick<FileSystemProvider, 'watch'>;
  /** Without paths, any file may have changed. */
  readonly changed: (checkoutId: string, paths?: readonly string[]) => void;
  readonly warn: (message: string, error: unknown) => void;
}

/** Watches the folders of all checkouts. */
export function createCheckoutWatches({ filesOf, changed, warn }: CheckoutWatchesOptions) {
  const watches = new Map<string, Promise<EndWatch>>();
  const end = async (id: string) => {
    const watch = watches.get(id);
    watches.delete(id);
    await (
      await watch
    )?.();
  };
  return {
    /** Settles once each of them is watched, and nothing else is. */
    async keep(checkouts: readonly CheckoutRecord[]): Promise<void> {
      const gone = [...watches.keys()].filter((id) => checkouts.every((one) => one.id !== id));
      for (const checkout of checkouts) {
        const { id } = checkout;
        watches.getOrInsertComputed(id, () =>
          watchCheckout(filesOf(checkout), (paths) => changed(id, paths), warn),
        );
      }
      await Promise.all([...gone.map(end), ...watches.values()]);
    },
    endAll: () => Promise.all([...watches.keys()].map(end)),
  };
}

import { CodedError } from '@zorlen/core';

export type Transfers = ReturnType<typeof createTransfers>;

/** Lets whoever closes the project stop everything that is under way to or from a remote. */
export function createTransfers() {
  const stopping = new AbortController();
  return {
    run: <Result>(
      signal: AbortSignal,
      transfer: (signal: AbortSignal) => Promise<Result>,
    ): Promise<Result> => transfer(AbortSignal.any([signal, stopping.signal])),

    stop(): void {
      const message = 'Closing stopped the transfer; this project will try again.';
      stopping.abort(new CodedError('TRANSFER_STOPPED', message));
    },
  };
}

import { after } from '@zorlen/core';

export interface LateOpening<Value> {
  /** Tries again where it has failed, unless that is under way. */
  open(): Promise<Value>;
  /** Settles once it is open, however often that has failed before. */
  readonly opened: Promise<Value>;
  /** Tries no more. Returns what is open, if anything is. */
  end(): Promise<Value | undefined>;
}

/** Opens something that can't be opened for now, as soon as it can. */
export function openInTime<Value>(
  open: () => Promise<Value>,
  /** Returns after how many milliseconds it may have become possible without anybody asking, if ever. */
  failed: (error: unknown) => number | undefined,
): LateOpening<Value> {
  const opened = Promise.withResolvers<Value>();
  let attempt: Promise<Value> | undefined;
  let isOver = false;
  let callOff: (() => void) | undefined;

  const attemptNow = async () => {
    callOff?.();
    try {
      const value = await open();
      opened.resolve(value);
      return value;
    } catch (error) {
      attempt = undefined;
      const pause = failed(error);
      if (pause !== undefined && !isOver)
        callOff = after(pause, () => void tryNow().catch(() => undefined));
      throw error;
    }
  };
  const tryNow = () => {
    if (isOver && !attempt) return Promise.reject(new Error('The project is closed.'));
    return (attempt ??= attemptNow());
  };
  tryNow().catch(() => undefined);
  return {
    open: tryNow,
    opened: opened.promise,
    async end() {
      isOver = true;
      callOff?.();
      return attempt?.catch(() => undefined);
    },
  };
}

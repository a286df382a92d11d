export interface StallWatch {
  readonly signal: AbortSignal;
  /** Something has arrived: the time begins anew. */
  progress(): void;
  stop(): void;
}

/** Aborts once nothing has arrived for so long. */
export function stallWatch(milliseconds: number): StallWatch {
  const controller = new AbortController();
  const timer = setTimeout(() => {
    const message = `no bytes received for ${milliseconds} ms`;
    controller.abort(new DOMException(message, 'TimeoutError'));
  }, milliseconds);
  timer.unref(); // it only bounds the waiting of others
  return {
    signal: controller.signal,
    progress: () => void timer.refresh(),
    stop: () => clearTimeout(timer),
  };
}

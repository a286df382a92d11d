const RETRY_MILLISECONDS = 1000; // the services may be starting again

/**
 * Listens until the signal aborts. The services may end and start anew at any time, so whenever the listening is over it
 * begins again.
 */
export async function followService(
  signal: AbortSignal,
  listen: (signal: AbortSignal) => Promise<void>,
  tellProblem: (error: unknown) => void = () => undefined,
): Promise<void> {
  while (!signal.aborted) {
    try {
      await listen(signal);
    } catch (error) {
      if (!signal.aborted) tellProblem(error);
    }
    await new Promise((resolve) => {
      setTimeout(resolve, RETRY_MILLISECONDS);
    });
  }
}

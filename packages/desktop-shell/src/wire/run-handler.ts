/** Runs a listener's code. An error in it is reported as uncaught, and what follows still happens. */
export function runHandler(handler: () => void): void {
  try {
    handler();
  } catch (error) {
    queueMicrotask(() => {
      throw error;
    });
  }
}

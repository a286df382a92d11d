/** Waits until the promise settles, but no longer than this. No process stays alive for it. */
export async function waitAtMost(milliseconds: number, promise: Promise<unknown>): Promise<void> {
  const expired = Promise.withResolvers<void>();
  const timer = setTimeout(expired.resolve, milliseconds).unref();
  try {
    await Promise.race([promise, expired.promise]);
  } finally {
    clearTimeout(timer);
  }
}

import { codeOf } from './errors.ts';

/**
 * Renames or replaces files where the platform may refuse it for moments: Windows does while a scanner or a viewer has one
 * of them open.
 */
export async function retryWhileHeldOpen(
  platform: string,
  change: () => Promise<void>,
): Promise<void> {
  for (const pause of [...pauses, undefined]) {
    try {
      return await change();
    } catch (error) {
      if (pause === undefined || !isOfHeldFile(platform, error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/** For records that have to be on disk before the next line runs. The thread stands still meanwhile. */
export function retryWhileHeldOpenSync(platform: string, change: () => void): void {
  for (const pause of [...pauses, undefined]) {
    try {
      return change();
    } catch (error) {
      if (pause === undefined || !isOfHeldFile(platform, error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
}

const pauses = [10, 20, 50, 100, 200, 400]; // milliseconds

function isOfHeldFile(platform: string, error: unknown): boolean {
  return platform === 'win32' && ['EACCES', 'EBUSY', 'EPERM'].includes(codeOf(error) ?? '');
}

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
      if (pause === undefined || platform !== 'win32' || !isOfHeldFile(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

const pauses = [10, 20, 50, 100, 200, 400]; // milliseconds

function isOfHeldFile(error: unknown): boolean {
  return ['EACCES', 'EBUSY', 'EPERM'].includes(codeOf(error) ?? '');
}

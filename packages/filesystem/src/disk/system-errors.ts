import { getSystemErrorMessage } from 'node:util';
import { refusal } from '../errors.ts';

/**
 * Runs work on the disk on behalf of a rooted path. The system's own errors carry absolute paths, so they
 * are replaced by ones that name the rooted path; every other failure passes as it is.
 */
export async function onBehalfOf<Result>(
  path: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw rootedError(error, path);
  }
}

/** The failure as a caller on the other side of a port may see it. */
export function rootedError(error: unknown, path: string): unknown {
  if (!isSystemError(error)) return error;
  return refusal(error.code, getSystemErrorMessage(error.errno), path, { cause: error });
}

function isSystemError(error: unknown): error is Error & { code: string; errno: number } {
  return error instanceof Error && 'syscall' in error && 'errno' in error && 'code' in error;
}

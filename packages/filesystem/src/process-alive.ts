import { codeOf } from '@zorlen/core';

export function isProcessAlive(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return codeOf(error) !== 'ESRCH'; // it may belong to someone else
  }
}

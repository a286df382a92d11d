import { codeOf } from '@zorlen/core';

/** The code of a system error such as "ENOSPC", or nothing for any other failure. */
export function errnoOf(error: unknown): string | undefined {
  const code = codeOf(error);
  return code !== undefined && /^E[A-Z\d]+$/.test(code) ? code : undefined;
}

import type { TurnKey } from '@zorlen/types';

/** Names the attempt in tables. */
export function attemptIdOf({ chatId, turnId, runId, attempt }: TurnKey): string {
  return JSON.stringify([chatId, turnId, runId, attempt]);
}

import { ChannelClosedError } from '@zorlen/rpc';

/**
 * Catches the failure of a call that ended with its channel. The client ends right after, and only that
 * tells the caller why the host is gone.
 */
export function leaveToTermination(error: unknown): Promise<never> {
  if (error instanceof ChannelClosedError) return new Promise(() => undefined);
  throw error;
}

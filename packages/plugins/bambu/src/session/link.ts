import type { Unsubscribe } from '@zorlen/core';
import type { CommandMessage } from '../commands.ts';

/** The way to a printer, or to a simulated one. */
export interface BambuLink {
  /** Everything that the printer sends: reports, and replies to whoever asked. */
  subscribe(handler: (message: Uint8Array) => void): Unsubscribe;
  /** Settles once the message has been handed over. */
  publish(message: CommandMessage): Promise<void>;
  /** Stores a program in the printer. */
  upload(program: {
    readonly remoteName: string;
    readonly bytes: Uint8Array;
    readonly signal: AbortSignal;
  }): Promise<void>;
  /** Settles when the printer can't be heard any more. */
  readonly ended: Promise<void>;
  close(): Promise<void>;
}

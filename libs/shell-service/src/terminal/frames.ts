// What a terminal's pane and its host tell each other.

import { z } from 'zod';
import type { TerminalRefusal } from '@zorlen/types';

/**
 * Both bounds are inclusive and fractions fail, so 1 by 2000 parses while 0 columns or 2001 rows
 * do not.
 */
const size = z.strictObject({
  columns: z.int().min(1).max(2000),
  rows: z.int().min(1).max(2000),
});

/**
 * An empty list passes, but an empty string in it does not. Only the count and the lengths are
 * checked, so a relative path, or one that leads nowhere, still parses.
 */
const paths = z.array(z.string().min(1).max(4096)).max(20);

const access = z.strictObject({
  read: paths,
  write: paths,
  domains: z.array(z.string().min(1).max(253)).max(20),
});

/**
 * The type literal picks the one member that a frame is checked against. As the members are
 * strict, an unknown type or a surplus key fails the whole frame instead of being dropped.
 */
export const clientFrameSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('open'), size, setUp: z.boolean().optional() }),
  z.strictObject({ type: z.literal('input'), data: z.string().max(1_000_000) }),
  z.strictObject({ type: z.literal('resize'), size }),
  /** The pane has taken the output up to here, in bytes. */
  z.strictObject({ type: z.literal('ack'), offset: z.int().nonnegative() }),
  z.strictObject({ type: z.literal('request-access'), access }),
  z.strictObject({
    type: z.literal('decide-access'),
    requestId: z.string().max(100),
    /** Only "grant" opens anything. */
    decision: z.string().max(100),
  }),
  z.strictObject({ type: z.literal('close') }),
]);

export type TerminalClientFrame = z.infer<typeof clientFrameSchema>;
export type TerminalAccess = z.infer<typeof access>;

export type TerminalEnding = 'shell-exited' | 'replaced' | 'closed' | 'host-stopped';

/**
 * These are types alone: unlike the client's frames, nothing here checks them at run time.
 */
export type TerminalHostFrame =
  | {
      readonly type: 'opened';
      readonly session: {
        readonly id: string;
        readonly projectLabel: string;
        readonly access: TerminalAccess;
      };
    }
  | { readonly type: 'output'; readonly data: string; readonly offset: number }
  | {
      readonly type: 'access-requested';
      readonly requestId: string;
      readonly access: TerminalAccess;
      readonly expiresAt: string;
    }
  | ({ readonly type: 'refused' } & TerminalRefusal)
  | {
      readonly type: 'exited';
      readonly reason: TerminalEnding;
      /**
       * An exit of openTrustedProgram carries either a signal or a code, so a reader must expect
       * each to be absent.
       */
      readonly exitCode?: number;
      readonly signal?: string;
    };

// How a page reads a chat's log: from a cursor on, and waiting at its end.

import { z } from 'zod';
import type { ChatLogRow, OpaqueRow, RowKey } from './rows.ts';

const sourceHealthSchema = z.object({
  /** False once a row could not be applied to the history: the chat can be read, not run. */
  historyIntact: z.boolean(),
  /** A newer version wrote part of the history. */
  newerHistory: z.boolean(),
  /** The log has lines that are no rows. */
  quarantined: z.boolean(),
});

export const chatReadRequestSchema = z.object({
  chatId: z.string().min(1),
  /** The index of the first row wanted. */
  cursor: z.int().nonnegative(),
  limit: z.int().positive(),
  maxBytes: z.int().positive().optional(),
  /** The row that the reader holds just before the cursor. */
  last: z.object({ leaderEpoch: z.string(), sequence: z.int().nonnegative() }).optional(),
  /** What the reader knows already. At the end of the log, the answer waits until something differs. */
  sourceHealth: sourceHealthSchema.optional(),
});

export type SourceHealth = z.infer<typeof sourceHealthSchema>;
export type ChatReadRequest = z.input<typeof chatReadRequestSchema>;

export type ChatReadAnswer =
  | {
      readonly status: 'batch';
      readonly chatId: string;
      readonly cursor: number;
      readonly nextCursor: number;
      /** The number of rows in the log. */
      readonly endCursor: number;
      readonly events: readonly (ChatLogRow | OpaqueRow)[];
      readonly sourceHealth: SourceHealth;
      /** Names the source of the rows: once it changes, start over. */
      readonly sourceGeneration?: string;
    }
  | {
      readonly status: 'refused';
      readonly chatId: string;
      readonly reason: 'owner-fenced' | 'cursor-ahead' | 'identity-mismatch' | 'unreadable';
      readonly expected?: { readonly endCursor: number; readonly last?: RowKey };
    };

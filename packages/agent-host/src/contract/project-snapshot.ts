import type { JsonValue } from '@zorlen/core';
import { z } from 'zod';

const snapshot = z.object({
  /** The branch whose files these are. */
  branch: z.string().optional(),
  /** The path of the text that the person has open. */
  openFile: z.string().optional(),
  /** What is selected in it. */
  selection: z.object({ fromLine: z.int(), toLine: z.int(), text: z.string() }).optional(),
  /** The model that is shown, in which of its views, and with which values of its parameters. */
  shownModel: z
    .object({
      path: z.string(),
      view: z.string().optional(),
      parameters: z.record(z.string(), z.unknown()).optional(),
      /** Why it can't be built as it is, in the words that the person reads. */
      problem: z.string().optional(),
    })
    .optional(),
});

/** What the person has before them while they say something. */
export interface ProjectSnapshot {
  readonly branch?: string;
  readonly openFile?: string;
  readonly selection?: {
    readonly fromLine: number;
    readonly toLine: number;
    readonly text: string;
  };
  readonly shownModel?: {
    readonly path: string;
    readonly view?: string;
    readonly parameters?: Readonly<Record<string, JsonValue>>;
    readonly problem?: string;
  };
}

export const projectSnapshotSchema = snapshot as unknown as z.ZodType<ProjectSnapshot>;

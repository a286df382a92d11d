import type { z } from 'zod';
import type {
  captureReplyInput,
  pageReadInput,
  pageSyncInput,
  parametersInput,
  poseModelInput,
  showModelInput,
} from './shapes.ts';

/** "text" stands for clients that show no pages. */
export type Presentation = 'text' | 'openai' | 'page';

/** What is told of a model that is shown. */
export interface ShownModel {
  readonly sourceFile?: string;
  readonly path?: string;
  /** The address of the viewer; absent when this session runs no viewer page. */
  readonly viewerUrl?: string;
  readonly mechanism?: {
    readonly joints: number;
    readonly animations: readonly { readonly id: string }[];
  };
  readonly hint?: string;
  readonly [fact: string]: unknown;
}

type Answer = Promise<Record<string, unknown>>;

/** The viewer page, and what it and the agent can do with it. */
export interface ViewerSupport {
  /** The page as HTML, for clients that show it themselves. */
  readonly page: () => Promise<string>;
  /** The endings of files that the viewer opens. */
  readonly modelExtensions: readonly string[];
  showModel(input: z.infer<typeof showModelInput>, signal: AbortSignal): Promise<ShownModel>;
  viewState(signal: AbortSignal): Answer;
  poseModel?(input: z.infer<typeof poseModelInput>, signal: AbortSignal): Answer;

  // The page asks for these.
  read(input: z.infer<typeof pageReadInput>, signal: AbortSignal): Answer;
  sync(input: z.infer<typeof pageSyncInput>, signal: AbortSignal): Answer;
  captureReply(input: z.infer<typeof captureReplyInput>, signal: AbortSignal): Answer;
  listFiles?(signal: AbortSignal): Answer;
  openFile?(input: { readonly targetFile: string }, signal: AbortSignal): Answer;
  shareLink?(signal: AbortSignal): Answer;
  workbenchState?(signal: AbortSignal): Answer;
  previewParameters?(input: z.infer<typeof parametersInput>, signal: AbortSignal): Answer;
}

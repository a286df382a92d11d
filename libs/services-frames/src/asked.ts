/** A frame with a `requestId` is answered by one with the same id. */
export type Asked<Type extends string, Fields = unknown> = {
  readonly type: Type;
  readonly requestId: string;
} & Readonly<Fields>;

/** A question of the main process to the services host. */
export interface QuestionRow {
  /** The type of the frame that answers it. */
  readonly answered: string;
  /** The type of the frame that tells why there is no answer. Without it, the main process waits until it is late. */
  readonly failed?: string;
  /** The code of a failure that has none of its own. Without it, codes aren't sent. */
  readonly failureCode?: string;
  /** The question's request ids are counted under this name. */
  readonly countedAs: string;
  /** Why there is no answer when none came in time. */
  readonly late: string;
  /** What the host does for the answer, of which nothing comes any more once the host has exited. */
  readonly work?: string;
}

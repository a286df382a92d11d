/** Where a project keeps its chats: a folder for each, named by the chat's id. */
export const chatsDirectory = '.qiv/chats';

/** What a chat's folder holds. */
export const chatFiles = {
  /** The log of this host, one row a line. */
  log: 'events.jsonl',
  /** The folder of other devices' logs. */
  segments: 'events',
  /** The folder of files that messages name, by their digests. */
  attachments: 'attachments',
  record: 'chat.json',
  /** What the agents have asked the person. */
  questions: 'questions.yaml',
} as const;

/** The chat's record. Pages write it, and the agent host only reads it. */
export interface ChatRecord {
  readonly title?: string;
  /** The checkout that the chat works in. */
  readonly checkoutId?: string;
  /** The person has deleted the chat for good: nothing may be added to it. */
  readonly purged?: true;
  readonly [key: string]: unknown;
}

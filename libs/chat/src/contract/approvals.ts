/** What a tool asks the person before it acts. */
export interface ApprovalRequest {
  /** Names the action: equal keys stand for the same approval. */
  readonly key: string;
  readonly prompt: string;
  /** JSON that describes the action. */
  readonly payload: Readonly<Record<string, unknown>>;
}

/** The option with which the person allows a command's folders and hosts to all commands of its chat. */
export const allowInChatOption = 'allow-in-chat';

export interface ApprovalResolution {
  readonly interruptId: string;
  readonly outcome: 'approved' | 'denied' | 'cancelled';
  /** The option that the person chose. */
  readonly optionId?: string;
  readonly payload?: unknown;
}

export interface Approve {
  /** Asks the person. Fails with "APPROVAL_UNAVAILABLE" where nobody can be asked. */
  (request: ApprovalRequest): Promise<ApprovalResolution>;
  /** Returns an answer that the person gave earlier in this run and that no call has used yet. To be asked first. */
  recall(key: string): Promise<RecalledApproval | undefined>;
}

export interface RecalledApproval {
  readonly payload: Readonly<Record<string, unknown>>;
  readonly resolution: ApprovalResolution;
}

import { canonicalJson, codeOf, sha256Hex, type JsonObject } from '@zorlen/core';
import type { ApprovalRequest, Approve } from './approvals.ts';

export interface PersonQuestion extends Omit<ApprovalRequest, 'key'> {
  /** Tells the tool's actions from those of others. */
  readonly kind: string;
  /** Whatever makes it another action when it differs. */
  readonly action: JsonObject;
}

/** The run pauses while the person thinks; then the agent calls again, and finds their answer. */
export async function askPerson(
  approve: Approve | undefined,
  { kind, action, prompt, payload }: PersonQuestion,
): Promise<'approved' | 'declined' | 'unavailable'> {
  if (!approve) return 'unavailable';
  const key = `${kind}:${sha256Hex(new TextEncoder().encode(canonicalJson(action)))}`;
  const earlier = await approve.recall(key);
  try {
    const { outcome } = earlier?.resolution ?? (await approve({ key, prompt, payload }));
    return outcome === 'approved' ? 'approved' : 'declined';
  } catch (error) {
    if (codeOf(error) === 'APPROVAL_UNAVAILABLE') return 'unavailable';
    throw error;
  }
}

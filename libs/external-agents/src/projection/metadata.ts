import type { AssistantMetadata, MessageMetadata } from '@zorlen/agent-host/contract';

/** Marks messages of outside agents, which Qiv's own agent reads as somebody else's words. */
export function externalMetadata(agentId: string): MessageMetadata {
  return { qivInternal: { kind: 'external-tool', origin: 'external', agentId } };
}

/** Marks calls that outside agents made of Qiv's own tools. */
export function qivMcpMetadata(agentId: string): MessageMetadata {
  return { qivInternal: { kind: 'external-qiv-tool', origin: 'external', agentId } };
}

export function sessionMetadata(agentId: string): MessageMetadata {
  return { qivInternal: { kind: 'external-agent-session', origin: 'external', agentId } };
}

/** Metadata of a part of an agent's answer. One part, the last, carries the totals of the turn. */
export function answerMetadata(
  agentId: string,
  streamState: 'checkpoint' | 'final',
  own: AssistantMetadata,
  { qivInternal, ...totals }: AssistantMetadata = {},
): AssistantMetadata {
  const { qivInternal: mark } = externalMetadata(agentId);
  return { ...own, ...totals, qivInternal: { ...mark!, streamState, ...qivInternal } };
}

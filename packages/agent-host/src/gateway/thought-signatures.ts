// Some providers behind the "openai-completions" form sign the thoughts that led to a tool call, and refuse the
// call when it comes back without its signature. The client of that form knows nothing of it.

import type { Api, AssistantMessageEvent, Message, Model } from '@earendil-works/pi-ai';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** Accepted by those providers for calls that another model made. */
const dummyThoughtSignature = 'skip_thought_signature_validator';

/** Reads the signatures of one answer while it comes, and puts them on its calls. */
export function collectThoughtSignatures() {
  const signatures = new Map<unknown, string>();
  return {
    read(chunk: unknown): void {
      for (const call of callsIn(chunk)) {
        const { google } = isPlainRecord(call.extra_content) ? call.extra_content : {};
        const signature = isPlainRecord(google) ? google.thought_signature : undefined;
        if (typeof signature === 'string') signatures.set(call.id, signature);
      }
    },
    sign(event: AssistantMessageEvent): void {
      if (event.type !== 'toolcall_end') return;
      const signature = signatures.get(event.toolCall.id);
      if (signature !== undefined) event.toolCall.thoughtSignature = signature;
    },
  };
}

/** Google's own servers insist on them, and so may gateways before them. Others may refuse the field. */
export function wantsThoughtSignatures(
  { api, provider, id, baseUrl }: Model<Api>,
  messages: readonly Message[],
): boolean {
  if (api !== 'openai-completions') return false;
  const { hostname } = new URL(baseUrl);
  if (provider === 'vertexai' || hostname === 'generativelanguage.googleapis.com') return true;
  return messages.some(
    (message) =>
      message.role === 'assistant' &&
      message.provider === provider &&
      message.model === id &&
      message.content.some((block) => block.type === 'toolCall' && block.thoughtSignature),
  );
}

/** Makes the hook that puts the signatures into the body of one call. It returns the body when it changed it. */
export function restoreThoughtSignatures(
  messages: readonly Message[],
): (payload: unknown) => unknown {
  const signatures = new Map<unknown, string>();
  for (const message of messages) {
    if (message.role !== 'assistant') continue;
    for (const block of message.content) {
      if (block.type !== 'toolCall' || typeof block.thoughtSignature !== 'string') continue;
      signatures.set(block.id, block.thoughtSignature);
    }
  }
  return (payload) => {
    if (!isPlainRecord(payload) || !Array.isArray(payload.messages)) return undefined;
    const sent: readonly unknown[] = payload.messages;
    const lastWords = sent.findLastIndex((one) => isPlainRecord(one) && one.role === 'user');
    let isChanged = false;
    const sign = (call: PlainRecord, signature: string): void => {
      call.extra_content = { google: { thought_signature: signature } };
      isChanged = true;
    };
    for (const [index, message] of sent.entries()) {
      const calls = isPlainRecord(message) ? message.tool_calls : undefined;
      if (!Array.isArray(calls)) continue;
      for (const call of calls.filter(isPlainRecord)) {
        const signature = signatures.get(call.id);
        if (signature !== undefined) sign(call, signature);
      }
      const [first] = calls as readonly unknown[];
      const isUnsigned = isPlainRecord(first) && !signatures.has(first.id);
      if (index > lastWords && isUnsigned) sign(first, dummyThoughtSignature);
    }
    return isChanged ? payload : undefined;
  };
}

function callsIn(chunk: unknown): PlainRecord[] {
  const choices = isPlainRecord(chunk) && Array.isArray(chunk.choices) ? chunk.choices : [];
  return choices.flatMap((choice: unknown) => {
    const delta = isPlainRecord(choice) ? choice.delta : undefined;
    const calls = isPlainRecord(delta) ? delta.tool_calls : undefined;
    return Array.isArray(calls) ? calls.filter(isPlainRecord) : [];
  });
}

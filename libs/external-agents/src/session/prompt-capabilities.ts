/*
 * Fits a prompt to what the agent says it can read, block by block. The first block that can't be
 * passed on ends the whole with an error, so a prompt is never sent in part.
 */
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk';
import { CodedError } from '@zorlen/core';

/** The prompt in a form that the agent can read. Refuses what it can't, before anything is sent. */
export function sendable(
  prompt: readonly ContentBlock[],
  { image, audio, embeddedContext }: PromptCapabilities,
  agentId: string,
): ContentBlock[] {
  const refuse = (kind: string): CodedError => {
    const message = `${agentId} cannot read ${kind} content, so this turn was not sent. Describe it in text, or run it on an agent that can.`;
    return new CodedError('EXTERNAL_AGENT_CONTENT_UNSUPPORTED', message);
  };
  return prompt.map((block): ContentBlock => {
    if (block.type === 'image' && !image) throw refuse('image');
    if (block.type === 'audio' && !audio) throw refuse('audio');
    if (block.type !== 'resource' || embeddedContext) return block;
    const { resource } = block;
    if (!('text' in resource)) throw refuse('embedded binary');
    // The address goes in front so that the agent can still tell where the text is from: uri "u"
    // with text "hi" becomes "[u]", a line break and "hi".
    return { type: 'text', text: `[${resource.uri}]\n${resource.text}` };
  });
}

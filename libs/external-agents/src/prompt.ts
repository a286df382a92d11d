/*
 * Builds the content blocks with which an ACP agent is prompted. `promptBlocksOf` puts the
 * person's own blocks first, then the handoff it is given, then what `cadContextBlocks` adds about
 * the project. The handoff comes from `handoffBlocks`, which asks `lastTurnOfSession` how far a
 * session has come and fits what follows into a fixed number of characters. The functions share no
 * state, so what a prompt holds depends on what the caller passes in.
 */
import type { ContentBlock } from '@agentclientprotocol/sdk';
import {
  isPersonsMessage,
  outsideAgentMarkOf,
  type ProviderMessage,
  type UserMessage,
} from '@zorlen/agent-host/contract';
import { CodedError, isPlainRecord, type JsonObject } from '@zorlen/core';
import { agentGuidance } from './guidance.ts';
import type { Agreement, WorkingAgent } from './project-settings/agreements.ts';
import { readInstructions } from './project-settings/instructions.ts';

/** What a prompt is made of. */
export interface PromptedTurn {
  readonly agentId: string;
  readonly message: UserMessage;
  /** The messages of the chat. */
  readonly transcript: readonly ProviderMessage[];
  readonly clientContext?: {
    readonly skills?: readonly { readonly name: string; readonly description: string }[];
    readonly memory?: JsonObject;
  };
  /** What the person has before them. */
  readonly snapshot?: JsonObject | undefined;
  /** The branch on which the agent works. Its folder doesn't tell. */
  readonly ownBranch?: string | undefined;
}

const handoffHeader =
  'Earlier turns of this chat that this session has not seen (run by Qiv, or on another device), oldest first:\n\n';
/**
 * Counted in UTF-16 units, as `length` does. The header is paid out of this too, so the whole
 * block stays within it.
 */
const handoffCharacters = 24_000; // about 6000 tokens

/** The prompt for a turn, or undefined when the person's message is empty. */
export function promptBlocksOf(
  turn: PromptedTurn,
  first: boolean,
  handoff: readonly ContentBlock[],
): ContentBlock[] | undefined {
  // Widened to `unknown` so that the shape is tested at run time. Content that is neither a string
  // nor an array counts as no content.
  const { content } = turn.message as { readonly content: unknown };
  const own =
    typeof content === 'string'
      ? [{ type: 'text' as const, text: content }]
      : Array.isArray(content)
        ? content.map(requireBlock)
        : [];
  // Only the person's own blocks decide whether there is a prompt: an empty array gives undefined
  // even when a handoff is waiting.
  return own.length > 0 ? [...own, ...handoff, ...cadContextBlocks(turn, first)] : undefined;
}

/**
 * Throws where `contentBlockOf` gives nothing, so one block that can't be carried fails the prompt
 * instead of silently going missing from it.
 */
function requireBlock(part: unknown): ContentBlock {
  const block = contentBlockOf(part);
  if (block) return block;
  const message = 'This user message contains a block ACP cannot carry.';
  throw new CodedError('EXTERNAL_AGENT_CONTENT_UNSUPPORTED', message);
}

/**
 * Copies the checked fields into a new block, so other properties of the part don't reach the
 * agent.
 */
export function contentBlockOf(part: unknown): ContentBlock | undefined {
  if (!isPlainRecord(part)) return undefined;
  const { type, text, data, mimeType, uri, name, resource } = part;
  // Tested before `type`, so a part with a string `text` becomes a text block whatever type it
  // names. The text of an embedded resource lies one level deeper and isn't caught here.
  if (typeof text === 'string') return { type: 'text', text };
  if ((type === 'image' || type === 'audio') && typeof data === 'string') {
    return typeof mimeType === 'string' ? { type, data, mimeType } : undefined;
  }
  if (type === 'resource_link' && typeof uri === 'string') {
    return { type, uri, name: typeof name === 'string' ? name : uri };
  }
  if (type !== 'resource' || !isPlainRecord(resource) || typeof resource.uri !== 'string') {
    return undefined;
  }
  const shared = {
    uri: resource.uri,
    ...(typeof resource.mimeType === 'string' && { mimeType: resource.mimeType }),
  };
  // A resource with both text and blob goes out as text.
  if (typeof resource.text === 'string') {
    return { type, resource: { ...shared, text: resource.text } };
  }
  return typeof resource.blob === 'string'
    ? { type, resource: { ...shared, blob: resource.blob } }
    : undefined;
}

export function cadContextBlocks(
  {
    clientContext = {},
    snapshot,
    ownBranch,
  }: Pick<PromptedTurn, 'clientContext' | 'snapshot' | 'ownBranch'>,
  first: boolean,
): ContentBlock[] {
  const { skills = [], memory = {} } = clientContext;
  const lines = skills.map(({ name, description }) => `- ${name}: ${description}`);
  // A snapshot without a branch falls back to `ownBranch` and so counts as the same place. With
  // `ownBranch` "a" and a snapshot of "main" this is true, and the snapshot block then also names
  // "a" as the branch to work on.
  const isElsewhere = ownBranch !== undefined && (snapshot?.branch ?? ownBranch) !== ownBranch;
  return [
    ...(first ? [contextBlock('agent-guidance', agentGuidance)] : []),
    ...(lines.length > 0 ? [contextBlock('skills', lines.join('\n'))] : []),
    ...(Object.keys(memory).length > 0 ? [jsonBlock('memory', memory)] : []),
    ...(snapshot
      ? [jsonBlock('snapshot', { ...snapshot, ...(isElsewhere && { youWorkOnBranch: ownBranch }) })]
      : []),
  ];
}

/** The project's own words, for an agent that doesn't read them because it doesn't obey the project. */
export async function instructionBlocks(
  agent: WorkingAgent,
  agreement: Agreement,
): Promise<readonly ContentBlock[]> {
  const text = await readInstructions(agent, agreement);
  return text ? [contextBlock('project-instructions', text)] : [];
}

function contextBlock(name: string, text: string, mimeType = 'text/markdown'): ContentBlock {
  return { type: 'resource', resource: { uri: `qiv://${name}`, mimeType, text } };
}

function jsonBlock(name: string, value: JsonObject): ContentBlock {
  return contextBlock(name, JSON.stringify(value), 'application/json');
}

/** What was said since the session's own last turn. A new session gets all of it. */
export function handoffBlocks(
  { transcript, message, agentId }: Pick<PromptedTurn, 'transcript' | 'message' | 'agentId'>,
  sessionId?: string,
): ContentBlock[] {
  // The transcript may already hold the message that is being prompted. It is cut off there, or
  // the agent would get that message twice.
  const own = transcript.findIndex(({ id }) => id === message.id);
  const prior = own < 0 ? transcript : transcript.slice(0, own);
  let start = 0;
  if (sessionId !== undefined) {
    const last = lastTurnOfSession(prior, agentId, sessionId);
    // A session that has left no mark here gives no point to count from, so nothing is handed
    // over.
    if (last < 0) return [];
    // Skips the answers to the session's own last turn and starts at the next user message. With
    // user, assistant, user, assistant and `last` at 0, `start` is 2. If no user message follows,
    // the slice is empty.
    const next = prior.findIndex(({ role }, index) => index > last && role === 'user');
    start = next < 0 ? prior.length : next;
  }
  const lines = prior.slice(start).flatMap((one) => {
    const isSaid = one.role === 'assistant' || isPersonsMessage(one);
    const text = isSaid ? messageText(one) : undefined;
    return text === undefined ? [] : [{ label: `**${one.role}**: `, text }];
  });
  const newest = lines.at(-1);
  if (!newest) return [];
  const budget = handoffCharacters - handoffHeader.length;
  const kept: string[] = [];
  let left = budget;
  // Goes from the newest back and stops at the first message that doesn't fit, so what is kept has
  // no gaps. A user text of 90 characters costs 100 with its label, and 102 once another is kept,
  // for the blank line between them.
  for (const { label, text } of lines.toReversed()) {
    const cost = label.length + text.length + (kept.length > 0 ? 2 : 0);
    if (cost > left) break;
    left -= cost;
    kept.unshift(label + text);
  }
  // Reached when the newest message alone is over the budget: its end is kept, behind its label.
  if (kept.length === 0)
    kept.push(newest.label + tailOf(newest.text, budget - newest.label.length));
  return [contextBlock('chat-handoff', handoffHeader + kept.join('\n\n'))];
}

function messageText({ content }: ProviderMessage): string | undefined {
  if (typeof content === 'string') return content.trim() ? content : undefined;
  if (!Array.isArray(content)) return undefined;
  const texts = content.flatMap((block: unknown) =>
    isPlainRecord(block) && block.type === 'text' && typeof block.text === 'string'
      ? block.text
      : [],
  );
  return texts.join('').trim() || undefined;
}

/** The end of a text, without half a letter at the cut. */
function tailOf(text: string, length: number): string {
  // A cut through a surrogate pair leaves its second half in front, which is dropped. `length`
  // must be above 0, since `slice(-0)` gives the whole text.
  return text.slice(-length).replace(/^[\uDC00-\uDFFF]/, '');
}

/** The place of the last message of the person that the session has seen, or -1. */
export function lastTurnOfSession(
  transcript: readonly ProviderMessage[],
  agentId: string,
  sessionId: string,
): number {
  // The session each device and host was last seen in. A mark without a session id counts for the
  // latest one of its owner, so the messages must be walked in order.
  const current = new Map<string, string>();
  let last = -1;
  for (const [index, message] of transcript.entries()) {
    const mark = outsideAgentMarkOf(message);
    if (mark?.agentId !== agentId) continue;
    // As JSON, the pair makes one key that can't run together with another pair.
    const owner = JSON.stringify([mark.deviceId ?? null, mark.hostId ?? null]);
    if (mark.acpSessionId) current.set(owner, mark.acpSessionId);
    if (current.get(owner) === sessionId) last = index;
  }
  return last;
}

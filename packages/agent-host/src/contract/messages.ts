// One message of a chat as its log stores it.

import type { JsonObject, JsonValue } from '@zorlen/core';
import { z } from 'zod';
import { isAttachmentPath } from './attachments.ts';

export type ProviderMessage = UserMessage | AssistantMessage | ToolInputMessage | ToolOutputMessage;

interface MessageBase {
  /** Unique in the chat. */
  readonly id: string;
  readonly metadata?: MessageMetadata;
}

/** The person's words, or a reminder that the host added: `metadata.qivInternal` tells them apart. */
export interface UserMessage extends MessageBase {
  readonly role: 'user';
  readonly content: string | readonly UserBlock[];
}

export interface AssistantMessage extends MessageBase {
  readonly role: 'assistant';
  readonly content: readonly AssistantBlock[];
  readonly metadata?: AssistantMetadata;
}

/** What a tool was called with, written before the tool starts. */
export interface ToolInputMessage extends MessageBase {
  readonly role: 'tool-input';
  readonly toolCallId: string;
  readonly toolName: string;
  readonly content: JsonValue;
  readonly call?: JsonObject;
}

export interface ToolOutputMessage extends MessageBase {
  readonly role: 'tool-output';
  readonly toolCallId: string;
  readonly toolName: string;
  readonly content: JsonValue;
  readonly isError?: boolean;
  /** The facts of a recognised call. */
  readonly call?: JsonObject;
  readonly metadata?: ToolOutputMetadata;
}

export interface TextBlock {
  readonly type: 'text';
  readonly text: string;
  readonly textSignature?: string;
}

export interface ImageBlock {
  readonly type: 'image';
  readonly mimeType: string;
  /** base64 */
  readonly data: string;
}

/** Names a file below the chat's folder in place of its bytes. */
export interface FileRefBlock {
  readonly type: 'file-ref';
  /** "attachments/", the SHA-256 of the bytes, a dot and the extension of the media type. */
  readonly path: string;
  readonly mimeType: string;
  readonly byteLength?: number;
  readonly filename?: string;
}

/** A file as a page sends it. The host stores it, and the message names it from then on. */
export interface UploadBlock {
  readonly type: 'upload';
  readonly bytes: Uint8Array;
  readonly filename?: string;
}

export interface ThinkingBlock {
  readonly type: 'thinking';
  readonly thinking: string;
  readonly redacted?: boolean;
  readonly thinkingSignature?: string;
}

export interface ToolCallBlock {
  readonly type: 'toolCall';
  readonly id: string;
  readonly name: string;
  readonly arguments: JsonObject;
  readonly thoughtSignature?: string;
}

export type UserBlock = TextBlock | ImageBlock | FileRefBlock;
export type AssistantBlock = TextBlock | ThinkingBlock | ToolCallBlock;

export interface MessageMetadata {
  /** Milliseconds since the epoch. */
  readonly timestamp?: number;
  /** Marks messages that the host made or changed itself. */
  readonly qivInternal?: InternalMark;
  readonly [key: string]: unknown;
}

export interface InternalMark {
  readonly kind: string;
  readonly anchorId?: string;
  readonly pruning?: 'preserve-until-compaction';
  readonly [key: string]: unknown;
}

export interface AssistantMetadata extends MessageMetadata {
  readonly api?: string;
  readonly provider?: string;
  readonly model?: string;
  readonly responseModel?: string;
  readonly responseId?: string;
  readonly reasoningLevel?: string;
  readonly reasoningDroppedByProvider?: number;
  readonly reasoningTimings?: readonly ReasoningTiming[];
  readonly diagnostics?: readonly Diagnostic[];
  readonly usage?: JsonObject;
  readonly stopReason?: string;
  readonly errorMessage?: string;
}

export interface ReasoningTiming {
  readonly contentIndex: number;
  readonly startedAtMs: number;
  readonly endedAtMs?: number;
}

export interface Diagnostic {
  readonly type: string;
  readonly [key: string]: unknown;
}

export interface ToolOutputMetadata extends MessageMetadata {
  /** The result was put in place of a run of the tool. */
  readonly substituted?: boolean;
  /** The person's answer that the call used. */
  readonly approval?: { readonly interruptId: string };
}

// Blocks of other kinds may come from newer versions and other devices, so only their type is asked for.
const blocks = z.array(z.looseObject({ type: z.string() }));
const base = {
  id: z.string().min(1),
  metadata: z.record(z.string(), z.unknown()).optional(),
};
const toolCall = { ...base, toolCallId: z.string(), toolName: z.string(), content: z.unknown() };

const userMessage = z.looseObject({
  ...base,
  role: z.literal('user'),
  content: z.union([z.string(), blocks]),
});
const providerMessage = z.discriminatedUnion('role', [
  userMessage,
  z.looseObject({ ...base, role: z.literal('assistant'), content: blocks }),
  z.looseObject({ ...toolCall, role: z.literal('tool-input') }),
  z.looseObject({ ...toolCall, role: z.literal('tool-output'), isError: z.boolean().optional() }),
]);

export const userMessageSchema = userMessage as unknown as z.ZodType<UserMessage>;

/** What the person says, with the files that they give. */
export interface SentMessage extends Omit<UserMessage, 'content'> {
  readonly content: string | readonly (UserBlock | UploadBlock)[];
}

export const sentMessageSchema = userMessage as unknown as z.ZodType<SentMessage>;
export const providerMessageSchema = providerMessage as unknown as z.ZodType<ProviderMessage>;

export const fileRefBlockSchema = z.looseObject({
  type: z.literal('file-ref'),
  path: z.string().refine(isAttachmentPath),
  mimeType: z.string().min(1),
  byteLength: z.int().nonnegative().optional(),
  filename: z.string().optional(),
}) as unknown as z.ZodType<FileRefBlock>;

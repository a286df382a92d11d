// What the messages of the runtime document protocol are made of.

import { isPlainRecord, type JsonObject } from '@zorlen/core';
import type { TransferEnvelope } from '@zorlen/rpc';
import { kernelIssueCodes, type KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import type { RuntimeContentRequest } from '../content/content-request.ts';
import type { SourceRevision } from '../results.ts';

/**
 * A member that may be absent. The types forbid an undefined one, but messages keep those when they are
 * sent, and none is worth losing the message.
 */
export function optional<Schema extends z.ZodType>(schema: Schema): z.ZodExactOptional<Schema> {
  return schema.optional() as unknown as z.ZodExactOptional<Schema>;
}

/** A list that its sender needn't own. */
export function listOf<Item>(
  item: z.ZodType<Item, Item>,
): z.ZodType<readonly Item[], readonly Item[]> {
  return z.array(item);
}

/**
 * A record that the receiver checks by its own means, or only hands on. Whatever a person may get wrong is
 * such a record: refusing it here would drop a message that nobody answers.
 */
export function recordOf<Type extends object>(): z.ZodType<Type, Type> {
  return z.custom<Type>(isPlainRecord, 'Expected a record');
}

export const jsonObject = recordOf<JsonObject>();
export const contentRequest = recordOf<RuntimeContentRequest>();

export const bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array, 'Expected bytes');

/** Files by rooted path that the host writes before it works. */
export const stage = z.custom<Readonly<Record<string, Uint8Array>>>(
  (value) =>
    isPlainRecord(value) && Object.values(value).every((file) => file instanceof Uint8Array),
  'Expected files by path',
);

/** The entry file of a model: its folder as a rooted path, and its base name. */
export const geometryFile = z.object({ path: z.string(), filename: z.string() });
export type GeometryFile = z.infer<typeof geometryFile>;

const errorLocation = z.object({
  fileName: z.string(),
  startLineNumber: z.number(),
  startColumn: z.number(),
  endLineNumber: optional(z.number()),
  endColumn: optional(z.number()),
});

const stackFrame = z.object({
  functionName: z.string(),
  fileName: z.string(),
  lineNumber: z.number(),
  columnNumber: z.number(),
  context: z.enum(['user', 'runtime', 'framework']),
});

const kernelIssue: z.ZodType<KernelIssue, KernelIssue> = z.object({
  message: z.string(),
  code: z.enum(kernelIssueCodes),
  type: z.enum(['runtime', 'kernel', 'compilation']),
  severity: z.enum(['error', 'warning']),
  location: optional(errorLocation),
  stackFrames: optional(listOf(stackFrame)),
  stack: optional(z.string()),
  details: optional(jsonObject),
});

/** Also tells whether an error that a kernel threw carries issues of its own. */
export const issues = listOf(kernelIssue);
export const failure = z.object({ success: z.literal(false), issues });

export const sourceRevision = recordOf<SourceRevision>();

/** Bytes on their way. The client sends the key back once it has them, and the host lets go. */
export const binaryPayload = z.object({ key: z.string(), bytes });
export type BinaryPayload = z.infer<typeof binaryPayload>;

/** How a host publishes bytes: `value` travels in their place, the transferables move beside it. */
export type BinaryDelivery = TransferEnvelope<BinaryPayload>;

/** An `ExportFile` whose bytes are on their way. */
export const deliveredFile = z.object({
  name: z.string(),
  mimeType: z.string(),
  bytes: binaryPayload,
});

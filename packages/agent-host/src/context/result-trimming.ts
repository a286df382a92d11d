// What a model needs of its tools' results to go on. People are shown more, and the log keeps all of it.

import type { ImageContent, Message as LoopMessage, TextContent } from '@earendil-works/pi-ai';
import { agentToolNamed, toolNames } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { resultDetailsOf } from '../messages/conversion.ts';
import { withoutPictures } from '../messages/screenshots.ts';

/** Characters of JSON. What a kernel tells of a broken surface can be longer than the model itself. */
const MAX_DETAILS_CHARACTERS = 6000;

/** Trims the results among the messages. Messages that need no trimming stay the very same. */
export function trimToolResultContext<Message extends LoopMessage>(
  messages: readonly Message[],
  { allowImageBlocks = true }: { readonly allowImageBlocks?: boolean } = {},
): Message[] {
  return messages.map((message) => {
    if (message.role !== 'toolResult') return message;
    const { content } = message;
    if (content.some(isImage)) {
      if (allowImageBlocks) return message;
      return { ...message, content: withoutPictures(content) };
    }
    const value = resultDetailsOf(message)?.content;
    if (value === undefined) return message;
    const trimmed = trimStructuredResult(message.toolName, value);
    if (trimmed === value) return message;
    return { ...message, content: [{ type: 'text', text: JSON.stringify(trimmed) }] };
  });
}

/** Returns what a model needs of a result: the value itself when nothing of it has to go. */
export function trimStructuredResult(toolName: string, value: JsonValue): JsonValue {
  if (!isPlainRecord(value)) return value;
  return (trimmedRecord(toolName, value) ?? value) as JsonValue;
}

function trimmedRecord(toolName: string, value: PlainRecord): PlainRecord | undefined {
  if (agentToolNamed(toolName)?.effect === 'file') return trimmedChange(toolName, value);
  const { images, status, message } = value;
  switch (toolName) {
    case toolNames.testModel: {
      const { passes: _, ...rest } = value;
      return Array.isArray(value.failures) && typeof value.total === 'number' ? rest : undefined;
    }
    case toolNames.screenshot:
      if (!Array.isArray(images)) return undefined;
      return {
        images: images.map((image: unknown) =>
          isPlainRecord(image) ? { view: image.view } : image,
        ),
        _trimmed: true,
        ...(typeof message === 'string' && { message }),
        ...provenanceOf(value),
      };
    case toolNames.evaluateModel:
      return typeof status === 'string' ? trimmedEvaluation(value) : undefined;
    default:
      return undefined;
  }
}

/** The model wrote the change itself, and would pay for the file before and after it with each further call. */
function trimmedChange(toolName: string, value: PlainRecord): PlainRecord | undefined {
  const { message, diffStats } = value;
  if (!isPlainRecord(diffStats)) return undefined;
  const { linesAdded, linesRemoved } = diffStats;
  const isTold = toolName !== toolNames.editFile && typeof message === 'string';
  return {
    ...(isTold && { message }),
    diffStats: { linesAdded, linesRemoved },
    ...provenanceOf(value),
  };
}

/** What the tool promises to tell of a model besides its issues. */
const modelFacts = [
  'savedValues',
  'printed',
  'defaultView',
  'views',
  'exports',
  'reachableFormats',
  'bounds',
  'mechanism',
  'admission',
];

function trimmedEvaluation(value: PlainRecord): PlainRecord {
  const { status, kernelIssues } = value;
  return {
    status,
    ...provenanceOf(value),
    ...(Array.isArray(kernelIssues) && { kernelIssues: kernelIssues.map(trimmedIssue) }),
    ...pick(value, modelFacts),
  };
}

const issueFields = [
  'code',
  'message',
  'location',
  'severity',
  'type',
  'stack',
  'stackFrames',
  'details',
];

function trimmedIssue(issue: unknown): unknown {
  if (!isPlainRecord(issue)) return issue;
  const kept = pick(issue, issueFields);
  if (kept.details === undefined) return kept;
  return { ...kept, details: trimKernelIssueDetails(issue.code, issue.details) };
}

export function trimKernelIssueDetails(code: unknown, details: unknown): unknown {
  if (fits(details)) return details;
  const reason = `details exceeded ${MAX_DETAILS_CHARACTERS} characters`;
  const cut = { _trimmed: true, reason };
  if (code !== 'GEOMETRY_INVALID' || !isPlainRecord(details)) return cut;
  const { producer, geometry } = details;
  const kept = {
    _trimmed: true,
    ...(producer !== undefined && { producer }),
    ...(isPlainRecord(geometry) && { geometry: pick(geometry, geometryFields) }),
  };
  return fits(kept) ? kept : cut;
}

const geometryFields = [
  'partName',
  'partIndex',
  'sourceName',
  'nativeValidation',
  'exportValidation',
  'topology',
  'hints',
];

function fits(details: unknown): boolean {
  return (JSON.stringify(details) ?? '').length <= MAX_DETAILS_CHARACTERS;
}

/** The sources by which a result holds. */
function provenanceOf(value: PlainRecord): PlainRecord {
  return pick(value, ['sourceRevision', 'sourceRevisions', 'revision']);
}

function pick(record: PlainRecord, fields: readonly string[]): PlainRecord {
  const present = fields.filter((field) => record[field] !== undefined);
  return Object.fromEntries(present.map((field) => [field, record[field]]));
}

function isImage({ type }: TextContent | ImageContent): boolean {
  return type === 'image';
}

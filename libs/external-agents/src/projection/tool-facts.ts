import { isAbsolute, relative, resolve, sep } from 'node:path';
import type { ToolCallUpdate } from '@agentclientprotocol/sdk';
import { createFileEditDiffStats } from '@zorlen/chat';
import { isPlainRecord, type JsonObject, type JsonValue, type PlainRecord } from '@zorlen/core';
import type { CallFacts } from './qiv-mcp-call.ts';

/** Returns what an update tells of a call. The agent names its tool below the given key of the metadata, or beside it. */
export function callFacts(update: ToolCallUpdate, metadataKey?: string): CallFacts {
  const { toolCallId, kind, title, status, locations, content, _meta: meta } = update;
  const nativeName = update.name ?? nativeNameIn(meta, metadataKey);
  const given = { kind, title, status, nativeName, content, meta };
  return toJson({
    toolCallId,
    ...Object.fromEntries(
      Object.entries(given).filter(([, value]) => value !== undefined && value !== null),
    ),
    ...(locations && {
      locations: locations.map(({ line, ...location }) => ({
        ...location,
        ...(typeof line === 'number' && { line }),
      })),
    }),
  }) as CallFacts;
}

function nativeNameIn(metadata: ToolCallUpdate['_meta'], key = ''): string | undefined {
  const own = metadata?.[key];
  const { toolName, name } = isPlainRecord(own) ? own : {};
  return [toolName, name, metadata?.['toolName']].find((one) => typeof one === 'string');
}

/** What came out of a call, in the form in which the application's own tools answer where there is one. */
export function callResult(
  { content, status }: CallFacts,
  rawOutput: unknown,
  cwd: string,
): JsonValue {
  const items = Array.isArray(content) ? content.filter(isPlainRecord) : [];
  const diffs = items.filter(({ type }) => type === 'diff');
  if (diffs.length > 0 && status !== 'failed') return fileChanges(diffs, cwd);
  const blocks = items.map((item) => (isPlainRecord(item.content) ? item.content : item));
  const texts = blocks.flatMap(({ text }) => (typeof text === 'string' ? text : []));
  const others = blocks.filter(({ text, type }) => typeof text !== 'string' && type !== 'terminal');
  if (others.length > 0) return toJson({ content: texts.join('\n'), attachments: others });
  if (texts.length > 0) return withoutFence(texts.join('\n'));
  // What a command of Codex printed.
  const printed = isPlainRecord(rawOutput) ? rawOutput.formatted_output : undefined;
  return typeof printed === 'string' ? printed : toJson(rawOutput ?? '');
}

/** Agents wrap what a command printed into a code block. */
function withoutFence(text: string): string {
  return /^```\w*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text;
}

const MAX_COMPARED_CHARACTERS = 200_000; // of a longer file nobody reads the changes in a chat

function fileChanges(diffs: readonly PlainRecord[], cwd: string): JsonValue {
  const changes = diffs.map(({ path, oldText, newText }) => ({
    path: relativePathOf(textOf(path), cwd),
    before: textOf(oldText),
    after: textOf(newText),
  }));
  const length = changes.reduce((sum, { before, after }) => sum + before.length + after.length, 0);
  if (length > MAX_COMPARED_CHARACTERS) {
    return `Changed ${Array.from(new Set(changes.map(({ path }) => path))).join(', ')}`;
  }
  const [first, ...others] = changes.map(({ path, before, after }) => ({
    success: true,
    revision: { path },
    diffStats: createFileEditDiffStats(before, after) as unknown as JsonObject,
  }));
  return { ...first!, ...(others.length > 0 && { others }) };
}

/** Paths outside the folder stay whole. */
export function relativePathOf(path: string, cwd: string): string {
  const inside = relative(cwd, resolve(cwd, path));
  return inside.startsWith('..') || isAbsolute(inside) ? path : inside.split(sep).join('/');
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function toJson(value: unknown): JsonValue {
  return JSON.parse(JSON.stringify(value ?? null)) as JsonValue;
}

import {
  normalizeToolInput,
  toolNames,
  type ToolInvocation,
  type ToolRegistry,
} from '@zorlen/chat/contract';
import { contentDigestOf, isPlainRecord, type JsonValue } from '@zorlen/core';
import type { History } from '../contract/history.ts';

/**
 * Tells the tools that replace or delete a file what this chat knows of it. They refuse where the person has typed there
 * since.
 */
export function withKnownFiles(tools: ToolRegistry, history: () => Promise<History>): ToolRegistry {
  return {
    ...tools,
    async invoke(invocation) {
      const isWhole = invocation.toolName === toolNames.createFile;
      if (!isWhole && invocation.toolName !== toolNames.deleteFile) return tools.invoke(invocation);
      const path = pathOf(invocation);
      const known = path === undefined ? undefined : knowledgeOf(path, await history());
      const knownDigest = isWhole ? known?.text : known?.latest;
      return tools.invoke(knownDigest === undefined ? invocation : { ...invocation, knownDigest });
    },
  };
}

function pathOf({ toolName, input }: Pick<ToolInvocation, 'toolName' | 'input'>) {
  const read = normalizeToolInput(toolName, input);
  return isPlainRecord(read) && typeof read.targetFile === 'string' ? read.targetFile : undefined;
}

interface Knowledge {
  /** The digest of the last version that the model knows from its first line to its last. */
  readonly text?: string | undefined;
  /** The digest of which it was told last. */
  readonly latest?: string | undefined;
  /** What it has read of the latest version: the lines up to this one. */
  readonly readLines: number;
}

/** What the model knew of a file when it wrote its last answer, and what the calls of that answer have made of it. */
export function knowledgeOf(path: string, history: History): Knowledge {
  const lastAnswer = history.findLastIndex(({ role }) => role === 'assistant');
  let known: Knowledge = { readLines: 0 };
  for (const [index, message] of history.entries()) {
    if (message.role !== 'tool-output' || message.isError) continue;
    const told = toldOf(message.content);
    if (told?.path !== path) continue;
    const isRead = message.toolName === toolNames.readFile;
    if (!isRead) known = afterChange(known, told);
    // The model hasn't seen yet what it reads beside this call.
    else if (index < lastAnswer) known = afterRead(known, told);
  }
  return known;
}

interface Told {
  readonly path: string;
  readonly digest: string;
  readonly content: Readonly<Record<string, JsonValue>>;
}

function toldOf(content: JsonValue): Told | undefined {
  if (!isPlainRecord(content) || !isPlainRecord(content.revision)) return undefined;
  const { path, digest } = content.revision;
  if (typeof path !== 'string' || typeof digest !== 'string') return undefined;
  return { path, digest, content: content as Told['content'] };
}

/** Long files come in parts, which count once they are there without a gap. */
function afterRead(known: Knowledge, { digest, content }: Told): Knowledge {
  const { startLine = 1, endLine = 0, totalLines = 0 } = content;
  const before = known.latest === digest ? known.readLines : 0;
  const isNext = Number(startLine) <= before + 1;
  const readLines = isNext ? Math.max(before, Number(endLine)) : before;
  const isWhole = readLines >= Number(totalLines);
  return { text: isWhole ? digest : known.text, latest: digest, readLines };
}

/** An edit works on the text of its moment, in which the person may have typed what the model has never seen. */
function afterChange(known: Knowledge, { digest, content }: Told): Knowledge {
  const { diffStats } = content;
  const isEdit = 'occurrences' in content;
  if (!isEdit || !isPlainRecord(diffStats))
    return { text: digest, latest: digest, readLines: Infinity };
  // The text comes without the byte order mark that the file may begin with.
  const texts = ['', '\uFEFF'].map((mark) => `${mark}${String(diffStats.originalContent)}`);
  const before = new Set<unknown>(
    texts.map((text) => contentDigestOf(new TextEncoder().encode(text))),
  );
  const isKnown = before.has(known.text);
  return {
    text: isKnown ? digest : known.text,
    latest: before.has(known.latest) ? digest : known.latest,
    readLines: isKnown ? Infinity : 0,
  };
}

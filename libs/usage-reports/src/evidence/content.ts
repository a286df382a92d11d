// What was said and made in a run, cut to sizes that can be sent.

import { isPlainRecord, sha256Hex } from '@zorlen/core';
import { digestOf, type ContentPart, type ContentSection, type Coverage } from './envelope.ts';
import { evidenceLimits, redactSource, retainText, untold, utf8Prefix } from './retained-text.ts';

/** How much is sent of what was said and made, in UTF-8 bytes. */
export interface ContentScale {
  /** The most of one part. */
  readonly part: number;
  /** The most of all design sources together. */
  readonly design: number;
}

/** Scales that are tried one after the other until a record fits. */
export const contentScales: readonly ContentScale[] = [
  { part: 64 * 1024, design: 256 * 1024 },
  { part: 16 * 1024, design: 64 * 1024 },
  { part: 4 * 1024, design: 16 * 1024 },
];

export interface ToolFacts {
  readonly call: string;
  readonly toolName: string;
  readonly arguments?: unknown;
  readonly result?: unknown;
  readonly output?: { readonly isError: boolean };
}

export interface RootFacts {
  readonly prompt: unknown;
  readonly reply: unknown;
  readonly sources: readonly SourceFile[];
  readonly checks: readonly CheckFacts[];
}

/**
 * `text` is absent when the bytes are too many or aren't valid UTF-8. `bytes` is the size of the
 * file either way, so a source can be named without being told.
 */
export interface SourceFile {
  readonly path: string;
  readonly text?: string;
  readonly bytes: number;
}

export interface CheckFacts {
  readonly toolName: string;
  readonly result: string;
  readonly requirements: readonly string[];
}

export interface ContentSections {
  readonly input: ContentSection | null;
  readonly output: ContentSection | null;
}

const mostParts = 64;
const longestPath = 256;

/**
 * Missing arguments are told as "{}", while a missing result leaves the whole output null. An
 * empty result is different: it still makes a part.
 */
export async function toolContent(tool: ToolFacts, scale: ContentScale): Promise<ContentSections> {
  const { call, toolName: name, arguments: given = {}, result } = tool;
  const text = typeof given === 'string' ? given : JSON.stringify(given);
  const asked = { kind: 'tool-call', call, name, ...retainText(text, scale.part) } as const;
  const input = { messages: [{ role: 'assistant', parts: [asked] }], omitted: 0 } as const;
  if (result === undefined) return { input, output: null };

  const { text: answer = '', media } = await textAndMedia(result);
  const bytes = Buffer.byteLength(answer);
  const error = tool.output?.isError ?? false;
  // This limit doesn't depend on the scale. An answer above it is told by digest and size at each
  // scale; a smaller one is cut to the scale's part and needs no digest.
  const told =
    bytes > evidenceLimits.text
      ? { digest: digestOf(answer), originalBytes: bytes, ...untold }
      : { digest: null, ...retainText(answer, scale.part) };
  const part = { kind: 'tool-result', call, error, ...told } as const;
  return { input, output: bounded('tool', [part, ...media]) };
}

export async function rootContent(root: RootFacts, scale: ContentScale): Promise<ContentSections> {
  const prompt = await textAndMedia(root.prompt);
  const reply = await textAndMedia(root.reply);
  let design = scale.design;
  const sources: ContentPart[] = [];
  // The order decides which sources get a share of the design budget, so it must not depend on how
  // the caller listed them. Sorting a copy leaves the caller's list as it was.
  for (const file of root.sources.toSorted(byPath)) {
    // A source that doesn't fit is told by its digest, and the budget stays for later ones. With a
    // part of 4096 and a design of 16384, four files of 4000 bytes leave 384: a fifth of 4000 is
    // not kept, but a following one of 300 still is.
    const keep = file.text !== undefined && file.bytes <= Math.min(design, scale.part);
    if (keep) design -= file.bytes;
    sources.push(await sourcePart(file, keep, scale));
  }
  const said = [...textPart(prompt.text, scale), ...prompt.media];
  // `bounded` drops parts from the end, so this order is a ranking. One reply, 60 sources and 5
  // checks make 66 parts, and the last two checks are left out.
  const made = [...textPart(reply.text, scale), ...sources, ...root.checks.map(checkPart)];
  return {
    input: said.length > 0 ? bounded('user', said) : null,
    output: made.length > 0 ? bounded('assistant', made) : null,
  };
}

/**
 * Compares code units and not by language, so that the order is the same on every machine.
 */
function byPath({ path: first }: SourceFile, { path: second }: SourceFile): number {
  return first < second ? -1 : Number(first > second);
}

export async function sourcePart(
  { path, text, bytes }: SourceFile,
  keep: boolean,
  scale: ContentScale,
): Promise<ContentPart> {
  // The path is redacted while it is whole, since a cut could split what the redaction looks for.
  // Control characters go next, and a path of which nothing is left gets a placeholder.
  const name = utf8Prefix(redactSource(path).text.replace(/[\0-\x1f]/g, ''), longestPath);
  // A null digest has two meanings: the text itself is told, or there was no text to digest. In
  // the second case `originalBytes` still gives the size.
  const told =
    keep && text !== undefined
      ? { digest: null, ...retainText(text, scale.part) }
      : { digest: text === undefined ? null : digestOf(text), originalBytes: bytes, ...untold };
  return { kind: 'source', path: name || '[path]', ...told };
}

function checkPart({ toolName, result, requirements }: CheckFacts): ContentPart {
  const named = requirements.join(', ') || 'no requirements named';
  return { kind: 'check', result, ...retainText(`${toolName} ${result}: ${named}`) };
}

/**
 * Empty text makes no part. A prompt with neither text nor media therefore ends as a null input in
 * `rootContent`, not as an empty message.
 */
function textPart(text: string | undefined, scale: ContentScale): ContentPart[] {
  return text ? [{ kind: 'text', ...retainText(text, scale.part) }] : [];
}

/** Reads what a message says, without the agent's thoughts and calls. */
export async function textAndMedia(
  content: unknown,
): Promise<{ readonly text?: string; readonly media: readonly ContentPart[] }> {
  if (typeof content === 'string') return { text: content, media: [] };
  if (!Array.isArray(content)) {
    return content === undefined ? { media: [] } : { text: JSON.stringify(content), media: [] };
  }
  const texts: string[] = [];
  const media: ContentPart[] = [];
  // Entries that aren't records, such as a bare string in the list, are passed over.
  for (const block of content.filter(isPlainRecord)) {
    const { type, text, data, mimeType, byteLength } = block;
    // This must come before the branches below: the last of them writes unknown blocks out as
    // JSON, and would tell the thoughts and calls too.
    if (typeof type === 'string' && unsaid.has(type)) continue;
    if (type === 'text' && typeof text === 'string') texts.push(text);
    else if (type === 'image' && typeof data === 'string') {
      media.push(mediaPart(mimeType, Buffer.from(data, 'base64')));
    } else if (type === 'file-ref') {
      // A size that is negative, NaN or no number at all counts as 0.
      const isSize = typeof byteLength === 'number' && byteLength >= 0;
      media.push(mediaPart(mimeType, isSize ? byteLength : 0));
    } else texts.push(JSON.stringify(block));
  }
  return { ...(texts.length > 0 && { text: texts.join('\n') }), media };
}

const unsaid: ReadonlySet<string> = new Set(['thinking', 'toolCall', 'redactedThinking']);

/** Pictures stay here: only their digests tell them apart. */
function mediaPart(mimeType: unknown, content: Uint8Array | number): ContentPart {
  // A number stands for a file that is only referred to: its size is known, but there are no bytes
  // here to digest.
  const isInline = typeof content !== 'number';
  return {
    kind: 'media',
    mimeType: typeof mimeType === 'string' ? utf8Prefix(mimeType, 128) : '',
    bytes: isInline ? content.byteLength : content,
    digest: isInline ? sha256Hex(content) : null,
  };
}

function bounded(
  role: ContentSection['messages'][number]['role'],
  parts: readonly ContentPart[],
): ContentSection {
  const kept = parts.slice(0, mostParts);
  return { messages: [{ role, parts: kept }], omitted: parts.length - kept.length };
}

/**
 * The worst mark wins: one truncated or left out part outranks any number of redacted ones. Media
 * parts carry no mark and count as "none". What a null section means is up to the caller, who
 * passes it as `missing`.
 */
export function sectionCoverage(section: ContentSection | null, missing: Coverage): Coverage {
  if (!section) return missing;
  const marks = section.messages
    .flatMap(({ parts }) => parts)
    .map((part) => ('redaction' in part ? part.redaction : 'none'));
  if (section.omitted > 0 || marks.includes('truncated')) return 'truncated';
  return marks.includes('redacted') ? 'redacted' : 'complete';
}

import { createReadStream } from 'node:fs';
import { join, resolve } from 'node:path';
import { CodedError, concatBytes, contentDigestOf } from '@zorlen/core';
import { projectFileAt } from '@zorlen/filesystem';
import { confine, MaskedPathError } from './confine.ts';

/** The files of the folder in which a session works. */
export interface SessionFiles {
  readFileStream(path: string): AsyncIterable<Uint8Array>;
  writeFile(path: string, bytes: Uint8Array): Promise<void>;
}

export interface ReadParameters {
  readonly path: string;
  /** The first line, counted from 1. */
  readonly line?: unknown;
  /** The number of lines. */
  readonly limit?: unknown;
}

const MAX_BYTES = 16 * 1024 * 1024; // no model reads more, and this process serves all projects

export async function readSessionTextFile(
  cwd: string,
  files: Pick<SessionFiles, 'readFileStream'>,
  parameters: ReadParameters,
  skillRoots: readonly string[] = [],
  known: KnownTexts = new Map(),
): Promise<string> {
  const { path } = parameters;
  const stream = await openConfined(cwd, files, path, skillRoots);
  const { line, limit } = parameters;
  const isPart = isNumber(line) || isNumber(limit);
  const first = isNumber(line) ? Math.max(1, Math.trunc(line)) : 1;
  const count = isNumber(limit) ? Math.max(0, Math.trunc(limit)) : Infinity;
  const text = await readText(stream, path, isPart ? first - 1 + count : Infinity);
  if (!isPart) {
    const confined = await confine(cwd, path, 'read').catch(() => undefined); // a skill lies elsewhere
    if (confined !== undefined) known.set(confined, digestOf(text));
    return text;
  }
  return text
    .split('\n')
    .slice(first - 1, first - 1 + count)
    .join('\n');
}

/** Besides the project, agents may read the skills that were published for them. */
async function openConfined(
  cwd: string,
  files: Pick<SessionFiles, 'readFileStream'>,
  path: string,
  skillRoots: readonly string[],
): Promise<AsyncIterable<Uint8Array>> {
  try {
    return files.readFileStream(await confine(cwd, path, 'read'));
  } catch (error) {
    if (!(error instanceof MaskedPathError)) throw error;
    for (const root of skillRoots) {
      try {
        return createReadStream(join(root, await confine(root, resolve(cwd, path), 'read')));
      } catch (refusal) {
        if (!(refusal instanceof MaskedPathError)) throw refusal;
      }
    }
    throw error;
  }
}

/** Reads no further than the last line that is asked for. */
async function readText(
  stream: AsyncIterable<Uint8Array>,
  path: string,
  lines: number,
): Promise<string> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  let seen = 0;
  for await (const chunk of stream) {
    chunks.push(chunk);
    length += chunk.length;
    if (lines < Infinity) for (const byte of chunk) if (byte === lineFeed) seen += 1;
    if (seen >= lines) break;
    if (length > MAX_BYTES) {
      const message = `${path} is larger than ${MAX_BYTES / 2 ** 20} MB. Read it in parts, by line and limit.`;
      throw new CodedError('FILE_TOO_LARGE', message);
    }
  }
  let bytes = concatBytes(chunks);
  // What lies behind the last whole line may end within a letter.
  if (seen >= lines) bytes = bytes.subarray(0, bytes.lastIndexOf(lineFeed) + 1);
  const hasMark = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf;
  if (!hasMark && bytes.subarray(0, 512).includes(0)) throw textOnly();
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw textOnly();
  }
}

const lineFeed = 10;

function textOnly(): CodedError {
  const message =
    'ACP fs/read_text_file supports UTF-8 text only. Images must be delivered as image content blocks.';
  return new CodedError('INVALID_TEXT_ENCODING', message);
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && !Number.isNaN(value);
}

/** The digests of texts by their paths, as an agent was given them or has written them in a turn. */
export type KnownTexts = Map<string, string>;

export async function writeSessionTextFile(
  cwd: string,
  files: SessionFiles,
  { path, content }: { readonly path: string; readonly content: string },
  ownNotes: readonly string[] = [],
  known: KnownTexts = new Map(),
): Promise<void> {
  // An encoder makes nothing of other values, and the file would be emptied.
  if (typeof (content as unknown) !== 'string') {
    throw new CodedError('VALIDATION_ERROR', `The content for ${path} must be a text.`);
  }
  const confined = await confine(cwd, path, 'write', ownNotes);
  const bytes = new TextEncoder().encode(content);
  const refusal = projectFileAt(confined)?.check(bytes);
  if (refusal !== undefined) throw new CodedError('VALIDATION_ERROR', refusal);
  const knownDigest = known.get(confined);
  if (knownDigest !== undefined) {
    const now = await readText(files.readFileStream(confined), path, Infinity).catch(() => content);
    // It is told once: the agent may read the file again by a tool of its own, of which nobody hears.
    known.delete(confined);
    if (now !== content && digestOf(now) !== knownDigest) {
      throw new CodedError('FILE_CHANGED', `${path} has changed since you read it. Read it again.`);
    }
  }
  await files.writeFile(confined, bytes);
  known.set(confined, digestOf(content));
}

function digestOf(text: string): string {
  return contentDigestOf(new TextEncoder().encode(text));
}

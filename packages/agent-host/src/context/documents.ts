// A document travels through the history as a short text, its sentinel. Only the body of a request holds the
// document itself, in the form of its provider.

import { isPlainRecord, randomUuid, type PlainRecord } from '@zorlen/core';

export interface RequestDocument {
  /** base64 */
  readonly data: string;
  readonly mediaType: string;
  readonly filename?: string;
}

/** Documents by the keys that sentinels name. */
export type RequestDocuments = Readonly<Record<string, RequestDocument>>;

/**
 * The sentinels of one session. They hold random letters and are never stored, so no file and no person can write
 * one: a text that only looks like a sentinel stays what it is.
 */
export class DocumentSentinels {
  readonly #opening = `[qiv-document-${randomUuid()}:`;
  readonly #embedded = new RegExp(String.raw`${RegExp.escape(this.#opening)}([\w-]+)\]`, 'g');

  /** The text that stands for a document. */
  documentSentinel(key: string): string {
    return `${this.#opening}${key}]`;
  }

  /** The key when the text is one sentinel and nothing else. */
  standaloneSentinel(text: string): string | undefined {
    const [match] = text.matchAll(this.#embedded);
    return match?.[0] === text ? match[1] : undefined;
  }

  replaceEmbedded(text: string, replacementOf: (key: string) => string): string {
    return text.replace(this.#embedded, (_, key: string) => replacementOf(key));
  }

  isIn(text: string): boolean {
    return text.includes(this.#opening);
  }
}

const textBlockTypes: ReadonlySet<unknown> = new Set(['text', 'input_text']);

/**
 * Makes the hook that puts the documents into the body of one call, in place. The hook returns the body when it changed
 * it. It throws rather than let a sentinel out.
 */
export function rewriteDocumentSentinels({
  wire,
  documents,
  sentinels,
}: {
  readonly wire: string;
  readonly documents: RequestDocuments;
  readonly sentinels: DocumentSentinels;
}): (payload: unknown) => unknown {
  const nativeBlockFor = (value: PlainRecord, role: unknown): object | undefined => {
    if (role !== 'user' || !textBlockTypes.has(value.type)) return undefined;
    const hash = typeof value.text === 'string' && sentinels.standaloneSentinel(value.text);
    if (!hash) return undefined;
    const document = Object.hasOwn(documents, hash) && documents[hash];
    if (document) return nativeBlock({ wire, hash, document, cacheControl: value.cache_control });
    throw new Error(
      `Refusing the model request: sentinel ${hash} names a document this request does not carry.`,
    );
  };
  const nameIn = (text: string): string => {
    const named = sentinels.replaceEmbedded(text, (key) => {
      const filename = Object.hasOwn(documents, key) && documents[key]!.filename;
      return filename ? `[attached document: ${filename}]` : '[attached document]';
    });
    if (!sentinels.isIn(named)) return named;
    throw new Error('Refusing the model request: a document sentinel would reach the provider.');
  };

  return (payload) => {
    let isChanged = false;
    const rewrite = (value: unknown, above: unknown): unknown => {
      if (typeof value === 'string') {
        if (!sentinels.isIn(value)) return value;
        isChanged = true;
        return nameIn(value);
      }
      if (Array.isArray(value)) {
        for (const [index, item] of value.entries()) value[index] = rewrite(item, above);
      } else if (isPlainRecord(value)) {
        const role = typeof value.role === 'string' ? value.role : above;
        const block = nativeBlockFor(value, role);
        if (block) {
          isChanged = true;
          return block;
        }
        for (const [key, member] of Object.entries(value)) {
          const rewritten = rewrite(member, role);
          if (rewritten !== member) value[key] = rewritten;
        }
      }
      return value;
    };
    const body = rewrite(payload, undefined);
    return isChanged ? body : undefined;
  };
}

/** A PDF in the form of a provider. */
export function nativeBlock({
  wire,
  hash,
  document,
  cacheControl,
}: {
  readonly wire: string;
  readonly hash: string;
  readonly document: RequestDocument;
  readonly cacheControl?: unknown;
}): object {
  const { data, mediaType } = document;
  if (mediaType !== 'application/pdf') {
    throw new Error(`${mediaType} documents are not supported by the Qiv model gateway.`);
  }
  const name = nameOf(hash, document);
  if (wire === 'anthropic-messages') {
    return {
      type: 'document',
      title: name,
      source: { type: 'base64', media_type: mediaType, data },
      ...(cacheControl !== undefined && { cache_control: cacheControl }),
    };
  }
  const file = { filename: name, file_data: `data:${mediaType};base64,${data}` };
  return wire === 'openai-responses' ? { type: 'input_file', ...file } : { type: 'file', file };
}

function nameOf(hash: string, { filename }: RequestDocument): string {
  return filename || `document-${hash.slice(0, 8)}.pdf`;
}

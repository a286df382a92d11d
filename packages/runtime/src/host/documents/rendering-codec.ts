/*
 * Splits a rendering into a small JSON record and one separate content leaf, and joins the two
 * again. The record names its leaf by digest, so decoding parses the JSON first and then looks the
 * leaf up among those it was given.
 */
import { contentDigestOf, type ContentDigest } from '@zorlen/core';
import type { ComputeCodec } from '../../contracts/compute.ts';
import type { KernelRenderResult } from '../../contracts/kernel.ts';
import type { KernelSuccess } from '../../contracts/results.ts';

interface StoredRendering {
  readonly rendered: KernelSuccess<Omit<KernelRenderResult, 'content'>>;
  readonly kind: 'text' | 'bytes';
  readonly content: ContentDigest;
}

/** Stores what a kernel rendered: the content as it is, so that equal ones are stored once, and the rest as JSON. */
export const renderingCodec: ComputeCodec<KernelSuccess<KernelRenderResult>> = {
  id: 'zorlen.rendering',
  version: '1',
  mediaType: 'application/json',
  encode({ value }) {
    const { content, ...data } = value.data;
    // Text is digested as its UTF-8 bytes, which alone no longer tell whether they were text. The
    // `kind` below keeps that, so that decoding gives back a string for a string.
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content;
    const digest = contentDigestOf(bytes);
    const stored: StoredRendering = {
      rendered: { ...value, data },
      kind: typeof content === 'string' ? 'text' : 'bytes',
      content: digest,
    };
    return {
      bytes: new TextEncoder().encode(JSON.stringify(stored)),
      content: [bytes],
      digests: [digest],
    };
  },
  decode({ bytes, content: leaves }) {
    const stored = JSON.parse(new TextDecoder().decode(bytes)) as StoredRendering;
    const leaf = leaves.get(stored.content);
    // An empty leaf still passes, as an empty byte array is truthy; just an absent one fails.
    if (!leaf) throw new Error('A stored rendering has lost its content.');
    const content = stored.kind === 'text' ? new TextDecoder().decode(leaf) : leaf;
    return { ...stored.rendered, data: { ...stored.rendered.data, content } };
  },
};

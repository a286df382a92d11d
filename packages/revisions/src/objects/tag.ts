/*
 * Writes annotated tags in Git's form and reads them back. Both ways go through the same header
 * helpers as commits, but tags written here name a commit in every case, while those that are read
 * may name another type.
 */
import type { ObjectFormat } from '../contract/port.ts';
import { encodeHeader, splitHeader, splitMessage } from './headers.ts';
import {
  assertObjectId,
  checkedFormat,
  encodeObject,
  GitObjectError,
  type EncodedObject,
} from './object-format.ts';
import { encodeSignature, parseSignature, type GitSignature } from './signature.ts';

export interface TagObject {
  /** The id of what is named, and its type: always "commit" in tags of ours. */
  readonly object: string;
  readonly type: string;
  readonly tag: string;
  readonly tagger: GitSignature;
  readonly message: string;
}

/**
 * There is no `type` to pass, as it is written as "commit". So `object` must be the id of one;
 * only its form is checked here.
 */
export function encodeTag(
  tag: Omit<TagObject, 'type'> & { readonly objectFormat: ObjectFormat },
): EncodedObject {
  const format = checkedFormat(tag.objectFormat);
  assertObjectId(tag.object, format);
  // A line break would carry the name on into a second line, which `decodeTag` doesn't join again.
  if (tag.tag === '' || tag.tag.includes('\n')) throw new GitObjectError('Tag name is malformed.');
  const headers = [
    encodeHeader('object', tag.object),
    encodeHeader('type', 'commit'),
    encodeHeader('tag', tag.tag),
    encodeHeader('tagger', encodeSignature(tag.tagger)),
  ];
  return encodeObject('tag', Buffer.from(`${headers.join('')}\n${tag.message}`), format);
}

export function decodeTag(body: Uint8Array): TagObject {
  const [lines, message] = splitMessage(body, 'Tag');
  // If a name is repeated, its last value wins, as in any `Map` built from pairs.
  const headers = new Map(lines.map((line) => splitHeader(line, 'Tag')));
  const object = headers.get('object');
  const tag = headers.get('tag');
  const tagger = headers.get('tagger');
  if (object === undefined || tag === undefined || tagger === undefined) {
    throw new GitObjectError('Tag object is missing a required header.');
  }
  // A missing type is read as "commit" and, unlike the other headers, is no error.
  const type = headers.get('type') ?? 'commit';
  return Object.freeze({ object, type, tag, tagger: parseSignature(tagger), message });
}

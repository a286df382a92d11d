/*
 * Computes the ids of Git objects and guards the two formats they come in. `idLengths` is the one
 * list of known formats: the checks of names and ids, and the zero id, all rest on it.
 * `encodeObject` hashes through `createDigest`, which in turn refuses unknown formats.
 */
import { createHash } from 'node:crypto';
import { CodedError } from '@zorlen/core';
import type { ObjectFormat } from '../contract/port.ts';

/** A commit or tag that can't be written or read. */
export class GitObjectError extends CodedError {
  constructor(message: string) {
    super('INVALID_COMMIT', message);
  }
}

export interface Digest {
  update(bytes: Uint8Array | string): void;
  finish(): Buffer;
}

/**
 * The format is checked first because `createHash` would also accept algorithms that Git has no
 * ids for, such as md5.
 */
export function createDigest(format: ObjectFormat): Digest {
  const hash = createHash(checkedFormat(format));
  let isFinished = false;
  const assertOpen = () => {
    if (isFinished) throw new TypeError('This digest has already finished; start another one.');
  };
  return {
    update(bytes) {
      assertOpen();
      hash.update(bytes);
    },
    finish() {
      assertOpen();
      isFinished = true;
      return hash.digest();
    },
  };
}

const idLengths: Readonly<Record<ObjectFormat, number>> = { sha1: 40, sha256: 64 };

export function isObjectFormat(name: string): name is ObjectFormat {
  // Looks at own keys only, so that inherited names such as "toString" don't pass for formats.
  return Object.hasOwn(idLengths, name);
}

export function checkedFormat(format: string): ObjectFormat {
  if (isObjectFormat(format)) return format;
  throw new TypeError(`Unknown Git object format: ${JSON.stringify(format)}`);
}

export function assertObjectId(id: string, format: ObjectFormat): void {
  // Capital letters are refused too, since Git writes its ids in lower case.
  if (id.length !== idLengths[format] || !/^[0-9a-f]+$/.test(id)) {
    throw new GitObjectError(`Not a ${format} object id: ${JSON.stringify(id)}`);
  }
}

/** What Git writes where a ref names nothing. */
export function zeroObjectId(format: ObjectFormat): string {
  return '0'.repeat(idLengths[format]);
}

export interface EncodedObject {
  readonly oid: string;
  readonly body: Buffer;
}

/** The id that Git gives an object of this type and body. */
export function encodeObject(
  type: 'commit' | 'tag' | 'tree',
  body: Buffer,
  format: ObjectFormat,
): EncodedObject {
  const digest = createDigest(format);
  // Git hashes this header along with the body, but `body` is returned without it. The length is
  // in bytes: an empty tree starts with "tree 0" and a NUL.
  digest.update(`${type} ${body.length}\0`);
  digest.update(body);
  return { oid: digest.finish().toString('hex'), body };
}

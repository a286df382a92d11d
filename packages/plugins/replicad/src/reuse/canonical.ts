import { isPlainRecord, sha256Hex } from '@zorlen/core';
import type { Vector } from 'replicad';
import type { ReplicadLibrary } from '../library/replicad-library.ts';

/** Stands for a callback, of which nothing is known before it has run. */
export const callback = Symbol('callback');

/** What can't be named, and why. */
export class Opaque {
  readonly reason: string;

  constructor(reason: string) {
    this.reason = reason;
  }
}

export type Canonical = string | typeof callback | Opaque;

interface CanonicalOptions {
  readonly library: Pick<ReplicadLibrary, 'Plane' | 'Vector'>;
  /** The name of an object that an operation has made. */
  idOf(value: object): string | undefined;
}

/** A longer text is named by its digest, as names go into other names. */
const MAX_TEXT_LENGTH = 128;

/** Only a value that contains itself goes deeper. */
const MAX_DEPTH = 32;

/** Names values: equal ones have equal texts, and different ones never have. */
export function createCanonical({
  library,
  idOf,
}: CanonicalOptions): (value: unknown) => Canonical {
  const { Plane, Vector } = library;

  function canonical(value: unknown, depth: number): Canonical {
    switch (typeof value) {
      case 'number':
        return canonicalNumber(value);
      case 'string':
        return value.length > MAX_TEXT_LENGTH ? `s#${digestOf(value)}` : JSON.stringify(value);
      case 'boolean':
        return value ? 'T' : 'F';
      case 'undefined':
        return 'u';
      case 'function':
        return callback;
      case 'object':
        return value === null ? 'n' : canonicalObject(value, depth);
      default:
        return new Opaque(`type ${typeof value}`);
    }
  }

  function canonicalObject(value: object, depth: number): Canonical {
    const id = idOf(value);
    if (id !== undefined) return `#${id}`;
    if (ArrayBuffer.isView(value)) {
      const { buffer, byteOffset, byteLength } = value;
      return `${classNameOf(value)}#${sha256Hex(new Uint8Array(buffer, byteOffset, byteLength))}`;
    }
    if (Array.isArray(value)) {
      return join(value, 'array', depth, (texts) => `[${texts.join(',')}]`);
    }
    if (value instanceof Vector) return canonicalVector(value);
    if (value instanceof Plane) {
      const { origin, xDir, zDir } = value; // a model may have put lists of numbers in their places
      return join([origin, xDir, zDir], 'plane', depth, (texts) => `P(${texts.join(';')})`);
    }
    if (!isPlainRecord(value)) return new Opaque(`untracked ${classNameOf(value)}`);
    const members = Object.values(Object.getOwnPropertyDescriptors(value));
    if (members.some(({ get, enumerable }) => get || !enumerable))
      return new Opaque('hidden member');
    const keys = Object.keys(value).toSorted();
    return join(
      keys.map((key) => value[key]),
      'object',
      depth,
      (texts) =>
        `{${texts.map((text, index) => `${JSON.stringify(keys[index])}:${text}`).join(',')}}`,
    );
  }

  function join(
    values: readonly unknown[],
    holder: string,
    depth: number,
    write: (texts: readonly string[]) => string,
  ): Canonical {
    if (depth > MAX_DEPTH) return new Opaque('too deep');
    const texts: string[] = [];
    for (const value of values) {
      const text = canonical(value, depth + 1);
      if (text === callback) return new Opaque(`function in ${holder}`);
      if (text instanceof Opaque) return text;
      texts.push(text);
    }
    return write(texts);
  }

  return (value) => canonical(value, 0);
}

export function digestOf(text: string): string {
  return sha256Hex(new TextEncoder().encode(text));
}

export function classNameOf(value: object): string {
  return value.constructor?.name || '?';
}

/** The shortest text that reads back as the same number. */
export function canonicalNumber(value: number): string {
  return Object.is(value, -0) ? '-0' : String(value);
}

function canonicalVector(vector: Vector): string | Opaque {
  try {
    return `V(${vector.toTuple().map(canonicalNumber).join(',')})`;
  } catch {
    return new Opaque('deleted Vector');
  }
}

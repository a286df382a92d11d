import { CodedError, contentDigestOf } from '@zorlen/core';

/** What the agent knows of a file. Without a digest, it has never seen the text. */
export interface KnownFile {
  readonly knownDigest?: string;
}

/** People type while agents work: what an agent hasn't seen, it may neither replace nor delete. */
export function assertKnown(path: string, bytes: Uint8Array, { knownDigest }: KnownFile): void {
  if (bytes.length > 0 && contentDigestOf(bytes) !== knownDigest) {
    throw unknownText(path, knownDigest !== undefined);
  }
}

export function unknownText(path: string, wasRead: boolean): CodedError {
  const message = wasRead
    ? `${path} has changed since you read it. Read it again.`
    : `${path} is there already, and you don't know all of its text as it is now. Read it first.`;
  return new CodedError('editConflict', message);
}

/** Nothing where the bytes are no UTF-8. */
export function textOf(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}

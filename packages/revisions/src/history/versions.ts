// Versions: revisions that a person numbered and named. Git shows them as the tags "v2", "v3" and so on.

import { randomBytes } from 'node:crypto';
import { canonicalJson, CodedError } from '@zorlen/core';
import { z } from 'zod';
import type { VersionTagRequest } from '../contract/port.ts';
import type { VersionTag } from '../contract/provenance.ts';
import { actorSchema } from '../objects/trailer.ts';

const versionIdPattern = /^[0-9a-f]{32}$/;

/** The first revision counts as version 1, so that nobody has to name it. */
const FIRST_NUMBER = 2;

export function versionTagName(number: number): string {
  return `v${number}`;
}

/** Returns nothing for the names of other tags. */
export function numberOfVersionTag(name: string): number | undefined {
  const digits = /^v([1-9]\d{0,14})$/.exec(name)?.[1];
  const number = Number(digits);
  return digits !== undefined && number >= FIRST_NUMBER ? number : undefined;
}

/** The numbers in use. Tags that are no versions hold theirs too. */
interface NumberedVersions {
  readonly versions: readonly VersionTag[];
  readonly held: readonly number[];
}

function nextVersionNumber(...numbers: readonly (readonly number[])[]): number {
  return (
    numbers.flat().reduce((highest, number) => Math.max(highest, number), FIRST_NUMBER - 1) + 1
  );
}

const numbersOf = (versions: readonly VersionTag[]) => versions.map(({ number }) => number);

export interface VersionWrite {
  readonly tags: readonly VersionTag[];
  readonly held: readonly number[];
  readonly input: VersionTagRequest;
  /** Milliseconds since 1970. */
  readonly now: number;
}

/** The version to write: a new one, or an existing one under a new name. */
export function versionTagWrite({ tags, held, input, now }: VersionWrite): VersionTag {
  const { revisionId, name, number, id, note, actor } = input;
  if (name.trim() === '') throw refused('A version needs a name.');
  if (number !== undefined && !(Number.isSafeInteger(number) && number >= FIRST_NUMBER)) {
    throw refused(`V${number} is not a version number: versions start at V2, after Start.`);
  }
  if (id !== undefined && !versionIdPattern.test(id)) {
    throw refused('A version id is 32 lowercase hex digits.');
  }
  const existing = tags.find((version) => version.number === number);
  if (!existing) {
    if (number !== undefined && held.includes(number)) {
      throw refused(`${versionTagName(number)} is held by a tag that is not a version.`);
    }
    return {
      id: id ?? randomBytes(16).toString('hex'),
      number: number ?? nextVersionNumber(numbersOf(tags), held),
      name,
      revisionId,
      ...(note !== undefined && { note }),
      actor,
      createdAt: input.createdAt ?? now,
    };
  }
  const tagName = versionTagName(existing.number);
  if (id !== undefined && id !== existing.id) throw refused(`${tagName} holds another version.`);
  if (revisionId !== existing.revisionId) {
    throw refused(`${tagName} names another entry: a version keeps the entry it was made on.`);
  }
  return { ...existing, name, ...(note !== undefined && { note }) };
}

function refused(message: string): CodedError {
  return new CodedError('INVALID_VERSION', message);
}

export interface RenumberStep {
  readonly name: string;
  readonly from: number;
  readonly to: number;
}

/** How local versions make room where another device has given their numbers to others. */
export function planVersionRenumbering(
  local: NumberedVersions,
  remote: NumberedVersions,
): RenumberStep[] {
  const heldThere = new Set([...remote.held, ...numbersOf(remote.versions)]);
  const keepsNumber = (version: VersionTag) =>
    !heldThere.has(version.number) ||
    remote.versions.some(
      (other) => other.number === version.number && isSameVersion(other, version),
    );
  let next = nextVersionNumber(local.held, numbersOf(local.versions), [...heldThere]);

  return local.versions
    .filter((version) => !keepsNumber(version))
    .toSorted((one, other) => one.createdAt - other.createdAt || one.number - other.number)
    .map((version) => {
      const twin = local.versions.find(
        (other) =>
          other.number !== version.number && isSameVersion(other, version) && keepsNumber(other),
      );
      return { name: version.name, from: version.number, to: twin?.number ?? next++ };
    });
}

function isSameVersion(one: VersionTag, other: VersionTag): boolean {
  return one.id === other.id;
}

/** The name for people, then what the application reads back. */
export function revisionTagMessage({ id, name, note, actor }: VersionTag): string {
  const title = name.replaceAll(/[\r\n]+/g, ' ').trim();
  return `${title}\n\n${recordPrefix}${canonicalJson({ id, name, note, actor })}\n`;
}

const recordPrefix = 'Qiv-Version: ';

const recordSchema = z.object({
  id: z.string().regex(versionIdPattern),
  name: z.string(),
  note: z.string().exactOptional(),
  actor: actorSchema,
});

/** Returns nothing for the message of any other tag. */
export function parseRevisionTagMessage(
  message: string,
): Pick<VersionTag, 'id' | 'name' | 'note' | 'actor'> | undefined {
  const line = message.split('\n').findLast((line) => line.startsWith(recordPrefix));
  if (line === undefined) return undefined;
  try {
    return recordSchema.parse(JSON.parse(line.slice(recordPrefix.length)));
  } catch {
    return undefined;
  }
}

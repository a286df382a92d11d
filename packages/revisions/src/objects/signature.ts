import type { CommitAuthor, RevisionActor } from '../contract/provenance.ts';
import { GitObjectError } from './object-format.ts';

/** Who made a commit or a tag, and when. */
export interface GitSignature {
  readonly name: string;
  readonly email: string;
  /** Since 1970, in UTC. */
  readonly seconds: number;
  /** The offset of the time zone, positive in the east. */
  readonly offsetMinutes: number;
}

/** Git has no form for an empty name or address. Jujutsu writes this, and so it is understood there. */
const EMPTY = 'JJ_EMPTY_STRING';

const MAX_OFFSET = 24 * 60 - 1; // minutes

export function encodeSignature({ name, email, seconds, offsetMinutes }: GitSignature): string {
  if (!Number.isSafeInteger(seconds) || !Number.isInteger(offsetMinutes)) {
    throw new GitObjectError('Invalid Git signature time.');
  }
  if (Math.abs(offsetMinutes) > MAX_OFFSET)
    throw new GitObjectError('Invalid Git timezone offset.');
  if (/[\n<>]/.test(name + email)) throw new GitObjectError('Invalid Git signature identity.');
  return `${name || EMPTY} <${email || EMPTY}> ${seconds} ${zoneOf(offsetMinutes)}`;
}

function zoneOf(offsetMinutes: number): string {
  const minutes = Math.abs(offsetMinutes);
  const digits = Math.floor(minutes / 60) * 100 + (minutes % 60);
  return `${offsetMinutes < 0 ? '-' : '+'}${String(digits).padStart(4, '0')}`;
}

/** Old programs left out parts of the time or wrote odd zones. Such a commit must not hide the history behind it. */
export function parseSignature(text: string): GitSignature {
  const match = /^(.*?) ?<([^<>]*)> ?(?:(-?\d+)(?: ([+-])(\d+))?)?$/s.exec(text);
  if (!match) throw new GitObjectError('Invalid Git signature line.');
  const [, name, email, seconds = '0', sign, zone = '0'] = match as unknown as [
    string,
    string,
    string,
    string?,
    string?,
    string?,
  ];
  const offset = Math.floor(Number(zone) / 100) * 60 + (Number(zone) % 100);
  return {
    name: name === EMPTY ? '' : name,
    email: email === EMPTY ? '' : email,
    seconds: Number(seconds),
    offsetMinutes: sign === '-' && offset > 0 ? -offset : offset,
  };
}

/** The name and address under which Git shows an actor. An agent's revisions are the person's. */
export function authorOf(actor: RevisionActor): CommitAuthor {
  const { name, email = '' } = actor.kind === 'agent' ? actor.onBehalfOf : actor;
  return { name, email };
}

export function committerOf(actor: RevisionActor): CommitAuthor {
  return actor.kind === 'agent' ? { name: actor.id, email: '' } : authorOf(actor);
}

/** `at` is in milliseconds. */
export function signatureOf({ name, email }: CommitAuthor, at: number): GitSignature {
  return {
    name: withoutMarks(name),
    email: withoutMarks(email),
    seconds: Math.floor(at / 1000),
    offsetMinutes: -Math.round(new Date(at).getTimezoneOffset()) || 0,
  };
}

/** People may call themselves anything, but Git's form of a signature has no way to quote. */
function withoutMarks(text: string): string {
  return text.replaceAll(/[<>\p{Cc}]+/gu, ' ').trim();
}

/*
 * Reads the authentication challenges of a camera and answers them with Digest or Basic.
 * parseChallenges splits the headers, isAnswerableDigest picks out what answerDigest can handle,
 * and the authenticator keeps the adopted challenge between calls. challenge() must therefore have
 * accepted something before authorization() gives a value. The count of uses of a nonce is kept
 * alongside, since each Digest answer has to state it.
 */
import { randomBytes } from 'node:crypto';
import { md5Hex } from '@zorlen/core';

/** One way in which a camera offers to be convinced. */
export interface Challenge {
  /** Lower case, as the names of the parameters. */
  readonly scheme: string;
  readonly params: ReadonlyMap<string, string>;
}

/** Reads one authentication header, which may hold several challenges. */
export function parseChallenges(header: string): Challenge[] {
  const challenges: { scheme: string; params: Map<string, string> }[] = [];
  // Both patterns are sticky: they match exactly at the offset, so nothing unreadable is skipped
  // unnoticed.
  const token = /[\s,]*([!#$%&'*+\-.^_`|~0-9A-Za-z]+)/y;
  const value = /\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]+))/y;
  for (let offset = 0; ;) {
    token.lastIndex = offset;
    const [, name] = token.exec(header) ?? [];
    if (name === undefined) return challenges;
    offset = token.lastIndex;
    // A name without an equals sign opens a new challenge, and one with it is a parameter of the
    // latest. From 'Digest realm="a", nonce="b", Basic realm="c"' come two challenges, the first
    // with two parameters and the second with one.
    if (!/^\s*=/.test(header.slice(offset))) {
      challenges.push({ scheme: name.toLowerCase(), params: new Map() });
      continue;
    }
    value.lastIndex = offset;
    const found = value.exec(header);
    // A broken value ends the reading, but what was read before it is kept.
    if (!found) return challenges;
    offset = value.lastIndex;
    const text = found[1]?.replaceAll(/\\(.)/g, '$1') ?? found[2]!;
    // A parameter ahead of any scheme is dropped, and a repeated one replaces the earlier value.
    challenges.at(-1)?.params.set(name.toLowerCase(), text);
  }
}

/**
 * Realm and nonce must be there because answerDigest relies on them. A qop list such as 'auth-int,
 * auth' will do, as it includes auth. Control characters are refused since these texts are sent
 * back within a header line.
 */
export function isAnswerableDigest({ scheme, params }: Challenge): boolean {
  const qop = params.get('qop');
  const texts = ['realm', 'nonce', 'opaque'].map((name) => params.get(name) ?? '');
  return (
    scheme === 'digest' &&
    params.has('realm') &&
    params.has('nonce') &&
    (params.get('algorithm') ?? 'MD5').toUpperCase() === 'MD5' &&
    (qop === undefined || qop.split(',').some((one) => one.trim().toLowerCase() === 'auth')) &&
    !texts.some((text) => /\p{Cc}/u.test(text))
  );
}

export interface RtspAuthenticator {
  /** Takes the headers of a refusal. Nothing: there is no challenge that can be answered. */
  challenge(headers: readonly string[]): 'stale' | 'fresh' | undefined;
  /** The value of the Authorization header; nothing before a challenge. */
  authorization(method: string, uri: string): string | undefined;
}

export function createRtspAuthenticator({
  username,
  password,
}: {
  readonly username: string;
  readonly password: string;
}): RtspAuthenticator {
  let adopted: Challenge | undefined;
  let nonceCount = 0;
  return {
    challenge(headers) {
      const offered = headers.flatMap(parseChallenges);
      // Digest is preferred wherever it stands in the list, because Basic sends the password
      // itself.
      const next =
        offered.find(isAnswerableDigest) ?? offered.find(({ scheme }) => scheme === 'basic');
      if (!next) return undefined;
      // The count belongs to one nonce: a new nonce starts over, while the same one offered again
      // goes on counting.
      if (next.params.get('nonce') !== adopted?.params.get('nonce')) nonceCount = 0;
      adopted = next;
      // Stale means that the nonce has expired, not that the password is wrong.
      return next.params.get('stale')?.toLowerCase() === 'true' ? 'stale' : 'fresh';
    },
    authorization(method, uri) {
      if (!adopted) return undefined;
      if (adopted.scheme === 'basic') {
        return `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
      }
      nonceCount += 1;
      return answerDigest(adopted.params, { username, password, method, uri, nonceCount });
    },
  };
}

interface DigestAnswer {
  readonly username: string;
  readonly password: string;
  readonly method: string;
  readonly uri: string;
  readonly nonceCount: number;
}

/** HTTP Digest with MD5, as in RFC 2617. */
function answerDigest(params: ReadonlyMap<string, string>, answer: DigestAnswer): string {
  const { username, password, method, uri, nonceCount } = answer;
  const realm = params.get('realm')!;
  const nonce = params.get('nonce')!;
  const secret = md5(`${username}:${realm}:${password}`);
  const request = md5(`${method}:${uri}`);
  // Eight hexadecimal digits: the first use gives 00000001 and the 26th 0000001a.
  const nc = nonceCount.toString(16).padStart(8, '0');
  const cnonce = randomBytes(16).toString('hex');
  const hasQop = params.has('qop');
  // Without qop the older form applies, which hashes the nonce alone and sends neither count nor
  // cnonce.
  const proof = hasQop ? `${nonce}:${nc}:${cnonce}:auth` : nonce;
  const opaque = params.get('opaque');
  return `Digest ${[
    `username=${quoted(username)}`,
    `realm=${quoted(realm)}`,
    `nonce=${quoted(nonce)}`,
    `uri=${quoted(uri)}`,
    ...(hasQop ? ['qop=auth', `nc=${nc}`, `cnonce=${quoted(cnonce)}`] : []),
    `response=${quoted(md5(`${secret}:${proof}:${request}`))}`,
    ...(params.has('algorithm') ? ['algorithm=MD5'] : []),
    ...(opaque === undefined ? [] : [`opaque=${quoted(opaque)}`]),
  ].join(', ')}`;
}

const md5 = (text: string) => md5Hex(Buffer.from(text));
const quoted = (text: string) => `"${text.replaceAll(/["\\]/g, '\\$&')}"`;

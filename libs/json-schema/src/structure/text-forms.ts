/*
 * Tests whether text has the form of a date, time, duration, identifier, network address or
 * encoded binary. Larger forms are put together from smaller ones: a date-time from a date and a
 * time with offset, an email address from a name and a host name, a URI from a URI reference with
 * a scheme. The shared regular expressions have no `g` flag, so they carry no position from one
 * call to the next.
 */
import { parsePointer } from '@zorlen/core';

export function isDate(text: string): boolean {
  const parts = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text);
  if (parts === null) return false;
  const [year, month, day] = parts.slice(1).map(Number) as [number, number, number];
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day); // unlike Date.UTC, it takes the years before 100 as they are
  // A day that the month lacks rolls over: 2023-02-30 becomes 2 March, and the month no longer
  // matches.
  return date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
}

/**
 * Second 60 is let through in any minute, for leap seconds.
 */
const clock = String.raw`(?:[01]\d|2[0-3]):[0-5]\d:(?:[0-5]\d|60)(?:\.\d+)?`;
const offset = String.raw`(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)`;
const time = new RegExp(`^${clock}${offset}?$`, 'i');
/**
 * Matches what follows the ten characters of the date. Unlike `time` it demands the offset:
 * `T12:30:00Z` passes, `T12:30:00` doesn't.
 */
const timeWithOffset = new RegExp(`^T${clock}${offset}$`, 'i');

export function isTime(text: string): boolean {
  return time.test(text);
}

export function isDateTime(text: string): boolean {
  return isDate(text.slice(0, 10)) && timeWithOffset.test(text.slice(10));
}

/**
 * Every part is optional, so the lookaheads demand something after P and after T: `P` and `P1DT`
 * fail, `PT1.5S` passes. Weeks stand alone: `P2W` passes, `P1Y2W` doesn't.
 */
export function isDuration(text: string): boolean {
  return /^P(?=.)(?:\d+W|(?:\d+Y)?(?:\d+M)?(?:\d+D)?(?:T(?=.)(?:\d+H)?(?:\d+M)?(?:\d+(?:\.\d+)?S)?)?)$/.test(
    text,
  );
}

export function isUuid(text: string): boolean {
  return /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}$/i.test(text);
}

/** A relative or absolute reference (RFC 3986). */
export function isUriReference(text: string): boolean {
  const parts = /^(?:([^:/?#]*):)?(\/\/[^/?#]*)?([^?#]*)(?:\?([^#]*))?(?:#(.*))?$/s.exec(text);
  // The character classes below let any % through, so the two hex digits after it are demanded
  // here: `%2F` passes, `50%` doesn't.
  if (parts === null || /%(?![\da-f]{2})/i.test(text)) return false;
  // Absent parts become empty text, which their patterns accept. The scheme gets no default, so
  // that the empty one of `:a` differs from none and is refused.
  const [, scheme, authority = '', path = '', query = '', fragment = ''] = parts;
  return (
    (scheme === undefined || /^[a-z][\w+.-]*$/i.test(scheme)) &&
    /^[\w.~%!$&'()*+,;=:@/[\]-]*$/.test(authority) &&
    /^[\w.~%!$&'()*+,;=:@/-]*$/.test(path) &&
    /^[\w.~%!$&'()*+,;=:@/?-]*$/.test(query + fragment)
  );
}

export function isUri(text: string): boolean {
  return /^[a-z][\w+.-]*:/i.test(text) && isUriReference(text);
}

/** Whether the text is a JSON pointer, also in the "#/..." form in which schemas write references. */
export function isJsonPointer(text: string): boolean {
  // `#/a` and `/a` are both judged as `/a`.
  return parsePointer(text.replace(/^#/, '')) !== undefined;
}

export function isEmail(text: string): boolean {
  // Without an @ the index is -1 and the name stays empty, which its pattern refuses. An earlier @
  // ends up in the name and is refused there.
  const at = text.lastIndexOf('@');
  const name = text.slice(0, Math.max(at, 0));
  return (
    /^[\w!#$%&'*+/=?^`{|}~.-]{1,64}$/.test(name) &&
    !/^\.|\.\.|\.$/.test(name) &&
    isHostname(text.slice(at + 1))
  );
}

export function isHostname(text: string): boolean {
  // Empty text, a trailing dot and a double dot each leave an empty label, which fails. A single
  // label such as `localhost` passes.
  return text.length <= 253 && text.split('.').every(isHostLabel);
}

function isHostLabel(label: string): boolean {
  // One to 63 characters, with no hyphen at either end.
  return /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i.test(label);
}

export function isIpv4(text: string): boolean {
  const bytes = text.split('.');
  return (
    bytes.length === 4 &&
    bytes.every((byte) => /^(?:0|[1-9]\d{0,2})$/.test(byte) && Number(byte) < 256)
  );
}

export function isIpv6(text: string): boolean {
  // The URL parser judges the address. The pattern before it keeps out brackets and slashes, which
  // could end the host early and have the parser judge something else.
  return /^[\da-f:.]+$/i.test(text) && URL.canParse(`http://[${text}]/`);
}

interface BinaryEncoding {
  readonly characters: RegExp;
  /** Whether text of this length can stand for whole bytes. */
  fits(length: number, isPadded: boolean): boolean;
}

/**
 * Padding is allowed at the end only, and empty text passes in each encoding.
 */
const binaryEncodings = new Map<string, BinaryEncoding>([
  ['base64', { characters: /^[A-Za-z\d+/]*={0,2}$/, fits: (length) => length % 4 === 0 }],
  [
    'base64url',
    {
      characters: /^[\w-]*={0,2}$/,
      // One character carries 6 bits, less than a byte, so a remainder of 1 can't occur: `QQ` and
      // `QQ==` fit, `QQ=` doesn't.
      fits: (length, isPadded) => (isPadded ? length % 4 === 0 : length % 4 !== 1),
    },
  ],
  ['base16', { characters: /^[\da-f]*$/i, fits: (length) => length % 2 === 0 }],
  ['base32', { characters: /^[A-Z2-7]*={0,6}$/, fits: (length) => length % 8 === 0 }],
  ['base32hex', { characters: /^[\dA-V]*={0,6}$/, fits: (length) => length % 8 === 0 }],
]);

export function isBinaryEncoding(name: unknown): boolean {
  // A name that isn't text simply finds no entry.
  return binaryEncodings.has(name as string);
}

export function isBinaryText(text: string, encodingName: string): boolean {
  const encoding = binaryEncodings.get(encodingName);
  if (encoding === undefined) return false;
  return encoding.characters.test(text) && encoding.fits(text.length, text.endsWith('='));
}

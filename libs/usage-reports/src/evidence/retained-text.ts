import type { RetainedText } from './envelope.ts';

export const evidenceLimits = {
  /** The most UTF-8 bytes of one text. */
  text: 64 * 1024,
  /** The most bytes of one record with its content. */
  bytes: 512 * 1024,
};

/** As much of a text as may leave, without the secrets that it shows. */
export function retainText(text: string, limit: number = evidenceLimits.text): RetainedText {
  const { text: redacted, isChanged } = redactSource(text);
  const kept = utf8Prefix(redacted, Math.min(limit, evidenceLimits.text));
  const isCut = kept.length < redacted.length;
  return {
    text: kept,
    originalBytes: Buffer.byteLength(text),
    retainedBytes: Buffer.byteLength(kept),
    redaction: isCut ? 'truncated' : isChanged ? 'redacted' : 'none',
  };
}

/** Stands where a text isn't told at all. */
export const untold = { text: '', retainedBytes: 0, redaction: 'truncated' } as const;

/** The beginning of a text. A character that doesn't fit as a whole is left out. */
export function utf8Prefix(text: string, limit: number): string {
  if (Buffer.byteLength(text) <= limit) return text;
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(Math.max(0, limit)));
  return text.slice(0, read);
}

const secret = '[secret]';

// Rather too much than too little: nobody needs the words behind a "password =" to understand a run. No pattern looks
// far ahead from everywhere, since texts may have megabytes.
const secrets: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[^]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, secret],
  [/\b(?:bearer|basic) +[\w.~+/=-]{8,}/gi, secret],
  [/\beyJ[\w-]{8,}\.[\w-]+\.[\w-]*/g, secret], // signed web tokens
  [/\b(?:sk|pk|rk|ghp|gho|ghs|ghu|github_pat|glpat|xox[abprs]|npm|hf)[_-][\w-]{12,}/g, secret],
  [/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, secret],
  [/\bAIza[\w-]{30,}/g, secret],
  [
    /((?:pass(?:word|wd|phrase)|secret|token|api[_-]?key|access[_-]?key|private[_-]?key|credential)s?[\\"']*\s*[:=]\s*)(?:(\\*["'])[^\n]{0,10000}?(?<!\\)\2|[^\s,;]+)/gi,
    `$1${secret}`,
  ],
  [/(\/\/)[^/\s:@]+:[^/\s@]+@/g, `$1${secret}@`], // of an address
  [/(?<![\w.+-])[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}/gi, '[mail]'],
  [/((?:\/home|\/Users|\\Users)[/\\]+)[^/\\\s"']+/g, '$1[person]'],
];

export function redactSource(text: string): { readonly text: string; readonly isChanged: boolean } {
  const redacted = secrets.reduce((left, [pattern, by]) => left.replace(pattern, by), text);
  return { text: redacted, isChanged: redacted !== text };
}

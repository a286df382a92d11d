// Git may store other line ends than a folder has: with `core.autocrlf`, which its installer for Windows proposes, or where
// the attributes say so. Whoever stored them as they lie there would change each line of such a file.

import type { AttributesBeside, TextSettings } from '../contract/port.ts';
import type { RevisionFile } from '../contract/tree.ts';
import {
  attributesFileName,
  attributeStatesOf,
  type AttributesFiles,
  type AttributesReading,
} from '../large-objects/attributes.ts';

/** What Git does with the line ends of a file. */
export interface LineEndRule {
  /** Only with what looks like a text, and was stored without pairs. */
  readonly isGuess: boolean;
  /** Files get pairs of CR and LF. */
  readonly writesPairs: boolean;
}

export type LineEndRules = (path: string) => LineEndRule | undefined;

/** Returns nothing for files that are stored as they are. */
export function lineEndRules(
  attributes: AttributesFiles,
  { repository, persons }: AttributesBeside,
  { autocrlf, writesPairs: hasPairs }: TextSettings,
  reading?: AttributesReading,
): LineEndRules {
  const levels = [
    new Map([[attributesFileName, repository]]),
    attributes,
    new Map([[attributesFileName, persons]]),
  ].map((files) => attributeStatesOf(['text', 'crlf', 'eol'], files, reading));
  return (path) => {
    const states = levels.map((statesOf) => statesOf(path));
    const stateOf = (name: string) => {
      const state = states.find((one) => one.has(name))?.get(name);
      return state === 'unspecified' ? undefined : state;
    };
    const text = stateOf('text') ?? stateOf('crlf'); // which is what it was called at first
    const eol = stateOf('eol');
    if (text === 'unset') return undefined;
    if (text === undefined && eol === undefined) {
      return autocrlf ? { isGuess: true, writesPairs: autocrlf === 'true' } : undefined;
    }
    const isInput = text === '=input' || eol === '=lf';
    const writesPairs = eol === '=crlf' || (!isInput && hasPairs);
    return { isGuess: text === '=auto', writesPairs };
  };
}

/** Whether some line ends with a pair of CR and LF. */
export function hasPairs(content: Uint8Array): boolean {
  return asBuffer(content).includes('\r\n');
}

/** Whether some line ends with LF alone. */
export function hasSingles(content: Uint8Array): boolean {
  for (let at = content.indexOf(lineFeed); at >= 0; at = content.indexOf(lineFeed, at + 1)) {
    if (content[at - 1] !== carriageReturn) return true;
  }
  return false;
}

export function withoutPairs(content: Uint8Array): Uint8Array {
  if (!hasPairs(content)) return content;
  const kept = new Uint8Array(content.length);
  let length = 0;
  for (let at = 0; at < content.length; at += 1) {
    const isPair = content[at] === carriageReturn && content[at + 1] === lineFeed;
    if (isPair) continue;
    kept[length] = content[at]!;
    length += 1;
  }
  return kept.slice(0, length);
}

/** What lies on the disk for a stored content. */
export function asOnDisk(content: Uint8Array, lineEnds: RevisionFile['lineEnds']): Uint8Array {
  if (!lineEnds || !hasSingles(content)) return content;
  if (lineEnds === 'guessed' && (content.includes(carriageReturn) || !looksLikeText(content))) {
    return content;
  }
  const pieces: Uint8Array[] = [];
  let start = 0;
  for (let at = content.indexOf(lineFeed); at >= 0; at = content.indexOf(lineFeed, at + 1)) {
    if (content[at - 1] === carriageReturn) continue;
    pieces.push(content.subarray(start, at), pair);
    start = at + 1;
  }
  return new Uint8Array(Buffer.concat([...pieces, content.subarray(start)]));
}

const lineFeed = 10;
export const carriageReturn = 13;
const pair = Uint8Array.of(carriageReturn, lineFeed);

/** As Git tells texts where nobody has said what a file is. */
export function looksLikeText(content: Uint8Array): boolean {
  let printable = 0;
  let others = 0;
  for (let at = 0; at < content.length; at += 1) {
    const byte = content[at]!;
    if (byte === carriageReturn) {
      if (content[at + 1] !== lineFeed) return false;
    } else if (byte === 0) return false;
    else if (byte === lineFeed) continue;
    else if (byte === 127 || (byte < 32 && !textControls.has(byte))) others += 1;
    else printable += 1;
  }
  if (content.at(-1) === endOfFile) others -= 1;
  return printable >> 7 >= others;
}

const textControls = new Set([8, 9, 12, 27]); // backspace, tab, form feed and escape
const endOfFile = 26; // from the days of DOS

function asBuffer(content: Uint8Array): Buffer {
  return Buffer.from(content.buffer, content.byteOffset, content.length);
}

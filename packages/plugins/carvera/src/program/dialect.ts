import { cleanGcodeLine } from '@zorlen/runtime/machines/gcode';

/**
 * What the mill does with a line. Its firmware refuses nothing: it passes over what it doesn't know, or takes it for
 * something else, and goes on from a wrong place. So only what is known to work is let through.
 */
export type CarveraReading =
  | { readonly kind: 'run' }
  /** Nothing on the line counts. */
  | { readonly kind: 'nothing' }
  | { readonly kind: 'misread'; readonly reason: string };

const LONGEST_LINE = 128; // characters

/** Movements, and what else takes axes. */
const withAxes = new Set('0 1 2 3 10 28 38.2 38.3 38.4 38.5 92'.split(' '));
const withoutEffect = '40 43 49 61 64 80 94'; // programs may have them all the same
const otherG = new Set(
  `4 17 18 19 21 53 54 55 56 57 58 59 90 91 92.1 92.4 ${withoutEffect}`.split(' '),
);
const switches = '801 802 811 812 821 822 831 832 841 842 851 852';
const knownM = new Set(
  `1 2 3 5 6 7 8 9 30 106 107 220 223 321 322 323 324 325 331 332 600 ${switches}`.split(' '),
);
const drillCycles = /^(?:73|74|76|8[1-9])$/;

const forThisMill = 'Export the program for the Carvera.';

/** Reads a line as it stands in the file: what other controllers pass over matters here. */
export function readCarveraLine(line: string): CarveraReading {
  const text = line.replace(/\r?$/, '').trimEnd();
  const comment = text.search(/[;(]/); // the mill reads no further
  const code = comment < 0 ? text : text.slice(0, comment).trimEnd();
  const behind = comment < 0 ? '' : cleanGcodeLine(text.slice(comment)).replaceAll(')', '');
  if (behind !== '') {
    return {
      kind: 'misread',
      reason:
        'The Carvera passes over all that follows a comment. Export the program without comments.',
    };
  }
  if (code === '' || /^%|^O\d+$/.test(code)) return { kind: 'nothing' };
  const reason = faultIn(code, text.length);
  return reason === undefined ? { kind: 'run' } : { kind: 'misread', reason };
}

function faultIn(code: string, length: number): string | undefined {
  if (length > LONGEST_LINE) {
    return `The Carvera reads ${LONGEST_LINE} characters of a line. Export the program with shorter comments.`;
  }
  if (/^\s/.test(code))
    return `The Carvera passes over lines that begin with blanks. ${forThisMill}`;
  if (/^N\d/i.test(code)) {
    return 'The Carvera passes over numbered lines. Export the program without line numbers.';
  }
  if (/[a-z]/.test(code)) return `The Carvera passes over small letters. ${forThisMill}`;
  if (!/^[GMTSXYZAF]/.test(code)) return `The Carvera doesn't run "${code[0]}…". ${forThisMill}`;
  const words = Array.from(code.matchAll(/([A-Z])\s*([-+]?(?:\d+\.?\d*|\.\d+))\s*/g));
  if (words.reduce((sum, [word]) => sum + word.length, 0) !== code.length) {
    return `The Carvera doesn't run variables and loops. ${forThisMill}`;
  }
  return faultInWords(words.map(([, letter, value]) => [letter!, numberOf(value!)]));
}

/** "G01" and "G1.0" are "G1". */
const numberOf = (text: string) => String(Number(text));

function faultInWords(
  words: readonly (readonly [letter: string, value: string])[],
): string | undefined {
  const has = (letter: string, value?: string) =>
    words.some((word) => word[0] === letter && (value === undefined || word[1] === value));
  let command: string | undefined; // to which the axes belong
  for (const [letter, value] of words) {
    const word = `${letter}${value}`;
    if (letter === 'G') {
      if (value === '20')
        return 'The Carvera works in millimetres. Export the program in millimetres.';
      if (drillCycles.test(value)) {
        return `The Carvera drills nothing by ${word}. Export drilling as single moves.`;
      }
      if (!withAxes.has(value) && !otherG.has(value)) {
        const whole = `G${Math.trunc(Number(value))}`;
        return value.includes('.')
          ? `The Carvera takes ${word} for ${whole}. ${forThisMill}`
          : `The Carvera doesn't run ${word}. ${forThisMill}`;
      }
      if (value !== '90' && value !== '91') command = word; // these are taken before all others
    } else if (letter === 'M') {
      if (!knownM.has(value) && !/^49\d(?:\.\d)?$/.test(value)) {
        return `The Carvera doesn't run ${word}. ${forThisMill}`;
      }
      if (value === '6' && !has('T')) {
        return `The Carvera takes the tool from the line of its M6. ${forThisMill}`;
      }
      command = word;
    } else if (/[XYZABC]/.test(letter)) {
      const takesAxes = command === undefined || withAxes.has(command.slice(1));
      const isOwnZero = command === 'G92.4'; // it sets the fourth axis
      if (!(takesAxes && !command?.startsWith('M')) && !isOwnZero) {
        return `The Carvera doesn't move, since ${letter} follows ${command}. ${forThisMill}`;
      }
    } else if (letter === 'R' && !has('G', '10')) {
      return 'The Carvera knows no arcs with R. Export arcs with I and J.';
    }
  }
  if (has('G', '53') && !has('G', '0') && !has('G', '1')) {
    return `The Carvera moves by G53 only beside G0 or G1. ${forThisMill}`;
  }
  return undefined;
}

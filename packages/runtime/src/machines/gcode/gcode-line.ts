// Reads a line of G-code as strictly as Grbl 1.1 does: a fault gives its error number, and nothing of the
// line takes effect.

export interface GcodeLine {
  /** The G and M words by the group that they belong to; each group at most once. */
  readonly commands: ReadonlyMap<GcodeGroup, string>;
  readonly values: ReadonlyMap<string, number>;
}

export type GcodeGroup =
  | 'motion'
  | 'plane'
  | 'distance'
  | 'arc distance'
  | 'feed mode'
  | 'units'
  | 'cutter'
  | 'tool length'
  | 'system'
  | 'path'
  | 'once'
  | 'stop'
  | 'spindle'
  | 'coolant';

const groups: Readonly<Record<GcodeGroup, readonly string[]>> = {
  motion: ['G0', 'G1', 'G2', 'G3', 'G38.2', 'G38.3', 'G38.4', 'G38.5', 'G80'],
  plane: ['G17', 'G18', 'G19'],
  distance: ['G90', 'G91'],
  'arc distance': ['G91.1'],
  'feed mode': ['G93', 'G94'],
  units: ['G20', 'G21'],
  cutter: ['G40'],
  'tool length': ['G43.1', 'G49'],
  system: ['G54', 'G55', 'G56', 'G57', 'G58', 'G59'],
  path: ['G61'],
  once: ['G4', 'G10', 'G28', 'G28.1', 'G30', 'G30.1', 'G53', 'G92', 'G92.1'],
  stop: ['M0', 'M1', 'M2', 'M30'],
  spindle: ['M3', 'M4', 'M5'],
  // This firmware was built without mist, M7.
  coolant: ['M8', 'M9'],
};
const groupOf = new Map(
  Object.entries(groups).flatMap(([group, words]) =>
    words.map((word) => [word, group as GcodeGroup] as const),
  ),
);

const HIGHEST_TOOL = 255;
const HIGHEST_LINE_NUMBER = 10_000_000;

export interface GcodeFault {
  /** Grbl's number for it. */
  readonly error: number;
  /** The word that isn't understood. */
  readonly word?: string;
}

export function readGcodeLine(text: string): GcodeLine | GcodeFault {
  const commands = new Map<GcodeGroup, string>();
  const values = new Map<string, number>();
  let rest = text;
  while (rest !== '') {
    const letter = rest[0]!;
    if (!/[A-Z]/.test(letter)) return { error: 1, word: rest };
    const digits = /^[+-]?(?:\d+\.?\d*|\.\d+)/.exec(rest.slice(1))?.[0];
    if (digits === undefined) return { error: 2, word: rest };
    rest = rest.slice(1 + digits.length);
    const value = Number(digits);
    if (letter === 'G' || letter === 'M') {
      const word = `${letter}${value}`;
      const group = groupOf.get(word);
      if (!group) return { error: letter === 'M' && !Number.isInteger(value) ? 23 : 20, word };
      if (commands.has(group)) return { error: 21 };
      commands.set(group, word);
      continue;
    }
    if (!'FIJKLNPRSTXYZ'.includes(letter)) return { error: 20, word: `${letter}${digits}` };
    if (values.has(letter)) return { error: 25 };
    if ('FNPST'.includes(letter) && value < 0) return { error: 4 };
    values.set(letter, value);
  }
  if ((values.get('T') ?? 0) > HIGHEST_TOOL) return { error: 38 };
  if ((values.get('N') ?? 0) > HIGHEST_LINE_NUMBER) return { error: 27 };
  return { commands, values };
}

export type GcodeWord = readonly [letter: string, value: number];

/** The words of a cleaned line. What is no word is passed over. */
export function gcodeWords(text: string): GcodeWord[] {
  const words: GcodeWord[] = [];
  // Long programs have millions of words: this takes half as long as matching them.
  for (const word of text.split(/(?=[A-Z])/)) {
    const value = word.length > 1 ? Number(word.slice(1)) : Number.NaN;
    if (!Number.isNaN(value)) words.push([word[0]!, value]);
  }
  return words;
}

/** What there is to follow in a line for a controller that knows more words than Grbl. */
export function gcodeLineOf(words: readonly GcodeWord[]): GcodeLine {
  const commands = new Map<GcodeGroup, string>();
  const values = new Map<string, number>();
  for (const [letter, value] of words) {
    const group = groupOf.get(`${letter}${value}`);
    if (group) commands.set(group, `${letter}${value}`);
    else if (letter !== 'G' && letter !== 'M') values.set(letter, value);
  }
  return { commands, values };
}

/** What earlier lines have set, and a line goes on with. */
export interface GcodeModes {
  /** The motion's number: "0", "1", "38.2". */
  readonly motion: string;
  readonly feedMode: string;
  readonly feed: number;
}

export const motionOf = ({ commands }: GcodeLine, modes: Pick<GcodeModes, 'motion'>): string =>
  commands.get('motion')?.slice(1) ?? modes.motion;

export const hasAxes = ({ values }: GcodeLine): boolean =>
  values.has('X') || values.has('Y') || values.has('Z');

const takesAxes: ReadonlySet<string> = new Set(['G10', 'G28', 'G30', 'G92']);

/** Whether the axes of a line say where to move. Beside G4, G28.1, G30.1 and G92.1 they do, too. */
export function movesAxes(line: GcodeLine): boolean {
  const once = line.commands.get('once');
  const isTaken = line.commands.has('tool length') || (once !== undefined && takesAxes.has(once));
  return !isTaken && (hasAxes(line) || isWholeCircle(line));
}

/** "G2 I10": a circle back to where it begins, which Grbl alone wants to have with axes. */
function isWholeCircle({ commands, values }: GcodeLine): boolean {
  const motion = commands.get('motion');
  const isArc = motion === 'G2' || motion === 'G3';
  return isArc && !values.has('R') && ['I', 'J', 'K'].some((word) => values.has(word));
}

/** The error that Grbl gives a line whose words don't go together, or with what was set before. */
export function faultOfLine(line: GcodeLine, modes: GcodeModes): number | undefined {
  const { commands, values } = line;
  const once = commands.get('once');
  const own = commands.get('motion');
  const hasMotion = own !== undefined && own !== 'G80';
  const wantAxes = [
    hasMotion,
    commands.has('tool length'),
    once !== undefined && takesAxes.has(once),
  ];
  if (wantAxes.filter(Boolean).length > 1) return 24;
  if (once === 'G4' && !values.has('P')) return 28;
  if (commands.get('tool length') === 'G43.1' && !hasOnlyZ(line)) return 37;
  const ofOffset = once === 'G10' ? faultOfOffset(line) : undefined;
  if (ofOffset !== undefined) return ofOffset;
  if (once === 'G92' && !hasAxes(line)) return 26;
  const motion = motionOf(line, modes);
  if (once === 'G53' && motion !== '0' && motion !== '1') return 30;
  // Also where another command takes them.
  if (motion === '80' && hasAxes(line)) return 31;
  const isMoving = motion !== '80' && (hasMotion || movesAxes(line));
  const ofMotion = isMoving && motion !== '0' ? faultOfMotion(line, motion, modes) : undefined;
  if (ofMotion !== undefined) return ofMotion;
  const isArc = isMoving && (motion === '2' || motion === '3');
  const used = isArc ? (values.has('R') ? 'R' : 'IJK') : once === 'G4' ? 'P' : '';
  const usedByOffset = once === 'G10' ? 'PL' : '';
  for (const word of values.keys()) {
    if (!'FNSTXYZ'.includes(word) && !used.includes(word) && !usedByOffset.includes(word))
      return 36;
  }
  return undefined;
}

const hasOnlyZ = ({ values }: GcodeLine) => values.has('Z') && !values.has('X') && !values.has('Y');

function faultOfMotion(line: GcodeLine, motion: string, modes: GcodeModes): number | undefined {
  const { commands, values } = line;
  const isInverse = (commands.get('feed mode') ?? modes.feedMode) === 'G93';
  const feed = values.get('F') ?? (isInverse ? 0 : modes.feed);
  if (feed <= 0) return 22;
  if (motion === '1') return undefined;
  if (!hasAxes(line)) return 26;
  const isArc = motion === '2' || motion === '3';
  return isArc && !['I', 'J', 'K', 'R'].some((word) => values.has(word)) ? 35 : undefined;
}

function faultOfOffset(line: GcodeLine): number | undefined {
  const { values } = line;
  if (!hasAxes(line)) return 26;
  const place = values.get('P');
  const kind = values.get('L');
  if (place === undefined || kind === undefined) return 28;
  if (place > 6) return 29;
  if (kind === 2) return values.has('R') ? 20 : undefined;
  return kind === 20 ? undefined : 20;
}

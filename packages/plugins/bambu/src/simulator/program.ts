// Programs as simulated printers read them: the commands that they follow, and when each has its turn.

import { readEstimates } from '../job-facts.ts';

export interface SimulatedProgram {
  /** How long it prints, in milliseconds. */
  readonly duration: number;
  readonly layers: number;
  readonly steps: readonly ProgramStep[];
}

export interface ProgramStep {
  /** A command, or `extrusion` where the next plastic has to come out. */
  readonly command: string;
  /** Milliseconds since the first plastic came out; undefined for what prepares that. */
  readonly at?: number;
}

export const extrusion = 'extrusion';

interface Line {
  readonly command: string;
  /** Where it stands in the program, in bytes. */
  readonly place: number;
}

/** Programs take as long as their slicer has promised. */
export function readSimulatedProgram(plate: Uint8Array): SimulatedProgram {
  const { seconds = 600, layers = 50 } = readEstimates(plate);
  const duration = Math.max(1, seconds) * 1000;
  return { duration, layers, steps: stepsOf([...followedLines(plate)], plate.length, duration) };
}

const newline = 0x0a;
const followed = /^(?:M73|M10[4679]|M140|M190|M62[023]|M1002)(?= |$)/;
const printedMove = /^G[1-3] (?=.*[XY]).*E\.?\d/;

function* followedLines(plate: Uint8Array): Generator<Line> {
  const decoder = new TextDecoder();
  let isAwaited = true; // plastic, since the start or the last change of filament
  for (let place = 0; place < plate.length;) {
    const next = plate.indexOf(newline, place);
    const end = next < 0 ? plate.length : next;
    const first = plate[place];
    const isPlain = first === 0x3b || (first === 0x47 && !isAwaited); // ";" or "G": most lines of a program
    if (!isPlain) {
      const [command = ''] = decoder.decode(plate.subarray(place, end)).split(';', 1);
      const line = command.trim();
      if (followed.test(line)) yield { command: line, place };
      if (line.startsWith('M620 ')) isAwaited = true;
      if (isAwaited && printedMove.test(line)) {
        yield { command: extrusion, place };
        isAwaited = false;
      }
    }
    place = end + 1;
  }
}

/** Between the marks of its progress, a program goes on steadily. */
function stepsOf(lines: readonly Line[], length: number, duration: number): ProgramStep[] {
  const begin = lines.find(({ command }) => command === extrusion)?.place ?? length;
  const marks = [{ place: begin, at: 0 }];
  for (const { command, place } of lines) {
    const at = timeOfMark(command, duration);
    if (place > begin && at > marks.at(-1)!.at) marks.push({ place, at });
  }
  marks.push({ place: length, at: duration });
  let next = 1;
  return lines.map(({ command, place }) => {
    if (place < begin) return { command };
    while (marks[next]!.place < place) next += 1;
    const [from, to] = [marks[next - 1]!, marks[next]!];
    const share = (place - from.place) / (to.place - from.place);
    return { command, at: from.at + share * (to.at - from.at) };
  });
}

/** Minutes are rounded, and so are percents: the later of both is nearer. */
function timeOfMark(command: string, duration: number): number {
  if (!command.startsWith('M73 ')) return 0;
  const { P: percent = 0, R: minutes = Infinity } = wordsOf(command);
  return Math.min(duration, Math.max((percent / 100) * duration, duration - minutes * 60_000));
}

/** The numbers of a command by their letters. */
export function wordsOf(command: string): Readonly<Record<string, number | undefined>> {
  const words = command.matchAll(/ ([A-Z])(-?\d*\.?\d+)/g);
  return Object.fromEntries(Array.from(words, ([, letter, digits]) => [letter, Number(digits)]));
}

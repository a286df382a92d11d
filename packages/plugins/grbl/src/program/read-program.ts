import type { MachineProgramSummary } from '@zorlen/runtime/machines';
import {
  type Extents,
  faultOfLine,
  isWorkOffset,
  MILLIMETRES_PER_INCH,
  movesAxes,
  programLines,
  type GcodeFault,
  type NumberedLine,
  readGcodeLine,
  sidewaysFrom,
  ToolPath,
  type ToolPathStart,
} from '@zorlen/runtime/machines/gcode';
import { grblErrorSentence } from '../protocol/codes.ts';
import { changesBit, movesToWork, toolOf, withoutBitChange } from './clean.ts';

export interface GrblProgram {
  readonly refused: readonly { readonly line: number; readonly reason: string }[];
  /** The changes that pause the job, each with the work coordinate system whose Z is probed then. */
  readonly toolChanges: readonly BitChange[];
  /**
   * The bit that is asked for before the first move. It is taken as fitted. Programs that leave this one to people only name
   * it, with a "T1" and no M6.
   */
  readonly firstTool: number | undefined;
  /** The work coordinate systems that the program itself chooses. */
  readonly workOffsets: readonly { readonly line: number; readonly name: string }[];
  readonly summary: MachineProgramSummary;
  /** How far it reaches from each work zero in its turn, as the machine has them. */
  readonly stages: readonly ProgramStage[];
  readonly machineExtents: Extents;
  /** The zero from which it moves X or Y before it has raised Z above that. */
  readonly sidewaysFrom: string | undefined;
  /** With the bit on the stock's top, it would draw a line there at full speed before it first moves Z. */
  readonly dragsBit: boolean;
}

export interface BitChange {
  readonly line: number;
  readonly tool: number | undefined;
  readonly system: string;
}

export interface ProgramStage {
  readonly system: string;
  readonly extents: Extents;
  /** The bit change before it, if there was one. */
  readonly change: BitChange | undefined;
}

const LONGEST_LINE = 79; // characters that Grbl 1.1 takes, blanks and comments not counted

/** Reads a program as the controller will: what of it won't run, and how far it reaches, in millimetres. */
export function readGrblProgram(text: string, name: string, start?: ToolPathStart): GrblProgram {
  const refused: { line: number; reason: string }[] = [];
  const toolChanges: BitChange[] = [];
  const workOffsets: { line: number; name: string }[] = [];
  const path = new ToolPath(start);
  const stages: ProgramStage[] = [];
  const endStage = (system: string) =>
    stages.push({ system, extents: path.takeStage(), change: toolChanges.at(-1) });
  const lines = programLines(text);
  const tools = new Set<number>();
  let selected: number | undefined;
  let firstTool: number | undefined;
  let named: number | undefined;
  let hasMoved = false;
  let sideways: string | false | undefined;
  /** A bit change has left Z elsewhere than the program did. */
  let isLifted = false;
  for (const { number: line, text: words } of lines) {
    selected = toolOf(words) ?? selected;
    if (selected !== undefined && changesBit(words)) tools.add(selected);
    if (hasMoved && changesBit(words)) {
      endStage(path.system);
      toolChanges.push({ line, tool: selected, system: path.system });
      isLifted = true;
    } else if (changesBit(words)) {
      firstTool = selected;
    }
    if (!hasMoved) named = selected;
    hasMoved ||= movesToWork(words);
    const read = readGcodeLine(withoutBitChange(words));
    const system = 'error' in read ? undefined : read.commands.get('system');
    if (system && isWorkOffset(system)) {
      workOffsets.push({ line, name: system });
    }
    const { system: used } = path;
    if (system && system !== used) endStage(used);
    const isTooLong = words.length > LONGEST_LINE;
    const fault = isTooLong ? { error: 11 } : 'error' in read ? read : undefined;
    const error =
      fault?.error ??
      ('error' in read ? undefined : (faultOfLine(read, path) ?? path.follow(read)));
    const isEnd = !system && path.system !== used; // it chooses the first zero again
    if (isEnd) endStage(used);
    if (error !== undefined) {
      refused.push({ line, reason: reasonOf({ error, ...fault }, words) });
      // The size is told as it was meant, or a sign of 20 inches would be told as one of 20 mm.
      const units = /G2[01](?![\d.])/.exec(words)?.[0];
      if (units) path.scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    }
    if (!('error' in read)) sideways ??= sidewaysFrom(read, path);
    if (isLifted && /Z/.test(words)) {
      // G28, G30 and G53 go to a place of the machine, wherever Z stands.
      const isRelative = !path.isAbsolute && !/G(?:28|30|53)(?!\d)/.test(words);
      if (error === undefined && isRelative) refused.push({ line, reason: relativeAfterChange });
      isLifted = false;
    }
  }
  endStage(path.system);
  const facts = {
    process: 'milling',
    lines: lines.length,
    extents: { ...path.shown.value },
    tools: Array.from(tools, (number) => ({ number })),
  };
  const isForChange = toolChanges[0]?.tool === named; // "T1", some moves, and only then "M6"
  return {
    refused,
    toolChanges,
    firstTool: firstTool ?? (isForChange ? undefined : named),
    workOffsets,
    summary: { name, facts },
    stages,
    machineExtents: path.machine.value,
    sidewaysFrom: sideways || undefined,
    dragsBit: dragsBit(lines, start),
  };
}

function dragsBit(lines: readonly NumberedLine[], start?: ToolPathStart): boolean {
  const path = new ToolPath(start);
  let isAway = false;
  for (const { text } of lines) {
    const line = readGcodeLine(withoutBitChange(text));
    if ('error' in line) continue;
    const { x = 0, y = 0 } = path.place; // where nobody knows it, most programs begin at their zero
    path.follow(line);
    const once = line.commands.get('once');
    const isParking = once === 'G28' || once === 'G30';
    if (isParking || (movesAxes(line) && line.values.has('Z'))) return isAway;
    if (!movesAxes(line)) continue;
    if (path.motion !== '0') return false; // it cuts or probes at the height that somebody has chosen
    const { place } = path;
    // From the work zero, nobody knows how far a place of the machine is.
    isAway ||= once === 'G53' || Math.hypot((place.x ?? x) - x, (place.y ?? y) - y) > 0.01;
  }
  return false;
}

const relativeAfterChange =
  'After a bit change Z stands elsewhere, so the program can’t go on from there with G91. Move Z with G90 first.';

const forGrbl = 'Export the program for Grbl.';
/** Lines that other controllers take, such as "G0 G20 G80". */
const meantForOthers: ReadonlySet<number> = new Set([21, 24, 31, 36]);
const hints: readonly (readonly [RegExp, string])[] = [
  [/^G4[12]$/, 'Grbl has no cutter compensation. Export the program for Grbl, with offset paths.'],
  [
    /^G(?:73|8[1-9]|9[89])$/,
    'Grbl has no drilling cycles. Export the program for Grbl, with single moves.',
  ],
  [/^G43$/, 'Grbl has no tool table. Export the program for Grbl, without tool lengths.'],
  [/^M7$/, 'This controller has no mist coolant. Use M8.'],
  [/^(?:M9[89]|O)/, `Grbl has no subprograms. ${forGrbl}`],
  [/^[#[]/, `Grbl has no variables. ${forGrbl}`],
];

function reasonOf({ error, word }: GcodeFault, words: string): string {
  if (error === 33 || error === 34) {
    return `${grblErrorSentence(error)} Export more decimals, or arcs with I and J.`;
  }
  if (word === undefined) {
    const sentence = grblErrorSentence(error);
    return meantForOthers.has(error) ? `${sentence} ${forGrbl}` : sentence;
  }
  const hint = hints.find(([pattern]) => pattern.test(word));
  if (hint) return hint[1];
  if (/[A-Z][-+]?[[#]/.test(words)) return `Grbl has no variables. ${forGrbl}`;
  return error === 20
    ? `Grbl doesn’t know ${word}. ${forGrbl}`
    : `${grblErrorSentence(error)} Grbl can’t read “${word.slice(0, 20)}”. ${forGrbl}`;
}

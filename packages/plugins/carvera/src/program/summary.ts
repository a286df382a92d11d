import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  cleanGcodeLine,
  gcodeLineOf,
  gcodeWords,
  sidewaysFrom,
  ToolPath,
  type Extents,
  type ToolPathStart,
} from '@zorlen/runtime/machines/gcode';
import { highestFeed } from '../device-values.ts';
import { readCarveraLine } from './dialect.ts';

export interface CarveraProgram {
  /** All lines of the file, as the mill counts them; none when nothing is in them. */
  readonly lines: number;
  /** How far the program reaches from the work zero, in millimetres. */
  readonly extents: Extents;
  /** How far it reaches with each tool and from each work zero in its turn. */
  readonly stages: readonly {
    /** Absent for the tool which is there already. */
    readonly tool: number | undefined;
    readonly system: string;
    readonly extents: Extents;
  }[];
  /** Where moves in machine coordinates reach. */
  readonly machineExtents: Extents;
  /** The tools in the order in which they are asked for. */
  readonly tools: readonly number[];
  /** The tools with which it starts the spindle. "fitted" is the one that is there before it changes any. */
  readonly turned: readonly (number | 'fitted')[];
  readonly spindleSpeed?: number;
  /** Millimetres a minute. */
  readonly maximumFeed?: number;
  /** The work zeros that the program itself chooses. */
  readonly workOffsets: readonly string[];
  /** What runs besides the spindle: "air", "vacuum", "probe". */
  readonly uses: readonly string[];
  /** The first line that the mill reads otherwise than it is meant. */
  readonly misread?: { readonly line: number; readonly reason: string };
  /** The zero from which it moves X or Y before it has raised Z above that. */
  readonly sidewaysFrom?: string;
  /** Milliseconds, without what starting and stopping costs. */
  readonly estimatedDuration: number;
}

const TOOL_CHANGE_MILLISECONDS = 7000;
const LINES_IN_A_ROW = 5000; // some 20 ms
const usedBy = new Map([
  [7, 'air'],
  [801, 'vacuum'],
]);

/** The mill passes over such an arc, or ends it elsewhere, and goes on from there through the part. */
const wrongArc = 'The arc’s centre doesn’t fit. Export arcs with I and J, and with more decimals.';

/** Reads a program in slices, since a stop has to get through meanwhile. */
export async function summarizeCarveraProgram(
  text: string,
  start?: ToolPathStart,
): Promise<CarveraProgram> {
  const path = new ToolPath(start);
  const tools = new Set<number>();
  const workOffsets = new Set<string>();
  const uses = new Set<string>();
  const turned = new Set<number | 'fitted'>();
  let isLaser = false;
  const stages: CarveraProgram['stages'][number][] = [];
  let fitted: number | undefined;
  let lines = 0;
  let hasWords = false;
  let tool: number | undefined;
  let spindleSpeed = 0;
  let maximumFeed = 0;
  let minutes = 0;
  let changes = 0;
  let misread: CarveraProgram['misread'];
  let sideways: string | false | undefined;
  for (let at = 0; at < text.length; lines += 1) {
    if (lines % LINES_IN_A_ROW === LINES_IN_A_ROW - 1) await nextTurn();
    const end = text.indexOf('\n', at);
    const raw = text.slice(at, end < 0 ? undefined : end);
    if (!misread) {
      const reading = readCarveraLine(raw);
      if (reading.kind === 'misread') misread = { line: lines + 1, reason: reading.reason };
    }
    const words = gcodeWords(cleanGcodeLine(raw));
    at = end < 0 ? text.length : end + 1;
    if (words.length === 0) continue;
    hasWords = true;
    const line = gcodeLineOf(words);
    tool = line.values.get('T') ?? tool;
    if (tool !== undefined && words.some(([letter, value]) => letter === 'M' && value === 6)) {
      stages.push({ tool: fitted, system: path.system, extents: path.takeStage() });
      fitted = tool;
    }
    const system = line.commands.get('system');
    if (system) {
      workOffsets.add(system);
      stages.push({ tool: fitted, system: path.system, extents: path.takeStage() });
    }
    const { system: used } = path;
    if (path.follow(line) !== undefined) misread ??= { line: lines + 1, reason: wrongArc };
    sideways ??= sidewaysFrom(line, path);
    const isEnd = !system && path.system !== used; // it chooses the first zero again
    if (isEnd) stages.push({ tool: fitted, system: used, extents: path.takeStage() });
    spindleSpeed = Math.max(spindleSpeed, line.values.get('S') ?? 0);
    for (const [letter, value] of words) {
      if (letter !== 'M') continue;
      const used = usedBy.get(value);
      if (used) uses.add(used);
      if (value === 321 || value === 322) isLaser = value === 321;
      // With the laser on, it switches that on, and the spindle may be empty.
      if (value === 3 && !isLaser) turned.add(fitted ?? 'fitted');
      if (value !== 6 || tool === undefined) continue;
      tools.add(tool);
      changes += 1;
      if (tool === 0) uses.add('probe');
    }
    const feed = path.feed * path.scale;
    if (path.moved === 0) continue;
    const isRapid = path.motion === '0';
    if (!isRapid) maximumFeed = Math.max(maximumFeed, feed);
    minutes += path.moved / (isRapid || feed <= 0 ? highestFeed : feed);
  }
  return {
    lines: hasWords ? lines : 0,
    extents: path.shown.value,
    stages: [...stages, { tool: fitted, system: path.system, extents: path.takeStage() }],
    machineExtents: path.machine.value,
    tools: [...tools],
    turned: [...turned],
    ...(spindleSpeed > 0 && { spindleSpeed }),
    ...(maximumFeed > 0 && { maximumFeed }),
    workOffsets: [...workOffsets],
    uses: [...uses],
    ...(misread && { misread }),
    ...(sideways && { sidewaysFrom: sideways }),
    estimatedDuration: Math.round(minutes * 60_000 + changes * TOOL_CHANGE_MILLISECONDS),
  };
}

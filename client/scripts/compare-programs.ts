// Reads each machine program of a folder as its picture does, and holds it against somebody else:
//   RS274=/usr/bin/rs274 npx node client/scripts/compare-programs.ts FOLDER …
// For milling that is LinuxCNC's interpreter, of Debian's "linuxcnc-uspace", which also brings examples: bounds and way of
// all cuts. For prints it is what their slicer has written into the file: time and filament. What the router and the
// Carvera refuse is listed, too. `slice-with-profiles.ts` beside this file makes programs for many printers.
import { spawnSync } from 'node:child_process';
import { globSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative, resolve } from 'node:path';
import { messageOf } from '@zorlen/core';
import { arcExtremes, sweepOf, type Arc } from '../../packages/runtime/src/machines/gcode/arcs.ts';
import { summarizeCarveraProgram } from '../../packages/plugins/carvera/src/program/summary.ts';
import { readGrblProgram } from '../../packages/plugins/grbl/src/program/read-program.ts';
import { featureKinds } from '@zorlen/slicer-plugin/toolpath';
import type { MillingPath } from '../src/program/milling-path.ts';
import { readProgram } from '../src/program/program.ts';
import { describeUnseen, timeOf } from '../src/program/words.ts';

/**
 * What is held against the judge: the length of the cutting way and its bounds, in millimetres.
 * Rapid moves don't count.
 */
interface Cuts {
  readonly length: number;
  readonly min: readonly number[];
  readonly max: readonly number[];
}

class CutCounter implements Cuts {
  length = 0;
  /**
   * The first place replaces the infinities. A program without cuts keeps them.
   */
  readonly min = [Infinity, Infinity, Infinity];
  readonly max = [-Infinity, -Infinity, -Infinity];

  reach(place: ArrayLike<number>): void {
    for (let axis = 0; axis < 3; axis += 1) {
      this.min[axis] = Math.min(this.min[axis]!, place[axis]!);
      this.max[axis] = Math.max(this.max[axis]!, place[axis]!);
    }
  }
}

/**
 * First axis, second axis and the one across them. The order is cyclic, so a turn has the same
 * sense in every plane, which is why XZ begins with Z.
 */
const planes: Readonly<Record<string, readonly [number, number, number]>> = {
  XY: [0, 1, 2],
  XZ: [2, 0, 1],
  YZ: [1, 2, 0],
};

const PURGE = featureKinds.indexOf('purge');
/** Millimetres that are pulled back when a print ends. */
const RETRACTION = 7;
const ROUNDING = 0.005; // millimetres

const { signal } = new AbortController();
const rs274 = process.env['RS274'] ?? 'rs274';
const scratch = mkdtempSync(join(tmpdir(), 'compare-programs-'));
const tools = join(scratch, 'tools.tbl');
// Gives the interpreter tools 1 to 99, so that programs can call them. Their length of 0 leaves
// the cuts where they are when an offset is taken from this table.
writeFileSync(
  tools,
  Array.from({ length: 99 }, (_, index) => `T${index + 1} P${index + 1} D3 Z0\n`).join(''),
);

const counts = { alike: 0, differing: 0, 'partly shown': 0, refused: 0 };
try {
  for (const folder of process.argv.slice(2).map((path) => resolve(path))) {
    const paths = globSync('**/*.{nc,ngc,tap,cnc,gcode,gcode.3mf}', { cwd: folder }).toSorted();
    for (const path of paths) await compare(join(folder, path));
  }
} finally {
  rmSync(scratch, { recursive: true, force: true });
}
console.log(counts);
// Only differences make the run fail. Refused and partly shown programs are just counted.
process.exitCode = counts.differing > 0 ? 1 : 0;

async function compare(path: string): Promise<void> {
  const bytes = readFileSync(path);
  const tell = (kind: keyof typeof counts, ...notes: readonly string[]) => {
    counts[kind] += 1;
    console.log(`${relative(process.cwd(), path)}: ${kind}`);
    for (const note of notes) console.log(`  ${note}`);
  };
  // Whatever throws from here on counts as a refusal of this one program, and the run goes on with
  // the next.
  try {
    const program = await readProgram(path, bytes, signal);
    const text = bytes.toString();
    if (program.kind === 'print') {
      const { toolpath } = program;
      // Only the first segmentCount entries of the columns are taken as segments.
      const { extrusion, kinds } = toolpath.columns;
      // Slicers don't count what the printer's own start commands push out.
      const filament = extrusion
        .subarray(0, toolpath.segmentCount)
        .reduce((sum, length, index) => sum + (kinds[index] === PURGE ? 0 : length), 0);
      // Filament may be off by 5 percent and 7 mm, so by 57 mm in 1000. Time is held to half of
      // the other value, as it is a rough estimate: 100 s allows about 50 to 150.
      const notes = [
        difference('filament', filament, filamentIn(text), 0.05, RETRACTION),
        difference('seconds', timeOf(toolpath), toolpath.layers.at(-1)?.endTime, 0.5),
        ...toolpath.warnings,
      ].filter((note) => note !== undefined);
      // The word "against" tells a difference from a mere warning, so this test and the wording in
      // difference() belong together.
      tell(notes.some((note) => note.includes('against')) ? 'differing' : 'alike', ...notes);
      return;
    }
    const unseen = describeUnseen(program.path);
    const theirs = cutsOfJudge(path);
    const refusals = await refusalsOf(text);
    if (typeof theirs === 'string') {
      tell('refused', `rs274: ${theirs}`, ...refusals);
      return;
    }
    const notes = differences(cutsOf(program.path), theirs);
    // Where something is unseen, that is told instead of the differences, and the program doesn't
    // count as differing.
    if (unseen !== undefined) tell('partly shown', unseen, ...refusals);
    else tell(notes.length > 0 ? 'differing' : 'alike', ...notes, ...refusals);
  } catch (error) {
    tell('refused', messageOf(error));
  }
}

/**
 * Gives at most one reason for each machine. They are listed with the result but don't change its
 * kind.
 */
async function refusalsOf(text: string): Promise<string[]> {
  const [first] = readGrblProgram(text, '').refused;
  const { misread } = await summarizeCarveraProgram(text);
  return [
    ...(first ? [`Grbl: line ${first.line}: ${first.reason}`] : []),
    ...(misread ? [`Carvera: line ${misread.line}: ${misread.reason}`] : []),
  ];
}

function difference(
  name: string,
  ours: number,
  theirs: number | undefined,
  share: number,
  spare = 0.05,
) {
  // Equal infinities, from two programs without cuts, need the direct comparison, because their
  // difference is NaN. Otherwise the share is taken of their value and the spare added: a way of
  // 1000 mm with 0.01 may be off by 10.05.
  if (
    theirs === undefined ||
    ours === theirs ||
    Math.abs(ours - theirs) <= share * Math.abs(theirs) + spare
  )
    return;
  return `${name}: ${ours.toFixed(2)} against ${theirs.toFixed(2)}`;
}

function differences(ours: Cuts, theirs: Cuts): string[] {
  return [
    difference('way', ours.length, theirs.length, 0.01),
    ...['x', 'y', 'z'].flatMap((axis, index) => [
      difference(`lowest ${axis}`, ours.min[index]!, theirs.min[index]!, 0.001),
      difference(`highest ${axis}`, ours.max[index]!, theirs.max[index]!, 0.001),
    ]),
  ].filter((note) => note !== undefined);
}

/** Millimetres, where the slicer tells them. */
function filamentIn(text: string): number | undefined {
  // One length for each filament may stand here, separated by commas: "120.5, 30" adds up to
  // 150.5.
  const lengths = /^; (?:total )?filament (?:used|length) \[mm\]\s*[=:]\s*([\d., ]+)/m.exec(
    text,
  )?.[1];
  if (lengths) return lengths.split(',').reduce((sum, length) => sum + Number(length), 0);
  const metres = /^;Filament used:\s*([\d.]+)m/m.exec(text)?.[1];
  return metres === undefined ? undefined : Number(metres) * 1000;
}

function cutsOf({ pieces: { positions, areRapid } }: MillingPath): Cuts {
  const cuts = new CutCounter();
  for (const [piece, isRapid] of areRapid.entries()) {
    if (isRapid) continue;
    // A piece has six numbers, its start and then its end. Piece 2 begins at index 12 and ends at
    // 15.
    const from = positions.subarray(piece * 6, piece * 6 + 3);
    const to = positions.subarray(piece * 6 + 3, piece * 6 + 6);
    cuts.length += Math.hypot(to[0]! - from[0]!, to[1]! - from[1]!, to[2]! - from[2]!);
    cuts.reach(from);
    cuts.reach(to);
  }
  return cuts;
}

/** What LinuxCNC would cut, or why it doesn't. */
function cutsOfJudge(path: string): Cuts | string {
  const parameters = join(scratch, 'parameters.var');
  // Emptied for each program, as the interpreter keeps offsets in this file and would carry them
  // into the next one.
  writeFileSync(parameters, '');
  const { stdout, stderr, error } = spawnSync(rs274, ['-g', '-t', tools, '-v', parameters, path], {
    encoding: 'utf8',
    maxBuffer: 1024 ** 3,
    timeout: 60_000,
  });
  // Set when the interpreter can't be started, runs longer than a minute or writes too much.
  if (error) return messageOf(error);
  const cuts = new CutCounter();
  // Kept by name, so a new offset replaces the last of its kind, while different kinds add up in
  // placed(). They are stored in millimetres, converted with the unit that holds when they are
  // set.
  const shifts = new Map<string, readonly number[]>();
  let unit = 1;
  let plane = planes['XY']!;
  let at = [0, 0, 0];
  const placed = (own: readonly number[]) =>
    own.map((value, axis) =>
      [...shifts.values()].reduce((sum, shift) => sum + shift[axis]!, value * unit),
    );
  // Picks the calls out of the interpreter's listing. Arguments that are words become NaN, so the
  // branches for units and planes read the list itself.
  for (const [, name = '', list = ''] of stdout.matchAll(/ ([A-Z_0-9]+)\(([^)]*)\)/g)) {
    const values = list.split(/[ ,]+/).map(Number);
    if (name === 'USE_LENGTH_UNITS') unit = list.includes('INCH') ? 25.4 : 1;
    else if (name === 'SELECT_PLANE') plane = planes[list.slice(-2)] ?? plane;
    else if (name === 'SET_G5X_OFFSET')
      shifts.set(
        name,
        values.slice(1, 4).map((one) => one * unit),
      );
    else if (name === 'SET_G92_OFFSET' || name === 'USE_TOOL_LENGTH_OFFSET') {
      shifts.set(
        name,
        values.slice(0, 3).map((one) => one * unit),
      );
    } else if (name === 'STRAIGHT_TRAVERSE') at = placed(values.slice(0, 3));
    else if (name === 'STRAIGHT_FEED') {
      const to = placed(values.slice(0, 3));
      const length = Math.hypot(...to.map((value, axis) => value - at[axis]!));
      // A feed that goes nowhere must not widen the bounds.
      if (length > 0) {
        cuts.length += length;
        cuts.reach(at);
        cuts.reach(to);
      }
      at = to;
    } else if (name === 'ARC_FEED') {
      const [first, second, up] = plane;
      const own = [0, 0, 0];
      const middle = [0, 0, 0];
      // The call names the end and the centre in the plane, then the turns, whose sign is the
      // direction, then the end across the plane.
      [own[first], own[second], own[up]] = [values[0]!, values[1]!, values[5]!];
      [middle[first], middle[second]] = [values[2]!, values[3]!];
      const [to, centre] = [placed(own), placed(middle)];
      const inPlane = (place: readonly number[]) => ({ x: place[first]!, y: place[second]! });
      const [start, end] = [inPlane(at), inPlane(to)];
      // Its places are rounded, and a whole circle ends where it begins.
      const isWhole = Math.hypot(end.x - start.x, end.y - start.y) < ROUNDING;
      // Without the exact start as its end, a circle closing 0.002 mm off could be taken for a
      // tiny arc.
      const arc: Arc = {
        start,
        end: isWhole ? start : end,
        centre: inPlane(centre),
        isClockwise: values[4]! < 0,
      };
      const radius = Math.hypot(arc.start.x - arc.centre.x, arc.start.y - arc.centre.y);
      // Unrolled, a helix is a slanted line: half a turn at radius 10 that climbs 5 gives the
      // hypotenuse of 31.42 and 5, so 31.81.
      cuts.length += Math.hypot(sweepOf(arc).sweep * radius, to[up]! - at[up]!);
      for (const { x, y } of arcExtremes(arc)) {
        const extreme = [...to];
        [extreme[first], extreme[second]] = [x, y];
        cuts.reach(extreme);
      }
      cuts.reach(at);
      cuts.reach(to);
      at = to;
    }
  }
  // What remains of the first line that isn't empty is the reason. Without one the cuts are valid.
  const fault = stderr.replaceAll('executing', '').trim().split('\n').filter(Boolean)[0];
  return fault === undefined ? cuts : fault;
}

// Opens each model file of a folder as the desktop does, and holds its size, volume, names and colours against what other
// programs read in it:
//   npx node packages/desktop-runtime/scripts/compare-with-other-programs.ts FOLDER …
// It names what differs, what is refused and what takes long. The others are trimesh, lib3mf and OpenCascade, which come
// from Python's index into a temporary folder, or from the Python that the variable JUDGE names.
import { execFileSync, spawnSync } from 'node:child_process';
import { globSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, extname, join, relative, resolve } from 'node:path';
import { colorOf, toHex } from '@zorlen/assimp-plugin/colors';
import { findParts, type PartSurface } from '@zorlen/assimp-plugin/parts';
import { messageOf } from '@zorlen/core';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { openDesktopRuntime } from '../src/fixtures/start-desktop-runtime.ts';

/**
 * Both sides fill this in, ours from an exported GLB and theirs from a line of JSON, and
 * differences reads the lengths as millimetres.
 */
interface Measures {
  readonly size: readonly number[];
  readonly volume: number;
  /** None where the other program doesn't tell them in this format. */
  readonly names?: readonly string[];
  /**
   * Written as # and three pairs of hex digits, since areAlike cuts the channels out at characters
   * 1, 3 and 5.
   */
  readonly colors?: readonly string[];
}

/**
 * The key refusal tells the two kinds apart. The seconds are there in both, so the main loop can
 * print times for refused files too.
 */
type Answer = (Measures | { readonly refusal: string }) & {
  readonly seconds: number;
  readonly warnings?: readonly string[];
};

const formats = 'step,stp,iges,igs,brep,brp,stl,obj,3mf,glb,gltf,ply,off'.split(',');
const LONG = 10; // seconds
/**
 * In seconds as well. After this the evaluation or export is aborted, and the file counts as
 * refused.
 */
const LONGEST = 300;
/**
 * 50 MiB. Neighbouring files of this size or more are left out of the project.
 */
const MAX_NEIGHBOUR_BYTES = 50 * 1024 ** 2;

const folders = process.argv.slice(2).map((path) => resolve(path));
/**
 * Sorted within each folder, while the folders keep the order of the command line. Extensions are
 * compared in lower case, so PART.STL is taken too.
 */
const paths = folders.flatMap((folder) =>
  globSync('**/*', { cwd: folder })
    .filter((path) => formats.includes(extname(path).slice(1).toLowerCase()))
    .map((path) => join(folder, path))
    .toSorted(),
);
/**
 * Has to exist before judgeFiles runs, which may install Python packages into it. The finally
 * block removes it even when a comparison throws.
 */
const scratch = mkdtempSync(join(tmpdir(), 'compare-files-'));
let differing = 0;
try {
  // The other programs go through all files first, then ours are measured one by one. The two are
  // matched by index, so there must be one answer for each path, in the same order.
  const theirs = judgeFiles(paths);
  for (const [index, path] of paths.entries()) {
    const ours = await measure(path);
    const notes = differences(ours, theirs[index]!);
    const isRefusedByBoth = 'refusal' in ours && 'refusal' in theirs[index]!;
    // Counted before the notes about time and warnings are added, so a slow file or one with
    // warnings still passes as alike. A file that both refuse is printed, but not counted.
    if (notes.length > 0 && !isRefusedByBoth) differing += 1;
    const times = [ours, theirs[index]!].map(({ seconds }) => seconds.toFixed(1)).join(' and ');
    if (ours.seconds > LONG) notes.push(`takes ${ours.seconds.toFixed(0)} s`);
    for (const warning of ours.warnings ?? []) notes.push(`warns: ${warning}`);
    console.log(`${relative(process.cwd(), path)}: ${times} s`);
    for (const note of notes) console.log(`  ${note}`);
  }
} finally {
  rmSync(scratch, { recursive: true, force: true });
}
console.log(`${paths.length - differing} of ${paths.length} are alike.`);
process.exitCode = differing > 0 ? 1 : 0;

/** Goes on behind a file that ends the other program. */
function judgeFiles(files: readonly string[]): Answer[] {
  const python = judge();
  const answers: Answer[] = [];
  // Starts the program again with the files that are left. If it dies at the third of five, two
  // answers arrive, the third file gets 'it ended', and the next round begins at the fourth. Each
  // round adds at least one answer, so the loop ends.
  while (answers.length < files.length) {
    const { stdout } = spawnSync(python, [join(import.meta.dirname, 'measure-files.py')], {
      input: files.slice(answers.length).join('\n'),
      encoding: 'utf8',
      maxBuffer: 1e9,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    // Drops what follows the last line break: an empty string, or half a line when the program
    // died while writing.
    const lines = stdout.split('\n').slice(0, -1);
    answers.push(...lines.map((line) => JSON.parse(line) as Answer));
    if (answers.length < files.length) answers.push({ refusal: 'it ended', seconds: 0 });
  }
  return answers;
}

function judge(): string {
  const { JUDGE } = process.env;
  if (JUDGE) return JUDGE;
  execFileSync('python3', ['-m', 'venv', join(scratch, 'judge')]);
  const python = join(scratch, 'judge/bin/python');
  const packages = ['trimesh', 'networkx', 'lib3mf', 'cadquery-ocp-novtk==8.0.1.1.0'];
  execFileSync(python, ['-m', 'pip', 'install', '--quiet', ...packages], { stdio: 'ignore' });
  return python;
}

/**
 * Opens a runtime of its own for the file. A failed evaluation, a failed export and a thrown
 * error, the timeout included, all become a refusal, so one bad file doesn't stop the run.
 */
async function measure(path: string): Promise<Answer> {
  const folder = dirname(path);
  const name = relative(folder, path);
  // Taken before the runtime starts, so its start-up is part of the time.
  const start = performance.now();
  const seconds = () => (performance.now() - start) / 1000;
  const { client, end } = await openDesktopRuntime(projectOf(folder, name));
  try {
    const document = client.open({ source: { path: name } });
    // One signal serves both the evaluation and the export, which share the 300 seconds.
    const signal = AbortSignal.timeout(LONGEST * 1000);
    const outcome = await document.evaluation({ signal });
    if (outcome.superseded) throw new Error('Another evaluation took its place.');
    const { evaluation } = outcome;
    const warnings = evaluation.issues.map(({ message }) => message);
    if (!evaluation.success) return { refusal: warnings.join(' '), seconds: seconds() };
    const exported = await document.export('glb', { signal });
    if (!exported.success) {
      return {
        refusal: exported.issues.map(({ message }) => message).join(' '),
        seconds: seconds(),
      };
    }
    // Stopped here, so that measuring the GLB doesn't count.
    const taken = seconds();
    return { ...(await measureGlb(exported.files[0]!.bytes)), warnings, seconds: taken };
  } catch (error) {
    return { refusal: messageOf(error), seconds: seconds() };
  } finally {
    await end();
  }
}

/** The file with those that may belong to it, such as materials and pictures. */
function projectOf(folder: string, name: string): Record<string, Uint8Array> {
  const canRefer = /\.(?:obj|gltf|glb)$/i.test(name);
  // Looks in the file's own folder and one level below. The keys stay relative to that folder, as
  // the references in the model are.
  const others = canRefer
    ? globSync('{,*/}*.{mtl,bin,png,jpg,jpeg,bmp,tga,webp}', { cwd: folder })
    : [];
  const small = others.filter((path) => statSync(join(folder, path)).size < MAX_NEIGHBOUR_BYTES);
  return Object.fromEntries(
    [name, ...small].map((path) => [path, new Uint8Array(readFileSync(join(folder, path)))]),
  );
}

async function measureGlb(glb: Uint8Array): Promise<Measures> {
  const parts = findParts(await readGltfDocument(glb));
  const surfaces = parts.flatMap((part) => part.surfaces);
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  for (const { positions, triangles } of surfaces) {
    // Goes by the corners of triangles and not by all positions, so a point that no triangle uses
    // doesn't widen the box.
    for (const corner of triangles) {
      for (let axis = 0; axis < 3; axis += 1) {
        min[axis] = Math.min(min[axis]!, positions[corner * 3 + axis]!);
        max[axis] = Math.max(max[axis]!, positions[corner * 3 + axis]!);
      }
    }
  }
  // The volume of a closed mesh is the same from any origin, but a near one keeps the products
  // small and so loses less to rounding when a model lies far out.
  const middle = min.map((end, axis) => (end + max[axis]!) / 2);
  let volume = 0;
  for (const { positions, triangles } of surfaces) {
    const at = (corner: number, axis: number) =>
      positions[triangles[corner]! * 3 + axis]! - middle[axis]!;
    for (let a = 0; a < triangles.length; a += 3) {
      for (let axis = 0; axis < 3; axis += 1) {
        const [u, v] = [(axis + 1) % 3, (axis + 2) % 3];
        // Adds the signed volume of the tetrahedron between the triangle and the middle, one term
        // of the triple product per axis. Corners at (1,0,0), (0,1,0) and (0,0,1) from the middle
        // give 1/6, 0 and 0. A mesh whose triangles face inwards comes out negative.
        volume += (at(a, axis) * (at(a + 1, u) * at(a + 2, v) - at(a + 1, v) * at(a + 2, u))) / 6;
      }
    }
  }
  // Without surfaces the extremes are still infinite, so the size is given as zeros.
  return {
    size: surfaces.length > 0 ? max.map((end, axis) => end - min[axis]!) : [0, 0, 0],
    volume,
    names: parts.map(({ name }) => name),
    colors: [...new Set(surfaces.flatMap(colorsOf))],
  };
}

/** A surface has one colour, or one at each corner. */
function colorsOf({ material, primitive }: PartSurface): string[] {
  // Colours at the corners take the place of the material's. Either way the alpha channel is cut
  // off.
  const ofCorners = primitive.getAttribute('COLOR_0');
  if (!ofCorners) return [toHex(colorOf(material).slice(0, 3))];
  const found = new Set<string>();
  for (let corner = 0; corner < ofCorners.getCount(); corner += 1) {
    // Joined into text because a Set compares arrays by identity and would keep equal colours
    // apart.
    found.add(ofCorners.getElement(corner, []).slice(0, 3).join());
  }
  return Array.from(found, (color) => toHex(color.split(',').map(Number)));
}

/**
 * An empty list means alike. A refusal on either side ends the comparison, since there is nothing
 * to measure.
 */
function differences(ours: Answer, theirs: Answer): string[] {
  if ('refusal' in ours) {
    const isRefusedByBoth = 'refusal' in theirs;
    return [`is refused${isRefusedByBoth ? ' by both' : ''}: ${ours.refusal}`];
  }
  if ('refusal' in theirs) return [`is refused by the other program: ${theirs.refusal}`];
  const notes: string[] = [];
  // Some formats don't tell which axis points up.
  const [size, wanted] = [ours, theirs].map((one) => one.size.toSorted((a, b) => a - b));
  const length = Math.max(...wanted!, 1e-9);
  // The sorted sides may differ by 0.2 percent of the longest one: 0.2 mm for a model of 100 mm,
  // on its short sides too.
  if (size!.some((side, axis) => Math.abs(side - wanted![axis]!) > length * 2e-3)) {
    notes.push(`is ${textOf(ours.size)} mm, and not ${textOf(theirs.size)}`);
  }
  const room = wanted!.reduce((product, side) => product * side, 1);
  // One percent of the volume plus a ten-thousandth of the box. For a box of 100 × 100 × 10 and a
  // volume of 50,000 that is 500 + 10 mm³. The second part leaves some room where the volume is
  // close to zero.
  if (Math.abs(ours.volume - theirs.volume) > Math.abs(theirs.volume) * 0.01 + room * 1e-4) {
    notes.push(`has ${textOf([ours.volume])} mm³, and not ${textOf([theirs.volume])}`);
  }
  // Looks one way: what the other program has and ours lacks. Extra names or colours of ours pass.
  notes.push(...lackingIn('name', ours.names, theirs.names));
  notes.push(...lackingIn('colour', ours.colors, theirs.colors, areAlike));
  return notes;
}

function textOf(numbers: readonly number[]): string {
  // Turning the text back into a number drops trailing zeros: 10.0000 becomes 10, and 12.3456789
  // becomes 12.3457.
  return numbers.map((value) => Number(value.toPrecision(6))).join(' × ');
}

function lackingIn(
  kind: string,
  ours: readonly string[] = [],
  theirs: readonly string[] = [],
  isSame = (one: string, other: string) => one === other,
): string[] {
  // Empty names are skipped, and a list that the other program doesn't give defaults to empty, so
  // neither leads to a note. The note counts all that is lacking but names five at most.
  const lacking = new Set(theirs.filter((one) => one && !ours.some((other) => isSame(one, other))));
  const list = [...lacking].slice(0, 5).join(', ');
  return lacking.size > 0 ? [`lacks ${lacking.size} of its ${kind}s: ${list}`] : [];
}

/** Colours are rounded on their way. */
function areAlike(one: string, other: string): boolean {
  const channels = [one, other].map((color) =>
    [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16)),
  );
  // '#808080' and '#828282' are alike, as each channel differs by 2, but '#838383' is one step too
  // far.
  return channels[0]!.every((channel, index) => Math.abs(channel - channels[1]![index]!) <= 2);
}

// Aim: FreeCAD finds the volume of each part in our STEP files, and we find it in the IGES files that it makes of them.
// Both lists are printed; without FreeCAD (Debian's freecad-python3) there is nothing to compare.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Part, type ShapeList, fromIges, setWarningHandler, toStep } from '../index.ts';
import { randomCut } from './fixtures/random-cuts.ts';

const COUNT = 120;
/** As a share of the volume. FreeCAD's approximated curves and its meshes are no better. */
const ERROR = 1e-3;

const parts = Array.from({ length: COUNT }, (_, seed) => ({
  seed,
  first: seed % 3 === 0 ? ('ball' as const) : undefined,
}));
type Volumes = readonly (readonly [found: string, volumes: readonly number[]])[];

if (spawnSync('freecadcmd', ['--version']).error) {
  console.log('FreeCAD is not installed, so nothing was compared.');
} else {
  setWarningHandler(() => {});
  const folder = mkdtempSync(join(tmpdir(), 'freecad-'));
  try {
    compare(folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

function compare(folder: string): void {
  const wanted = parts.map(({ seed, first }) => {
    const part = randomCut(seed, first);
    writeFileSync(join(folder, `${seed}.step`), toStep(part));
    return part.volume;
  });
  const told = readByFreecad(folder);
  list('STEP files that FreeCAD reads otherwise', wanted, told);
  const read = parts.map(({ seed }) => {
    try {
      const shapes = fromIges(readFileSync(join(folder, `${seed}.igs`)));
      const bodies = [...((Array.isArray(shapes) ? shapes : [shapes]) as ShapeList<Part>)];
      const volumes = bodies.map(({ volume }) => volume ?? NaN);
      return [describe(bodies), [volumes.reduce((sum, volume) => sum + volume, 0)]] as const;
    } catch (failure) {
      return [(failure as Error).message, []] as const;
    }
  });
  list('IGES files of FreeCAD that we read otherwise', wanted, read);
}

/** Its own measure misses some balls by a hundredth, and some of its meshes do, so that one of the two has to fit. */
function readByFreecad(folder: string): Volumes {
  const program = join(folder, 'read.py');
  writeFileSync(
    program,
    `
import MeshPart, Part
for number in range(${COUNT}):
    path = '${folder}/' + str(number)
    shape = Part.Shape()
    shape.read(path + '.step')
    mesh = MeshPart.meshFromShape(Shape=shape, LinearDeflection=0.003, AngularDeflection=0.2)
    print('VOLUMES', number, shape.Volume, mesh.Volume, flush=True)
    shape.exportIges(path + '.igs')
`,
  );
  const { stdout } = spawnSync('freecadcmd', [program], { encoding: 'utf8', maxBuffer: 2 ** 28 });
  const told = new Map(
    stdout
      .matchAll(/^VOLUMES (\d+) (\S+) (\S+)$/gm)
      .map(([, seed, ...volumes]) => [Number(seed), volumes.map(Number)]),
  );
  return parts.map(({ seed }) => {
    const volumes = told.get(seed) ?? [];
    return [volumes.map((volume) => `${volume.toFixed(2)} mm³`).join(' or '), volumes] as const;
  });
}

function describe(bodies: readonly Part[]): string {
  return bodies
    .map(({ volume }) => (volume === undefined ? 'a sheet' : `${volume.toFixed(2)} mm³`))
    .join(' and ');
}

function list(what: string, wanted: readonly number[], found: Volumes): void {
  const lines = found.flatMap(([text, volumes], at) => {
    if (volumes.some((volume) => Math.abs(volume / wanted[at]! - 1) <= ERROR)) return [];
    const { seed, first } = parts[at]!;
    return [
      `  ${first ?? 'solid'} ${seed} with ${wanted[at]!.toFixed(2)} mm³: ${text || 'nothing'}`,
    ];
  });
  console.log([`${what}: ${lines.length} of ${COUNT}`, ...lines].join('\n'));
}

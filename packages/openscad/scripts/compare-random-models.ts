// Run by `compare-with-openscad.ts`: renders random models with OpenSCAD and with our engine, all in this process.
import { trialSeeds } from '@zorlen/core/testing';
import { OpenScadEngine } from '../src/index.ts';
import { measureWithEngine } from './measure-with-engine.ts';
import { loadOpenScad, type Measures } from './openscad.ts';
import { randomModel } from './random-models.ts';
import { randomRelief } from './random-reliefs.ts';

const ALIKE = 5e-3; // curved sides are divided a little differently
const RELIEFS = 5; // each fifth model is one

const [folder = ''] = process.argv.slice(2);
process.on('uncaughtException', () => undefined); // OpenSCAD throws some of its faults once more, later on
const render = await loadOpenScad(folder);
const engine = new OpenScadEngine();
const seeds = trialSeeds(...Array.from({ length: 480 }, (_, index) => index + 1));
let differing = 0;
let failed = 0;
for (const seed of seeds) {
  const relief = seed % RELIEFS === 0 ? randomRelief(seed) : undefined;
  const source = relief?.source ?? randomModel(seed);
  const beside = new Map(relief && [[relief.name, relief.file]]);
  let theirs: Measures;
  try {
    theirs = await render(
      'model.scad',
      new Map<string, string | Uint8Array>([...beside, ['model.scad', source]]),
    );
  } catch {
    failed += 1; // such as at a size that is infinite
    continue;
  }
  const files = { files: new Map(), binaryFiles: beside };
  const { told, is2d, ...measured } = await measureWithEngine(engine, source, files);
  // OpenSCAD writes no solid of a flat model.
  const ours = is2d ? { ...theirs, echo: measured.echo } : measured;
  if (theirs.echo === ours.echo && numbersOf(theirs).every(isAlike(numbersOf(ours)))) continue;
  differing += 1;
  console.log('Seed %d: %s\n ', seed, source, theirs, '\n ', ours, told); // models have percent signs
}
const compared = seeds.length - failed;
console.log(`${compared - differing} of ${compared} random models are alike.`);
if (failed > 0) console.log(`OpenSCAD itself failed at ${failed} more.`);
process.exit(differing > 0 ? 1 : 0);

function numbersOf({ volume, area, size, corner }: Measures): readonly number[] {
  return [volume, area, ...size, ...corner];
}

function isAlike(others: readonly number[]): (one: number, index: number) => boolean {
  return (one, index) => {
    const other = others[index]!;
    return Math.abs(one - other) <= ALIKE * Math.max(1, Math.abs(one), Math.abs(other));
  };
}

// Aims: a plate with 200 holes, cut one by one, is there in less than 0.2 s after a change of its last fillet. A change
// that spares nothing takes at most 5 % longer than without reuse. Memory levels off however often a model is edited.
//
// After a change in the middle, the changed cut and the 49 that build on it run again, and nothing else. OpenCascade
// looks at all holes of a face for each new one, so each cut is shown only the holes in the tool's reach
// (`library/local-booleans`). That takes a third of the time, 430 ms of the processor's in place of 1400 on a busy machine:
//
//   holes already there             |  10 |  30 |  50 |  80 |  99
//   one more in the whole plate, ms | 7.9 |  11 |  16 |  24 |  29
//   one more as it is now, ms       | 5.2 | 5.3 | 5.4 | 5.6 | 5.5
//
// Half of what is left is OpenCascade's own work for one hole, the other half is reading its result and putting the rest
// back. One cut with all tools would still be quicker, but gives the faces and edges in another order, and models may
// choose some by their number.
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';
import * as kernel from '../kernel.ts';

const HOLES = 100;

async function start(compute: 'on' | 'off') {
  const { runtime } = await startKernel<ReplicadHandle>(replicad(), { 'a.ts': '' });
  Object.assign(runtime, { compute: { status: compute } });
  const context = await kernel.initialize({}, runtime);
  return {
    memory: () => context.openCascade.wasmMemory.buffer.byteLength,
    /** Gives how many milliseconds the model took. */
    async build(source: string): Promise<number> {
      await runtime.filesystem.writeFile('a.ts', source);
      const begin = performance.now();
      const request = { entryPath: 'a.ts', parameters: {} };
      const { handle } = await kernel.evaluate(request, runtime, context);
      const time = performance.now() - begin;
      kernel.disposeHandle({ handle }, runtime, context);
      return time;
    },
  };
}

/** Holes are cut one by one, each with its own radius, and a corner is rounded in the end. */
const plateOf = (radii: readonly number[], corner: number) => `
  import { makeBaseBox, makeCylinder } from 'replicad';
  export default () => {
    let plate = makeBaseBox(210, 110, 10);
    for (const [hole, radius] of ${JSON.stringify(radii)}.entries()) {
      const place = [10 * (hole % 20) - 95, 10 * Math.floor(hole / 20) - 45, 0];
      plate = plate.cut(makeCylinder(radius, 10, place));
    }
    return plate.fillet(${corner}, (edges) => edges.inDirection('Z').inBox([-105, -55, 0], [-104, -54, 10]));
  };`;

const [reuse, anew] = [await start('on'), await start('off')];
const format = (time: number) => `${time.toFixed(0)} ms`;
let radius = 2;
const anotherRadius = () => (radius -= 0.01);

const radii = Array.from({ length: HOLES }, () => 3);
console.log(`${2 * HOLES} operations: ${format(await reuse.build(plateOf(radii, 2)))} at first`);
for (const [place, hole] of [
  ['start', 0],
  ['middle', HOLES / 2],
  ['end', HOLES - 1],
] as const) {
  const edit = () => plateOf(radii.with(hole, anotherRadius()), 2);
  const times = await fastestOf(
    () => reuse.build(edit()),
    () => anew.build(edit()),
  );
  const [spared, whole] = times.map(format);
  console.log(`changed at the ${place}: ${spared}, without reuse ${whole}`);
}

const many = Array.from({ length: 200 }, () => 3);
await reuse.build(plateOf(many, 2));
const fillets: number[] = [];
for (const corner of [2.1, 2.2, 2.3, 2.4, 2.5]) {
  fillets.push(await reuse.build(plateOf(many, corner)));
}
console.log(`200 holes, another fillet: ${format(Math.min(...fillets))}`); // a machine is seldom left alone
console.log(`200 holes, the first fillet again: ${format(await reuse.build(plateOf(many, 2)))}`);

const few = Array.from({ length: 8 }, () => 3);
for (let edit = 1; edit <= 500; edit += 1) {
  few[edit % few.length] = 1 + Math.random();
  await reuse.build(plateOf(few, 2));
  if (edit % 100 === 0) console.log(`after ${edit} edits: ${reuse.memory() / 2 ** 20} MB`);
}

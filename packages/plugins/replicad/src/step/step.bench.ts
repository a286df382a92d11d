// The time and size of a STEP file grow with its solids; a further copy of one costs no more than its place and colour.
import { startKernel } from '@zorlen/module-vm/testing';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';

const model = `
import { drawPolysides, makeCylinder } from 'replicad';
import { datum } from '@zorlen/replicad/annotations';

export default ({ count, isDescribed }) => {
  const bolts = [20, 25, 30, 35, 40].map((length) =>
    drawPolysides(8, 6).sketchOnPlane('XY').extrude(5).fuse(makeCylinder(4, length)).fillet(0.5),
  );
  return Array.from({ length: count }, (_, index) => ({
    shape: bolts[index % 5].clone().translate(20 * (index % 40), 20 * Math.floor(index / 40), 0),
    name: 'Bolt ' + (index + 1),
    color: 'silver',
    ...(isDescribed && { density: 7.85 }),
  }));
};`;

const kernel = await startKernel<ReplicadHandle>(replicad(), { 'a.ts': model });
for (const count of [5, 1000, 5000]) {
  for (const isDescribed of [false, true]) {
    const handle = await kernel.evaluate('a.ts', { count, isDescribed });
    let fastest = Infinity;
    let size = 0;
    for (let round = 0; round < 3; round += 1) {
      const start = performance.now();
      const { files } = await kernel.export('step', handle);
      fastest = Math.min(fastest, performance.now() - start);
      size = files[0]!.bytes.byteLength;
    }
    const densities = isDescribed ? ' with densities' : '';
    console.log(
      `${count} copies of 5 solids${densities}: ${fastest.toFixed(0)} ms, ${(size / 1e6).toFixed(1)} MB`,
    );
  }
}

// The time and size of a STEP file grow with its solids; a further copy of one costs no more than its place and colour.
// To name the faces of a copy costs no more than its filters.
import { startKernel } from '@zorlen/module-vm/testing';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';

/**
 * Runs in the kernel as a.ts. Copies take the five bolts in turn, so the number of distinct solids
 * stays 5 whatever the count. They stand 40 to a row and 20 apart: index 41 gives x = 20 and y =
 * 20. The description moves with its copy, as the filters look at placed shapes: the point at x +
 * 4 lies on the shaft, whose radius is 4.
 */
const model = `
import { drawPolysides, makeCylinder } from 'replicad';
import { axis, datum, face } from '@zorlen/replicad/annotations';

export default ({ count, isDescribed }) => {
  const lengths = [20, 25, 30, 35, 40];
  const bolts = lengths.map((length) =>
    drawPolysides(8, 6).sketchOnPlane('XY').extrude(5).fuse(makeCylinder(4, length)).fillet(0.5),
  );
  return Array.from({ length: count }, (_, index) => {
    const [x, y] = [20 * (index % 40), 20 * Math.floor(index / 40)];
    const description = {
      density: 7.85,
      interfaces: {
        head: face((f) => f.inPlane('XY', 0)),
        shaft: axis((f) => f.ofSurfaceType('CYLINDRE').containsPoint([x + 4, y, 10])),
        seat: datum({ origin: [x, y, 5], xAxis: [1, 0, 0], zAxis: [0, 0, 1] }),
      },
    };
    return {
      shape: bolts[index % 5].clone().translate(x, y, 0),
      name: 'Bolt ' + (index + 1),
      color: 'silver',
      ...(isDescribed && description),
    };
  });
};`;

const kernel = await startKernel<ReplicadHandle>(replicad(), { 'a.ts': model });
// A count of 5 has one copy of each bolt and 5000 has a thousand, so what grows between the rows
// comes from copies and not from new geometry.
for (const count of [5, 1000, 5000]) {
  for (const isDescribed of [false, true]) {
    let [building, writing, size] = [Infinity, Infinity, 0];
    for (let round = 0; round < 3; round += 1) {
      const start = performance.now();
      const handle = await kernel.evaluate('a.ts', { count, isDescribed });
      const built = performance.now();
      const { files } = await kernel.export('step', handle);
      // The fastest of three rounds counts, as it is the one least disturbed by warm-up and other
      // load.
      building = Math.min(building, built - start);
      writing = Math.min(writing, performance.now() - built);
      size = files[0]!.bytes.byteLength;
    }
    const description = isDescribed ? ' with densities, named faces and frames' : '';
    console.log(
      `${count} copies of 5 solids${description}: built in ${building.toFixed(0)} ms, written in ${writing.toFixed(0)} ms, ${(size / 1e6).toFixed(1)} MB`,
    );
  }
}

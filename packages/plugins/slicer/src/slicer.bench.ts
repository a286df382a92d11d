// Aims: a part of 100,000 triangles is sliced within twice the time of PrusaSlicer at the same settings, a tray whose
// thin walls slope in 6 s, a program of 50,000 lines is a toolpath in 0.2 s, one of 100 MB takes less than 1 GB of
// memory, and the producer of a container of 300 MB is known in 20 ms.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  readBambuContainerProducer,
  referenceEngineLine,
} from '@zorlen/bambu-studio-plugin/container';
import { weld } from '@zorlen/gltf';
import { slicerOptionsSchema } from '@zorlen/runtime';
import { zipSync } from 'fflate';
import { writeBinaryStl } from './mesh/binary-stl.ts';
import type { TriangleMesh } from './mesh/triangle-model.ts';
import { resolveReferenceSettings } from './reference/settings.ts';
import { sliceReference } from './reference/slice-reference.ts';
import { parseGcode } from './toolpath/index.ts';

const vase = vaseOf(100_000);
const settings = resolveReferenceSettings(slicerOptionsSchema.parse({}));
/**
 * Nothing aborts this signal; it only fills the place in the options.
 */
const { signal } = new AbortController();
const slice = (mesh: TriangleMesh) => sliceReference(mesh, settings, { signal, isForBambu: false });

console.log('100,000 triangles, 400 layers');
/**
 * The program is kept, since the reading measurements below are made from it. The second run on
 * the same mesh shows what the first one spent on warming up.
 */
const { gcode } = await measured('sliced', () => slice(vase));
await measured('again', () => slice(vase));
await measured('PrusaSlicer', () => sliceWithRival(vase));

const tray = trayOf(2);
console.log('a tray, 250 layers');
await measured('sliced', () => slice(tray));
await measured('PrusaSlicer', () => sliceWithRival(tray));

const lines = new TextDecoder().decode(gcode).split('\n');
const encode = (text: string) => new TextEncoder().encode(text);
const short = encode(lines.slice(0, 50_000).join('\n'));
await measured('50,000 lines read', () => parseGcode(short));
await measured('once more', () => parseGcode(short));
/**
 * Filled with line feeds, so that what remains after the last whole copy of the program reads as
 * blank lines and no copy is cut off.
 */
const long = new Uint8Array(100 * 1024 ** 2).fill(0x0a);
for (let at = 0; at + gcode.length < long.length; at += gcode.length) long.set(gcode, at);
await measured('100 MB read', () => parseGcode(long));

/**
 * Level 0 stores entries uncompressed, which keeps the container at about 300 MB. The line that
 * names the producer comes first in its entry, with 100 MB of line feeds after it.
 */
const container = zipSync({
  '3D/large.bin': [new Uint8Array(200 * 1024 ** 2), { level: 0 }],
  'Metadata/plate_1.gcode': [
    encode(referenceEngineLine + '\n'.repeat(100 * 1024 ** 2)),
    { level: 0 },
  ],
});
await measured('a producer', () => readBambuContainerProducer(container));

function sliceWithRival(mesh: TriangleMesh): void {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-rival-'));
  writeFileSync(join(folder, 'model.stl'), writeBinaryStl(mesh));
  const choices = {
    'layer-height': 0.2,
    'first-layer-height': 0.2,
    perimeters: 2,
    'fill-density': '15%',
    'fill-pattern': 'rectilinear',
    'extrusion-width': 0.45,
    'top-solid-layers': 4,
    'bottom-solid-layers': 4,
  };
  const options = Object.entries(choices).flatMap(([name, value]) => [`--${name}`, String(value)]);
  const args = ['--export-gcode', ...options, '-o', join(folder, 'model.gcode')];
  // Blocks until the program ends, so the measured time includes writing the model and starting
  // the process. `error` is set when the process could not be run, and the folder is removed
  // before that is looked at.
  const { error } = spawnSync('prusa-slicer', [...args, join(folder, 'model.stl')]);
  rmSync(folder, { recursive: true });
  if (error) console.log('  (PrusaSlicer is not installed)');
}

async function measured<Result>(
  title: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const start = performance.now();
  const result = await work();
  const time = performance.now() - start;
  // `maxRSS` is in kilobytes and is the peak of this process since its start. It never falls, so
  // each figure includes the measurements before it, but not the memory of the other slicer's
  // process.
  const memory = Math.round(process.resourceUsage().maxRSS / 1024);
  console.log(
    `  ${title.padEnd(18)} ${time.toFixed().padStart(6)} ms, at most ${memory} MB so far`,
  );
  return result;
}

/** A vase, 80 mm high, with twelve twisted ribs. */
function vaseOf(triangles: number): TriangleMesh {
  const around = 400;
  // Each ring has two triangles per step: 100,000 / 400 / 2 = 125 rings. The two lids add another
  // 800.
  const up = Math.round(triangles / around / 2);
  const pointAt = (step: number, ring: number) => {
    // The remainder makes the last step land on exactly the coordinates of the first, so that the
    // seam can be welded shut.
    const angle = (2 * Math.PI * (step % around)) / around;
    const height = ring / up;
    const radius = 28 + 8 * Math.sin(height * 5) + 2 * Math.sin(12 * angle + height * 6);
    return [radius * Math.cos(angle), radius * Math.sin(angle), 80 * height];
  };
  const corners: number[] = [];
  for (let step = 0; step < around; step += 1) {
    // The bottom lid takes its corners in the opposite order to the top one, so that it faces
    // down.
    corners.push(0, 0, 0, ...pointAt(step + 1, 0), ...pointAt(step, 0));
    corners.push(0, 0, 80, ...pointAt(step, up), ...pointAt(step + 1, up));
    for (let ring = 0; ring < up; ring += 1) {
      const [a, b] = [pointAt(step, ring), pointAt(step + 1, ring)];
      const [c, d] = [pointAt(step + 1, ring + 1), pointAt(step, ring + 1)];
      corners.push(...a, ...b, ...c, ...a, ...c, ...d);
    }
  }
  const { positions, ids } = weld([corners]);
  return { positions, indices: ids[0]! };
}

/** Each layer is a little larger than the one below it, so that none can be reused. */
function trayOf(thickness: number): TriangleMesh {
  // Outer bottom, outer top, inner top, inner bottom. The sides move out by 4.5 mm over 50 mm of
  // height, which is 0.018 mm for a layer of 0.2 mm.
  const rings = [
    [90, 60, 0],
    [94.5, 63, 50],
    [94.5 - thickness, 63 - thickness, 50],
    [90 - thickness, 60 - thickness, thickness],
  ] as const;
  const positions = rings.flatMap(([x, y, z]) => [-x, -y, z, x, -y, z, x, y, z, -x, y, z]);
  // Joins each ring to the next: outer wall, rim, inner wall. The corner after 3 is 0 again, which
  // closes the ring.
  const sides = [0, 4, 8].flatMap((ring) =>
    [0, 1, 2, 3].flatMap((corner) => {
      const [a, b] = [ring + corner, ring + ((corner + 1) % 4)];
      return [a, b, b + 4, a, b + 4, a + 4];
    }),
  );
  // The underside, facing down, and the floor inside, facing up.
  const bottoms = [0, 2, 1, 0, 3, 2, 12, 13, 14, 12, 14, 15];
  return {
    positions: Float32Array.from(positions),
    indices: Uint32Array.from([...sides, ...bottoms]),
  };
}

// Run by `compare-with-openscad.ts`: prints the measures of a model and what it echoes.
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { readGlbJson } from '@zorlen/gltf';
import { OpenScadEngine } from '../src/index.ts';

const [model = ''] = process.argv.slice(2);
const folder = dirname(model);
// Libraries have folders of their own there.
const beside = globSync('{,*/}*.*', { cwd: folder });
const sources = beside.filter((path) => path.endsWith('.scad'));
const others = beside.filter((path) => !path.endsWith('.scad'));
const {
  bytes,
  diagnostics,
  echo = '',
  volume,
  area,
  triangleCount,
} = await new OpenScadEngine().renderToGlb(readFileSync(model, 'utf8'), {
  entryPath: basename(model),
  files: new Map(sources.map((path) => [path, readFileSync(join(folder, path), 'utf8')])),
  binaryFiles: new Map(others.map((path) => [path, readFileSync(join(folder, path))])),
  parameters: new Map(),
  includeEdges: true,
});
for (const { message } of diagnostics) console.log(message);
console.log(JSON.stringify({ volume, area, triangles: triangleCount, size: sizeOf(bytes), echo }));

/** In millimetres with z upwards, as the model is written. */
function sizeOf(glb: Uint8Array): number[] {
  const bounds = (readGlbJson(glb).accessors ?? []).filter(({ min }) => min?.length === 3);
  if (bounds.length === 0) return [0, 0, 0];
  return [0, 2, 1].map((axis) => {
    const most = Math.max(...bounds.map(({ max }) => max![axis]!));
    return (most - Math.min(...bounds.map(({ min }) => min![axis]!))) * 1000;
  });
}

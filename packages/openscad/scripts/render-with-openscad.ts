// Run by `compare-with-openscad.ts`: prints the measures of a model as OpenSCAD renders it, and what it echoes.
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';

interface OpenScad {
  callMain(args: readonly string[]): number;
  readonly FS: {
    mkdir(path: string): void;
    writeFile(path: string, data: string | Uint8Array): void;
    readFile(path: string, options: { encoding: 'utf8' }): string;
  };
}

const [model = '', folder = ''] = process.argv.slice(2);
const { createOpenSCAD } = (await import(
  pathToFileURL(join(folder, 'package/openscad.js')).href
)) as { createOpenSCAD(options: object): Promise<{ getInstance(): OpenScad }> };
const told: string[] = [];
const { FS, callMain } = (
  await createOpenSCAD({
    noInitialRun: true,
    print: () => undefined,
    printErr: (line: string) => void told.push(line),
  })
).getInstance();

FS.mkdir('/model');
const beside = globSync('{,*/}*.*', { cwd: dirname(model) }); // libraries have folders of their own there
for (const library of new Set(beside.map(dirname)))
  if (library !== '.') FS.mkdir(`/model/${library}`);
for (const path of beside) {
  FS.writeFile(`/model/${path}`, readFileSync(join(dirname(model), path)));
}
FS.mkdir('/fonts');
FS.writeFile('/fonts/fonts.conf', '<fontconfig><dir>/fonts</dir></fontconfig>');
for (const path of globSync(join(folder, 'usr/share/fonts/**/LiberationSans-*.ttf'))) {
  FS.writeFile(`/fonts/${basename(path)}`, readFileSync(path));
}
const source = `/model/${basename(model)}`;
callMain([source, '-o', '/solid.off', '--backend=manifold']);
const measures = readSolid() ?? { volume: 0, area: 0, triangles: 0, size: [0, 0, 0] };
console.log(JSON.stringify({ ...measures, echo: readEcho() }));

/** An echo may have several lines. It ends where OpenSCAD tells something else. */
function readEcho(): string {
  const others = /^(?:[A-Z]+: |CGAL error|Current top level object|Geometries in cache)/;
  const lines: string[] = [];
  let isEcho = false;
  for (const line of told) {
    if (line.startsWith('ECHO: ')) isEcho = true;
    else if (others.test(line)) isEcho = false;
    if (isEcho) lines.push(`${line.replace(/^ECHO: /, '')}\n`);
  }
  return lines.join('');
}

/** Flat models and those without geometry give no file. */
function readSolid() {
  let text: string;
  try {
    text = FS.readFile('/solid.off', { encoding: 'utf8' });
  } catch {
    return undefined;
  }
  const rows = text
    .replace(/^OFF\s*/, '')
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  const [pointCount = 0] = rows[0]!;
  const points = rows.slice(1, 1 + pointCount);
  let [volume, area, triangles] = [0, 0, 0];
  for (const [corners = 0, ...face] of rows.slice(1 + pointCount)) {
    for (let corner = 2; corner < corners; corner += 1) {
      const [a, b, c] = [face[0]!, face[corner - 1]!, face[corner]!].map((at) => points[at]!);
      const [u, v, w] = [0, 1, 2].map((axis) => b![axis]! - a![axis]!);
      const [x, y, z] = [0, 1, 2].map((axis) => c![axis]! - a![axis]!);
      const normal = [v! * z! - w! * y!, w! * x! - u! * z!, u! * y! - v! * x!];
      area += Math.hypot(...normal) / 2;
      volume += normal.reduce((sum, part, axis) => sum + part * a![axis]!, 0) / 6;
      triangles += 1;
    }
  }
  const size = [0, 1, 2].map((axis) => {
    const places = points.map((point) => point[axis]!);
    const [least, most] = places.reduce(
      ([low, high], place) => [Math.min(low, place), Math.max(high, place)],
      [Infinity, -Infinity],
    );
    return most - least;
  });
  return { volume, area, triangles, size };
}

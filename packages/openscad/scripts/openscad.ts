/*
 * Runs the WebAssembly build of OpenSCAD on a model and measures the solid it writes. Loading
 * gives back a render function that sets up a virtual file system, lets OpenSCAD export an OFF
 * file there and collects the lines it prints as errors. Volume, area and box are then computed
 * from the file's points and faces, and the echoes are picked out of the collected lines.
 * `Measures` is the form in which both engines' results are compared.
 */
import { globSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';

interface OpenScad {
  callMain(args: readonly string[]): number;
  readonly FS: {
    mkdir(path: string): void;
    writeFile(path: string, data: string | Uint8Array): void;
    readFile(path: string, options: { encoding: 'utf8' }): string;
  };
}

export interface Measures {
  readonly volume: number;
  readonly area: number;
  readonly triangles: number;
  readonly size: readonly number[];
  /** The corner of the box around it that is nearest to minus infinity. */
  readonly corner: readonly number[];
  readonly echo: string;
}

export const nothing = { volume: 0, area: 0, triangles: 0, size: [0, 0, 0], corner: [0, 0, 0] };

/** Loads OpenSCAD from the folder that `compare-with-openscad.ts` has unpacked it in. */
export async function loadOpenScad(folder: string) {
  const { createOpenSCAD } = (await import(
    pathToFileURL(join(folder, 'package/openscad.js')).href
  )) as { createOpenSCAD(options: object): Promise<{ getInstance(): OpenScad }> };
  const fonts = globSync(join(folder, 'usr/share/fonts/**/LiberationSans-*.ttf'));

  /** Renders a model from the files beside it, each by its path. */
  return async (
    entry: string,
    files: ReadonlyMap<string, string | Uint8Array>,
  ): Promise<Measures> => {
    const told: string[] = [];
    // A new instance for each render: its file system starts without `/model`, which is made
    // below, and nothing of an earlier model is left in it.
    const { FS, callMain } = (
      await createOpenSCAD({
        noInitialRun: true,
        print: () => undefined,
        printErr: (line: string) => void told.push(line),
      })
    ).getInstance();
    FS.mkdir('/model');
    // Folders are made right under `/model`, so paths may be one folder deep. `lib/a.scad` and
    // `lib/b.scad` both give `lib`, and the set keeps it from being made twice, which would throw.
    const libraries = new Set([...files.keys()].flatMap((path) => path.split('/').slice(0, -1)));
    for (const library of libraries) FS.mkdir(`/model/${library}`);
    for (const [path, content] of files) FS.writeFile(`/model/${path}`, content);
    FS.mkdir('/fonts');
    FS.writeFile('/fonts/fonts.conf', '<fontconfig><dir>/fonts</dir></fontconfig>');
    for (const path of fonts) FS.writeFile(`/fonts/${basename(path)}`, readFileSync(path));
    // The exit code isn't looked at: whether there is a solid shows in whether `/solid.off` can be
    // read afterwards.
    callMain([`/model/${entry}`, '-o', '/solid.off', '--backend=manifold']);
    return { ...(readSolid(FS) ?? nothing), echo: readEcho(told) };
  };
}

/** An echo may have several lines. It ends where OpenSCAD tells something else. */
function readEcho(told: readonly string[]): string {
  const others = /^(?:[A-Z]+: |CGAL error|Current top level object|Geometries in cache)/;
  const lines: string[] = [];
  let isEcho = false;
  for (const line of told) {
    // A line that matches neither test leaves the state as it is, which keeps the further lines of
    // an echo. `ECHO: "a`, `b"`, `Geometries in cache: 3` gives the first two lines without the
    // prefix.
    if (line.startsWith('ECHO: ')) isEcho = true;
    else if (others.test(line)) isEcho = false;
    if (isEcho) lines.push(`${line.replace(/^ECHO: /, '')}\n`);
  }
  return lines.join('');
}

/** Flat models and those without geometry give no file. */
function readSolid(FS: OpenScad['FS']): Omit<Measures, 'echo'> | undefined {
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
  // The first row has the counts. With `8 6 0`, rows 1 to 8 are points and the faces begin at row
  // 9.
  const [pointCount = 0] = rows[0]!;
  const points = rows.slice(1, 1 + pointCount);
  let [volume, area, triangles] = [0, 0, 0];
  for (const [corners = 0, ...face] of rows.slice(1 + pointCount)) {
    // Cuts a face into a fan around its first corner: four corners give the triangles 0, 1, 2 and
    // 0, 2, 3. Numbers behind the corners, such as colours, are not reached.
    for (let corner = 2; corner < corners; corner += 1) {
      const [a, b, c] = [face[0]!, face[corner - 1]!, face[corner]!].map((at) => points[at]!);
      const [u, v, w] = [0, 1, 2].map((axis) => b![axis]! - a![axis]!);
      const [x, y, z] = [0, 1, 2].map((axis) => c![axis]! - a![axis]!);
      const normal = [v! * z! - w! * y!, w! * x! - u! * z!, u! * y! - v! * x!];
      area += Math.hypot(...normal) / 2;
      // Adds the signed volume of the tetrahedron between the triangle and the origin, so the
      // surface has to be closed and its faces turned the same way. For a cube of 2 at the origin,
      // the six triangles on the far sides add 4 * 2 / 6 each, together 8, and the others add 0.
      volume += normal.reduce((sum, part, axis) => sum + part * a![axis]!, 0) / 6;
      triangles += 1;
    }
  }
  const sides = [0, 1, 2].map((axis) => {
    const places = points.map((point) => point[axis]!);
    // Folds over the points one by one, since spreading a large model's points into `Math.min`
    // could exceed the limit of arguments.
    return places.reduce(
      ([low, high], place) => [Math.min(low, place), Math.max(high, place)] as const,
      [Infinity, -Infinity] as readonly [number, number],
    );
  });
  return {
    volume,
    area,
    triangles,
    size: sides.map(([low, high]) => high - low),
    corner: sides.map(([low]) => low),
  };
}

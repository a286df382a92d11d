import { createRequire } from 'node:module';
import { dirname, extname } from 'node:path';
import { messageOf } from '@zorlen/core';
import { isPlainStl, plainStl } from '@zorlen/gltf';
import { loadDxfLibrary } from '@zorlen/openscad/dxf';
import { loadBodyJoiner, type BodyJoiner } from '@zorlen/openscad/joined-bodies';
import { dxfShapes } from './dxf-shapes.ts';
import type { Modeling } from './modeling.ts';
import { settleSolids } from './settled-solids.ts';
import { plainSvg } from './svg/plain-svg.ts';
import { FileSolids } from './whole-files.ts';

interface Deserializer {
  /** Gives one shape, or a list. */
  deserialize(
    options: { readonly filename: string; readonly output: 'geometry' },
    content: string | Uint8Array,
  ): unknown;
}

const require = createRequire(import.meta.url); // models can't wait for a reader

let joiner: BodyJoiner;

/** Has to end before each run of a model. */
export async function prepareReading(): Promise<void> {
  [joiner] = await Promise.all([loadBodyJoiner(), loadDxfLibrary()]);
}

interface FileShapes {
  readonly shapes: unknown;
  /** Whether their surfaces had larger holes, which were closed. */
  readonly hadHoles: boolean;
}

/** The shapes of the files that models had last, since a large mesh takes as long to read as the rest of a model. */
const known = new WeakMap<Uint8Array, FileShapes>();

/** Gives the shapes in a file of the project, as the library's own `require` does. */
export function read(path: string, content: string | Uint8Array): unknown {
  const { shapes, hadHoles } =
    typeof content === 'string'
      ? deserialize(path, content)
      : known.getOrInsertComputed(content, () => deserialize(path, content));
  if (hadHoles) {
    console.warn(
      `The surface of "${path}" has holes. They were closed with flat faces: look whether that is right.`,
    );
  }
  return copy(shapes);
}

/** Models give shapes names and colours, which the next run must not find. */
function copy(shapes: unknown): unknown {
  return Array.isArray(shapes) ? shapes.map(copy) : { ...(shapes as object) };
}

function deserialize(path: string, content: string | Uint8Array): FileShapes {
  const format = extname(path).slice(1).toLowerCase();
  const reader = newReader(format);
  const modeling = require('@jscad/modeling') as Modeling;
  try {
    const drawn = format === 'dxf' ? dxfShapes(modeling, bytesOf(content)) : undefined;
    if (drawn) return { shapes: drawn, hadHoles: false };
    const readOne = (readable: string | Uint8Array) =>
      reader.deserialize({ filename: path, output: 'geometry' }, readable);
    const shapes =
      format === 'stl'
        ? solidsOf(content).flatMap(readOne)
        : readOne(withoutTraps(format, content));
    if (!Array.isArray(shapes)) return { shapes, hadHoles: false };
    let hadHoles = false;
    const settle = (together: readonly unknown[]) =>
      settleSolids(modeling, together, joiner, () => (hadHoles = true));
    // Models take single parts of an assembly, which may touch.
    const settled = format === 'stl' ? settle(shapes) : shapes.flatMap((shape) => settle([shape]));
    const areSolids = settled.every((shape) => modeling.geometries.geom3.isA(shape));
    return { shapes: areSolids ? FileSolids.from(settled) : settled, hadHoles };
  } catch (error) {
    throw new Error(`"${path}" can't be read: ${messageOf(error)}`, { cause: error });
  }
}

/** The file without what the library's reader would take otherwise than it is meant. */
function withoutTraps(format: string, content: string | Uint8Array): string | Uint8Array {
  if (format === 'svg' && typeof content === 'string') return plainSvg(content);
  if (format !== 'obj') return content;
  // Computers that are set to German or French write "v 10,5 0 3,25" in some programs.
  return textOf(content).replace(/^[ \t]*v[nt]?\s.*/gm, (line) =>
    line.replace(/(?<=\d),(?=\d)/g, '.'),
  );
}

function textOf(content: string | Uint8Array): string {
  return typeof content === 'string' ? content : new TextDecoder().decode(content);
}

function bytesOf(content: string | Uint8Array): Uint8Array {
  return typeof content === 'string' ? new TextEncoder().encode(content) : content;
}

/**
 * The readers of SVG and AMF files keep what they have read. They give shapes of it with drawings that have none or refer
 * to them, and in place of a file that they can't read.
 */
function newReader(format: string): Deserializer {
  const load = createRequire(import.meta.url); // each holds on to all that it has loaded
  const name = `@jscad/${format}-deserializer`;
  const folder = dirname(load.resolve(name));
  for (const path of Object.keys(load.cache)) if (path.startsWith(folder)) delete load.cache[path];
  return load(name) as Deserializer;
}

// The library's reader takes what has no vertex that it knows for a binary file, and then may read triangles without end.
const TEXT_MARK = 'vertex 0 0 0';

/** Each solid by itself: of a text with several, the library's reader gives each the triangles of all. */
function solidsOf(content: string | Uint8Array): (string | Uint8Array)[] {
  const bytes = plainStl(bytesOf(content));
  if (isPlainStl(bytes)) return [bytes];
  const text = new TextDecoder().decode(bytes);
  const solids = text.split(/endsolid/i).filter((solid) => /\bendloop\b/i.test(solid));
  if (solids.length === 0) throw new Error('This is no STL file with triangles.');
  return solids.map((solid) => `${TEXT_MARK}\n${solid}endsolid`);
}

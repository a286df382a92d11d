import type { Mesh } from '../meshes/mesh.ts';
import type { ShapeList } from '../topology/shape-list.ts';
import type { Shape } from '../topology/shape.ts';
import type { Writable } from './items.ts';

/** A kind of file, by the extensions of its names. */
export interface FileFormat {
  readonly writes?: {
    /** The extensions in lower case and with their dots. Messages name the first. */
    readonly extensions: readonly string[];
    toContents(shapes: Writable, options: object, extension: string): string | Uint8Array;
    toPath(shapes: Writable, path: string, options: object): void;
  };
  readonly reads?: {
    readonly extensions: readonly string[];
    /** Extensions that it reads too, but that no message names. */
    readonly rareExtensions?: readonly string[];
    fromContents(contents: string | Uint8Array): ReadShapes;
    fromPath(path: string): ReadShapes;
  };
}

export type ReadShapes = Shape | ShapeList<Shape> | Mesh;

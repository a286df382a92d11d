import type { Point2 } from '../geometry/kernel.ts';
import { findEmptinessOfDxf, loadDxfLibrary, readDxf } from './dxf.ts';
import { findEmptinessOfSvg, loadSvgLibraries, readSvg } from './svg.ts';

export interface DrawingOptions {
  /** Only what lies on the layer of this name. */
  readonly layer: string | undefined;
  /** Only the element of an SVG with this id. */
  readonly id: string | undefined;
  /** Pixels to an inch, where a drawing has no size of its own. */
  readonly dpi: number;
  /** How many sides a circle gets. */
  sidesOf(radius: number): number;
  /** Hears that the drawing has texts, which aren't read. */
  onText?(): void;
}

interface DrawingFormat {
  load(): Promise<void>;
  /**
   * Areas in millimetres, which are joined. Each has closed paths, of which those within an odd number of others are holes.
   */
  read(bytes: Uint8Array, options: DrawingOptions): Point2[][][];
  /** Why it read nothing, as the end of a sentence. */
  findEmptiness(bytes: Uint8Array, options: DrawingOptions): string;
}

/** Files with flat shapes, by what their names end in. */
export const drawingFormats: Readonly<Record<string, DrawingFormat>> = {
  svg: { load: loadSvgLibraries, read: readSvg, findEmptiness: findEmptinessOfSvg },
  dxf: {
    load: loadDxfLibrary,
    read: (bytes, options) => [readDxf(bytes, options)],
    findEmptiness: findEmptinessOfDxf,
  },
};

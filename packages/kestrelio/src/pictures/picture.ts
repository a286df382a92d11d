import { _writeFile } from '../values/files.ts';
import { type ByteImage } from './png.ts';
import { _readPng } from './read-png.ts';

/** How a view lies in its picture. Given to `render`, it keeps the same points on the same pixels. */
export interface Frame {
  /** Pixels for a millimetre. */
  readonly scale: number;
  /** What lies in the middle of the picture, in millimetres along its width. */
  readonly midX: number;
  /** What lies in the middle of the picture, in millimetres along its height. */
  readonly midY: number;
}

export class Picture implements ByteImage {
  /** A PNG file. */
  readonly data: Uint8Array;
  /** Red, green and blue of each pixel, rows from the top. */
  readonly pixels: Uint8Array;
  readonly width: number;
  readonly height: number;
  /** The frame of a single view; sheets and drawings have none. */
  readonly frame: Frame | null;

  /** `image` spares decoding the file, where its pixels are known. */
  constructor(data: Uint8Array, image: ByteImage | null = null, frame: Frame | null = null) {
    const { pixels, width, height } = image ?? _readPng(data);
    this.data = data;
    this.pixels = pixels;
    this.width = width;
    this.height = height;
    this.frame = frame;
  }

  /** Writes the PNG file. */
  save(path: string): void {
    _writeFile(path, this.data, 'Picture.save');
  }

  toString(): string {
    const { width, height, frame } = this;
    const placed = frame && `{scale: ${frame.scale}, midX: ${frame.midX}, midY: ${frame.midY}}`;
    return `Picture(${width} x ${height}, frame=${placed})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

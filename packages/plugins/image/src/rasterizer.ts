import { compileWasmStreaming, loadWasmBinary } from '@zorlen/runtime/kernel-services';
import type { Resvg, ResvgRenderOptions } from '@resvg/resvg-wasm';

/** Turns SVG into pixels. It reads no files, so what a drawing links to is left out. */
export interface Rasterizer {
  /** Gives the same drawing with paths in place of texts, and without styles and references. */
  simplify(svg: string): string;
  /** The image is there only while it is read. */
  render<Result>(svg: string, read: (image: RasterizedSvg) => Result): Result;
}

export interface RasterizedSvg {
  readonly width: number;
  readonly height: number;
  /** Red, green and blue are multiplied by alpha. */
  readonly pixels: Uint8Array;
  asPng(): Uint8Array;
}

let loading: Promise<Rasterizer> | undefined;

/** All pictures of the process share one; a failed load is tried again by the next picture. */
export function loadRasterizer(): Promise<Rasterizer> {
  return (loading ??= load().catch((error: unknown) => {
    loading = undefined;
    throw error;
  }));
}

async function load(): Promise<Rasterizer> {
  // The package of the font tells where its modules are, not its files.
  const fontUrl = new URL(
    'fonts/geist-sans/Geist-Regular.ttf',
    import.meta.resolve('geist/font/sans'),
  );
  const [{ initWasm, Resvg }, module, font] = await Promise.all([
    import('@resvg/resvg-wasm'),
    compileWasmStreaming(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm')),
    loadWasmBinary(fontUrl.href),
  ]);
  await initWasm(module);
  return createRasterizer(Resvg, {
    font: { fontBuffers: [font], defaultFontFamily: 'Geist' },
  });
}

function createRasterizer(Engine: typeof Resvg, options: ResvgRenderOptions): Rasterizer {
  const withDrawing = <Result>(
    svg: string,
    use: (drawing: InstanceType<typeof Engine>) => Result,
  ): Result => {
    let drawing: InstanceType<typeof Engine> | undefined;
    try {
      drawing = new Engine(svg, options);
      return use(drawing);
    } catch (error) {
      const hasCrashed = error instanceof Error && error.name === 'RuntimeError';
      if (!hasCrashed) throw error;
      drawing = undefined; // To the library, it is still in use.
      throw new Error('The drawing asks for more than can be drawn', { cause: error });
    } finally {
      drawing?.free();
    }
  };
  return {
    simplify: (svg) => withDrawing(svg, (drawing) => drawing.toString()),
    render: (svg, read) =>
      withDrawing(svg, (drawing) => {
        const image = drawing.render();
        try {
          return read(image);
        } finally {
          image.free();
        }
      }),
  };
}

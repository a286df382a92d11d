import { messageOf } from '@zorlen/core';
import { createEmptyGlb } from '@zorlen/gltf';
import { readCustomizer, type CustomizerOutput } from './customizer/read-customizer.ts';
import { RunReport, type Diagnostic } from './diagnostics.ts';
import { evaluateModel } from './evaluation/evaluate.ts';
import { ModelFault } from './evaluation/run.ts';
import { ModelFiles } from './files/model-files.ts';
import { ParsedSources } from './files/source-files.ts';
import { GeometryBuilder } from './geometry/builder.ts';
import { GeometryCache } from './geometry/cache.ts';
import { loadGeometryKernel } from './geometry/kernel.ts';
import { ShapeTable, type Shape } from './geometry/shapes.ts';
import { TracedBuilder, type OriginKeys } from './geometry/traced-builder.ts';
import { splitBodies } from './output/bodies.ts';
import { flatBodies } from './output/flat-bodies.ts';
import { writeModelGlb } from './output/model-glb.ts';
import { findOwners, type Owner } from './output/owners.ts';

export interface RenderOptions {
  /** The rooted path of the source, from which it finds other files. Without one it lies in the project's folder. */
  readonly entryPath?: string;
  /** Sources that it includes or uses, by rooted path. */
  readonly files: ReadonlyMap<string, string>;
  /** What it imports, by rooted path. */
  readonly binaryFiles: ReadonlyMap<string, Uint8Array>;
  /** Values in the language's own notation, by the names of variables. They take the place of what the source assigns. */
  readonly parameters: ReadonlyMap<string, string>;
  readonly includeEdges: boolean;
  /** Called again and again. What it throws ends the work and the render. */
  readonly checkpoint?: () => void;
}

export interface RenderResult {
  /** Y up and in metres. */
  readonly bytes: Uint8Array;
  readonly is2d: boolean;
  readonly echo?: string;
  /** Of the surface, in square millimetres. */
  readonly area: number;
  /** Cubic millimetres. */
  readonly volume: number;
  readonly triangleCount: number;
  readonly vertexCount: number;
  readonly diagnostics: readonly Diagnostic[];
  /** Lines without a place in the source. */
  readonly warnings: string;
  readonly geomErrors: string;
  readonly error?: string;
}

export class OpenScadEngine {
  readonly backend = 'manifold-3d';
  readonly #sources = new ParsedSources();
  readonly #shapes = new ShapeTable();
  readonly #cache = new GeometryCache();
  readonly #originKeys: OriginKeys = new Map();

  /** The parameters that the source offers, as JSON text (`CustomizerOutput`). */
  parameters(source: string): string {
    return JSON.stringify(readCustomizer(source) satisfies CustomizerOutput);
  }

  async renderToGlb(source: string, options: RenderOptions): Promise<RenderResult> {
    const { entryPath = '', checkpoint = () => undefined } = options;
    const files = new ModelFiles(source, { ...options, entryPath }, this.#sources);
    const report = new RunReport(files);
    const { shape, prepare } = evaluateModel({
      ...options,
      files,
      report,
      checkpoint,
      shapes: this.#shapes,
    });
    const [kernel] = await Promise.all([loadGeometryKernel(), prepare()]);
    const builder = new GeometryBuilder({
      kernel,
      cache: this.#cache,
      onFault: (fault) => report.failWith(fault),
      checkpoint,
    });
    const lineOf = ({ at }: Owner) => files.placeOf(at).lineNumber;
    try {
      const model = this.#build(builder, shape, { includeEdges: options.includeEdges, lineOf });
      return {
        ...model,
        ...told(report),
      };
    } catch (error) {
      if (error instanceof ModelFault) report.failWith(error);
      else if (!isFullMemory(error)) throw error;
      const reason =
        error instanceof ModelFault ? {} : { error: `The model is too large: ${messageOf(error)}` };
      return { ...emptyModel(false), ...told(report), ...reason };
    } finally {
      builder.free();
    }
  }

  cacheStats(): { bytes: number } {
    return { bytes: this.#cache.bytes };
  }

  clearCache(): void {
    this.#cache.clear();
    this.#shapes.clear();
    this.#sources.clear();
    this.#originKeys.clear();
  }

  #build(
    builder: GeometryBuilder,
    shape: Shape,
    options: { includeEdges: boolean; lineOf(owner: Owner): number },
  ): BuiltModel {
    if (shape.dimension === undefined) return emptyModel(false);
    if (shape.dimension === 2) {
      const { bodies, area } = flatBodies(builder, shape);
      if (bodies.length === 0) return emptyModel(true);
      const bytes = writeModelGlb(bodies, { ...options, isClosed: false });
      const surfaces = bodies.flatMap((body) => body.surfaces);
      return {
        bytes,
        is2d: true,
        area,
        volume: 0,
        triangleCount: surfaces.reduce((sum, { indices }) => sum + indices.length / 3, 0),
        vertexCount: surfaces.reduce((sum, { positions }) => sum + positions.length / 3, 0),
      };
    }
    const traced = new TracedBuilder(builder, findOwners(shape), this.#originKeys);
    const solid = traced.build(shape);
    if (solid.isEmpty()) return emptyModel(false);
    const bodies = splitBodies(solid.getMesh(), (mark) => traced.originOf(mark));
    return {
      bytes: writeModelGlb(bodies, { ...options, isClosed: true }),
      is2d: false,
      area: solid.surfaceArea(),
      volume: solid.volume(),
      triangleCount: solid.numTri(),
      vertexCount: solid.numVert(),
    };
  }
}

type BuiltModel = Pick<
  RenderResult,
  'bytes' | 'is2d' | 'area' | 'volume' | 'triangleCount' | 'vertexCount'
>;

function emptyModel(is2d: boolean): BuiltModel {
  return {
    bytes: createEmptyGlb(),
    is2d,
    area: 0,
    volume: 0,
    triangleCount: 0,
    vertexCount: 0,
  };
}

function told(report: RunReport) {
  const { echoed, diagnostics } = report;
  return {
    diagnostics,
    warnings: '',
    geomErrors: '',
    ...(echoed !== undefined && { echo: echoed }),
  };
}

/** The geometry library has its own memory, and fails with these where that ends. */
function isFullMemory(error: unknown): boolean {
  return error instanceof RangeError || (error instanceof Error && error.name === 'RuntimeError');
}

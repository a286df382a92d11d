import { messageOf } from '@zorlen/core';
import { createEmptyGlb, measureSurface } from '@zorlen/gltf';
import { readCustomizer, type CustomizerOutput } from './customizer/read-customizer.ts';
import { RunReport, type Diagnostic } from './diagnostics.ts';
import { evaluateModel } from './evaluation/evaluate.ts';
import { ModelFiles } from './files/model-files.ts';
import { ParsedSources } from './files/source-files.ts';
import { GeometryBuilder } from './geometry/builder.ts';
import { GeometryCache } from './geometry/cache.ts';
import {
  abandonGeometryKernel,
  loadGeometryKernel,
  type GeometryKernel,
} from './geometry/kernel.ts';
import { takeLooseFaces, type LooseFaces } from './geometry/loose-faces.ts';
import { findHidingColors } from './geometry/see-through.ts';
import { ShapeTable, type Shape } from './geometry/shapes.ts';
import { TracedBuilder, type OriginKeys } from './geometry/traced-builder.ts';
import { loadDxfLibrary } from './imports/dxf.ts';
import { GivenFormats, type SolidsReaders } from './imports/given-formats.ts';
import { splitBodies, type Body } from './output/bodies.ts';
import { flatBodies } from './output/flat-bodies.ts';
import { findMarked, markedBodies } from './output/marked-bodies.ts';
import { writeModelGlb } from './output/model-glb.ts';
import { findOwners, type Owner } from './geometry/owners.ts';
import type { ParsedFonts } from './text/font-book.ts';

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
  /** Has what the model marks by "#" and "%" in a second scene of the GLB. */
  readonly includeMarked?: boolean;
  /** What the model reads as `$preview`: whether this is for a picture. */
  readonly isPreview?: boolean;
  /** Called again and again. What it throws ends the work and the render. */
  readonly checkpoint?: () => void;
}

export interface RenderResult {
  /** The model as GLB, with y up and in metres. */
  readonly bytes: Uint8Array;
  readonly is2d: boolean;
  readonly echo?: string;
  /** The area of the surface, in square millimetres. */
  readonly area: number;
  /** The volume, in cubic millimetres. */
  readonly volume: number;
  readonly triangleCount: number;
  readonly vertexCount: number;
  readonly diagnostics: readonly Diagnostic[];
  /** Lines without a place in the source. */
  readonly warnings: string;
  readonly geomErrors: string;
  /** Where the model looked in vain for files that it imports, by rooted path. */
  readonly missedFiles: readonly string[];
  readonly error?: string;
}

export class OpenScadEngine {
  readonly backend = 'manifold-3d';
  readonly #sources = new ParsedSources();
  readonly #shapes = new ShapeTable();
  readonly #parsedFonts: ParsedFonts = new Map();
  #kernel: GeometryKernel | undefined;
  #cache = new GeometryCache();
  readonly #originKeys: OriginKeys = new Map();
  /** Pages mostly ask for the same model twice: plainly, then with its edges. */
  #latest: ComputedModel | undefined;
  readonly #givenFormats: GivenFormats;

  constructor(solidsReaders: SolidsReaders = {}) {
    this.#givenFormats = new GivenFormats(solidsReaders);
  }

  /** The parameters that the source offers, as JSON text (`CustomizerOutput`). */
  parameters(source: string): string {
    return JSON.stringify(readCustomizer(source) satisfies CustomizerOutput);
  }

  async renderToGlb(source: string, options: RenderOptions): Promise<RenderResult> {
    const request = { source, ...options, parameters: JSON.stringify([...options.parameters]) };
    if (!this.#latest || !isSameModel(this.#latest.request, request)) {
      this.#latest = undefined;
      this.#latest = await this.#compute(request, source, options);
    }
    const { bodies, is2d, lineOf, measures, told } = this.#latest;
    const { includeEdges, includeMarked = false } = options;
    const marked = includeMarked ? this.#latest.marked : [];
    const bytes =
      bodies.length + marked.length === 0
        ? createEmptyGlb()
        : writeModelGlb(bodies, { includeEdges, marked, lineOf });
    return { bytes, is2d, ...measures, ...told };
  }

  cacheStats(): { bytes: number } {
    return { bytes: this.#cache.bytes };
  }

  clearCache(): void {
    this.#latest = undefined;
    this.#cache.clear();
    this.#shapes.clear();
    this.#sources.clear();
    this.#parsedFonts.clear();
    this.#originKeys.clear();
  }

  async #compute(
    request: ModelRequest,
    source: string,
    { checkpoint = () => undefined, entryPath = '', ...options }: RenderOptions,
  ): Promise<ComputedModel> {
    const files = new ModelFiles(source, { ...options, entryPath }, this.#sources);
    const report = new RunReport(files);
    const shapes = this.#shapes;
    // Models may ask for measures of drawings while they run.
    if ([...options.binaryFiles.keys()].some((path) => /\.dxf$/i.test(path)))
      await loadDxfLibrary();
    const { shape, prepare } = evaluateModel({
      ...options,
      files,
      report,
      checkpoint,
      shapes,
      parsedFonts: this.#parsedFonts,
      givenFormats: this.#givenFormats,
    });
    const [kernel] = await Promise.all([this.#kernel ?? loadGeometryKernel(), prepare()]);
    this.#kernel = kernel;
    const builder = new GeometryBuilder({
      kernel,
      cache: this.#cache,
      onFault: (fault) => report.failWith(fault),
      checkpoint,
    });
    let model: BuiltModel = nothingBuilt;
    let error: string | undefined;
    try {
      if (shape.dimension !== undefined) {
        model =
          shape.dimension === 2
            ? buildFlat(builder, shape)
            : this.#buildSolid(builder, shape, report);
      }
    } catch (thrown) {
      if (!isKernelFailure(thrown)) {
        builder.free();
        throw thrown;
      }
      error = `The geometry can't be computed. It may be too large: ${messageOf(thrown)}`;
      this.#forgetKernel();
    }
    if (this.#kernel) builder.free();
    // Where a fault has left nothing of the model, people go on seeing it as it was.
    const isLost = model.bodies.length === 0 && report.hasErrors;
    const isWanted = options.includeMarked && !model.is2d && error === undefined && !isLost;
    const marked = isWanted ? this.#buildMarked(kernel, shape, report, checkpoint) : [];
    const { echoed, diagnostics } = report;
    return {
      ...model,
      marked,
      request,
      lineOf: ({ at }) => files.placeOf(at).lineNumber,
      told: {
        diagnostics,
        warnings: '', // everything has a place in the source
        geomErrors: '',
        missedFiles: [...files.missed],
        ...(echoed !== undefined && { echo: echoed }),
        ...(error !== undefined && { error }),
      },
    };
  }

  /** Forgets the failed kernel with what it held, which can't even be freed any more. */
  #forgetKernel(): void {
    abandonGeometryKernel();
    this.#kernel = undefined;
    this.#cache = new GeometryCache();
    this.#originKeys.clear();
  }

  #buildSolid(builder: GeometryBuilder, shape: Shape, report: RunReport): BuiltModel {
    const { rest, loose } = takeLooseFaces(shape, builder, this.#shapes);
    const solids = rest.dimension === 3 ? this.#buildClosed(builder, rest) : nothingBuilt;
    this.#attempt(() => {
      for (const at of findHidingColors(rest, builder, this.#shapes)) report.warn(hidesInside, at);
    });
    return loose.reduce(withLooseFaces, solids);
  }

  /** What is marked is only for looking at: its faults are warnings, and the model doesn't wait long for it. */
  #buildMarked(
    kernel: GeometryKernel,
    shape: Shape,
    report: RunReport,
    checkpoint: () => void,
  ): readonly Body[] {
    const end = performance.now() + MARKED_MILLISECONDS;
    const builder = new GeometryBuilder({
      kernel,
      cache: this.#cache,
      onFault: ({ message, at }) => report.warn(message, at),
      checkpoint() {
        checkpoint();
        if (performance.now() > end) throw new TooSlow();
      },
    });
    const bodies: Body[] = [];
    for (const marked of findMarked(shape)) {
      try {
        bodies.push(...markedBodies(marked, builder));
      } catch (thrown) {
        const isLost = isKernelFailure(thrown);
        if (!isLost && !(thrown instanceof TooSlow)) {
          builder.free();
          throw thrown;
        }
        report.warn(`What "${marked.mark}" marks here takes too long to be shown.`, marked.at);
        if (isLost) this.#forgetKernel();
        break;
      }
    }
    if (this.#kernel) builder.free();
    return bodies;
  }

  /** Does what a model can be shown without. */
  #attempt(work: () => void): void {
    try {
      work();
    } catch (thrown) {
      if (!isKernelFailure(thrown)) throw thrown;
      this.#forgetKernel();
    }
  }

  #buildClosed(builder: GeometryBuilder, shape: Shape): BuiltModel {
    const traced = new TracedBuilder(builder, findOwners(shape), this.#originKeys);
    const solid = traced.build(shape);
    const status = solid.status();
    if (status !== 'NoError') throw new RangeError(status); // such as "ResultTooLarge"
    if (solid.isEmpty()) return nothingBuilt;
    return {
      is2d: false,
      bodies: splitBodies(solid.getMesh(), (mark) => traced.originOf(mark)),
      measures: {
        area: solid.surfaceArea(),
        volume: solid.volume(),
        triangleCount: solid.numTri(),
        vertexCount: solid.numVert(),
      },
    };
  }
}

const MARKED_MILLISECONDS = 3000; // a neighbouring part may have hundreds of bores

class TooSlow extends Error {}

const hidesInside =
  "What is inside of see-through parts isn't shown. To see it, make them hollow there, a little wider than what is inside, " +
  'or put a "%" before them if they are only for looking at.';

/** All that decides how a model comes out. Equal files are the same objects. */
type ModelRequest = Pick<
  RenderOptions,
  'entryPath' | 'files' | 'binaryFiles' | 'isPreview' | 'includeMarked'
> & {
  readonly source: string;
  readonly parameters: string;
};

function isSameModel(one: ModelRequest, other: ModelRequest): boolean {
  return (
    one.source === other.source &&
    one.entryPath === other.entryPath &&
    one.files === other.files &&
    one.binaryFiles === other.binaryFiles &&
    one.isPreview === other.isPreview &&
    (one.includeMarked === true || !other.includeMarked) &&
    one.parameters === other.parameters
  );
}

interface BuiltModel {
  readonly is2d: boolean;
  readonly bodies: readonly Body[];
  readonly measures: Pick<RenderResult, 'area' | 'volume' | 'triangleCount' | 'vertexCount'>;
}

interface ComputedModel extends BuiltModel {
  readonly request: ModelRequest;
  readonly marked: readonly Body[];
  readonly told: Omit<RenderResult, 'bytes' | 'is2d' | keyof BuiltModel['measures']>;
  lineOf(owner: Owner): number;
}

const nothingBuilt: BuiltModel = {
  is2d: false,
  bodies: [],
  measures: { area: 0, volume: 0, triangleCount: 0, vertexCount: 0 },
};

function withLooseFaces({ is2d, bodies, measures }: BuiltModel, faces: LooseFaces): BuiltModel {
  const { color, positions, triangles: indices } = faces;
  const origin = { name: 'import', owner: undefined, color };
  const { area, volume } = measureSurface(faces);
  return {
    is2d,
    bodies: [
      ...bodies,
      { owner: undefined, surfaces: [{ origin, positions, indices }], isOpen: true },
    ],
    measures: {
      area: measures.area + area,
      volume: measures.volume + Math.abs(volume),
      triangleCount: measures.triangleCount + indices.length / 3,
      vertexCount: measures.vertexCount + positions.length / 3,
    },
  };
}

function buildFlat(builder: GeometryBuilder, shape: Shape): BuiltModel {
  const { bodies, area } = flatBodies(builder, shape);
  const surfaces = bodies.flatMap((body) => body.surfaces);
  return {
    is2d: true,
    bodies,
    measures: {
      area,
      volume: 0,
      triangleCount: surfaces.reduce((sum, { indices }) => sum + indices.length / 3, 0),
      vertexCount: surfaces.reduce((sum, { positions }) => sum + positions.length / 3, 0),
    },
  };
}

/** The geometry library has its own memory and stack, and fails with these where one of them ends. */
function isKernelFailure(error: unknown): boolean {
  return error instanceof RangeError || (error instanceof Error && error.name === 'RuntimeError');
}

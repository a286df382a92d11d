import type { CrossSection } from 'manifold-3d';
import { ModelFault } from '../language/model-fault.ts';
import { freeGeometry, type GeometryCache } from './cache.ts';
import { closedOf, outlineOf, type Geometry, type GeometryKernel } from './kernel.ts';
import { placeMesh } from './open-meshes.ts';
import type { Dimension, MadeShape, Matrix, Shape } from './shapes.ts';
import { combineSolids, placeTurned } from './turned-solids.ts';

export interface BuilderOptions {
  readonly kernel: GeometryKernel;
  readonly cache: GeometryCache;
  onFault(fault: ModelFault): void;
  /** Called before each step: what it throws ends the work. */
  checkpoint(): void;
}

/**
 * Computes shapes for one render. What it gives belongs to the builder or to the cache, and lives until `free`, or until
 * the shape is computed that it was placed for.
 */
export class GeometryBuilder {
  readonly kernel: GeometryKernel;
  readonly #options: BuilderOptions;
  readonly #passing: Geometry[] = [];
  /** How much was in the cache when the first fault was told. */
  #soundCount: number | undefined;

  constructor(options: BuilderOptions) {
    this.#options = options;
    this.kernel = options.kernel;
  }

  build(shape: Shape): Geometry {
    switch (shape.kind) {
      case 'made':
        return this.#withOwnFaults(
          shape,
          this.computed(shape, String(shape.id), () =>
            shape.make(
              this.kernel,
              shape.children.map((child) => this.build(child)),
              (fault) => this.#tell(fault),
            ),
          ),
        );
      case 'placed':
        return this.place(this.build(shape.child), shape.matrix);
      case 'colored':
      case 'module':
        return this.build(shape.child);
      default:
        return this.computed(shape, String(shape.id), () =>
          this.combine(shape.kind, shape.dimension ?? 3, shape.children, (child) =>
            this.build(child),
          ),
        );
    }
  }

  shorten(key: string): string {
    return this.#options.cache.shorten(key);
  }

  /** The shape's geometry that is kept under this key, or a new one. */
  computed({ dimension = 3 }: Shape, key: string, compute: () => Geometry): Geometry {
    const { cache, checkpoint } = this.#options;
    const known = cache.get(key);
    if (known) return known;
    checkpoint();
    return this.freePlaced(() => {
      let geometry: Geometry;
      try {
        geometry = compute();
      } catch (error) {
        if (!(error instanceof ModelFault)) throw error;
        this.#tell(error);
        geometry = this.nothing(dimension);
      }
      cache.keep(key, geometry);
      return geometry;
    });
  }

  /** Frees what `compute` has placed: only the geometry that it keeps in the cache needs it. */
  freePlaced<Result>(compute: () => Result): Result {
    const countBefore = this.#passing.length;
    const result = compute();
    for (const geometry of this.#passing.splice(countBefore)) freeGeometry(geometry);
    return result;
  }

  /** Kept geometry may come from another line, or from a file that had another name then. */
  #withOwnFaults({ openFaults }: MadeShape, geometry: Geometry): Geometry {
    if (geometry.dimension === 2 || !geometry.open || !openFaults) return geometry;
    const { open } = geometry;
    const needSolid = () => {
      if (!open.isMended) throw openFaults.refused;
      this.#tell(openFaults.mended);
    };
    return { ...geometry, open: { ...open, needSolid } };
  }

  #tell(fault: ModelFault): void {
    this.#soundCount ??= this.#options.cache.count;
    this.#options.onFault(fault);
  }

  combine(
    kind: 'union' | 'difference' | 'intersection',
    dimension: Dimension,
    shapes: readonly Shape[],
    build: (shape: Shape) => Geometry,
  ): Geometry {
    const isLost =
      (kind === 'difference' && shapes[0]?.dimension === undefined) ||
      (kind === 'intersection' && shapes.some((shape) => shape.dimension === undefined));
    const children = isLost
      ? []
      : shapes.filter((shape) => shape.dimension !== undefined).map(build);
    const { CrossSection } = this.kernel;
    if (children.length === 0) return this.nothing(dimension);
    if (dimension === 2) return { dimension, outline: CrossSection[kind](children.map(outlineOf)) };
    return combineSolids(this.kernel, kind, children.map(closedOf));
  }

  place(geometry: Geometry, matrix: Matrix): Geometry {
    const placed: Geometry =
      geometry.dimension === 2
        ? { dimension: 2, outline: placeOutline(geometry.outline, matrix) }
        : {
            ...placeTurned(geometry, matrix),
            ...(geometry.open && {
              open: { ...geometry.open, mesh: placeMesh(geometry.open.mesh, matrix) },
            }),
          };
    return this.own(placed);
  }

  /** Frees the geometry together with what the builder itself made. */
  own(geometry: Geometry): Geometry {
    this.#passing.push(geometry);
    return geometry;
  }

  nothing(dimension: Dimension): Geometry {
    return dimension === 2
      ? { dimension, outline: this.kernel.CrossSection.union([]) }
      : { dimension, solid: this.kernel.Manifold.union([]) };
  }

  free(): void {
    for (const geometry of this.#passing) freeGeometry(geometry);
    this.#passing.length = 0;
    // What may have a fault in it is computed anew next time, so that the fault is told again.
    if (this.#soundCount !== undefined) this.#options.cache.keepOnly(this.#soundCount);
  }
}

function placeOutline(outline: CrossSection, matrix: Matrix): CrossSection {
  const [a, b, , , c, d] = matrix as number[];
  return outline.transform([a!, b!, 0, c!, d!, 0, matrix[12]!, matrix[13]!, 1]);
}

import type { Manifold } from 'manifold-3d';
import type { Geometry, SolidGeometry } from './kernel.ts';

const BYTES_PER_TRIANGLE = 200; // with its share of vertices, edges and search trees
const BYTES_PER_POINT = 100;

/** Geometry that was computed, by what describes it. It lies in the library's memory, which nobody else frees. */
export class GeometryCache {
  readonly #entries = new Map<string, Geometry>();
  readonly #shortKeys = new Map<string, string>();
  #bytes = 0;

  get bytes(): number {
    return this.#bytes;
  }

  get count(): number {
    return this.#entries.size;
  }

  get(key: string): Geometry | undefined {
    return this.#entries.get(key);
  }

  keep(key: string, geometry: Geometry): void {
    this.#entries.set(key, geometry);
    this.#bytes += sizeOf(geometry);
  }

  /** Forgets what came after that many. */
  keepOnly(count: number): void {
    for (const [key, geometry] of [...this.#entries].slice(count)) {
      this.#bytes -= sizeOf(geometry);
      freeGeometry(geometry);
      this.#entries.delete(key);
    }
  }

  /** A short key in place of a long one, such as one that lists those of many parts. */
  shorten(key: string): string {
    const known = this.#shortKeys.get(key);
    if (known !== undefined) return known;
    const short = `#${this.#shortKeys.size}`;
    this.#shortKeys.set(key, short);
    return short;
  }

  clear(): void {
    this.#shortKeys.clear();
    for (const geometry of this.#entries.values()) freeGeometry(geometry);
    this.#entries.clear();
    this.#bytes = 0;
  }
}

export function freeGeometry(geometry: Geometry): void {
  if (geometry.dimension === 2) geometry.outline.delete();
  else for (const solid of solidsOf(geometry)) solid.delete();
}

/** How much memory the geometry takes. This also has the library compute what it has put off until now. */
function sizeOf(geometry: Geometry): number {
  if (geometry.dimension === 2) return geometry.outline.numVert() * BYTES_PER_POINT;
  const openCorners = geometry.open?.mesh.triangles.length ?? 0;
  const triangles = solidsOf(geometry).reduce((sum, solid) => sum + solid.numTri(), 0);
  return (triangles + openCorners / 3) * BYTES_PER_TRIANGLE;
}

function solidsOf({ solid, upright }: SolidGeometry): readonly Manifold[] {
  return upright ? [solid, upright.solid] : [solid];
}

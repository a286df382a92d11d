import { messageOf } from '@zorlen/core';
import type { Manifold } from 'manifold-3d';
import { BoundingTree } from './bounding-tree.ts';
import type { Box, Evidence, Measured } from './evidence.ts';
import { startManifold } from './manifold.ts';
import { pickByName, refused } from './pick-by-name.ts';
import { surfaceOf, type Surface } from './surface.ts';
import { pointAt, type Triangles } from './triangles.ts';
import { cross, dot, lengthOf, minus, plus, times, type Vector } from './vectors.ts';

/** How finely exact solids are mostly meshed for tests, in millimetres. */
export const USUAL_TOLERANCE = 0.01;

/** A model as triangles. */
export class MeshEvidence implements Evidence {
  readonly kind = 'mesh';
  readonly triangles: Triangles;
  readonly rounding: number;
  /** How far the mesh lies from bent surfaces. */
  readonly #tolerance: number;
  readonly #box: Box;
  readonly #trueBox: Box | undefined;
  #surface: Surface | undefined;
  #integrals: Integrals | undefined;
  #tree: BoundingTree | undefined;
  #solid: Promise<Manifold> | undefined;
  readonly #parts = new Map<string, MeshEvidence>();

  /**
   * Without a tolerance, the mesh is the model itself. An infinite one says that nobody knows it. The true box is that
   * of the model, where its kernel tells it.
   */
  constructor(triangles: Triangles, tolerance: number, trueBox?: Box) {
    this.triangles = triangles;
    this.#tolerance = tolerance;
    this.#box = boxOf(triangles);
    this.#trueBox = trueBox;
    const { min, max } = this.#box;
    const singlePrecision = 1e-6 * Math.max(1, ...[...min, ...max].map(Math.abs));
    const halfOfGrid = 5e-6 * Math.max(...minus(max, min)); // to which JSCAD rounds what it has cut or joined
    this.rounding = Math.max(singlePrecision, halfOfGrid);
  }

  get size(): number {
    return this.triangles.corners.length / 3;
  }

  get accuracy(): number {
    return this.surface.bentArea > 0 ? this.#tolerance : 0;
  }

  get isCoarse(): boolean {
    return this.accuracy > USUAL_TOLERANCE;
  }

  get bounds(): Measured<Box> {
    const { accuracy } = this;
    const value = this.#trueBox ? widened(this.#box, this.#trueBox, accuracy) : this.#box;
    return { value, accuracy };
  }

  get surface(): Surface {
    return (this.#surface ??= surfaceOf(this.triangles));
  }

  get openEdges(): number {
    return this.surface.openEdges;
  }

  get bodies(): number {
    // The wall of a cavity is a piece too, turned inside out.
    return this.#integralsOf().volumes.filter((volume) => volume > 0).length;
  }

  get volume(): Measured<number> {
    const value = this.#integralsOf().volumes.reduce((sum, volume) => sum + volume, 0);
    return { value, accuracy: this.accuracy && this.accuracy * this.surface.bentArea };
  }

  get area(): Measured<number> {
    return {
      value: this.#integralsOf().area,
      accuracy: this.accuracy && this.accuracy * this.surface.areaPerOffset,
    };
  }

  get centre(): Measured<Vector> {
    return { value: this.#integralsOf().centre, accuracy: this.accuracy };
  }

  get tree(): BoundingTree {
    return (this.#tree ??= new BoundingTree(this.triangles));
  }

  /** The model for Boolean operations. Rejects when its surface isn't closed. */
  solid(): Promise<Manifold> {
    return (this.#solid ??= this.#makeSolid());
  }

  /** Some point of each piece. */
  pointsOfPieces(): Vector[] {
    const { pieceOf, pieces } = this.surface;
    const points: Vector[] = Array.from({ length: pieces });
    for (const [triangle, piece] of pieceOf.entries()) {
      points[piece] ??= pointAt(this.triangles, this.triangles.corners[triangle * 3]!);
    }
    return points;
  }

  part(name: string): MeshEvidence {
    return this.#parts.getOrInsertComputed(name, () => {
      const { points, corners, parts = [] } = this.triangles;
      const { start, end } = pickByName(
        'part',
        name,
        parts.map((item) => ({ name: item.name, item })),
      );
      return new MeshEvidence({ points, corners: corners.subarray(start, end) }, this.#tolerance);
    });
  }

  place(name: string): never {
    throw refused(
      `A mesh has no names of faces, axes and frames, such as "${name}".`,
      "Load the model with loadModel({ file, format: 'step' }), which has them where the kernel gives exact surfaces.",
    );
  }

  dispose(): void {
    for (const part of this.#parts.values()) part.dispose();
    this.#parts.clear();
    this.#solid?.then((solid) => solid.delete()).catch(() => undefined);
    this.#solid = undefined;
  }

  async #makeSolid(): Promise<Manifold> {
    const { Manifold, Mesh } = await startManifold();
    const { points, corners } = this.triangles;
    const mesh = new Mesh({
      numProp: 3,
      vertProperties: Float32Array.from(points),
      triVerts: Uint32Array.from(corners),
    });
    try {
      return new Manifold(mesh);
    } catch (error) {
      throw new Error(`The mesh is no solid: ${messageOf(error)}`, { cause: error });
    }
  }

  #integralsOf(): Integrals {
    const { min, max } = this.#box;
    const middle = times(plus(min, max), 0.5);
    return (this.#integrals ??= integrate(this.triangles, this.surface, middle));
  }
}

interface Integrals {
  /** The volume of each piece. */
  readonly volumes: readonly number[];
  readonly area: number;
  /** The centre of mass. */
  readonly centre: Vector;
}

/** Sums over pyramids between each triangle and the origin, which lies in the middle so that few digits get lost. */
function integrate(triangles: Triangles, { pieceOf, pieces }: Surface, origin: Vector): Integrals {
  const volumes = Array.from({ length: pieces }, () => 0);
  let area = 0;
  let moment: Vector = [0, 0, 0];
  for (const [triangle, piece] of pieceOf.entries()) {
    const [a, b, c] = [0, 1, 2].map((corner) =>
      minus(pointAt(triangles, triangles.corners[triangle * 3 + corner]!), origin),
    ) as [Vector, Vector, Vector];
    const volume = dot(a, cross(b, c)) / 6;
    volumes[piece]! += volume;
    area += lengthOf(cross(minus(b, a), minus(c, a))) / 2;
    moment = plus(moment, times(plus(a, plus(b, c)), volume / 4));
  }
  const volume = volumes.reduce((sum, part) => sum + part, 0);
  return { volumes, area, centre: plus(origin, times(moment, 1 / volume)) };
}

/** The box of a mesh, with the true ends of its bent surfaces. What lies further out isn't of the surface. */
function widened(box: Box, trueBox: Box, accuracy: number): Box {
  const endsOf = (end: 'min' | 'max'): Vector =>
    box[end].map((value, axis) => {
      const other = trueBox[end][axis]!;
      const outwards = end === 'min' ? value - other : other - value;
      return outwards > 0 && outwards <= accuracy * 1.5 ? other : value;
    }) as unknown as Vector;
  return { min: endsOf('min'), max: endsOf('max') };
}

function boxOf(triangles: Triangles): Box {
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  for (const corner of triangles.corners) {
    for (let axis = 0; axis < 3; axis += 1) {
      const value = triangles.points[corner * 3 + axis]!;
      if (value < min[axis]!) min[axis] = value;
      if (value > max[axis]!) max[axis] = value;
    }
  }
  return { min: min as never, max: max as never };
}

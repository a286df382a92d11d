import type { BlendRecord, KernelEdge, KernelFace } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { ext, k } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import type { Placeable } from '../topology/placeable.ts';
import { ShapeList, _list } from '../topology/shape-list.ts';
import type { Shape } from '../topology/shape.ts';
import { _isPositive } from '../values/checks.ts';

declare module '../topology/shape-list.ts' {
  interface ShapeList<Member extends Placeable = Shape> {
    /** The rounds of edges and corners, also those that fill inner edges: all of them, or those up to a radius. */
    fillets(maxRadius?: number | null): ShapeList<Face>;
  }
}

attachMethods(ShapeList<Shape>, {
  fillets(maxRadius = null) {
    return filletFaces(this, maxRadius);
  },
});

export interface FilletFacesOptions {
  /** What an operation knows of the faces already. */
  _blends?: _Blends;
}

/** The rounds among faces: those along edges, and those of corners where such rounds meet. */
export function filletFaces(
  faces: Iterable<unknown>,
  maxRadius: number | null = null,
  { _blends: blends = new _Blends() }: FilletFacesOptions = {},
): ShapeList<Face> {
  if (maxRadius !== null && !_isPositive(maxRadius)) {
    throw new RangeError('fillets: maxRadius must be positive');
  }
  // Radii of splines are measured, so one that was asked for comes back a trace larger.
  const most = maxRadius === null ? Infinity : maxRadius * (1 + 1e-6);
  const isWithin = (face: Face) => blends.radius(face) <= most;
  return _list(
    [...faces].filter((face): face is Face => {
      if (!(face instanceof Face)) return false;
      if (blends.isEdgeFillet(face)) return isWithin(face);
      const around = blends.cornerFillets(face);
      return around.length > 0 && around.every(isWithin);
    }),
  );
}

/** Degrees between the normals of faces that run smoothly into each other. */
const TANGENCY = 2;

/** What the kernel tells of rounds, read once for each face. */
export class _Blends {
  readonly #known = new Map<KernelFace, BlendRecord | null>();

  info({ _f: face }: Face): BlendRecord | null {
    return this.#infoOf(face);
  }

  #infoOf(face: KernelFace): BlendRecord | null {
    return this.#known.getOrInsertComputed(face, () => ext.blend_info(face, TANGENCY));
  }

  #isRailed(face: KernelFace): boolean {
    return (this.#infoOf(face)?.rails.length ?? 0) >= 2;
  }

  /** Whether it runs between two walls: faces that are no such strips themselves. */
  isEdgeFillet({ _f: face }: Face): boolean {
    if (!this.#isRailed(face)) return false;
    const walls = this.#infoOf(face)!.rails.flatMap((rail) =>
      othersAt(rail, face).filter((other) => !this.#isRailed(other)),
    );
    return walls.length >= 2;
  }

  /** The rounds that meet in a corner patch; none for any other face. */
  cornerFillets(face: Face): Face[] {
    const info = this.info(face);
    if (!info || info.sharp.length > 0 || info.edges < 3 || this.isEdgeFillet(face)) return [];
    const around = face.neighbors().filter((other) => this.isEdgeFillet(other));
    // What lies between rounds but is far flatter, such as the rim of a disc, is a wall.
    const largest = Math.max(...around.map((other) => this.info(other)!.radius));
    return around.length >= 2 && info.radius <= 2 * largest ? [...around] : [];
  }

  /** The radius of a round, and of a corner patch the largest one around it; NaN for a face that is no round. */
  radius(face: Face): number {
    if (this.isEdgeFillet(face)) return this.info(face)!.radius;
    const around = this.cornerFillets(face).map((other) => this.info(other)!.radius);
    return around.length > 0 ? Math.max(...around) : Number.NaN;
  }

  /** Whether it rounds off an edge that stuck out, or corners of such edges. */
  convex(face: Face): boolean {
    if (this.isEdgeFillet(face)) return this.info(face)!.convex;
    const around = this.cornerFillets(face);
    return around.length > 0 && around.every((other) => this.info(other)!.convex);
  }
}

const othersAt = (edge: KernelEdge, face: KernelFace): KernelFace[] =>
  k.edge_faces(edge).filter((other) => other !== face);

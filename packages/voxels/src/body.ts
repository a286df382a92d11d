import type { Point } from './arguments.ts';
import { invalid } from './error.ts';
import type { TriangleTree } from './mesh-input/triangle-tree.ts';

/** A model whose loop never ends is stopped here, long before its memory is. */
export const MAX_TAPE_INSTRUCTIONS = 65_536;

/**
 * A body reaches so far beyond its faces, in millimetres: bodies that touch are then one, however their numbers are
 * rounded. A tool cuts half as much farther, so that two that touch leave no film between them.
 */
export const TOUCH = 1e-7;

export type Operation =
  | 'box'
  | 'sphere'
  | 'capsule'
  | 'cylinder'
  | 'gyroid'
  | 'diamond'
  | 'primitive'
  | 'rods'
  | 'triangles'
  | 'move'
  | 'nearest'
  | 'farthest'
  | 'inverse'
  | 'offset'
  | 'blend';

export interface Bounds {
  readonly min: Point;
  readonly max: Point;
}

/**
 * A body is a field: a number for each point of space, negative inside. Every operation keeps two promises, on which
 * meshing relies when it skips empty space:
 * - between two points the field changes by no more than their distance;
 * - where the field is below d, for any d, the point lies within `bounds` grown by d.
 *
 * All operations on several fields give the same number in any order, so a tape may evaluate any of them first.
 */
export class Body {
  readonly operation: Operation;
  readonly constants: readonly number[];
  readonly operands: readonly Body[];
  readonly bounds: Bounds;
  /** The triangles of a body that was made from a mesh. */
  readonly tree: TriangleTree | undefined;
  /** Length of the body's tape. */
  readonly instructions: number;
  /** How many fields its tape holds at a time. */
  readonly slots: number;

  constructor(
    operation: Operation,
    constants: readonly number[],
    bounds: Bounds,
    operands: readonly Body[] = [],
    tree?: TriangleTree,
  ) {
    this.operation = operation;
    this.constants = constants;
    this.bounds = bounds;
    this.tree = tree;
    // Those that need more slots come first: a chain of pairs then never holds more than 17 fields.
    this.operands = operands.toSorted((a, b) => b.slots - a.slots);
    this.instructions = operands.reduce((sum, { instructions }) => sum + instructions, 1);
    this.slots = this.operands.reduce((most, { slots }, at) => Math.max(most, slots + at), 1);
    if (this.instructions > MAX_TAPE_INSTRUCTIONS) {
      throw invalid(
        `The body's instruction tape exceeds its maximum of ${MAX_TAPE_INSTRUCTIONS} instructions.`,
      );
    }
  }
}

export const EVERYWHERE: Bounds = {
  min: [-Infinity, -Infinity, -Infinity],
  max: [Infinity, Infinity, Infinity],
};

export function isEndless({ min, max }: Bounds): boolean {
  return ![...min, ...max].every(Number.isFinite);
}

export function grow({ min, max }: Bounds, by: number): Bounds {
  return {
    min: [min[0] - by, min[1] - by, min[2] - by],
    max: [max[0] + by, max[1] + by, max[2] + by],
  };
}

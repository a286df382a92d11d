import type { _Body } from './body.ts';
import type { Vector } from '../values/vector.ts';
import type { Edge } from './edge.ts';
import type { Face } from './face.ts';
import { Placeable } from './placeable.ts';
import type { ShapeList } from './shape-list.ts';

/** Bodies, and what they and drawings consist of: faces, wires, edges and vertices. */
export abstract class Shape extends Placeable {
  /** A text that is equal for two objects that stand for the same face, edge or vertex of the same body. */
  abstract _identity(): string;
  abstract edges(): ShapeList<Edge>;
  /** The length, area or volume, whichever the shape has. */
  abstract _measure(): number;

  /** The middle of its box, unless the kind of shape has a better one. */
  center(): Vector {
    return this.bbox().center;
  }

  /** The faces that it consists of or, for an edge, that meet in it. */
  faces(): ShapeList<Face> {
    throw new TypeError(`a ${this.constructor.name} has no faces`);
  }

  /** Whether it is a part, a shell or a sketch. */
  _isBody(): this is _Body {
    return false;
  }

  /** Whether both stand for the same face, edge or vertex of the same body. */
  equals(other: Shape): boolean {
    return this._identity() === other._identity();
  }

  /** What `console.log` shows of it in a model. */
  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

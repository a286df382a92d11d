import type { Edge } from '../topology/edge.ts';
import { _list } from '../topology/shape-list.ts';
import type { BoundBox } from '../values/box.ts';
import type { Vector } from '../values/vector.ts';

/** How a part looks from one side, drawn in the XY plane. */
export class DrawingView {
  /** One of `VIEWS`. */
  readonly name: string;
  /** The way that the viewer looks. */
  readonly direction: Vector;
  readonly visible: readonly Edge[];
  /** Lines behind the part. */
  readonly hidden: readonly Edge[];

  constructor(name: string, direction: Vector, visible: readonly Edge[], hidden: readonly Edge[]) {
    this.name = name;
    this.direction = direction;
    this.visible = visible;
    this.hidden = hidden;
  }

  bbox(): BoundBox {
    return _list([...this.visible, ...this.hidden]).bbox();
  }

  toString(): string {
    const { name, visible, hidden } = this;
    return `DrawingView(name='${name}', ${visible.length} visible, ${hidden.length} hidden)`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

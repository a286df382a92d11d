import type { BodyReport } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import type { Shape } from '../topology/shape.ts';
import { Vertex } from '../topology/vertex.ts';
import { _Body } from '../topology/body.ts';

/** Something that is wrong with a body. */
export class Problem {
  /** A face, an edge, a vertex, the body itself, or null. */
  readonly shape: Shape | null;
  readonly message: string;
  /** How bad it is, such as a gap or an angle. */
  readonly value: number | null;
  /** What the value was held against. */
  readonly tolerance: number | null;
  readonly category: string;
  readonly test: string;
  /** What the shape was held against. */
  readonly other: Shape | null;

  constructor(
    shape: Shape | null,
    message: string,
    value: number | null = null,
    tolerance: number | null = null,
    category = '',
    test = '',
    other: Shape | null = null,
  ) {
    this.shape = shape;
    this.message = message;
    this.value = value;
    this.tolerance = tolerance;
    this.category = category;
    this.test = test;
    this.other = other;
  }

  toString(): string {
    return `Problem(${this.shape}, ${JSON.stringify(this.message)})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

declare module '../topology/body.ts' {
  interface _Body {
    /**
     * What is wrong with the body, such as one that was read from a file. Level 0 looks at how its faces, edges and
     * vertices hang together, 1 also at their geometry, and 2 also at gaps along all edges. Each test is local: a
     * body that crosses itself passes.
     */
    check(level?: 0 | 1 | 2): Problem[];
  }
}

attachMethods(_Body, {
  check(level = 2) {
    if (![0, 1, 2].includes(level)) {
      throw new RangeError(`check: the level must be 0, 1 or 2 (got ${String(level)})`);
    }
    const reports = kernelCall('check', () => ext.check_brep(this._brep, level));
    return reports.map(
      (report) =>
        new Problem(
          shapeOf(this, report.kind, report.index),
          report.message,
          report.value,
          report.tolerance,
          report.category,
          report.test,
          shapeOf(this, report.other_kind, report.other_index),
        ),
    );
  },
});

function shapeOf(
  body: _Body,
  kind: BodyReport['kind'] | undefined,
  index: number | undefined,
): Shape | null {
  if (index === undefined) return null;
  switch (kind) {
    case 'face':
      return new Face(body, k.brep_faces(body._brep)[index]!);
    case 'edge':
      return Edge._of(body, k.brep_edges(body._brep)[index]!);
    case 'vertex':
      return Vertex._of(body, k.brep_vertices(body._brep)[index]!);
    case 'body':
      return body;
    default:
      return null;
  }
}

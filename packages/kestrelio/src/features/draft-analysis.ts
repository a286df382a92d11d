import { attachMethods } from '../values/attach-methods.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import type { Face } from '../topology/face.ts';
import { _normalRange } from '../topology/normal-range.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import type { Axis } from '../values/axis.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { type PointLike, type Vector, _direction } from '../values/vector.ts';

/**
 * How a face leaves a mould that is pulled off in a direction: with enough draft everywhere, with too little somewhere, with
 * none, or not at all.
 */
export type DraftKind = 'positive' | 'insufficient' | 'vertical' | 'undercut';

export interface DraftAnalysisOptions {
  /** The draft that faces need, in degrees. */
  minAngle?: number;
}
declareOptions<DraftAnalysisOptions>('Part.draftAnalysis', 1, ['minAngle']);

declare module '../bodies/part.ts' {
  interface Part {
    /** How far each face leans away from the direction in which a mould is pulled off. */
    draftAnalysis(
      direction: Axis | PointLike,
      options?: DraftAnalysisOptions | null,
    ): DraftAnalysis;
  }
}

attachMethods(Part, {
  draftAnalysis(direction, options) {
    _opts('Part.draftAnalysis', options, arguments.length);
    const pull = _direction(direction, 'draftAnalysis');
    const minAngle = Number(options?.minAngle ?? 1);
    if (!(minAngle >= 0 && minAngle < 90)) {
      throw new RangeError('draftAnalysis: minAngle must be at least 0 and less than 90 degrees');
    }
    this._requireValid('draftAnalysis');
    return new DraftAnalysis(
      pull,
      minAngle,
      this.faces().map((face) => draftOf(face, pull, minAngle)),
    );
  },
});

/** The least and the greatest draft of a face, in degrees. */
export class FaceDraft {
  readonly face: Face;
  readonly minAngle: number;
  readonly maxAngle: number;
  readonly kind: DraftKind;

  constructor(face: Face, minAngle: number, maxAngle: number, kind: DraftKind) {
    this.face = face;
    this.minAngle = minAngle;
    this.maxAngle = maxAngle;
    this.kind = kind;
    Object.freeze(this);
  }

  equals(other: FaceDraft): boolean {
    return (
      this.face.equals(other.face) &&
      this.minAngle === other.minAngle &&
      this.maxAngle === other.maxAngle &&
      this.kind === other.kind
    );
  }

  toString(): string {
    const [least, most] = [this.minAngle, this.maxAngle].map((angle) => _formatG(angle, 4));
    return `FaceDraft(${this.face.geomType}, ${least} to ${most} degrees, ${this.kind})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

/** The draft of all faces of a part, in the order of the part's faces. */
export class DraftAnalysis implements Iterable<FaceDraft> {
  /** A unit vector. */
  readonly direction: Vector;
  readonly minAngle: number;
  readonly faces: readonly FaceDraft[];

  constructor(direction: Vector, minAngle: number, faces: readonly FaceDraft[]) {
    this.direction = direction;
    this.minAngle = minAngle;
    this.faces = Object.freeze([...faces]);
  }

  get positive(): ShapeList<Face> {
    return this.#ofKind('positive');
  }

  get insufficient(): ShapeList<Face> {
    return this.#ofKind('insufficient');
  }

  get vertical(): ShapeList<Face> {
    return this.#ofKind('vertical');
  }

  get undercut(): ShapeList<Face> {
    return this.#ofKind('undercut');
  }

  /** Whether every face has enough draft. */
  get ok(): boolean {
    return this.faces.every(({ kind }) => kind === 'positive');
  }

  get length(): number {
    return this.faces.length;
  }

  /** The least and the greatest draft of a face, in degrees. */
  angles(face: Face): [minAngle: number, maxAngle: number] {
    const found = this.faces.find((draft) => draft.face.equals(face));
    if (!found) throw new RangeError(`${face} is not a face of the analysed part`);
    return [found.minAngle, found.maxAngle];
  }

  [Symbol.iterator](): Iterator<FaceDraft> {
    return this.faces[Symbol.iterator]();
  }

  toString(): string {
    const counts = (['positive', 'insufficient', 'vertical', 'undercut'] as const).map(
      (kind) => `${this.#ofKind(kind).length} ${kind}`,
    );
    return `DraftAnalysis(direction=${_fmtPoint(this.direction)}, minAngle=${_formatG(this.minAngle)}: ${counts.join(', ')})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }

  #ofKind(wanted: DraftKind): ShapeList<Face> {
    return _list(this.faces.flatMap(({ face, kind }) => (kind === wanted ? [face] : [])));
  }
}

/** Degrees that nobody can make or measure: normals of round faces are found by a search. */
const SLACK = 1e-6;

function draftOf(face: Face, pull: Vector, minAngle: number): FaceDraft {
  const [least, most] = _normalRange(face, pull).map(
    (cosine) => (Math.asin(cosine) * 180) / Math.PI,
  ) as [number, number];
  const kind = () => {
    if (least < -SLACK) return 'undercut';
    if (most <= SLACK) return 'vertical';
    return least >= minAngle - SLACK ? 'positive' : 'insufficient';
  };
  return new FaceDraft(face, least, most, kind());
}

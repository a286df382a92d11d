import type { Edge } from '../topology/edge.ts';
import {
  Complex,
  J,
  ONE,
  ZERO,
  cis,
  cross,
  dot,
  fmt,
  fmtPt,
  pymod,
  pyround,
  pysum,
  reflect,
  unit,
} from './complex.ts';
import { GeometryError } from './geometry-error.ts';

const TURN = 2 * Math.PI;

/**
 * A piece of an outline in the coordinates of its plane. Lines stay lines and arcs arcs under every
 * operation. Places on a segment are told as lengths from its start.
 */
export abstract class Seg {
  abstract readonly kind: string;
  abstract readonly start: Complex;
  abstract readonly end: Complex;
  abstract readonly length: number;
  /** The unit tangents at its start and at its end. */
  abstract readonly t0: Complex;
  abstract readonly t1: Complex;

  abstract at(s: number): Complex;
  abstract reversed(): Seg;
  /** What it adds to the signed area of a loop. */
  abstract areaTerm(): number;

  /** Where on the segment's line or circle the point lies: below 0 before the start, and beyond the length after the end. */
  position(_point: Complex): number {
    throw new Error(`${this.kind}: no position`);
  }

  piece(_from: number, _to: number): Seg {
    throw new Error(`${this.kind}: no piece`);
  }

  /** The parallel at a distance to the left, or null where that would pass an arc's centre. */
  offset(_e: number): Seg | null {
    throw new GeometryError(`a ${this.kind} cannot be offset exactly`);
  }

  /** The mirror image in the line through `o` whose unit direction has the square `u2`. */
  reflected(_o: Complex, _u2: Complex): Seg {
    throw new Error(`${this.kind}: no reflection`);
  }

  /** The segment turned about the origin by a unit number, then shifted. */
  moved(_rot: Complex, _shift: Complex): Seg {
    throw new Error(`${this.kind}: cannot be moved`);
  }

  /** Points along it, both ends included. */
  sample(n: number): Complex[] {
    return Array.from({ length: n + 1 }, (_, i) => this.at((this.length * i) / n));
  }
}

export class Line2 extends Seg {
  readonly kind = 'line';
  readonly a: Complex;
  readonly b: Complex;
  #direction: Complex | undefined;

  constructor(a: Complex, b: Complex) {
    super();
    this.a = a;
    this.b = b;
  }

  get direction(): Complex {
    return (this.#direction ??= unit(this.b.sub(this.a)));
  }

  get start(): Complex {
    return this.a;
  }

  get end(): Complex {
    return this.b;
  }

  get length(): number {
    return this.b.sub(this.a).abs();
  }

  get t0(): Complex {
    return this.direction;
  }

  get t1(): Complex {
    return this.direction;
  }

  tangent(_s?: number): Complex {
    return this.direction;
  }

  at(s: number): Complex {
    return this.a.add(this.direction.scale(s));
  }

  override position(point: Complex): number {
    return dot(point.sub(this.a), this.direction);
  }

  override piece(from: number, to: number): Line2 {
    return new Line2(this.at(from), this.at(to));
  }

  override offset(e: number): Line2 {
    const aside = J.mul(this.direction).scale(e);
    return new Line2(this.a.add(aside), this.b.add(aside));
  }

  reversed(): Line2 {
    return new Line2(this.b, this.a);
  }

  override reflected(o: Complex, u2: Complex): Line2 {
    return new Line2(reflect(this.a, o, u2), reflect(this.b, o, u2));
  }

  override moved(rot: Complex, shift: Complex): Line2 {
    return new Line2(this.a.mul(rot).add(shift), this.b.mul(rot).add(shift));
  }

  areaTerm(): number {
    return cross(this.a, this.b) / 2;
  }

  override sample(_n?: number): Complex[] {
    return [this.a, this.b];
  }

  override toString(): string {
    return `Line2${fmtPt(this.a)}->${fmtPt(this.b)}`;
  }
}

/** An arc of a circle, or the whole of it. */
export class Arc2 extends Seg {
  readonly kind = 'arc';
  readonly c: Complex;
  readonly r: number;
  /** The angle of its start about the centre, in radians. */
  readonly a0: number;
  /** The angle that the arc covers, counterclockwise where it is positive; ±2π is the whole circle. */
  readonly sweep: number;

  constructor(c: Complex, r: number, a0: number, sweep: number) {
    super();
    this.c = c;
    this.r = r;
    this.a0 = a0;
    this.sweep = sweep;
  }

  get sign(): 1 | -1 {
    return this.sweep < 0 ? -1 : 1;
  }

  get closed(): boolean {
    return Math.abs(this.sweep) >= TURN - 1e-12;
  }

  get start(): Complex {
    return this.#on(this.a0);
  }

  get end(): Complex {
    return this.#on(this.a0 + this.sweep);
  }

  get length(): number {
    return this.r * Math.abs(this.sweep);
  }

  get t0(): Complex {
    return this.#tangent(this.a0);
  }

  get t1(): Complex {
    return this.#tangent(this.a0 + this.sweep);
  }

  at(s: number): Complex {
    return this.#on(this.a0 + (this.sign * s) / this.r);
  }

  override position(point: Complex): number {
    const along = pymod(this.sign * (point.sub(this.c).phase() - this.a0), TURN);
    const span = Math.abs(this.sweep);
    // What the arc leaves out belongs half to its end and half to its start.
    return this.r * (along > span + (TURN - span) / 2 ? along - TURN : along);
  }

  override piece(from: number, to: number): Arc2 {
    const [start, end] = [from, to].map((s) => (this.sign * s) / this.r);
    return new Arc2(this.c, this.r, this.a0 + start!, end! - start!);
  }

  override offset(e: number): Arc2 | null {
    const r = this.r - this.sign * e;
    return r > 1e-12 * Math.max(1, this.r) ? new Arc2(this.c, r, this.a0, this.sweep) : null;
  }

  reversed(): Arc2 {
    return new Arc2(this.c, this.r, this.a0 + this.sweep, -this.sweep);
  }

  override reflected(o: Complex, u2: Complex): Arc2 {
    return new Arc2(reflect(this.c, o, u2), this.r, u2.phase() - this.a0, -this.sweep);
  }

  override moved(rot: Complex, shift: Complex): Arc2 {
    return new Arc2(this.c.mul(rot).add(shift), this.r, this.a0 + rot.phase(), this.sweep);
  }

  areaTerm(): number {
    return (cross(this.c, this.end.sub(this.start)) + this.r * this.r * this.sweep) / 2;
  }

  override toString(): string {
    return `Arc2(${fmtPt(this.start)}->${fmtPt(this.end)}, r=${fmt(this.r)})`;
  }

  #on(angle: number): Complex {
    return this.c.add(cis(angle).scale(this.r));
  }

  #tangent(angle: number): Complex {
    return J.mul(cis(angle)).scale(this.sign);
  }
}

/** Any other curve, with samples for areas and for the search of crossings. */
export class Curve2 extends Seg {
  readonly kind = 'curve';
  readonly edge: Edge;
  readonly start: Complex;
  readonly end: Complex;
  readonly t0: Complex;
  readonly t1: Complex;
  readonly length: number;
  readonly points: readonly Complex[];

  constructor(
    edge: Edge,
    [start, end]: readonly [Complex, Complex],
    [t0, t1]: readonly [Complex, Complex],
    length: number,
    points: readonly Complex[],
  ) {
    super();
    this.edge = edge;
    this.start = start;
    this.end = end;
    this.t0 = t0;
    this.t1 = t1;
    this.length = length;
    this.points = points;
  }

  at(s: number): Complex {
    const last = this.points.length - 1;
    const nearest = this.length === 0 ? 0 : pyround((s / this.length) * last);
    return this.points[Math.max(0, Math.min(last, nearest))]!;
  }

  reversed(): Curve2 {
    return new Curve2(
      this.edge.reversed(),
      [this.end, this.start],
      [this.t1.neg(), this.t0.neg()],
      this.length,
      this.points.toReversed(),
    );
  }

  areaTerm(): number {
    return pysum(this.points.slice(1).map((next, i) => cross(this.points[i]!, next))) / 2;
  }

  override sample(_n?: number): Complex[] {
    return [...this.points];
  }

  override toString(): string {
    return `Curve2(${fmtPt(this.start)}->${fmtPt(this.end)})`;
  }
}

/** The sine and cosine of the turn from the end of one segment to the start of the next: left is positive. */
export function turn(s1: Seg, s2: Seg): readonly [sine: number, cosine: number] {
  return [cross(s1.t1, s2.t0), dot(s1.t1, s2.t0)];
}

/** The point of a segment's whole line or circle that is nearest to `p`. */
export function foot(s: Line2 | Arc2, p: Complex): Complex {
  if (s instanceof Line2) return s.at(s.position(p));
  const away = p.sub(s.c);
  return s.c.add((away.equals(ZERO) ? ONE : unit(away)).scale(s.r));
}

/** A segment in messages. */
export function describe(s: Seg): string {
  const ends = `from ${fmtPt(s.start)} to ${fmtPt(s.end)}`;
  if (s instanceof Arc2 && s.closed) return `the circle around ${fmtPt(s.c)}`;
  return `the ${s.kind} ${ends}`;
}

export const isExact = (s: Seg): s is Line2 | Arc2 => s instanceof Line2 || s instanceof Arc2;

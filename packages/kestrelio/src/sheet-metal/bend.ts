import type { Edge } from '../topology/edge.ts';
import type { Axis } from '../values/axis.ts';
import { _formatG } from '../values/text.ts';
import { bendAllowance } from './lengths.ts';

/** One bend of a sheet. */
export class Bend {
  /** In degrees. */
  readonly angle: number;
  /** The radius of its inside. */
  readonly radius: number;
  readonly thickness: number;
  /** Where in the sheet the layer lies that keeps its length, as a share of the thickness from the inside. */
  readonly kFactor: number;
  /** How far it reaches along its axis. */
  readonly length: number;
  /** The axis, for a bend of a folded part: from the start of the bend along it. */
  readonly axis: Axis | null;
  /** The middle of the strip that becomes the bend, for one in a flat pattern. */
  readonly line: Edge | null;
  /** Whether the far side folds towards +Z, for a bend in a flat pattern. */
  readonly direction: 'up' | 'down' | null;

  constructor(
    angle: number,
    radius: number,
    thickness: number,
    kFactor: number,
    length: number,
    axis: Axis | null = null,
    line: Edge | null = null,
    direction: 'up' | 'down' | null = null,
  ) {
    this.angle = angle;
    this.radius = radius;
    this.thickness = thickness;
    this.kFactor = kFactor;
    this.length = length;
    this.axis = axis;
    this.line = line;
    this.direction = direction;
  }

  /** How wide its strip is in the flat sheet. */
  get allowance(): number {
    const { angle, radius, thickness, kFactor } = this;
    return bendAllowance(angle, { radius, thickness, kFactor });
  }

  equals(other: unknown): boolean {
    if (!(other instanceof Bend)) return false;
    const numbers = ['angle', 'radius', 'thickness', 'kFactor', 'length', 'direction'] as const;
    return (
      numbers.every((name) => this[name] === other[name]) &&
      areEqual(this.axis, other.axis) &&
      areEqual(this.line, other.line)
    );
  }

  toString(): string {
    const values = (
      ['angle', 'radius', 'thickness', 'kFactor', 'length', 'allowance'] as const
    ).map((name) => `${name}=${_formatG(this[name])}`);
    return `Bend(${[...values, ...(this.direction ? [this.direction] : [])].join(', ')})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

function areEqual<Value extends { equals(other: Value): boolean }>(
  one: Value | null,
  other: Value | null,
): boolean {
  return one && other ? one.equals(other) : one === other;
}

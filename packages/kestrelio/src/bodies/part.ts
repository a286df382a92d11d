import type { BrepId } from '@zorlen/nurbs-kernel';
import { _Body, type BodyAttributes, type BodyInfo } from '../topology/body.ts';
import { _unmeasurable } from './verdicts.ts';
import { kernelCall } from '../kernel/calls.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import type { BrepHandle, Measurement } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _warn } from '../kernel/warnings.ts';
import { type Matrix, determinantOf, mapDirection, mapPoint } from '../values/matrices.ts';
import { _shellsOf } from '../topology/shells.ts';
import { ACCURACY } from '../values/records.ts';
import { _formatE, _formatG } from '../values/text.ts';
import { Vector } from '../values/vector.ts';

/** A bend that folding recorded: its axis' origin and direction, inside radius and K-factor. */
export type FoldRecord = readonly [
  origin: readonly number[],
  direction: readonly number[],
  radius: number,
  kFactor: number,
];

export interface PartAttributes extends BodyAttributes {
  _folds?: readonly FoldRecord[];
}

export interface PartInfo extends BodyInfo {
  readonly solids: number;
  readonly voids: number;
  /** What became of the corners of a hollowed part's walls. */
  readonly corners?: 'sharp' | 'round';
}

// How sure it is that a body is sound, on a rising scale.
export const _TRUSTED = 1; // a Boolean's result whose size is plausible
export const _CHECKED = 2; // tested, but its faces' gaps weren't measured
export const _SOUND = 3;

// The kernel estimates its own error, so it is asked for more than is needed.
const _MARGIN = 0.1;
// Gaps that make the volume uncertain beyond its fifth digit are worth a word.
const _GAPS = 1e-5;
// A body with a face missing is off by more than this; one that was read from a file, by less.
const _BROKEN_GAPS = 1e-2;

/** A solid. */
export class Part extends _Body {
  readonly _folds: readonly FoldRecord[];

  protected constructor(body: BrepId | BrepHandle, attributes: PartAttributes = {}) {
    super(body, attributes);
    this._folds = attributes._folds ?? [];
  }

  /** A part over a kernel body, which it takes over. */
  static _wrap(body: BrepId | BrepHandle, attributes?: PartAttributes): Part {
    return new Part(body, attributes);
  }

  override _like(body: BrepId | BrepHandle, attributes?: PartAttributes): this {
    const { name, color, _folds } = this;
    return Part._wrap(body, { name, color, _folds, ...attributes }) as this;
  }

  get volume(): number {
    return this._measured().volume;
  }

  override get area(): number {
    return this._measured().area;
  }

  /** The centre of mass. */
  override center(): Vector {
    const { volume, origin, first_moments: moments } = this._measured();
    return new Vector(...origin).add(new Vector(...moments).div(volume));
  }

  /** Whether it is a closed solid with the right side out. */
  isValid(): boolean {
    return this._solidProblem(null, true) === null;
  }

  /** The measurement to a relative accuracy. It is kept with the body, and a finer one replaces it. */
  _props(accuracy: number | null = null): Measurement {
    const asked = accuracy ?? ACCURACY;
    const known = this._h.props;
    if (known && known.accuracy <= asked) return known;
    const found = kernelCall(
      'mass properties',
      () => ext.brep_measure(this._brep, asked * _MARGIN),
      'is the part a closed solid?',
    );
    if (found.exhausted !== undefined) _unmeasurable(this, found.exhausted);
    const [x, y, z] = found.field_volumes;
    const gaps = z === 0 ? 0 : Math.max(Math.abs(x - z), Math.abs(y - z)) / Math.abs(z);
    return (this._h.props = { ...found, accuracy: asked, gaps, said: new Set() });
  }

  /** The measurement for the person, who is told once where it is less exact than asked. */
  _measured(accuracy: number | null = null): Measurement {
    const record = this._props(accuracy);
    for (const note of notesOn(record, accuracy ?? ACCURACY)) {
      if (record.said.has(note)) continue;
      record.said.add(note);
      _warn(note);
    }
    return record;
  }

  /**
   * Why it is no sound solid, in words that follow "a body that is", or null. It finds broken bodies,
   * not small errors. A `volume` that the caller knows saves a measurement; with `gaps`, the places
   * where faces don't meet are measured too.
   */
  _solidProblem(volume: number | null = null, gaps = false): string | null {
    if (this._h.sound >= (gaps ? _SOUND : _CHECKED)) return null;
    let problem = this._shapeProblem();
    let record: Measurement | null = null;
    if (problem === null) {
      try {
        record = gaps ? this._props(1e-4) : this._h.props;
        problem = this.#volumeProblem(record?.volume ?? volume ?? this._quickVolume(), record);
      } catch (error) {
        if (_isCrash(error)) throw _crashOf(error);
        if (error instanceof KernelError) return 'broken (its volume cannot be integrated)';
        throw error;
      }
    }
    this._h.sound = problem === null ? (record ? _SOUND : _CHECKED) : 0;
    return problem;
  }

  #volumeProblem(volume: number, record: Measurement | null): string | null {
    const tiny = 1e-9 * this._extent() ** 3;
    if (volume < -tiny) return 'inside out (negative volume)';
    if (!(volume > tiny)) return 'without volume';
    if (record && !(record.gaps < _BROKEN_GAPS)) {
      const share = _formatE(record.gaps, 1);
      return `open between its faces, so that its volume is uncertain by ${share} of its value`;
    }
    return null;
  }

  /** The tests of `_solidProblem` that need no measurement. */
  _shapeProblem(): string | null {
    if (k.brep_face_count(this._brep) === 0) return 'empty';
    if (!k.brep_is_manifold_solid(this._brep)) return 'not a closed, manifold solid';
    const extent = this._extent();
    if (!(Number.isFinite(extent) && extent > 0)) {
      return 'degenerate (its bounding box is not finite or has zero size)';
    }
    return null;
  }

  /** A rough volume, for tests. */
  _quickVolume(): number {
    return this._h.props?.volume ?? this._props(1e-3).volume;
  }

  /** Refuses a part that is no sound solid; `what` names the operation that needs one. */
  _requireValid(what: string): void {
    const problem = this._solidProblem();
    if (problem !== null) throw new ModelingError(`${what}: the part is ${problem}`);
  }

  override info(): PartInfo {
    const [shells] = _shellsOf(this);
    const regions = shells.flatMap((shell) => (shell.kind === 'void' ? [shell.region] : []));
    const { corners } = this._h;
    const voids = new Set(regions).size;
    return { ...super.info(), solids: this.#solidCount(), voids, ...(corners && { corners }) };
  }

  /** Cells that share a face belong to one solid. */
  #solidCount(): number {
    const [shells, cellsOfFaces] = _shellsOf(this);
    const cells = shells.flatMap((shell) => (shell.kind === 'cell' ? [shell.cell] : []));
    const parents = new Map(cells.map((cell) => [cell, cell]));
    const rootOf = (cell: number): number => {
      let current = cell;
      while (parents.get(current) !== current) {
        const next = parents.get(parents.get(current)!)!;
        parents.set(current, next);
        current = next;
      }
      return current;
    };
    for (const [first, ...others] of cellsOfFaces) {
      for (const other of others) parents.set(rootOf(other), rootOf(first!));
    }
    return parents
      .keys()
      .filter((cell) => rootOf(cell) === cell)
      .toArray().length;
  }

  override _transformed(matrix: Matrix): this {
    const moved = super._transformed(matrix);
    return this._folds.length === 0
      ? moved
      : moved._shared({ _folds: moveFolds(this._folds, matrix) });
  }

  override _shared(attributes: PartAttributes = {}): this {
    return this._like(this._h, attributes);
  }

  override _measure(): number {
    return this.volume;
  }

  override _measureText(): string {
    try {
      return `volume=${_formatG(this._props().volume)}`;
    } catch (error) {
      if (_isCrash(error)) throw _crashOf(error);
      if (error instanceof KernelError) return 'volume=not a closed solid';
      throw error;
    }
  }
}

function notesOn(record: Measurement, asked: number): string[] {
  const { converged, relative_error: reached, gaps, volume } = record;
  const notes: string[] = [];
  if (!converged && reached > asked) {
    notes.push(
      `mass properties: the integration reached a relative accuracy of ${_formatE(reached, 1)}, not ${_formatE(asked, 0)}`,
    );
  }
  if (gaps > Math.max(asked, _GAPS)) {
    notes.push(
      `mass properties: the faces of this part do not meet exactly (there are gaps between them), so its volume is uncertain by about ${_formatE(gaps, 0)} of its value: integrated as the faces are, ${_formatG(volume, 10)}`,
    );
  }
  return notes;
}

function moveFolds(folds: readonly FoldRecord[], matrix: Matrix): FoldRecord[] {
  const scale = Math.cbrt(Math.abs(determinantOf(matrix)));
  return folds.map(([origin, direction, radius, kFactor]) => [
    mapPoint(matrix, origin),
    new Vector(mapDirection(matrix, direction)).normalized().toArray(),
    radius * scale,
    kFactor,
  ]);
}

/*
 * Finds out how many millimetres and radians the units of a STEP file stand for. UnitTable reads
 * each context that assigns units once, when it is made, and then answers for a representation by
 * way of the context it refers to. Units that are given through others are followed down to an SI
 * unit and multiplied on the way. Where nothing usable is declared, the commonest units of the
 * file take over, or else millimetres and radians.
 */
import {
  type StepText,
  Enum,
  Ref,
  Typed,
  type Value,
  itemAt,
  itemsOf,
  realOf,
} from './structure.ts';

export interface Units {
  /** Millimetres in a unit of length. */
  readonly length: number;
  /** Radians in a unit of angle. */
  readonly angle: number;
}

/** The units of each representation of a file, and how exact it is. */
export class UnitTable {
  readonly byContext = new Map<number, Units>();
  /**
   * In millimetres, and only for contexts that declare a usable one.
   */
  readonly uncertainties = new Map<number, number>();
  /** The units of most contexts, for what stands outside any. */
  readonly usual: Units;
  /**
   * From the number of a representation to that of its context.
   */
  readonly #contexts: ReadonlyMap<number, number>;

  constructor(file: StepText) {
    for (const [id, parts] of file.complex) {
      const assigned = parts.get('GLOBAL_UNIT_ASSIGNED_CONTEXT');
      if (!assigned || assigned.length === 0) continue;
      const units = readUnits(file, assigned);
      this.byContext.set(id, units);
      const uncertainty = parts.get('GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT');
      const exactness = uncertainty && readUncertainty(file, uncertainty, units.length);
      if (exactness) this.uncertainties.set(id, exactness);
    }
    // Equal units are separate objects, so they are grouped by a text such as "25.4 1". In a tie,
    // the pair that was met first wins, as sorting is stable.
    const groups = Map.groupBy(
      this.byContext.values(),
      ({ length, angle }) => `${length} ${angle}`,
    );
    const [most] = [...groups.values()].toSorted((a, b) => b.length - a.length);
    this.usual = most?.[0] ?? { length: 1, angle: 1 };
    this.#contexts = contextsOf(file);
  }

  /**
   * Falls back to the usual units for null, for an unknown representation and for a context that
   * assigns none.
   */
  of(representation: number | null): Units {
    const context = representation === null ? undefined : this.#contexts.get(representation);
    return (context !== undefined && this.byContext.get(context)) || this.usual;
  }

  uncertaintyOf(representation: number | null): number | null {
    const context = representation === null ? undefined : this.#contexts.get(representation);
    return (context !== undefined && this.uncertainties.get(context)) || null;
  }
}

/**
 * The context is the third value of a representation: #5=SHAPE_REPRESENTATION('',(#6),#7) maps 5
 * to 7. Names that go on after REPRESENTATION, such as those of relationships, don't pass.
 */
function contextsOf(file: StepText): ReadonlyMap<number, number> {
  const contexts = new Map<number, number>();
  const enter = (id: number, name: string, [, , context]: readonly Value[]) => {
    if (name.endsWith('REPRESENTATION') && context instanceof Ref) contexts.set(id, context.id);
  };
  for (const [id, [type, values]] of file.entities) enter(id, type, values);
  // Complex instances have no values in entities, so their parts are looked through separately.
  for (const [id, parts] of file.complex)
    for (const [name, values] of parts) enter(id, name, values);
  return contexts;
}

function readUnits(file: StepText, assigned: readonly Value[]): Units {
  let [length, angle] = [1, 1];
  for (const unit of itemsOf(itemAt(assigned, 0))) {
    const parts = unit instanceof Ref ? file.complex.get(unit.id) : undefined;
    if (parts?.has('LENGTH_UNIT')) length = unitValue(file, unit, LENGTHS);
    if (parts?.has('PLANE_ANGLE_UNIT')) angle = unitValue(file, unit, ANGLES);
  }
  return { length, angle };
}

/** Millimetres in a metre with each prefix. */
const LENGTHS: Readonly<Record<string, number>> = {
  '': 1e3,
  EXA: 1e21,
  PETA: 1e18,
  TERA: 1e15,
  GIGA: 1e12,
  MEGA: 1e9,
  KILO: 1e6,
  HECTO: 1e5,
  DECA: 1e4,
  DECI: 100,
  CENTI: 10,
  MILLI: 1,
  MICRO: 1e-3,
  NANO: 1e-6,
  PICO: 1e-9,
  FEMTO: 1e-12,
  ATTO: 1e-15,
};
const ANGLES: Readonly<Record<string, number>> = { '': 1 };

/**
 * Ends the recursion where conversions refer to each other in a circle.
 */
const MAX_CONVERSIONS = 8;

function unitValue(
  file: StepText,
  unit: Value,
  table: Readonly<Record<string, number>>,
  depth = 0,
): number {
  const parts = unit instanceof Ref ? file.complex.get(unit.id) : undefined;
  const si = parts?.get('SI_UNIT');
  if (si) {
    const prefix = si[0] instanceof Enum ? si[0].name.toUpperCase() : '';
    // Angles have no entries for prefixes, so a prefixed one counts as 1.
    return table[prefix] ?? 1;
  }
  const conversion = parts?.get('CONVERSION_BASED_UNIT');
  if (!conversion || depth > MAX_CONVERSIONS) return 1;
  if (conversion.length !== 2) {
    throw new RangeError(`expected 2 values to unpack, got ${conversion.length}`);
  }
  const [name, measure] = conversion;
  try {
    const [, values] = file.get(measure!);
    // An inch of 0.0254 metres gives 0.0254 * 1000 = 25.4.
    return measureOf(itemAt(values, 0)) * unitValue(file, itemAt(values, 1), table, depth + 1);
  } catch {
    // If the measure can't be read, the name decides: "DEGREE" gives π / 180.
    const word = String(name).toUpperCase();
    if (word.startsWith('DEG')) return Math.PI / 180;
    return word.startsWith('INCH') ? 25.4 : 1;
  }
}

/**
 * The size may stand bare or within its type, as in LENGTH_MEASURE(25.4).
 */
const measureOf = (value: Value): number =>
  realOf(value instanceof Typed ? itemAt(value.values, 0) : value);

/** The smallest of the uncertainties that a context declares. */
function readUncertainty(
  file: StepText,
  declared: readonly Value[],
  length: number,
): number | undefined {
  const found = itemsOf(declared[0] ?? []).flatMap((measure) => {
    try {
      const [type, values] = file.get(measure);
      if (type !== 'UNCERTAINTY_MEASURE_WITH_UNIT') return [];
      const unit = values[1] ?? null;
      const isLength = unit instanceof Ref && file.complex.get(unit.id)?.has('LENGTH_UNIT');
      // A measure without a length unit of its own is taken in that of the context. With metres,
      // 1e-5 becomes 0.01.
      const size =
        measureOf(itemAt(values, 0)) * (isLength ? unitValue(file, unit, LENGTHS) : length);
      return size > 0 && Number.isFinite(size) ? [size] : [];
    } catch {
      return []; // the body can be read all the same
    }
  });
  // Math.min of nothing would be Infinity.
  return found.length === 0 ? undefined : Math.min(...found);
}

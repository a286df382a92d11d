import { plainRelationsOf, representationItems, shapeDefinitionsOf } from './representations.ts';
import { integerOf, itemAt, itemsOf, realOf, type StepText, type Value } from './structure.ts';
import { UnitTable } from './units.ts';

/** Turns and shifts, in millimetres: 16 numbers row by row. */
type Matrix = readonly number[];

/** Two directions that are closer, in radians, or not told at all, don't say how something is turned. */
const SAME_DIRECTION = 1e-6;

const HOME: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** Tells where the components of assemblies stand. */
export class ComponentPlaces {
  readonly #file: StepText;
  readonly #units: UnitTable;
  readonly #items: ReadonlyMap<number, readonly number[]>;
  readonly #representations: ReadonlyMap<number, number>;
  readonly #related: ReadonlySet<string>;
  /** What places each occurrence: a relationship of two representations. */
  readonly #relationships = new Map<number, number>();
  readonly #known = new Map<number, Matrix | undefined>();

  constructor(file: StepText) {
    this.#file = file;
    this.#units = new UnitTable(file);
    this.#items = representationItems(file);
    this.#representations = new Map(shapeDefinitionsOf(file));
    this.#related = new Set(plainRelationsOf(file).flatMap(([a, b]) => [`${a} ${b}`, `${b} ${a}`]));
    for (const id of file.ofType('CONTEXT_DEPENDENT_SHAPE_REPRESENTATION')) {
      const [, [relationship, shape = null]] = file.get(id);
      const [, [, , occurrence]] = file.get(shape);
      this.#relationships.set(integerOf(occurrence), integerOf(relationship));
    }
  }

  /**
   * Where the end of a path of occurrences lies, from the outermost assembly on. Nothing if the file doesn't say it
   * plainly, or mirrors or scales it.
   */
  at(path: readonly number[]): Matrix | undefined {
    let place: Matrix | undefined = HOME;
    for (const occurrence of path) {
      const own = this.#known.getOrInsertComputed(occurrence, () => this.#read(occurrence));
      place = place && own && productOf(place, own);
    }
    return place;
  }

  #read(occurrence: number): Matrix | undefined {
    const parts = this.#file.complex.get(this.#relationships.get(occurrence) ?? NaN);
    const relation = parts?.get('REPRESENTATION_RELATIONSHIP');
    const [transformation] = parts?.get('REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION') ?? [];
    if (!relation || !transformation) return undefined;
    const [type, [, , first = null, second = null]] = this.#file.get(transformation);
    if (type !== 'ITEM_DEFINED_TRANSFORMATION') return undefined;
    const [one, other] = [integerOf(relation[2]), integerOf(relation[3])];
    // The first one is the component, as the standard has it, unless the assembly's structure says otherwise.
    const component = this.#representations.get(integerOf(this.#file.get(occurrence)[1][4]));
    const isOther = component === other || this.#related.has(`${component} ${other}`);
    const [child, parent] = isOther ? [other, one] : [one, other];
    const isStandard = this.#has(parent, second) && this.#has(child, first);
    const isTurned = !isStandard && (this.#has(parent, first) || this.#has(child, second));
    const target = this.#frameOf(isTurned ? first : second, parent);
    const source = this.#frameOf(isTurned ? second : first, child);
    // OpenCascade's order, which matters where the component's own frame is turned: all readers have to agree.
    return target && source && productOf(inverseOf(source), target);
  }

  #has(representation: number, item: Value): boolean {
    return this.#items.get(representation)?.includes(integerOf(item)) ?? false;
  }

  #frameOf(id: Value, representation: number): Matrix | undefined {
    const [type, [, point = null, axis = null, reference = null]] = this.#file.get(id);
    if (type !== 'AXIS2_PLACEMENT_3D' || (axis && !reference)) return undefined;
    const { length } = this.#units.of(representation);
    const [x, y, z] = this.#tripleOf(point);
    const up = axis ? normalized(this.#tripleOf(axis)) : ([0, 0, 1] as const);
    const beside = cross(up, reference ? normalized(this.#tripleOf(reference)) : [1, 0, 0]);
    if (!(Math.hypot(...beside) > SAME_DIRECTION)) return undefined;
    const back = normalized(beside);
    const right = cross(back, up);
    const origin = [x * length, y * length, z * length];
    const rows = [0, 1, 2].flatMap((row) => [right, back, up, origin].map((one) => one[row]!));
    return [...rows, 0, 0, 0, 1];
  }

  #tripleOf(id: Value): Triple {
    const [x = 0, y = 0, z = 0] = itemsOf(itemAt(this.#file.get(id)[1], 1)).map(realOf);
    return [x, y, z];
  }
}

type Triple = readonly [x: number, y: number, z: number];

const cross = ([a, b, c]: Triple, [x, y, z]: Triple): Triple => [
  b * z - c * y,
  c * x - a * z,
  a * y - b * x,
];

function normalized([x, y, z]: Triple): Triple {
  const length = Math.hypot(x, y, z);
  return [x / length, y / length, z / length];
}

function productOf(second: Matrix, first: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, at) => {
    const [row, column] = [at - (at % 4), at % 4];
    return [0, 1, 2, 3].reduce((sum, k) => sum + second[row + k]! * first[column + k * 4]!, 0);
  });
}

/** Of a matrix that turns and shifts. */
function inverseOf([
  a = 0,
  b = 0,
  c = 0,
  x = 0,
  d = 0,
  e = 0,
  f = 0,
  y = 0,
  g = 0,
  h = 0,
  i = 0,
  z = 0,
]: Matrix): Matrix {
  const shift = [a * x + d * y + g * z, b * x + e * y + h * z, c * x + f * y + i * z];
  return [a, d, g, -shift[0]!, b, e, h, -shift[1]!, c, f, i, -shift[2]!, 0, 0, 0, 1];
}

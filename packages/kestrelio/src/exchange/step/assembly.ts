/*
 * Works out where each representation of a STEP file stands in the whole file, and which product
 * name it carries. Representations joined by plain relations are merged into groups first, and
 * placings and placements are kept by group. Relationships with a transformation and mapped items
 * then become links from a parent group to a child group, each with a matrix. A walk down from the
 * groups that no other one contains multiplies these matrices into one placement per copy. All
 * this happens during construction; the public methods only look up the result.
 */
import { type Matrix, productOf } from '../../values/matrices.ts';
import { Location } from '../../values/location.ts';
import { _vec } from '../../values/vector.ts';
import type { _Interp } from './interpreter.ts';
import {
  type StepText,
  type Value,
  itemAt,
  integerOf,
  realOf,
  representationItems,
  namesOfRepresentations,
  shapeDefinitionsOf,
  plainRelationsOf,
} from '@zorlen/opencascade/step-text';

/**
 * Row by row, as matrixOf lays it out, so a translation sits at indexes 3, 7 and 11.
 */
const IDENTITY: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

const AT_HOME: Placement = { matrix: IDENTITY, occurrences: [] };

/** Files of a few lines can ask for more copies than any memory holds. */
const MAX_PLACEMENTS = 100_000;

/**
 * One link down from a parent, which is the key in #placings. The child is already the number of
 * its group, and the matrix takes it into its direct parent, not into the whole file.
 */
interface Placing {
  readonly child: number;
  readonly matrix: Matrix;
  /** The component of an assembly that is placed so. */
  readonly occurrence: number | undefined;
}

export interface Placement {
  readonly matrix: Matrix;
  /** The components that hold the item, from the outermost assembly on. */
  readonly occurrences: readonly number[];
}

/** Which product each representation shows, and where each stands in the whole file. */
export class Assembly {
  readonly productNames: ReadonlyMap<number, string>;
  readonly #interp: _Interp;
  readonly #items: ReadonlyMap<number, readonly number[]>;
  /** Representations that show the same, by one of them. */
  readonly #groups = new Map<number, number>();
  readonly #placings = new Map<number, Placing[]>();
  readonly #placements = new Map<number, Placement[]>();
  readonly #owners = new Map<number, number>();

  constructor(interp: _Interp) {
    const { file } = interp;
    this.#interp = interp;
    this.#items = representationItems(file);
    for (const [representation, items] of this.#items) {
      // The first representation that lists an item stays its owner; later ones don't replace it.
      for (const item of items) this.#owners.getOrInsertComputed(item, () => representation);
    }
    const relations = plainRelationsOf(file);
    // Joins the two groups by pointing one's last member at the other's. This must be finished
    // before any placing is recorded, because placings are keyed by the group number of that
    // moment and a later merge would leave them under a stale key.
    for (const [a, b] of relations) this.#groups.set(this.#groupOf(a), this.#groupOf(b));
    this.productNames = spread(namesOfRepresentations(file), relations);
    this.#findPlacings(file);
    this.#placeAll();
  }

  /** The representation that lists an item. */
  ownerOf(item: number): number | null {
    return this.#owners.get(item) ?? null;
  }

  /** Each representation with the items that no other one listed before. */
  itemsByRepresentation(): (readonly [representation: number, items: readonly number[]])[] {
    // If #10 lists items 1 and 2 and #20 lists 2 and 3, this gives 1 and 2 for #10 but only 3 for
    // #20, so a shared item is met once.
    return Array.from(this.#items, ([owner, items]) => [
      owner,
      items.filter((item) => this.ownerOf(item) === owner),
    ]);
  }

  /** Where an item stands: once for each copy of what holds it. */
  placementsOf(item: number): readonly Placement[] {
    const owner = this.ownerOf(item);
    // What no assembly places, or what stands only in a cycle without a root, has no entry and
    // counts as standing once at the origin.
    return (owner !== null && this.#placements.get(this.#groupOf(owner))) || [AT_HOME];
  }

  #groupOf(representation: number): number {
    let group = representation;
    // Follows the links to the end of the chain. The second condition stops at a group that points
    // to itself, which happens when a relation joins two that were already together.
    for (let next = this.#groups.get(group); next !== undefined && next !== group;) {
      group = next;
      next = this.#groups.get(group);
    }
    return group;
  }

  #place(parent: number, child: number, matrix: Matrix | null, occurrence?: number): void {
    if (!matrix || this.#groupOf(parent) === this.#groupOf(child)) return;
    const placing = { child: this.#groupOf(child), matrix, occurrence };
    this.#placings.getOrInsertComputed(this.#groupOf(parent), () => []).push(placing);
  }

  #findPlacings(file: StepText): void {
    const components = componentsOf(file);
    for (const [id, parts] of file.complex) {
      const relation = parts.get('REPRESENTATION_RELATIONSHIP');
      const transformation = parts.get('REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION')?.[0];
      if (!relation || !transformation) continue;
      const pair = [integerOf(itemAt(relation, 2)), integerOf(itemAt(relation, 3))] as const;
      // The first representation is the component, as the standard has it, unless the assembly's structure says otherwise.
      const [occurrence, component] = components.get(id) ?? [];
      // Decided by group rather than by number, since the component may be known by another
      // representation of the same thing.
      const isTurned =
        component !== undefined && this.#groupOf(component) === this.#groupOf(pair[1]);
      const [child, parent] = isTurned ? [pair[1], pair[0]] : pair;
      const matrix = this.#itemTransform(transformation, child, parent);
      this.#place(parent, child, matrix, occurrence);
    }
    for (const id of file.ofType('MAPPED_ITEM')) {
      const parent = this.ownerOf(id);
      if (parent === null) continue;
      const [, values] = file.get(id);
      const [, [origin, mapped]] = file.get(itemAt(values, 1));
      const child = integerOf(mapped);
      // A mapped item has no component of its own, so no occurrence is passed and the path of its
      // copies doesn't grow here.
      this.#place(parent, child, this.#between(itemAt(values, 2), parent, origin!, child));
    }
  }

  /** Where the child stands in its parent; null where the file doesn't say so soundly. */
  #itemTransform(transformation: Value, child: number, parent: number): Matrix | null {
    const { file } = this.#interp;
    const id = integerOf(transformation);
    const operator = file.complex.get(id)?.has('CARTESIAN_TRANSFORMATION_OPERATOR_3D');
    const [type, values] = file.get(transformation);
    if (operator || type === 'CARTESIAN_TRANSFORMATION_OPERATOR_3D') {
      return this.#inUnits(parent, () => placementMatrix(this.#interp, transformation));
    }
    if (type !== 'ITEM_DEFINED_TRANSFORMATION') return null;
    const [first, second] = [itemAt(values, 2), itemAt(values, 3)];
    const holds = (representation: number, item: Value) =>
      this.#items.get(representation)?.includes(integerOf(item)) ?? false;
    // The usual order has the child's placement first and the parent's second. It is swapped only
    // if the usual order fails and at least one item is found on the opposite side; with no
    // evidence either way the usual order stays.
    const isStandard = holds(parent, second) && holds(child, first);
    const isTurned = !isStandard && (holds(parent, first) || holds(child, second));
    const [ofParent, ofChild] = isTurned ? [first, second] : [second, first];
    return this.#between(ofParent, parent, ofChild, child);
  }

  #between(ofParent: Value, parent: number, ofChild: Value, child: number): Matrix | null {
    const target = this.#inUnits(parent, () => placementMatrix(this.#interp, ofParent));
    const origin = this.#inUnits(child, () => placementMatrix(this.#interp, ofChild));
    // Undoes the child's own placement, then applies the parent's. With only shifts, an origin at
    // x = 2 and a target at x = 10 move the child by 8.
    return target && origin && productOf(target, new Location(origin).inverse()._m);
  }

  /**
   * Lengths must be read in the units of the representation that holds them, and parent and child
   * may differ. The units are reset even when reading fails, and a failure becomes null, which
   * #place then ignores.
   */
  #inUnits(representation: number, read: () => Matrix): Matrix | null {
    this.#interp.useUnits(representation);
    try {
      return read();
    } catch {
      return null;
    } finally {
      this.#interp.useUnits(null);
    }
  }

  #placeAll(): void {
    const children = new Set([...this.#placings.values()].flat().map(({ child }) => child));
    // Only groups that contain something and are contained in nothing start a walk.
    const roots = [...this.#placings.keys()].filter((group) => !children.has(group));
    let count = 0;
    const visit = (group: number, placement: Placement, above: readonly number[]) => {
      // Checks just the path from the root, so the same group may still appear under several
      // parents, or twice under one.
      if (above.includes(group)) return; // a product can't be a part of itself
      count += 1;
      // Counts visits over all roots, the roots included, since nested repeats multiply: ten
      // copies of a part that holds ten others already make a hundred.
      if (count > MAX_PLACEMENTS) {
        throw new RangeError(`the assembly has more than ${MAX_PLACEMENTS} components`);
      }
      this.#placements.getOrInsertComputed(group, () => []).push(placement);
      const path = [...above, group];
      for (const { child, matrix, occurrence } of this.#placings.get(group) ?? []) {
        const occurrences =
          occurrence === undefined ? placement.occurrences : [...placement.occurrences, occurrence];
        visit(child, { matrix: productOf(placement.matrix, matrix), occurrences }, path);
      }
    };
    for (const root of roots) visit(root, AT_HOME, []);
  }
}

/** The matrix of an axis placement, or of an operator, which may also mirror and scale. */
export function placementMatrix(interp: _Interp, ref: Value): Matrix {
  const { file } = interp;
  const [type, values] = file.get(ref);
  const parts = file.complex.get(integerOf(ref));
  const operator =
    parts?.get('CARTESIAN_TRANSFORMATION_OPERATOR_3D') !== undefined ||
    type === 'CARTESIAN_TRANSFORMATION_OPERATOR_3D';
  if (!operator) {
    const [origin, z, x] = interp.axis2(ref);
    return matrixOf([x, _vec(z).cross(x).toArray(), z], origin);
  }
  // name, axis 1, axis 2, origin, scale, axis 3
  const basic = parts?.get('CARTESIAN_TRANSFORMATION_OPERATOR');
  // In the combined form the name may be left out of the part, so the four values are taken from
  // the end; in the simple form they follow the name.
  const [axis1, axis2, origin, scale] = basic ? basic.slice(-4) : values.slice(1, 5);
  const axis3 = basic ? parts!.get('CARTESIAN_TRANSFORMATION_OPERATOR_3D')![0] : values[5];
  const direction = (axis: Value | undefined, usual: readonly number[]) =>
    (axis ? interp.direction(axis) : _vec(usual)).normalized();
  const z = direction(axis3, [0, 0, 1]);
  const wanted = direction(axis1, [1, 0, 0]);
  // Takes out the share of the first axis that lies along z, so that x is at a right angle to z
  // even if the file's axes aren't quite.
  const x = wanted.sub(z.mul(wanted.dot(z))).normalized();
  const upright = z.cross(x);
  // The second axis only decides the side. With x = (1, 0, 0) and z = (0, 0, 1), upright is (0, 1,
  // 0); a second axis of (0, -1, 0) flips it, which makes the matrix a mirroring one.
  const y = axis2 && interp.direction(axis2).dot(upright) < 0 ? upright.neg() : upright;
  const factor = scale ? realOf(scale) : 1;
  const columns = [x, y, z].map((axis) => axis.mul(factor).toArray());
  return matrixOf(columns, interp.point(origin!));
}

function matrixOf(columns: readonly (readonly number[])[], origin: readonly number[]): Matrix {
  const rows = [0, 1, 2].flatMap((row) => [...columns, origin].map((column) => column[row]!));
  return [...rows, 0, 0, 0, 1];
}

/** Components with their representations, by the relationships between representations that place them. */
function componentsOf(
  file: StepText,
): ReadonlyMap<number, readonly [occurrence: number, representation: number | undefined]> {
  const representations = new Map(shapeDefinitionsOf(file));
  const found = new Map<number, readonly [number, number | undefined]>();
  for (const id of file.ofType('CONTEXT_DEPENDENT_SHAPE_REPRESENTATION')) {
    // An entry that can't be read is skipped alone; its placing then falls back on the usual order
    // of the pair.
    try {
      const [, [relationship, shape]] = file.get(id);
      const [, [, , occurrence]] = file.get(shape!);
      const [, values] = file.get(occurrence!);
      const component = representations.get(integerOf(itemAt(values, 4)));
      found.set(integerOf(relationship), [integerOf(occurrence), component]);
    } catch {
      continue;
    }
  }
  return found;
}

const SPREADING_ROUNDS = 4;

/**
 * Fills the given map in place and never replaces a name. Against the order of the list a name
 * moves one link per round: with 3-4, 2-3, 1-2 and a name on 1, the rounds reach 2, then 3, then
 * 4.
 */
function spread(
  names: Map<number, string>,
  relations: readonly (readonly [number, number])[],
): ReadonlyMap<number, string> {
  for (let round = 0; round < SPREADING_ROUNDS; round += 1) {
    for (const [a, b] of relations) {
      const name = names.get(a) ?? names.get(b);
      if (name === undefined) continue;
      names.getOrInsertComputed(a, () => name);
      names.getOrInsertComputed(b, () => name);
    }
  }
  return names;
}

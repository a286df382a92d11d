import { type Matrix, productOf } from '../../values/matrices.ts';
import { Location } from '../../values/location.ts';
import { _vec } from '../../values/vector.ts';
import type { _Interp } from './interpreter.ts';
import {
  type StepText,
  Ref,
  type Value,
  itemAt,
  integerOf,
  realOf,
} from '@zorlen/opencascade/step-text';

const IDENTITY: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** Files of a few lines can ask for more copies than any memory holds. */
const MAX_PLACEMENTS = 100_000;

interface Placing {
  readonly child: number;
  readonly matrix: Matrix;
}

/** Which product each representation shows, and where each stands in the whole file. */
export class Assembly {
  readonly productNames: ReadonlyMap<number, string>;
  readonly #interp: _Interp;
  readonly #items: ReadonlyMap<number, readonly number[]>;
  /** Representations that show the same, by one of them. */
  readonly #groups = new Map<number, number>();
  readonly #placings = new Map<number, Placing[]>();
  readonly #placements = new Map<number, Matrix[]>();
  readonly #owners = new Map<number, number>();

  constructor(interp: _Interp) {
    const { file } = interp;
    this.#interp = interp;
    this.#items = _repItems(file);
    for (const [representation, items] of this.#items) {
      for (const item of items) this.#owners.getOrInsertComputed(item, () => representation);
    }
    const relations = plainRelations(file);
    for (const [a, b] of relations) this.#groups.set(this.#groupOf(a), this.#groupOf(b));
    this.productNames = spread(_representationProductNames(file), relations);
    this.#findPlacings(file);
    this.#placeAll();
  }

  /** The representation that lists an item. */
  ownerOf(item: number): number | null {
    return this.#owners.get(item) ?? null;
  }

  /** Each representation with the items that no other one listed before. */
  itemsByRepresentation(): (readonly [representation: number, items: readonly number[]])[] {
    return Array.from(this.#items, ([owner, items]) => [
      owner,
      items.filter((item) => this.ownerOf(item) === owner),
    ]);
  }

  /** Where an item stands: once for each copy of what holds it. */
  placementsOf(item: number): readonly Matrix[] {
    const owner = this.ownerOf(item);
    return (owner !== null && this.#placements.get(this.#groupOf(owner))) || [IDENTITY];
  }

  #groupOf(representation: number): number {
    let group = representation;
    for (let next = this.#groups.get(group); next !== undefined && next !== group;) {
      group = next;
      next = this.#groups.get(group);
    }
    return group;
  }

  #place(parent: number, child: number, matrix: Matrix | null): void {
    if (!matrix || this.#groupOf(parent) === this.#groupOf(child)) return;
    const placing = { child: this.#groupOf(child), matrix };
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
      const component = components.get(id);
      const isTurned =
        component !== undefined && this.#groupOf(component) === this.#groupOf(pair[1]);
      const [child, parent] = isTurned ? [pair[1], pair[0]] : pair;
      this.#place(parent, child, this.#itemTransform(transformation, child, parent));
    }
    for (const id of file.ofType('MAPPED_ITEM')) {
      const parent = this.ownerOf(id);
      if (parent === null) continue;
      const [, values] = file.get(id);
      const [, [origin, mapped]] = file.get(itemAt(values, 1));
      const child = integerOf(mapped);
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
    const isStandard = holds(parent, second) && holds(child, first);
    const isTurned = !isStandard && (holds(parent, first) || holds(child, second));
    const [ofParent, ofChild] = isTurned ? [first, second] : [second, first];
    return this.#between(ofParent, parent, ofChild, child);
  }

  #between(ofParent: Value, parent: number, ofChild: Value, child: number): Matrix | null {
    const target = this.#inUnits(parent, () => placementMatrix(this.#interp, ofParent));
    const origin = this.#inUnits(child, () => placementMatrix(this.#interp, ofChild));
    return target && origin && productOf(target, new Location(origin).inverse()._m);
  }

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
    const roots = [...this.#placings.keys()].filter((group) => !children.has(group));
    let count = 0;
    const visit = (group: number, matrix: Matrix, above: readonly number[]) => {
      if (above.includes(group)) return; // a product can't be a part of itself
      count += 1;
      if (count > MAX_PLACEMENTS) {
        throw new RangeError(`the assembly has more than ${MAX_PLACEMENTS} components`);
      }
      this.#placements.getOrInsertComputed(group, () => []).push(matrix);
      const path = [...above, group];
      for (const placing of this.#placings.get(group) ?? []) {
        visit(placing.child, productOf(matrix, placing.matrix), path);
      }
    };
    for (const root of roots) visit(root, IDENTITY, []);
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
  const [axis1, axis2, origin, scale] = basic ? basic.slice(-4) : values.slice(1, 5);
  const axis3 = basic ? parts!.get('CARTESIAN_TRANSFORMATION_OPERATOR_3D')![0] : values[5];
  const direction = (axis: Value | undefined, usual: readonly number[]) =>
    (axis ? interp.direction(axis) : _vec(usual)).normalized();
  const z = direction(axis3, [0, 0, 1]);
  const wanted = direction(axis1, [1, 0, 0]);
  const x = wanted.sub(z.mul(wanted.dot(z))).normalized();
  const upright = z.cross(x);
  const y = axis2 && interp.direction(axis2).dot(upright) < 0 ? upright.neg() : upright;
  const factor = scale ? realOf(scale) : 1;
  const columns = [x, y, z].map((axis) => axis.mul(factor).toArray());
  return matrixOf(columns, interp.point(origin!));
}

function matrixOf(columns: readonly (readonly number[])[], origin: readonly number[]): Matrix {
  const rows = [0, 1, 2].flatMap((row) => [...columns, origin].map((column) => column[row]!));
  return [...rows, 0, 0, 0, 1];
}

/** The items of each representation. */
export function _repItems(file: StepText): ReadonlyMap<number, readonly number[]> {
  const found = new Map<number, readonly number[]>();
  const enter = (id: number, name: string, items: Value | undefined) => {
    if (!name.endsWith('REPRESENTATION') || !Array.isArray(items)) return;
    const refs = (items as readonly Value[]).flatMap((item) =>
      item instanceof Ref ? item.id : [],
    );
    found.set(id, refs);
  };
  for (const [id, [type, values]] of file.entities) enter(id, type, values[1]);
  for (const [id, parts] of file.complex) {
    for (const [name, values] of parts) enter(id, name, values[1]);
  }
  return found;
}

/** The names of products by the representations that show them. */
export function _representationProductNames(file: StepText): Map<number, string> {
  const names = new Map<number, string>();
  for (const [definition, representation] of definitionsOf(file)) {
    try {
      const [, [, , formation]] = file.get(definition);
      const [, [, , product]] = file.get(formation!);
      const [, values] = file.get(product!);
      const name = [values[1], values[0]].find((text) => typeof text === 'string' && text.trim());
      if (typeof name === 'string') names.set(representation, name);
    } catch {
      continue; // the part can be read without its name
    }
  }
  return names;
}

/** Product definitions, each with the representation of its shape. */
function definitionsOf(file: StepText): (readonly [definition: number, representation: number])[] {
  return file.ofType('SHAPE_DEFINITION_REPRESENTATION').flatMap((id) => {
    try {
      const [, [shape, representation]] = file.get(id);
      const [, [, , definition]] = file.get(shape!);
      const type = file.typeOf(definition!);
      if (!type.includes('PRODUCT_DEFINITION') || type.includes('SHAPE')) return [];
      return [[integerOf(definition), integerOf(representation)] as const];
    } catch {
      return [];
    }
  });
}

/** The component's representation, for relationships between representations that place one. */
function componentsOf(file: StepText): ReadonlyMap<number, number> {
  const representations = new Map(definitionsOf(file));
  const found = new Map<number, number>();
  for (const id of file.ofType('CONTEXT_DEPENDENT_SHAPE_REPRESENTATION')) {
    try {
      const [, [relationship, shape]] = file.get(id);
      const [, [, , occurrence]] = file.get(shape!);
      const [, values] = file.get(occurrence!);
      const component = representations.get(integerOf(itemAt(values, 4)));
      if (component !== undefined) found.set(integerOf(relationship), component);
    } catch {
      continue;
    }
  }
  return found;
}

/** Representations that show the same thing at the same place. */
function plainRelations(file: StepText): (readonly [number, number])[] {
  const types = ['SHAPE_REPRESENTATION_RELATIONSHIP', 'REPRESENTATION_RELATIONSHIP'];
  return file.ofType(...types).flatMap((id) => {
    const [, , a, b] = file.get(id)[1];
    return a instanceof Ref && b instanceof Ref ? [[a.id, b.id] as const] : [];
  });
}

const SPREADING_ROUNDS = 4;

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

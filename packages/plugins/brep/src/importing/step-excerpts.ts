import {
  integerOf,
  itemsOf,
  realOf,
  Ref,
  representationItems,
  UnitTable,
  withoutComments,
  type StepText,
  type Value,
} from '@zorlen/opencascade/step-text';

/** Millimetres from a part's own origin. */
export interface Box {
  readonly min: readonly number[];
  readonly max: readonly number[];
}

interface Circle {
  readonly center: readonly number[];
  readonly radius: number;
  /** How far it goes from its centre along each axis. */
  readonly reach: readonly number[];
}

/** Takes single bodies out of a file. */
export class StepExcerpts {
  readonly #file: StepText;
  readonly #text: string;
  readonly #units: UnitTable;
  readonly #representations = new Map<number, number>();

  constructor(file: StepText, text: string) {
    this.#file = file;
    this.#text = withoutComments(text);
    this.#units = new UnitTable(file);
    for (const [representation, items] of representationItems(file)) {
      for (const item of items) this.#representations.set(item, representation);
    }
  }

  /** A file with each of the bodies as a product of its own, whose name is the body's number. */
  write(bodies: readonly number[]): Uint8Array {
    const start = this.#text.indexOf('DATA;') + 'DATA;'.length;
    const found = this.#text.slice(start).matchAll(/#(\d+)\s*=[^';]*(?:'[^']*'[^';]*)*;/g);
    const needed = new Set<number>();
    const products: string[] = [];
    let last = this.#file.entities.keys().reduce((most, id) => Math.max(most, id), 0);
    const add = (entity: string) => {
      last += 1;
      products.push(`#${last}=${entity};`);
      return last;
    };
    for (const body of bodies) {
      const [, [, , context]] = this.#file.get(this.#representations.get(body) ?? null);
      this.#collect(body, needed);
      this.#collect(integerOf(context), needed);
      const product = add(`PRODUCT('${body}','${body}','',())`);
      const formation = add(`PRODUCT_DEFINITION_FORMATION('','',#${product})`);
      const definition = add(`PRODUCT_DEFINITION('','',#${formation},$)`);
      const shape = add(`PRODUCT_DEFINITION_SHAPE('','',#${definition})`);
      const items = add(`SHAPE_REPRESENTATION('',(#${body}),#${integerOf(context)})`);
      add(`SHAPE_DEFINITION_REPRESENTATION(#${shape},#${items})`);
    }
    const kept = found.filter(([, id]) => needed.has(Number(id))).map(([statement]) => statement);
    const lines = [this.#text.slice(0, start), ...kept, ...products, 'ENDSEC;END-ISO-10303-21;'];
    return new TextEncoder().encode(lines.join('\n'));
  }

  /** Adds an instance, and those that it names, to the known ones. */
  #collect(first: number, known: Set<number>): void {
    const open: Value[] = [new Ref(first)];
    for (let next = open.pop(); next !== undefined; next = open.pop()) {
      if (Array.isArray(next)) open.push(...(next as readonly Value[]));
      if (!(next instanceof Ref) || known.has(next.id)) continue;
      known.add(next.id);
      open.push(...(this.#file.entities.get(next.id)?.[1] ?? []));
      for (const values of this.#file.complex.get(next.id)?.values() ?? []) open.push(...values);
    }
  }

  /** The box around a body's corners, and circles of which it has a quarter at least: the rest hardly bulges out of it. */
  boxOf(body: number): Box {
    const below = new Set<number>();
    this.#collect(body, below);
    const { length } = this.#units.of(this.#representations.get(body) ?? null);
    const min = [Infinity, Infinity, Infinity];
    const max = [-Infinity, -Infinity, -Infinity];
    const include = (point: readonly number[], reach: readonly number[] = [0, 0, 0]) => {
      for (const axis of [0, 1, 2]) {
        min[axis] = Math.min(min[axis]!, (point[axis]! - reach[axis]!) * length);
        max[axis] = Math.max(max[axis]!, (point[axis]! + reach[axis]!) * length);
      }
    };
    for (const id of below) {
      const [type, [, start = null, end, curve = null] = []] = this.#file.entities.get(id) ?? [];
      if (type === 'VERTEX_POINT') include(this.#numbersOf(start));
      if (type === 'POLY_LOOP')
        for (const corner of itemsOf(start)) include(this.#numbersOf(corner));
      const circle = type === 'EDGE_CURVE' && this.#circleOf(curve);
      if (!circle) continue;
      const [from, to] = [start, end!].map((corner) =>
        this.#numbersOf(this.#file.get(corner)[1][1]!),
      );
      const chord = Math.hypot(...from!.map((value, axis) => value - to![axis]!));
      if (chord === 0 || chord > 1.4 * circle.radius) include(circle.center, circle.reach);
    }
    return { min, max };
  }

  #circleOf(curve: Value): Circle | undefined {
    const [type, [, basis = null, size]] = this.#file.get(curve);
    if (type === 'SURFACE_CURVE' || type === 'SEAM_CURVE') return this.#circleOf(basis);
    if (type !== 'CIRCLE') return undefined;
    const [, [, center = null, axis = null]] = this.#file.get(basis);
    const normal = axis === null ? [0, 0, 1] : this.#numbersOf(axis);
    const length = Math.hypot(...normal);
    const radius = realOf(size);
    const reach = normal.map((part) => radius * Math.sqrt(1 - (part / length) ** 2));
    return { center: this.#numbersOf(center), radius, reach };
  }

  /** Of a point or a direction. */
  #numbersOf(point: Value): number[] {
    return itemsOf(this.#file.get(point)[1][1]!).map(realOf);
  }
}

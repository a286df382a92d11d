import { StepColors, type StepColor } from './presentation.ts';
import { plainRelationsOf, representationItems, shapeDefinitionsOf } from './representations.ts';
import { integerOf, itemAt, itemsOf, realOf, Ref, type StepText, type Value } from './structure.ts';
import { UnitTable } from './units.ts';

/** What the text of a file tells of a solid, or of an open shell, at one of its places in an assembly. */
export interface BodyLook {
  /** The number of the solid's instance or the open shell's, which all copies have in common. */
  readonly item: number;
  readonly isSolid: boolean;
  /** In the order in which OpenCascade reads them. */
  readonly faces: readonly FaceLook[];
  /** The parts that it belongs to, the nearest first. The last one is the whole file, or one of its models. */
  readonly parts: readonly PartLook[];
}

export interface FaceLook {
  /** The number of its instance. */
  readonly item: number;
  readonly name: string;
  readonly color: StepColor | undefined;
  readonly opacity: number;
}

export interface PartLook {
  /** The occurrence in each assembly that leads to it: copies of one product have several paths. */
  readonly path: readonly number[];
  /** What the assembly around it calls it. */
  readonly occurrenceName: string;
  /** What its product is called, by name and by number. */
  readonly productNames: readonly string[];
  readonly frames: readonly FrameLook[];
}

/** A coordinate system that has a name. */
export interface FrameLook {
  readonly name: string;
  /** Millimetres from where the part has its own origin. */
  readonly origin: readonly [x: number, y: number, z: number];
}

interface Place extends Pick<BodyLook, 'parts'> {
  /** The products and representations that it lies in: a broken file may have some that hold themselves. */
  readonly within: readonly number[];
}

/** Files of a few lines can ask for more copies than any memory holds. */
const MAX_PLACES = 100_000;

/**
 * The bodies of a file in the order in which OpenCascade reads them, without building any. In an assembly, components
 * come before what it has of its own.
 */
export function readBodyLooks(file: StepText): BodyLook[] {
  return new BodyFinder(file).find();
}

class BodyFinder {
  readonly #file: StepText;
  readonly #colors: StepColors;
  readonly #units: UnitTable;
  readonly #items: ReadonlyMap<number, readonly number[]>;
  readonly #representations = new Map<number, number[]>();
  readonly #isOfProduct = new Set<number>();
  readonly #related = new Map<number, Set<number>>();
  readonly #components = new Map<number, (readonly [occurrence: number, definition: number])[]>();
  readonly #products = new Map<number, Pick<PartLook, 'productNames' | 'frames'>>();
  readonly #found: BodyLook[] = [];
  #places = 0;

  constructor(file: StepText) {
    this.#file = file;
    this.#colors = new StepColors(file);
    this.#units = new UnitTable(file);
    this.#items = representationItems(file);
    for (const [definition, representation] of shapeDefinitionsOf(file)) {
      this.#representations.getOrInsertComputed(definition, () => []).push(representation);
      this.#isOfProduct.add(representation);
    }
    for (const [a, b] of plainRelationsOf(file)) {
      this.#related.getOrInsertComputed(a, () => new Set()).add(b);
      this.#related.getOrInsertComputed(b, () => new Set()).add(a);
    }
    for (const id of file.ofType('NEXT_ASSEMBLY_USAGE_OCCURRENCE')) {
      const [, values] = file.get(id);
      const [assembly, component] = [integerOf(values[3]), integerOf(values[4])];
      this.#components.getOrInsertComputed(assembly, () => []).push([id, component]);
    }
  }

  find(): BodyLook[] {
    const components = new Set([...this.#components.values()].flat().map(([, one]) => one));
    const definitions = new Set([...this.#representations.keys(), ...this.#components.keys()]);
    for (const id of this.#file.entities.keys()) {
      if (!definitions.has(id) || components.has(id)) continue;
      this.#addProduct(id, { parts: [], within: [] });
    }
    return this.#found;
  }

  #addProduct(definition: number, above: Place, occurrence?: number): void {
    if (above.within.includes(definition)) return;
    this.#countPlace();
    const known = this.#products.getOrInsertComputed(definition, () => this.#describe(definition));
    const path = above.parts[0]?.path ?? [];
    const part = {
      ...known,
      path: occurrence === undefined ? path : [...path, occurrence],
      occurrenceName: occurrence === undefined ? '' : this.#textOf(occurrence, 1),
    };
    const place = {
      ...above,
      parts: [part, ...above.parts],
      within: [...above.within, definition],
    };
    for (const [id, component] of this.#components.get(definition) ?? []) {
      this.#addProduct(component, place, id);
    }
    for (const representation of this.#representations.get(definition) ?? []) {
      this.#addItems(representation, place);
    }
  }

  #countPlace(): void {
    this.#places += 1;
    if (this.#places > MAX_PLACES) {
      throw new RangeError(`the assembly has more than ${MAX_PLACES} components`);
    }
  }

  #describe(definition: number): Pick<PartLook, 'productNames' | 'frames'> {
    const own = this.#representations.get(definition) ?? [];
    const related = own.flatMap((one) => [...(this.#related.get(one) ?? [])]);
    const others = related.filter((one) => !this.#isOfProduct.has(one));
    const frames = [...own, ...others].flatMap((one) => this.#framesOf(one));
    try {
      const [, [, , formation]] = this.#file.get(new Ref(definition));
      const [, [, , product]] = this.#file.get(formation!);
      const id = integerOf(product);
      return { productNames: [this.#textOf(id, 1), this.#textOf(id, 0)], frames };
    } catch {
      return { productNames: [], frames }; // the part can be read without its name
    }
  }

  #framesOf(representation: number): FrameLook[] {
    const { length } = this.#units.of(representation);
    return (this.#items.get(representation) ?? []).flatMap((item) => {
      const [type, values] = this.#file.entities.get(item) ?? [];
      const name = type === 'AXIS2_PLACEMENT_3D' ? this.#textOf(item, 0) : '';
      if (name.trim() === '') return []; // it only places other items
      const [, [, coordinates]] = this.#file.get(itemAt(values, 1));
      const [x = 0, y = 0, z = 0] = itemsOf(coordinates!).map((value) => realOf(value) * length);
      return [{ name, origin: [x, y, z] as const }];
    });
  }

  #textOf(id: number, at: number): string {
    const text = this.#file.entities.get(id)?.[1][at];
    return typeof text === 'string' ? text : '';
  }

  #addItems(representation: number, place: Place): void {
    if (place.within.includes(representation)) return;
    this.#countPlace();
    const inside = { ...place, within: [...place.within, representation] };
    for (const item of this.#items.get(representation) ?? []) {
      try {
        this.#addItem(item, inside);
      } catch (error) {
        if (this.#places > MAX_PLACES) throw error;
        // What is broken costs the others neither names nor colours.
      }
    }
    for (const other of this.#related.get(representation) ?? []) {
      if (!this.#isOfProduct.has(other)) this.#addItems(other, inside);
    }
  }

  #addItem(item: number, place: Place): void {
    const [type, values] = this.#file.entities.get(item) ?? [];
    switch (type) {
      case 'MANIFOLD_SOLID_BREP':
      case 'FACETED_BREP':
        return this.#addBody(item, [itemAt(values, 1)], true, place);
      case 'BREP_WITH_VOIDS':
        return this.#addBody(item, [itemAt(values, 1), ...itemsOf(itemAt(values, 2))], true, place);
      case 'SHELL_BASED_SURFACE_MODEL':
        for (const shell of itemsOf(itemAt(values, 1))) this.#addBody(item, [shell], false, place);
        return;
      case 'MAPPED_ITEM': {
        const [, [, mapped]] = this.#file.get(itemAt(values, 1));
        this.#addItems(integerOf(mapped), place);
      }
    }
  }

  #addBody(item: number, shells: readonly Value[], isSolid: boolean, { parts }: Place): void {
    const { path } = parts[0]!;
    const faces = shells.flatMap((shell) => {
      const around = [integerOf(shell), item];
      return this.#facesOf(shell).map((face) => {
        const { color, opacity = 1 } = this.#colors.find([face, ...around], path) ?? {};
        return { item: face, name: this.#textOf(face, 0), color, opacity };
      });
    });
    const own = isSolid ? item : integerOf(shells[0]);
    this.#found.push({ item: own, isSolid, faces, parts });
  }

  #facesOf(shell: Value): number[] {
    const [type, given] = this.#file.get(shell);
    const [, values] = type.startsWith('ORIENTED_')
      ? this.#file.get(itemAt(given, 2))
      : [type, given];
    return itemsOf(itemAt(values, 1)).map(integerOf);
  }
}

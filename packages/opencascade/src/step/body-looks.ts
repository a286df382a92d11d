import { StepColors, type StepColor } from './presentation.ts';
import { plainRelationsOf, representationItems, shapeDefinitionsOf } from './representations.ts';
import { integerOf, itemAt, itemsOf, Ref, type StepText, type Value } from './structure.ts';

/** What the text of a file tells of a solid, or of an open shell, at one of its places in an assembly. */
export interface BodyLook {
  readonly isSolid: boolean;
  /** What the products are called that it belongs to, the nearest first. */
  readonly names: readonly string[];
  /** In the order in which OpenCascade reads them. */
  readonly faces: readonly FaceLook[];
  /** The component of the outermost assembly that has it, or else its product. */
  readonly component: number;
}

export interface FaceLook {
  readonly name: string;
  readonly color: StepColor | undefined;
}

interface Place extends Pick<BodyLook, 'names'> {
  /** From the outermost assembly on. */
  readonly occurrences: readonly number[];
  /** The representations that it lies in: a broken file may have some that hold themselves. */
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
  readonly #items: ReadonlyMap<number, readonly number[]>;
  readonly #representations = new Map<number, number[]>();
  readonly #isOfProduct = new Set<number>();
  readonly #related = new Map<number, Set<number>>();
  readonly #components = new Map<number, (readonly [occurrence: number, definition: number])[]>();
  readonly #found: BodyLook[] = [];
  #places = 0;

  constructor(file: StepText) {
    this.#file = file;
    this.#colors = new StepColors(file);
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
      this.#addProduct(id, { names: [], occurrences: [], within: [] });
    }
    return this.#found;
  }

  #addProduct(definition: number, above: Place): void {
    if (above.within.includes(definition)) return;
    this.#countPlace();
    const place = {
      ...above,
      names: [...this.#namesOf(definition), ...above.names],
      within: [...above.within, definition],
    };
    for (const [occurrence, component] of this.#components.get(definition) ?? []) {
      this.#addProduct(component, {
        ...place,
        occurrences: [...place.occurrences, occurrence],
      });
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

  #namesOf(definition: number): string[] {
    try {
      const [, [, , formation]] = this.#file.get(definition);
      const [, [, , product]] = this.#file.get(formation!);
      const [, [id, name]] = this.#file.get(product!);
      return [name, id].filter((text) => typeof text === 'string');
    } catch {
      return []; // the part can be read without its name
    }
  }

  #addItems(representation: number, place: Place): void {
    if (place.within.includes(representation)) return;
    this.#countPlace();
    const inside = { ...place, within: [...place.within, representation] };
    for (const item of this.#items.get(representation) ?? []) this.#addItem(item, inside);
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

  #addBody(item: number, shells: readonly Value[], isSolid: boolean, place: Place): void {
    const { names, occurrences, within } = place;
    const faces = shells.flatMap((shell) => {
      const around = [integerOf(shell), item];
      return this.#facesOf(shell).map((face) => {
        const color =
          [face, ...around].map((one) => this.#colors.get(one, occurrences)).find(Boolean) ??
          this.#colors.ofOccurrence(occurrences);
        const [, [name]] = this.#file.get(new Ref(face));
        return { name: typeof name === 'string' ? name : '', color };
      });
    });
    this.#found.push({ isSolid, names, faces, component: occurrences[0] ?? within[0]! });
  }

  #facesOf(shell: Value): number[] {
    const [type, given] = this.#file.get(shell);
    const [, values] = type.startsWith('ORIENTED_')
      ? this.#file.get(itemAt(given, 2))
      : [type, given];
    return itemsOf(itemAt(values, 1)).map(integerOf);
  }
}

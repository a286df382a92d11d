import { integerOf, type StepText, Ref, type Value, itemAt, itemsOf, realOf } from './structure.ts';

/** The parts of red, green and blue, from 0 to 1, as a screen takes them. */
export type StepColor = readonly [red: number, green: number, blue: number];

export interface StepStyle {
  readonly color: StepColor;
  /** From 0 to 1. */
  readonly opacity: number;
}

const STYLES = ['STYLED_ITEM', 'OVER_RIDING_STYLED_ITEM'] as const;

const PREDEFINED: Readonly<Record<string, StepColor>> = {
  red: [1, 0, 0],
  green: [0, 1, 0],
  blue: [0, 0, 1],
  yellow: [1, 1, 0],
  magenta: [1, 0, 1],
  cyan: [0, 1, 1],
  black: [0, 0, 0],
  white: [1, 1, 1],
};

/** The colours of a file's items. An assembly may have copies of one item in several colours. */
export class StepColors {
  readonly #own = new Map<number, StepStyle>();
  readonly #ofCopies = new Map<number, Map<number, StepStyle>>();
  readonly #ofOccurrences = new Map<number, StepStyle>();

  /** Broken styles cost nothing else. */
  constructor(file: StepText) {
    const occurrences = occurrencesOfContexts(file);
    for (const id of file.ofType(...STYLES)) {
      try {
        const [, values] = file.get(id);
        const styles = itemAt(values, 1);
        const color = colorOfStyles(file, styles);
        const item = itemAt(values, 2);
        if (!color || !(item instanceof Ref)) continue;
        const style = { color, opacity: opacityOfStyles(file, styles) };
        const occurrence = occurrences.get(contextOf(file, styles) ?? NaN);
        if (occurrence === undefined) this.#own.set(item.id, style);
        else {
          this.#ofCopies.getOrInsertComputed(item.id, () => new Map()).set(occurrence, style);
          this.#ofOccurrences.getOrInsert(occurrence, style);
        }
      } catch {
        continue;
      }
    }
  }

  /** The colour of an item, or of its copy at the end of a path of occurrences from the outermost assembly. */
  get(item: number, path: readonly number[] = []): StepColor | undefined {
    return this.#styleOf(item, path)?.color;
  }

  #styleOf(item: number, path: readonly number[]): StepStyle | undefined {
    const copies = this.#ofCopies.get(item);
    const nearest = copies && path.findLast((occurrence) => copies.has(occurrence));
    return nearest === undefined ? this.#own.get(item) : copies!.get(nearest);
  }

  /** The colour of a whole component, of which some programs colour the first item only. */
  ofOccurrence(path: readonly number[]): StepColor | undefined {
    return this.#styleOfOccurrence(path)?.color;
  }

  /** How the first item looks: as it is told of itself, of one of the others, which are around it, or of its component. */
  find(items: readonly number[], path: readonly number[]): StepStyle | undefined {
    const told = items.values().map((item) => this.#styleOf(item, path));
    return told.find((style) => style !== undefined) ?? this.#styleOfOccurrence(path);
  }

  #styleOfOccurrence(path: readonly number[]): StepStyle | undefined {
    const nearest = path.findLast((occurrence) => this.#ofOccurrences.has(occurrence));
    return nearest === undefined ? undefined : this.#ofOccurrences.get(nearest);
  }
}

/** The representation for which alone an item has its styles. */
function contextOf(file: StepText, styles: Value): number | undefined {
  const [first] = itemsOf(styles);
  if (!(first instanceof Ref) || !file.entities.has(first.id)) return undefined;
  const [type, [, context]] = file.get(first);
  const isForOne = type === 'PRESENTATION_STYLE_BY_CONTEXT' && context instanceof Ref;
  return isForOne ? context.id : undefined;
}

/** The occurrences in assemblies by the representations that stand for them. */
function occurrencesOfContexts(file: StepText): ReadonlyMap<number, number> {
  const pairs = file.ofType('SHAPE_DEFINITION_REPRESENTATION').flatMap((id) => {
    try {
      const [, [shape, representation]] = file.get(id);
      const [, [, , occurrence]] = file.get(shape!);
      const isOne = file.typeOf(occurrence!) === 'NEXT_ASSEMBLY_USAGE_OCCURRENCE';
      return isOne ? [[integerOf(representation), integerOf(occurrence)] as const] : [];
    } catch {
      return [];
    }
  });
  return new Map(pairs);
}

const MAX_STYLES = 64;

/** Some programs also tell the colour of an item's lines, which is that of the item only where it has no other. */
function colorOfStyles(file: StepText, styles: Value): StepColor | null {
  return nearestColor(file, styles, ['CURVE_STYLE', 'POINT_STYLE']) ?? nearestColor(file, styles);
}

/** The colour that is the nearest in the chain of style instances. */
function nearestColor(
  file: StepText,
  styles: Value,
  skipped: readonly string[] = [],
): StepColor | null {
  for (const [type, values] of instancesOfStyles(file, styles, skipped)) {
    if (type === 'COLOUR_RGB') {
      return [realOf(itemAt(values, 1)), realOf(itemAt(values, 2)), realOf(itemAt(values, 3))];
    }
    if (type === 'DRAUGHTING_PRE_DEFINED_COLOUR') {
      const name = String(itemAt(values, 0)).toLowerCase();
      return Object.hasOwn(PREDEFINED, name) ? PREDEFINED[name]! : null;
    }
  }
  return null;
}

function opacityOfStyles(file: StepText, styles: Value): number {
  for (const [type, values] of instancesOfStyles(file, styles)) {
    if (type === 'SURFACE_STYLE_TRANSPARENT') return 1 - realOf(itemAt(values, 0));
  }
  return 1;
}

/** The instances that styles consist of, the nearest first. */
function* instancesOfStyles(
  file: StepText,
  styles: Value,
  skipped: readonly string[] = [],
): Generator<readonly [type: string, values: readonly Value[]]> {
  const queue = [...itemsOf(styles)];
  for (let taken = 0; taken < MAX_STYLES && queue.length > 0; taken += 1) {
    const next = queue.shift()!;
    if (Array.isArray(next)) queue.push(...(next as readonly Value[]));
    if (!(next instanceof Ref) || !file.entities.has(next.id)) continue;
    const [type, values] = file.get(next);
    if (skipped.includes(type)) continue;
    yield [type, values];
    queue.push(...values.filter((value) => value instanceof Ref || Array.isArray(value)));
  }
}

/** Items that aren't to be shown: by themselves, by their style, or with their layer. */
export function findHiddenItems(file: StepText): ReadonlySet<number> {
  const hidden = new Set<number>();
  const hide = (item: Value | undefined) => item instanceof Ref && hidden.add(item.id);
  for (const id of file.ofType('INVISIBILITY')) {
    for (const item of itemsOf(itemAt(file.get(id)[1], 0))) {
      if (!(item instanceof Ref) || !file.entities.has(item.id)) continue;
      const [type, values] = file.get(item);
      if (type === 'PRESENTATION_LAYER_ASSIGNMENT') itemsOf(itemAt(values, 2)).forEach(hide);
      else if ((STYLES as readonly string[]).includes(type) && values[2] instanceof Ref) {
        hide(values[2]);
      } else hide(item);
    }
  }
  return hidden;
}

import { type StepText, Ref, type Value, itemAt, itemsOf, realOf } from './structure.ts';

/** The parts of red, green and blue, from 0 to 1, as a screen takes them. */
export type StepColor = readonly [red: number, green: number, blue: number];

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

/** The colours of the items that have one. Broken styles cost nothing else. */
export function findColors(file: StepText): ReadonlyMap<number, StepColor> {
  const colors = new Map<number, StepColor>();
  for (const id of file.ofType(...STYLES)) {
    try {
      const [, values] = file.get(id);
      const color = colorOfStyles(file, itemAt(values, 1));
      const item = itemAt(values, 2);
      if (color && item instanceof Ref) colors.set(item.id, color);
    } catch {
      continue;
    }
  }
  return colors;
}

const MAX_STYLES = 64;

/** The colour that is the nearest in the chain of style instances. */
export function colorOfStyles(file: StepText, styles: Value): StepColor | null {
  const queue = [...itemsOf(styles)];
  for (let taken = 0; taken < MAX_STYLES && queue.length > 0; taken += 1) {
    const next = queue.shift()!;
    if (Array.isArray(next)) queue.push(...(next as readonly Value[]));
    if (!(next instanceof Ref) || !file.entities.has(next.id)) continue;
    const [type, values] = file.get(next);
    if (type === 'COLOUR_RGB') {
      return [realOf(itemAt(values, 1)), realOf(itemAt(values, 2)), realOf(itemAt(values, 3))];
    }
    if (type === 'DRAUGHTING_PRE_DEFINED_COLOUR') {
      const name = String(itemAt(values, 0)).toLowerCase();
      return Object.hasOwn(PREDEFINED, name) ? PREDEFINED[name]! : null;
    }
    queue.push(...values.filter((value) => value instanceof Ref || Array.isArray(value)));
  }
  return null;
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

/*
 * Finds which items of a STEP file have a colour and which are hidden. Both searches start from
 * instances of a few types and follow references, and both give their results by the id of the
 * item that is styled or hidden. A style that can't be read is passed over, whereas errors in the
 * search for hidden items reach the caller.
 */
import type { Rgb } from '@zorlen/nurbs-kernel';
import { type StepFile, Ref, type Value, _at, _listOf, _real } from './structure.ts';

const STYLES = ['STYLED_ITEM', 'OVER_RIDING_STYLED_ITEM'] as const;

const PREDEFINED: Readonly<Record<string, Rgb>> = {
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
export function _findColors(file: StepFile): ReadonlyMap<number, Rgb> {
  const colors = new Map<number, Rgb>();
  for (const id of file.ofType(...STYLES)) {
    try {
      const [, values] = file.get(id);
      const color = _styleColor(file, _at(values, 1));
      const item = _at(values, 2);
      // If several styles name one item, the last one read wins.
      if (color && item instanceof Ref) colors.set(item.id, color);
    } catch {
      continue;
    }
  }
  return colors;
}

/**
 * Style references may run in circles and visited ones aren't remembered, so this bound ends the
 * walk. Lists and dangling references count towards it too.
 */
const MAX_STYLES = 64;

/** The colour that is the nearest in the chain of style instances. */
export function _styleColor(file: StepFile, styles: Value): Rgb | null {
  // A copy, since the walk takes entries off the queue and the file's own list must stay whole.
  const queue = [..._listOf(styles)];
  for (let taken = 0; taken < MAX_STYLES && queue.length > 0; taken += 1) {
    const next = queue.shift()!;
    // Members go to the back of the queue, so the walk is breadth-first and meets the nearest
    // colour first.
    if (Array.isArray(next)) queue.push(...(next as readonly Value[]));
    if (!(next instanceof Ref) || !file.entities.has(next.id)) continue;
    const [type, values] = file.get(next);
    if (type === 'COLOUR_RGB') {
      return [_real(_at(values, 1)), _real(_at(values, 2)), _real(_at(values, 3))];
    }
    if (type === 'DRAUGHTING_PRE_DEFINED_COLOUR') {
      const name = String(_at(values, 0)).toLowerCase();
      // An unknown name ends the search without a colour, even if more entries wait. The
      // own-property check keeps a name like 'constructor' from finding something inherited.
      return Object.hasOwn(PREDEFINED, name) ? PREDEFINED[name]! : null;
    }
    queue.push(...values.filter((value) => value instanceof Ref || Array.isArray(value)));
  }
  return null;
}

/** Items that aren't to be shown: by themselves, by their style, or with their layer. */
export function _hiddenItems(file: StepFile): ReadonlySet<number> {
  const hidden = new Set<number>();
  const hide = (item: Value | undefined) => item instanceof Ref && hidden.add(item.id);
  for (const id of file.ofType('INVISIBILITY')) {
    for (const item of _listOf(_at(file.get(id)[1], 0))) {
      if (!(item instanceof Ref) || !file.entities.has(item.id)) continue;
      const [type, values] = file.get(item);
      // A layer hides all that is assigned to it, a style hides the item that it styles, and
      // anything else hides itself.
      if (type === 'PRESENTATION_LAYER_ASSIGNMENT') _listOf(_at(values, 2)).forEach(hide);
      else if ((STYLES as readonly string[]).includes(type) && values[2] instanceof Ref) {
        hide(values[2]);
      } else hide(item);
    }
  }
  return hidden;
}

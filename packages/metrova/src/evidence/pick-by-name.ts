import { metrovaCodes } from '../codes.ts';
import { MetrovaError } from '../results.ts';

export interface Named<Item> {
  readonly name: string;
  readonly item: Item;
}

const suggestions = {
  part: 'Give each part of the model a name of its own.',
  'face, axis or frame': 'Choose its part first, as in model.part("Lid").place("top").',
} as const;

const MAX_LISTED = 30;

/** The one that has the name. Otherwise the error tells which names there are. */
export function pickByName<Item>(
  kind: keyof typeof suggestions,
  name: string,
  known: readonly Named<Item>[],
): Item {
  const [found, ...others] = known.filter((one) => one.name === name);
  if (found && others.length === 0) return found.item;
  if (found) {
    throw refused(
      `"${name}" stands for ${others.length + 1} things in the model.`,
      suggestions[kind],
    );
  }
  // The requirement may be right, and the model has changed.
  throw new MetrovaError([
    {
      code: metrovaCodes.modelFailed,
      severity: 'error',
      message: `The model has no ${kind} "${name}". ${tellNames(known.map((one) => one.name))}`,
      suggestion:
        'Keep the requirement. Let the model give this name, or write the one that it has.',
    },
  ]);
}

/** The names that there are, for whoever has asked for another one. */
export function tellNames(names: readonly string[]): string {
  const quoted = Array.from(new Set(names), (name) => `"${name}"`).toSorted();
  if (quoted.length === 0) return 'It has none with a name.';
  const more = quoted.length - MAX_LISTED;
  const listed = more > 1 ? [...quoted.slice(0, MAX_LISTED), `${more} more`] : quoted;
  return `It has ${new Intl.ListFormat('en').format(listed)}.`;
}

export function refused(message: string, suggestion?: string): MetrovaError {
  const code = metrovaCodes.expectationInvalid;
  return new MetrovaError([
    { code, severity: 'error', message, ...(suggestion && { suggestion }) },
  ]);
}

/** One fault of a schema document or of a value. */
export interface StructureFinding {
  /** The code that JSON Structure publishes for such a fault. */
  readonly code: `SCHEMA_${string}` | `INSTANCE_${string}`;
  readonly message: string;
  /** "#" and the JSON pointer of the place, in the schema document or in the value. */
  readonly path: string;
}

const MAX_SHOWN_CHARACTERS = 40;

/** A value as a message shows it. */
export function shown(value: unknown): string {
  if (Array.isArray(value)) return 'a list';
  if (typeof value === 'object' && value !== null) return 'an object';
  if (typeof value !== 'string') return String(value);
  const isCut = value.length > MAX_SHOWN_CHARACTERS;
  return JSON.stringify(isCut ? `${value.slice(0, MAX_SHOWN_CHARACTERS)}…` : value);
}

/** What a message lists of the values that there are to choose from. */
export function shownChoices(values: readonly unknown[]): string {
  return values.slice(0, 10).map(shown).join(', ') + (values.length > 10 ? ', …' : '');
}

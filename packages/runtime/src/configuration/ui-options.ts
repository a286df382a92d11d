/*
 * Checks the widget and options of one layout node against the schemas that it may stand for. The
 * type sets come first, as the widget and presentation checks both read them, and they are
 * compared even when the node has neither. Refusals are thrown with the node's pointer; an unknown
 * icon is only noted in the caller's `diagnostics`, and the check goes on.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { configurationIcons } from './configuration-icons.ts';
import { possibleValueTypes } from './layout-schemas.ts';

export interface LayoutDiagnostic {
  readonly code: 'UNSUPPORTED_UI_ICON';
  /** JSON pointer into the layout tree. */
  readonly pointer: string;
  readonly id: string;
}

export interface LayoutNode {
  /** Findings that refuse nothing are added here. */
  readonly diagnostics: LayoutDiagnostic[];
  readonly options: unknown;
  readonly widget: unknown;
  /** Every schema that the schema at hand has for the node, for example one for each alternative. */
  readonly nodeSchemas: readonly PlainRecord[];
  readonly pointer: string;
  readonly rootSchema: PlainRecord;
}

export function admitUiOptions(node: LayoutNode): void {
  const { diagnostics, options, widget, nodeSchemas, pointer, rootSchema } = node;
  const fail = (code: string): never => {
    throw new Error(`${code} at ${pointer}`);
  };
  // A schema that names no types limits nothing, so its empty set is dropped; if kept, it would
  // share no type with the others and refuse the node.
  const typeSets = nodeSchemas
    .map((schema) => possibleValueTypes([schema], rootSchema))
    .filter((types) => types.size > 0);
  if (!shareType(typeSets)) fail('INCOMPATIBLE_UI_SCHEMAS');
  if (widget !== undefined) assertWidgetTypes(widget, typeSets, pointer);
  if (options === undefined) return;
  // The `return` lets TypeScript narrow `options` for the lines below, which a bare call of this
  // arrow function wouldn't do.
  if (!isPlainRecord(options)) return fail('INVALID_UI_OPTION');

  const { help, icon, placeholder, importance, presentation, rows } = options;
  if ([help, icon, placeholder].some((text) => text !== undefined && typeof text !== 'string')) {
    fail('INVALID_UI_OPTION');
  }
  if (typeof icon === 'string' && !configurationIcons.has(icon)) {
    diagnostics.push({
      code: 'UNSUPPORTED_UI_ICON',
      pointer: `${pointer}/ui:options/icon`,
      id: icon,
    });
  }
  if (importance !== undefined && !importances.includes(importance)) fail('INVALID_UI_IMPORTANCE');
  if (presentation !== undefined) {
    // When no schema names a type this holds, since `every` is true for an empty list.
    const mayBeObject = typeSets.every((types) => types.has('object'));
    if (!presentations.includes(presentation) || !mayBeObject) fail('INVALID_UI_PRESENTATION');
  }
  const isRowCount = Number.isInteger(rows) && Number(rows) >= 1 && Number(rows) <= 100;
  if (rows !== undefined && (widget !== 'textarea' || !isRowCount)) fail('INVALID_UI_ROWS');
}

const importances: readonly unknown[] = ['advanced', 'normal', 'primary'];
const presentations: readonly unknown[] = ['auto', 'disclosure', 'inline'];

const scalarTypes = ['boolean', 'integer', 'number', 'string'];
const typesOfWidget: Readonly<Record<string, readonly string[]>> = {
  slider: ['integer', 'number'],
  toggle: ['boolean'],
  color: ['string'],
  textarea: ['string'],
};

function assertWidgetTypes(
  widget: unknown,
  typeSets: readonly ReadonlySet<string>[],
  pointer: string,
): void {
  // A widget that isn't listed gets the scalar types, so it is refused where an object or array is
  // possible. Every possible type must be accepted: a slider on a node of `integer` or `string` is
  // refused.
  const accepted = new Set(getOwn(typesOfWidget, String(widget)) ?? scalarTypes);
  if (typeof widget !== 'string' || !typeSets.every((types) => types.isSubsetOf(accepted))) {
    throw new Error(`INCOMPATIBLE_UI_WIDGET at ${pointer}`);
  }
}

/** One node of a form can't edit a text in one alternative and a number in another. */
function shareType(typeSets: readonly ReadonlySet<string>[]): boolean {
  // An integer counts as a number here, so `{integer}` and `{number, string}` share `number`,
  // while `{string}` and `{number}` share nothing. One type must be in all the sets; overlaps
  // between pairs aren't enough.
  const numbersAlike = typeSets.map(
    (types) => new Set([...types].map((type) => (type === 'integer' ? 'number' : type))),
  );
  const [first, ...others] = numbersAlike;
  if (!first) return true;
  return others.reduce((shared, types) => shared.intersection(types), first).size > 0;
}

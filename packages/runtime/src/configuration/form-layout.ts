import { escapeSegment, isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import { collectItemSchemas, collectPossibleProperties } from './layout-schemas.ts';
import { admitUiOptions, type LayoutDiagnostic } from './ui-options.ts';

/** How a generated form is laid out. */
export interface ConfigurationUi {
  readonly version: 1;
  /** The form renderer's own tree: it follows the schema's properties, with `ui:` keywords at each. */
  readonly rjsf?: JsonObject;
}

/** Checks a layout against the schema that it is for, and gives what it found but doesn't refuse. */
export function checkLayout(ui: ConfigurationUi, rootSchema: PlainRecord): LayoutDiagnostic[] {
  if (!isPlainRecord(ui) || ui.version !== 1) throw new Error('INVALID_UI');
  const diagnostics: LayoutDiagnostic[] = [];
  const checkNode = (layout: unknown, nodeSchemas: readonly PlainRecord[], pointer: string) => {
    if (!isPlainRecord(layout)) throw new Error(`INVALID_UI at ${pointer}`);
    const { 'ui:widget': widget, 'ui:options': options } = layout;
    admitUiOptions({ diagnostics, options, widget, nodeSchemas, pointer, rootSchema });
    const properties = collectPossibleProperties(nodeSchemas, rootSchema);
    for (const [name, child] of Object.entries(layout)) {
      if (name.startsWith('ui:')) continue;
      const place = `${pointer}/${escapeSegment(name)}`;
      const items = name === 'items' ? collectItemSchemas(nodeSchemas, rootSchema) : [];
      const schemas = properties.get(name) ?? items;
      if (schemas.length === 0) throw new Error(`UNKNOWN_UI_PROPERTY at ${place}`);
      checkNode(child, schemas, place);
    }
  };
  checkNode(ui.rjsf ?? {}, [rootSchema], '');
  return diagnostics;
}

import { getOwn, isEqual, type JsonValue } from '@zorlen/core';
import { isValueEdit, type ParameterRequest, type ReplaceGroupValues } from '../changes/request.ts';
import type { ParameterSnapshot } from '../changes/snapshot.ts';
import { changedFieldPointers, setPointer, valueAtPointer } from '../values/pointers.ts';
import type { ParameterSetContext, QueuedRequest } from './context.ts';

// An editor that drags a slider sends its next value before it has seen what became of the last one. What it
// takes for the stored value is then older than its own edits, and these must not make the next one stale.

/** The request as it has to be planned: what the editor saw is brought up to its own latest edits. */
export function plannedRequest(
  context: ParameterSetContext,
  { request, base }: QueuedRequest,
): ParameterRequest {
  const { operation } = request;
  if (operation.kind === 'replace-group-values') {
    return { ...request, operation: plannedGroupEdit(context, operation) };
  }
  if (!base || !isValueEdit(operation)) return request;
  const value = ownValue(context, operation.group, base.pointer, base.editor);
  return { ...request, base: value === undefined ? base : { ...base, value } };
}

function plannedGroupEdit(
  context: ParameterSetContext,
  operation: ReplaceGroupValues,
): ReplaceGroupValues {
  const { group, values, base, editor } = operation;
  if (!base || editor === undefined) return operation;
  let ownBase = base;
  for (const pointer of changedFieldPointers(base, values)) {
    const value = ownValue(context, group, pointer, editor);
    if (value !== undefined) ownBase = setPointer(ownBase, pointer, value);
  }
  return { ...operation, base: ownBase };
}

/** What the editor itself stored in a field, as long as nobody has changed it since. */
function ownValue(
  { lineage, current }: ParameterSetContext,
  group: string,
  pointer: string,
  editor: string | undefined,
): JsonValue | undefined {
  const own = lineage.get(fieldKey(group, pointer));
  if (!own || own.editor !== editor) return undefined;
  return isEqual(own.value, fieldValue(current, group, pointer)) ? own.value : undefined;
}

/** Remembers whose values a committed request left in the fields that it wrote. */
export function recordLineage(context: ParameterSetContext): ParameterSetContext['lineage'] {
  const { active, outcome, current } = context;
  if (!active || outcome?.status !== 'committed') return context.lineage;
  const { group } = active.request.operation;
  const { editor, pointers } = writtenFields(active);
  const lineage = new Map(context.lineage);
  for (const pointer of pointers) {
    const value = fieldValue(current, group, pointer);
    const key = fieldKey(group, pointer);
    if (editor === undefined || value === undefined) lineage.delete(key);
    else lineage.set(key, { editor, value });
  }
  return lineage;
}

function writtenFields({ request: { operation }, base }: QueuedRequest): {
  readonly editor?: string | undefined;
  readonly pointers: readonly string[];
} {
  if (isValueEdit(operation)) return { editor: base?.editor, pointers: [operation.pointer] };
  if (operation.kind !== 'replace-group-values' || !operation.base) return { pointers: [] };
  const pointers = changedFieldPointers(operation.base, operation.values);
  return { editor: operation.editor, pointers };
}

function fieldKey(group: string, pointer: string): string {
  return JSON.stringify([group, pointer]);
}

function fieldValue(
  snapshot: ParameterSnapshot | undefined,
  group: string,
  pointer: string,
): JsonValue | undefined {
  return valueAtPointer(getOwn(snapshot?.entry.groups ?? {}, group)?.values, pointer);
}

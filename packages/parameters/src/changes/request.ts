import {
  isJsonObject,
  isJsonValue,
  isPlainRecord,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterBinding } from '@zorlen/types';

/** One edit of a model's saved parameters. */
export interface ParameterRequest {
  readonly requestId: string;
  readonly operation: ParameterOperation;
  readonly base?: ParameterBase | undefined;
  /** "transient": a later edit of the field may replace this one while it waits. */
  readonly pressure?: 'transient' | 'final' | undefined;
}

export type ParameterOperation =
  | ValueEdit
  | { readonly kind: 'batch'; readonly group: string; readonly edits: readonly FieldEdit[] }
  /** Puts the model's defaults back. */
  | { readonly kind: 'reset-group'; readonly group: string }
  | ReplaceGroupValues
  | { readonly kind: 'delete-group'; readonly group: string }
  | { readonly kind: 'select-group'; readonly group: string }
  | {
      readonly kind: 'create-group';
      readonly group: string;
      readonly values?: JsonObject | undefined;
    }
  | { readonly kind: 'rename-group'; readonly group: string; readonly nextGroup: string }
  | SourceUnitChange;

export type ValueEdit = FieldEdit & { readonly group: string };

export type FieldEdit =
  /** The value is in the unit that the field has in the group. */
  | { readonly kind: 'native-value'; readonly pointer: string; readonly value: JsonValue }
  /** The value is a text that a person may type; a bare number is in the input unit. */
  | {
      readonly kind: 'unit-value';
      readonly pointer: string;
      readonly inputUnit: string;
      readonly value: string;
    };

export interface ReplaceGroupValues {
  readonly kind: 'replace-group-values';
  readonly group: string;
  readonly values: JsonObject;
  /** The values as the editor saw them: with these, only what the editor changed is applied. */
  readonly base?: JsonObject | undefined;
  readonly editor?: string | undefined;
}

/** Chooses the unit that a field's stored number is in. What the model gets stays the same. */
export interface SourceUnitChange {
  readonly kind: 'source-unit';
  readonly group: string;
  readonly pointer: string;
  readonly unit: string;
}

/** What the editor saw of a field when it began to edit it. */
export interface ParameterBase {
  readonly pointer: string;
  readonly value: JsonValue;
  /** Names the editing party, whose own edits don't make its next one stale. */
  readonly editor?: string | undefined;
  readonly binding?: BaseBinding | undefined;
}

export const baseBindingMembers = [
  'unit',
  'quantityKind',
  'space',
  'reference',
  'representation',
] as const;

export type BaseBinding = {
  readonly [Member in (typeof baseBindingMembers)[number]]?: ParameterBinding[Member] | undefined;
};

export function isValueEdit(operation: ParameterOperation): operation is ValueEdit {
  return operation.kind === 'native-value' || operation.kind === 'unit-value';
}

export function validRequestShape(request: unknown): request is ParameterRequest {
  if (!isPlainRecord(request)) return false;
  const { requestId, operation, base, pressure } = request;
  return (
    isText(requestId) &&
    validOperation(operation) &&
    validBase(base, operation) &&
    [undefined, 'transient', 'final'].includes(pressure as string)
  );
}

export function validOperation(value: unknown): value is ParameterOperation {
  if (!isPlainRecord(value) || !isText(value.group)) return false;
  switch (value.kind) {
    case 'native-value':
    case 'unit-value':
      return validFieldEdit(value);
    case 'batch':
      return (
        Array.isArray(value.edits) && value.edits.length > 0 && value.edits.every(validFieldEdit)
      );
    case 'reset-group':
    case 'delete-group':
    case 'select-group':
      return true;
    case 'replace-group-values':
      return (
        isJsonObject(value.values) &&
        isAbsentOr(isJsonObject, value.base) &&
        isAbsentOr(isText, value.editor)
      );
    case 'create-group':
      return isAbsentOr(isJsonObject, value.values);
    case 'rename-group':
      return isText(value.nextGroup);
    case 'source-unit':
      return isText(value.pointer) && isText(value.unit);
    default:
      return false;
  }
}

function validFieldEdit(value: unknown): value is FieldEdit {
  if (!isPlainRecord(value) || !isText(value.pointer)) return false;
  if (value.kind === 'native-value') return isJsonValue(value.value);
  return value.kind === 'unit-value' && isText(value.inputUnit) && typeof value.value === 'string';
}

/** Only the edit of a single field has a base, and it is about that field. */
export function validBase(base: unknown, operation: ParameterOperation): boolean {
  if (base === undefined) return true;
  if (!isPlainRecord(base) || !isValueEdit(operation)) return false;
  return (
    isText(base.pointer) &&
    base.pointer === operation.pointer &&
    isJsonValue(base.value) &&
    isAbsentOr(isText, base.editor) &&
    isAbsentOr(isBaseBinding, base.binding)
  );
}

function isBaseBinding(value: unknown): boolean {
  const members: readonly string[] = baseBindingMembers;
  return isPlainRecord(value) && Object.keys(value).every((member) => members.includes(member));
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isAbsentOr(isValid: (value: unknown) => boolean, value: unknown): boolean {
  return value === undefined || isValid(value);
}

import {
  formatPointer,
  getOwn,
  isPlainRecord,
  layOver,
  setOwn,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';
import { ParameterEditError, refusalAt } from '../edit-error.ts';
import { schemaTypesAtPointer, sourceName } from './native-values.ts';
import { setPointer } from './pointers.ts';

/** The values that somebody asks for, sorted by the way in which they reach the model. */
export interface RequestedValues {
  /** Values of declared parameters, to be laid over those in force. */
  readonly fields: JsonObject;
  /** Single values by their pointers. */
  readonly places: ReadonlyMap<string, JsonValue>;
  /** What the model takes without having declared it. */
  readonly undeclared: JsonObject;
  /** The names of what it doesn't have. Models ignore such, and would be built as if nobody had asked. */
  readonly unknown: readonly string[];
}

/** Values may go by the names of parameters or by their pointers, such as "/width". */
export function sortRequestedValues(
  manifest: ParameterManifest,
  requested: JsonObject,
): RequestedValues {
  const declared = declaredNames(manifest);
  const { additionalProperties = false } = manifest.legacyProjection;
  const fields: Record<string, JsonValue> = {};
  const places = new Map<string, JsonValue>();
  let undeclared: JsonObject = {};
  const unknown: string[] = [];
  for (const [name, value] of Object.entries(requested)) {
    const pointer = pointerTo(manifest, name);
    if (declared.size === 0) {
      // Such a model may read all the same what it is given.
      undeclared = setPointer(
        undeclared,
        name.startsWith('/') ? name : formatPointer([name]),
        value,
      );
    } else if (declared.has(name)) setOwn(fields, name, value);
    else if (pointer !== undefined) places.set(pointer, value);
    else if (isOpenScad(manifest) && name.startsWith('$')) {
      undeclared = { ...undeclared, [name]: value };
    } else if (additionalProperties === false) unknown.push(name);
    else setOwn(fields, name, value);
  }
  return { fields, places, undeclared, unknown };
}

export function unknownParameterError(
  manifest: ParameterManifest,
  name: string,
): ParameterEditError {
  const { defaults } = manifest;
  const known = Array.from(declaredNames(manifest)).flatMap((declared) => {
    const value = getOwn(defaults, declared);
    return isOpenScad(manifest) && isPlainRecord(value) ? Object.keys(value) : declared;
  });
  const message = `${sourceName(manifest)} declares no parameter "${name}", only ${known.join(', ')}.`;
  return new ParameterEditError('UNKNOWN_FIELD', message);
}

/** The values in force with others in their places. */
export function withValuesAt(
  manifest: ParameterManifest,
  inForce: JsonObject,
  places: RequestedValues['places'],
): JsonObject {
  if (places.size === 0) return inForce;
  let values: JsonObject = layOver(manifest.defaults, inForce);
  for (const [pointer, value] of places) {
    try {
      values = setPointer(values, pointer, value);
    } catch (error) {
      throw refusalAt(pointer, error);
    }
  }
  return values;
}

function declaredNames({ defaults, legacyProjection }: ParameterManifest): ReadonlySet<string> {
  const { properties } = legacyProjection;
  const described = isPlainRecord(properties) ? Object.keys(properties) : [];
  return new Set([...described, ...Object.keys(defaults)]);
}

/** In OpenSCAD, groups are mere headings of variables, and "$fn" and its like are variables of every model. */
const isOpenScad = ({ source }: ParameterManifest) => source.id === 'plovanite';

function pointerTo(manifest: ParameterManifest, name: string): string | undefined {
  const isPointer = name.startsWith('/');
  if (isPointer && schemaTypesAtPointer(manifest, name).length > 0) return name;
  if (!isOpenScad(manifest)) return undefined;
  const variable = isPointer ? name.slice(1) : name;
  const group = Object.entries(manifest.defaults).find(
    ([, members]) => isPlainRecord(members) && Object.hasOwn(members, variable),
  );
  return group && formatPointer([group[0], variable]);
}

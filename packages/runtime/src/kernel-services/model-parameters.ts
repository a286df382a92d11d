import { isPlainRecord, type JsonObject } from '@zorlen/core';
import { projectJsonSchemaToParameterDeclaration } from '@zorlen/parameters';
import type { ParameterDeclaration } from '@zorlen/types';

/**
 * The values that an executed model exports as `defaultParams`, itself or in its default export. What JSON
 * can't hold, such as a function, is no parameter.
 */
export function extractDefaultParameters(exports: unknown): JsonObject {
  for (const holder of [exports, memberOf(exports, 'default')]) {
    const defaults = memberOf(holder, 'defaultParams');
    if (isPlainRecord(defaults)) return JSON.parse(JSON.stringify(defaults, withoutInfinities));
  }
  return {};
}

function memberOf(holder: unknown, key: string): unknown {
  return (holder as Record<string, unknown> | null | undefined)?.[key];
}

/** JSON would turn them into null, which is a value. */
function withoutInfinities(_key: string, value: unknown): unknown {
  return typeof value === 'number' && !Number.isFinite(value) ? undefined : value;
}

/** What `describe` answers, from default values and their JSON Schema. The id is a URN. */
export function createKernelParameterDeclaration(
  defaults: JsonObject,
  schema: JsonObject,
  { id, name }: { readonly id: string; readonly name: string },
): ParameterDeclaration {
  return projectJsonSchemaToParameterDeclaration({
    schema,
    defaults,
    schemaId: id,
    schemaName: name,
  });
}

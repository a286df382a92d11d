import { isPlainRecord, type JsonObject } from '@zorlen/core';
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

/** JSON would turn infinite numbers into null, which is a value. */
function withoutInfinities(_key: string, value: unknown): unknown {
  return typeof value === 'number' && !Number.isFinite(value) ? undefined : value;
}

export interface DeclarationIdentity {
  /** A URN. */
  readonly id: string;
  readonly name: string;
}

/** What `describe` answers for a model that says nothing of its parameters but their default values. */
export async function declareDefaultParameters(
  defaults: JsonObject,
  identity: DeclarationIdentity,
): Promise<ParameterDeclaration> {
  const { jsonSchemaFromJson } = await import('@zorlen/json-schema');
  return createKernelParameterDeclaration(defaults, await jsonSchemaFromJson(defaults), identity);
}

/** What `describe` answers, from default values and their JSON Schema. */
export async function createKernelParameterDeclaration(
  defaults: JsonObject,
  schema: JsonObject,
  { id, name }: DeclarationIdentity,
): Promise<ParameterDeclaration> {
  // Most threads of kernels never need it, and start twice as fast without.
  const { projectJsonSchemaToParameterDeclaration } = await import('@zorlen/parameters');
  return projectJsonSchemaToParameterDeclaration({
    schema,
    defaults,
    schemaId: id,
    schemaName: name,
  });
}

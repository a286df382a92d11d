import type { JsonValue, PlainRecord } from '@zorlen/core';
import type { ParameterBindingDeclaration, ParameterDeclaration } from '@zorlen/types';
import { admitParameterDeclaration } from '../declaration.ts';
import { pinnedSchema, unitsExtension } from '../dialect.ts';
import { admitAuthoredSchema, type AuthoredNode } from './authored-schema.ts';
import { unsupported } from './projection-error.ts';
import { quantityBindingsOf } from './quantity-bindings.ts';
import { quantityClaimsOf } from './quantity-claims.ts';
import { projectToStructure } from './structure-projection.ts';

export interface AuthoredParameters {
  /** JSON Schema, draft-07 or 2020-12, whose numbers may have quantity keywords ("x-qiv-unit"). */
  readonly schema: PlainRecord;
  readonly defaults: JsonValue;
  /** The URI and the name that the declaration's schema gets. */
  readonly schemaId: string;
  readonly schemaName: string;
}

/**
 * Turns a JSON Schema into an admitted declaration, or throws a `ProjectionError` or a
 * `ParameterAdmissionError`. What the parameter dialect can't say is refused, never left out.
 */
export function projectJsonSchemaToParameterDeclaration({
  schema,
  defaults,
  schemaId,
  schemaName,
}: AuthoredParameters): ParameterDeclaration {
  const { schema: structure, bindings } = createProjection({ ...schema });
  return admitParameterDeclaration({
    schema: {
      ...structure,
      $schema: pinnedSchema,
      $id: schemaId,
      $uses: [unitsExtension.declared],
      name: schemaName,
    },
    defaults,
    bindings,
  });
}

export interface ProjectedSchema {
  readonly schema: PlainRecord;
  readonly bindings: Record<string, ParameterBindingDeclaration>;
}

/** The schema in the parameter dialect, before it has an identity, and what its quantities declare. */
export function createProjection(authored: PlainRecord): ProjectedSchema {
  const nodes = admitAuthoredSchema(authored);
  const projection = projectToStructure(authored);
  refuseUnreferencedQuantities(nodes, projection.reached);
  return { schema: projection.schema, bindings: quantityBindingsOf(projection) };
}

/** Types that nothing refers to have no fields. An author who gave one a unit surely meant to use it. */
function refuseUnreferencedQuantities(
  nodes: readonly AuthoredNode[],
  reached: ReadonlySet<object>,
): void {
  const withQuantities = new Set<string>();
  const inUse = new Set<string>();
  for (const { node, pointer } of nodes) {
    const [definition] = /^\/(?:definitions|\$defs)\/[^/]*/.exec(pointer) ?? [];
    if (definition === undefined) continue;
    if (quantityClaimsOf(node)) withQuantities.add(definition);
    if (reached.has(node)) inUse.add(definition);
  }
  if (!withQuantities.isSubsetOf(inUse)) {
    unsupported('semantic annotation in an unreferenced definition', '');
  }
}

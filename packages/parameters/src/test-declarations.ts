// What this package's tests build declarations and manifests from.
import type { ContentDigest, JsonObject } from '@zorlen/core';
import type { ParameterDeclaration, ParameterDiagnostic } from '@zorlen/types';
import { ParameterAdmissionError } from './admission-error.ts';
import { pinnedSchema } from './dialect.ts';
import type { ManifestInput } from './manifest.ts';

/** A declaration of these properties; further keywords join its root schema. */
export function declarationOf(
  properties: JsonObject,
  {
    defaults = {},
    root = {},
    ...others
  }: Partial<ParameterDeclaration> & { readonly root?: JsonObject } = {},
): ParameterDeclaration {
  return {
    schema: { ...documentOf('Test'), type: 'object', properties, ...root },
    defaults,
    ...others,
  };
}

export function documentOf(name: string): JsonObject {
  return {
    $schema: pinnedSchema,
    $id: `urn:zorlen:test:${name}`,
    $uses: ['JSONSchemaUnits'],
    name,
  };
}

/** The grounds of a fact that was guessed. */
export const inferred = {
  origin: 'inferred',
  producer: 'namer',
  sourceRevision: 'r1',
  profile: 'p',
  rule: 'suffix',
  evidence: 'depth',
} as const;

export const digest: ContentDigest = `sha256:${'0'.repeat(64)}`;

export function manifestInputOf(declaration: ParameterDeclaration): ManifestInput {
  return {
    declaration,
    scope: { kind: 'source', authority: 'disk', root: '/project', entry: 'main.ts' },
    source: { id: 'kernel', version: '', revision: 'r1', capability: 'json-structure' },
    dependency: digest,
    middleware: digest,
    resolution: {},
    sourceFiles: { 'main.ts': digest, 'missing.ts': 'missing' },
  };
}

/** The first finding of the refusal that the work ends in. */
export async function findingOf(work: () => unknown): Promise<ParameterDiagnostic> {
  try {
    await work();
  } catch (error) {
    if (error instanceof ParameterAdmissionError) return error.diagnostics[0];
    throw error;
  }
  throw new Error('Nothing was refused.');
}

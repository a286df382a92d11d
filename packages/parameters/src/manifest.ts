/*
 * Compiles a declaration and its context into one frozen manifest. The declaration is admitted
 * first, then the identity parts; from these come the derived tables, and from the tables the
 * legacy projection. The whole content is measured against the size limits before its digest is
 * added as the revision. `storedResolution` and `manifestLimits` are exported, so that others can
 * normalise and measure in the same way.
 */
import {
  assertBoundedJson,
  cloneBoundedJson,
  deepFreeze,
  isPlainRecord,
  recordDigestOf,
  type BoundedJsonLimits,
  type ContentDigest,
} from '@zorlen/core';
import type {
  ParameterContext,
  ParameterDeclaration,
  ParameterManifest,
  ParameterResolution,
  ParameterScope,
  ParameterSource,
} from '@zorlen/types';
import { refuse } from './admission-error.ts';
import { admitParameterDeclaration } from './declaration.ts';
import { deriveTables } from './derived-tables.ts';
import { manifestProfile, parameterLimits } from './dialect.ts';
import { projectToLegacySchema } from './json-schema/legacy-projection.ts';
import {
  admitResolution,
  admitScope,
  admitSource,
  admitSourceFiles,
  requireDigest,
} from './manifest-identity.ts';

/**
 * Leaving out `sourceFiles` gives the same manifest as an empty record.
 */
export interface ManifestInput {
  readonly declaration: ParameterDeclaration;
  readonly scope: ParameterScope;
  readonly source: ParameterSource;
  readonly dependency: ContentDigest;
  readonly middleware: ContentDigest;
  readonly resolution: ParameterResolution;
  readonly sourceFiles?: ParameterContext['sourceFiles'];
}

/** Makes the parameter contract of a model from what its producer declared, and the context it did so in. */
export async function compileParameterManifest(input: ManifestInput): Promise<ParameterManifest> {
  const declaration = admitParameterDeclaration(input.declaration);
  const { schema, resources = {}, defaults, bindings: bindingDeclarations = {} } = declaration;
  if (!isPlainRecord(defaults)) refuse('INVALID_SCHEMA', 'parameter values must be an object');
  const dependency = requireDigest(input.dependency, 'identity.dependency');
  const middleware = requireDigest(input.middleware, 'identity.middleware');
  // The admit functions return the object they were given, so it is the clone that enters the
  // manifest and is frozen with it, not the caller's input.
  const resolution = storedResolution(
    admitResolution(cloneBoundedJson(input.resolution, parameterLimits)),
  );
  const scope = admitScope(cloneBoundedJson(input.scope, parameterLimits));
  const source = admitSource(cloneBoundedJson(input.source, parameterLimits));
  // The spread makes a new record, so the final freeze doesn't reach the caller's. Its size is
  // judged further down, under limits that grow with it.
  const sourceFiles = { ...admitSourceFiles(input.sourceFiles ?? {}) };

  // The projection needs the derived bindings, so the tables come first. Diagnostics of both steps
  // end up in one list.
  const { bindings, provenance, diagnostics } = deriveTables(declaration, source);
  const legacy = projectToLegacySchema(declaration, bindings);
  const content: Omit<ParameterManifest, 'revision'> = {
    version: 1,
    profile: manifestProfile,
    dialect: { core: '-04', units: '-03', activation: 'JSONSchemaUnits' },
    schema,
    resources,
    defaults,
    bindingDeclarations,
    bindings,
    provenance,
    diagnostics: [...diagnostics, ...legacy.diagnostics],
    legacyProjection: legacy.schema,
    scope,
    source,
    identity: { dependency, middleware, resolution, sourceFiles },
  };
  // Whoever receives the manifest applies the same limits to it.
  assertBoundedJson(content, manifestLimits(sourceFiles));
  // The digest is taken last, over everything but itself. A member added to the content therefore
  // changes the revision.
  return deepFreeze({ ...content, revision: recordDigestOf(content) });
}

/** "default" is how a resolution without a mode works, so it is never stored. */
export function storedResolution(resolution: ParameterResolution): ParameterResolution {
  // `{ mode: 'default' }` and `{}` both become `{}`, and so lead to the same revision.
  const { mode, ...others } = resolution;
  return mode === undefined || mode === 'default' ? others : { mode, ...others };
}

/** A project with many files must not use up the budget of the contract itself. */
export function manifestLimits(sourceFiles: ParameterContext['sourceFiles']): BoundedJsonLimits {
  const files = Object.entries(sourceFiles);
  // A single file `a.ts` marked `missing` adds one node and 4 + 7 = 11 characters.
  const characters = files.reduce((sum, [path, digest]) => sum + path.length + digest.length, 0);
  return {
    ...parameterLimits,
    maximumNodes: parameterLimits.maximumNodes + files.length,
    maximumCharacters: parameterLimits.maximumCharacters + characters,
  };
}

import {
  canonicalJson,
  cloneBoundedJson,
  escapeSegment,
  isPlainRecord,
  memberAt,
} from '@zorlen/core';
import type {
  ParameterContext,
  ParameterManifest,
  ParameterScope,
  ParameterSource,
} from '@zorlen/types';
import { refuse } from './admission-error.ts';
import { manifestProfile } from './dialect.ts';
import { admitSourceFiles } from './manifest-identity.ts';
import { compileParameterManifest, manifestLimits, storedResolution } from './manifest.ts';

/** What the host trusts about a manifest that came back to it. */
export interface ManifestExpectation {
  readonly scope: ParameterScope;
  readonly source: ParameterSource;
  readonly identity: ParameterContext;
  /** The producer's declaration as the first compilation admitted it. */
  readonly producerDeclaration: Pick<ParameterManifest, 'schema' | 'resources' | 'defaults'> & {
    readonly bindings: ParameterManifest['bindingDeclarations'];
  };
}

/**
 * Admits a manifest from elsewhere by compiling it anew, and gives the new one. Middleware may have added
 * bindings to it; whatever the producer declared, the context and the derived tables have to be as they were.
 */
export async function admitParameterManifest(
  value: unknown,
  expectation?: ManifestExpectation,
): Promise<ParameterManifest> {
  const candidate = readManifest(value);
  if (!candidate) return refuse('INVALID_SCHEMA', 'value is not a parameter manifest');
  const { schema, resources, defaults, bindingDeclarations: bindings } = candidate;
  const { scope, source, identity, revision } = candidate;
  const declaration = { schema, resources, defaults, bindings };
  if (expectation) {
    assertContext({ scope, source, identity }, expectation);
    assertProducerValuePreserved(expectation.producerDeclaration, declaration, '');
  }
  const compiled = await compileParameterManifest({ declaration, scope, source, ...identity });
  if (revision !== compiled.revision) {
    refuse('METADATA_CONFLICT', 'manifest revision does not match canonical semantic content', {
      pointer: '/revision',
      expected: compiled.revision,
      actual: revision,
    });
  }
  if (canonicalJson(candidate) !== canonicalJson(compiled)) {
    const message = 'manifest derived tables do not match the complete declaration';
    refuse('METADATA_CONFLICT', message);
  }
  return compiled;
}

/** For whoever has to tell a manifest from other data before it is admitted. */
export function isParameterManifestShape(value: unknown): value is ParameterManifest {
  try {
    return readManifest(value) !== undefined;
  } catch {
    return false; // beyond the limits, or no JSON
  }
}

/** A copy of the value when it has the form of a manifest. */
function readManifest(value: unknown): ParameterManifest | undefined {
  const copy: unknown = cloneManifestJson(value);
  const records = [
    'schema',
    'resources',
    'defaults',
    'bindingDeclarations',
    'bindings',
    'provenance',
    'legacyProjection',
    'scope',
    'source',
    'identity',
  ];
  const isManifest =
    isPlainRecord(copy) &&
    copy.version === 1 &&
    copy.profile === manifestProfile &&
    records.every((member) => isPlainRecord(copy[member])) &&
    Array.isArray(copy.diagnostics) &&
    typeof copy.revision === 'string';
  return isManifest ? (copy as unknown as ParameterManifest) : undefined;
}

/** A bounded copy of a manifest, whose table of source files has a budget of its own. */
function cloneManifestJson<T>(value: T): T {
  const sourceFiles = memberAt(memberAt(value, 'identity'), 'sourceFiles');
  return cloneBoundedJson(value, manifestLimits(admitSourceFiles(sourceFiles)));
}

function assertContext(
  context: Pick<ManifestExpectation, 'scope' | 'source' | 'identity'>,
  { scope, source, identity }: ManifestExpectation,
): void {
  const expected = {
    scope,
    source,
    identity: { ...identity, resolution: storedResolution(identity.resolution) },
  };
  if (canonicalJson(context) === canonicalJson(expected)) return;
  refuse('METADATA_CONFLICT', 'manifest identity does not match the trusted execution context', {
    pointer: '/identity',
  });
}

/** Everything that the producer said has to be there still; the effective declaration may say more. */
function assertProducerValuePreserved(
  producer: unknown,
  effective: unknown,
  pointer: string,
): void {
  if (isPlainRecord(producer) && isPlainRecord(effective)) {
    for (const [key, member] of Object.entries(producer)) {
      const place = `${pointer}/${escapeSegment(key)}`;
      assertProducerValuePreserved(member, memberAt(effective, key), place);
    }
    return;
  }
  const isSame = Array.isArray(producer)
    ? Array.isArray(effective) && canonicalJson(producer) === canonicalJson(effective)
    : Object.is(producer, effective);
  if (isSame) return;
  const message = 'effective declaration replaced producer-authored semantics';
  refuse('METADATA_CONFLICT', message, { pointer });
}

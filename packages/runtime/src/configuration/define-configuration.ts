/*
 * Turns a schema with its defaults and layout into a frozen definition that carries a plain JSON
 * manifest and a digest of it. The schema is exported twice, as what goes in and as what comes
 * out, and both exports feed the projections and the legacy part. The manifest is then written as
 * canonical text, and the digest is taken from that text, so the manifest has to be complete by
 * then.
 */
import {
  canonicalJson,
  cloneBoundedJson,
  contentDigestOf,
  deepFreeze,
  isPlainRecord,
  type ContentDigest,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { checkLayout, type ConfigurationUi } from './form-layout.ts';
import { materializeConfigurationJsonSchema } from './json-schema-export.ts';
import { configurationLimits } from './limits.ts';
import {
  createNativeConfigurationDeclaration,
  type NativeConfigurationProjection,
} from './native-projection.ts';
import { offersJsonSchema, type StandardSchema } from './standard-schema.ts';
import type { LayoutDiagnostic } from './ui-options.ts';

export interface ConfigurationSource<Output> {
  readonly id: string;
  readonly version: string;
  readonly schema: StandardSchema<Output>;
  /** Describes the values when `schema` can't: one with transforms has no JSON Schema of its output. */
  readonly jsonSchema?: unknown;
  readonly defaults?: JsonValue;
  readonly ui?: ConfigurationUi;
}

/** What a form is generated from, as plain JSON. */
export interface ConfigurationManifest {
  readonly version: 1;
  readonly source: { readonly id: string; readonly version: string };
  readonly parameters: {
    readonly input: NativeConfigurationProjection;
    readonly output: NativeConfigurationProjection;
  };
  readonly legacyProjection: {
    readonly dialect: 'draft-07';
    readonly inputSchema: JsonObject;
    readonly outputSchema: JsonObject;
  };
  readonly ui?: ConfigurationUi;
}

export interface ConfigurationDefinition<Output = unknown> {
  readonly manifest: ConfigurationManifest;
  readonly diagnostics: readonly LayoutDiagnostic[];
  readonly canonicalManifest: string;
  readonly schema: StandardSchema<Output>;
  /** Names this very definition: a form that was built from another one is refused. */
  readonly manifestDigest: () => Promise<ContentDigest>;
}

/** Declares a versioned set of values that a person fills in and a component consumes. */
export function defineConfiguration<Output>({
  id,
  version,
  schema,
  jsonSchema = schema,
  defaults,
  ui,
}: ConfigurationSource<Output>): ConfigurationDefinition<Output> {
  if (!isIdentity(id) || !isIdentity(version)) throw new Error('INVALID_IDENTITY');
  if (!offersJsonSchema(jsonSchema)) {
    throw new Error('Standard JSON Schema capability is required');
  }
  // Both directions are exported even if only one is of interest, so a schema that can't describe
  // its output fails here.
  const { input, output } = jsonSchema['~standard'].jsonSchema;
  const inputSchema = materializeConfigurationJsonSchema(input({ target: 'draft-07' }));
  const outputSchema = materializeConfigurationJsonSchema(output({ target: 'draft-07' }));
  // Absent defaults become an empty object. So does anything that isn't a plain record, such as a
  // list, when the input is declared below.
  const formDefaults = cloneBoundedJson(defaults ?? {}, configurationLimits);
  const source = { id, version };
  const manifest: ConfigurationManifest = {
    version: 1,
    source,
    parameters: {
      input: createNativeConfigurationDeclaration({
        schema: inputSchema,
        defaults: isPlainRecord(formDefaults) ? formDefaults : {},
        direction: 'input',
        source,
      }),
      output: createNativeConfigurationDeclaration({
        schema: outputSchema,
        defaults: {},
        direction: 'output',
        source,
      }),
    },
    legacyProjection: { dialect: 'draft-07', inputSchema, outputSchema },
    ...(ui && { ui: cloneBoundedJson(ui, configurationLimits) }),
  };
  // The layout is held against the input schema, since that describes what a person fills in. A
  // layout that doesn't fit throws; what is returned, such as an unknown icon, doesn't stop the
  // definition.
  const diagnostics = manifest.ui ? checkLayout(manifest.ui, inputSchema) : [];
  const canonicalManifest = canonicalJson(manifest);
  // Started once, so each call of `manifestDigest` gives the same promise. Promise.resolve accepts
  // a digest that is there at once as well as one that is still being computed.
  const digest = Promise.resolve(contentDigestOf(new TextEncoder().encode(canonicalManifest)));
  // The manifest and the diagnostics are frozen in depth, but the schema is handed on as it came.
  return Object.freeze({
    manifest: deepFreeze(manifest),
    diagnostics: deepFreeze(diagnostics),
    canonicalManifest,
    schema,
    manifestDigest: () => digest,
  });
}

/** Identities become parts of URNs, where they are percent-encoded. */
function isIdentity(value: unknown): boolean {
  // Allows 1 to 256 UTF-16 units: one, up to 254 between, and one more. Spaces may stand inside
  // but not at the ends, so 'a b' passes and ' ' fails. A lone surrogate is refused because
  // percent-encoding throws on it.
  return typeof value === 'string' && /^\S(?:.{0,254}\S)?$/.test(value) && value.isWellFormed();
}

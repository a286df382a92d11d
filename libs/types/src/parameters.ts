// The parameter contract of a model and the values a project keeps for it, as records.
// `@zorlen/parameters` admits declarations, compiles manifests and edits records.

import type { ContentDigest, JsonObject, JsonValue } from '@zorlen/core';
import type { NumericRepresentation, QuantitySpace } from './quantities.ts';

/** What a model's producer says about its parameters. Schemas are written in JSON Structure. */
export interface ParameterDeclaration {
  readonly schema: JsonObject;
  /** Further schema documents, by absolute URI. */
  readonly resources?: Readonly<Record<string, JsonObject>>;
  readonly defaults: JsonValue;
  /** Facts of fields by JSON pointer into the values; a segment "*" stands for any array index. */
  readonly bindings?: Readonly<Record<string, ParameterBindingDeclaration>>;
}

/** What a field's number means physically. */
export interface ParameterSemantics {
  /** A UCUM code. */
  readonly unit?: string;
  /** A quantity kind's URI. */
  readonly quantityKind?: string;
  readonly space?: QuantitySpace;
  /** The origin that a point is measured from; only points have one. */
  readonly reference?: string;
  /** Names the producer's ability to take this field in a unit that the project chooses. */
  readonly sourceUnitCapability?: string;
}

export interface ParameterBindingDeclaration extends ParameterSemantics {
  /** Who asserted each member of this declaration, by the member's name. */
  readonly provenance?: Readonly<Record<string, ParameterProvenance>>;
}

/** The facts in force for a field: its schema's unit and its declared binding together. */
export interface ParameterBinding extends ParameterSemantics {
  /** How the field's numbers are carried; "decimal" text is kept, but never computed with. */
  readonly representation?: NumericRepresentation;
  /** The schema node that governs the field. */
  readonly schema: { readonly resource: string; readonly pointer: string };
  readonly parameter: ParameterIdentity;
}

export interface ParameterIdentity {
  readonly value: string;
  /** "revision-scoped" names hold only until the source changes: array items have nothing better. */
  readonly stability: 'stable' | 'revision-scoped';
}

/** Who asserted a fact, and on what grounds. */
export interface ParameterProvenance {
  readonly origin: 'declared' | 'project' | 'inferred' | 'derived';
  readonly producer: string;
  readonly sourceRevision: string;
  /** The rule set and its settings; inferred facts have it. */
  readonly profile?: string;
  /** Inferred facts have it. */
  readonly rule?: string;
  /** What the fact was read from; inferred facts and a project's choices have it. */
  readonly evidence?: string;
}

/** One finding about a declaration or about values. */
export interface ParameterDiagnostic {
  readonly code: string;
  readonly message: string;
  /** The schema document concerned. */
  readonly resource: string;
  /** JSON pointer into that document. */
  readonly pointer: string;
  readonly expected?: JsonValue;
  readonly actual?: JsonValue;
  /** JSON pointer into the values, where the finding is about one of them. */
  readonly instancePointer?: string;
}

/** The checked parameter contract of one model as one producer described it. Equal revisions are equal contracts. */
export interface ParameterManifest {
  readonly version: 1;
  readonly profile: string;
  readonly dialect: {
    readonly core: '-04';
    readonly units: '-03';
    readonly activation: 'JSONSchemaUnits';
  };
  readonly schema: JsonObject;
  readonly resources: Readonly<Record<string, JsonObject>>;
  readonly defaults: JsonObject;
  readonly bindingDeclarations: Readonly<Record<string, ParameterBindingDeclaration>>;
  /** Keyed like the declarations. Where several templates match a field, the first one governs it. */
  readonly bindings: Readonly<Record<string, ParameterBinding>>;
  /**
   * Who asserted each fact, by claim: "<resource>#<schema pointer>/ucumUnit" or ".../@binding/<escaped key>/@<member>".
   */
  readonly provenance: Readonly<Record<string, ParameterProvenance>>;
  /** Findings that refuse nothing. */
  readonly diagnostics: readonly ParameterDiagnostic[];
  /** The schema and its bindings as draft-07 JSON Schema. */
  readonly legacyProjection: JsonObject;
  readonly scope: ParameterScope;
  readonly source: ParameterSource;
  readonly identity: ParameterContext;
  readonly revision: ContentDigest;
}

/** Where the parameters apply: a model file of a project, or a provider's configuration. */
export type ParameterScope =
  | {
      readonly kind: 'source';
      /** The file-system provider that holds the project. */
      readonly authority: string;
      readonly root: string;
      readonly entry: string;
      readonly checkout?: string;
    }
  | { readonly kind: 'provider'; readonly provider: string; readonly configuration: string };

/** Who produced the declaration. */
export interface ParameterSource {
  readonly id: string;
  readonly version: string;
  readonly revision: string;
  readonly capability: 'json-structure' | 'none';
}

/** The execution context that a manifest was made in. */
export interface ParameterContext {
  readonly dependency: ContentDigest;
  readonly middleware: ContentDigest;
  readonly resolution: ParameterResolution;
  /** Every source file that the description depended on. */
  readonly sourceFiles: Readonly<Record<string, ContentDigest | 'missing'>>;
}

export interface ParameterResolution {
  /** "default" is never stored. */
  readonly mode?: 'default' | 'declared-only';
  readonly profile?: string;
  readonly inferenceLanguage?: string;
  readonly projectBindingDigest?: ContentDigest;
  readonly sourceUnitDigest?: ContentDigest;
}

/** The saved parameter values of one model entry. */
export interface ParameterRecord {
  /** The group whose values are in force. */
  readonly activeGroup: string;
  readonly groups: Readonly<Record<string, ParameterGroup>>;
}

export interface ParameterGroup {
  /** Only what differs from the model's defaults has to be here. */
  readonly values: JsonObject;
  /** The unit that the project chose for a field, by JSON pointer into the values. */
  readonly units?: Readonly<Record<string, string>>;
  /** The fields whose stored number is in the chosen unit rather than in the producer's own. */
  readonly sourceUnits?: Readonly<Record<string, string>>;
}

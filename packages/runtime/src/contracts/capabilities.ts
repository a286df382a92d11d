import type { JsonObject } from '@zorlen/core';

/** What a kernel host can do, told to its client once it is initialised. */
export interface CapabilitiesManifest {
  readonly routes: readonly CapabilityRoute[];
  readonly registrations: readonly CapabilitySummary[];
}

/** One way to a format: an export of a kernel, a transcoder's edge, or the one through the other. */
export interface CapabilityRoute {
  /** Absent for a transcoder that takes files. */
  readonly kernelId?: string;
  readonly targetFormat: string;
  /** Present together: the format that the transcoder is given. */
  readonly sourceFormat?: string;
  readonly transcoderId?: string;
  /** "brep" keeps exact surfaces. */
  readonly fidelity: 'brep' | 'mesh';
  /** The schema's properties are the content keys that the route can carry. */
  readonly content?: SchemaWithDefaults;
  readonly exportOptions?: SchemaWithDefaults;
}

/** Options as callers may send them, in draft-07 JSON Schema. */
export interface SchemaWithDefaults {
  readonly schema: JsonObject;
  readonly defaults: JsonObject;
}

export interface CapabilitySummary {
  readonly kind: 'kernel' | 'bundler' | 'transcoder' | 'middleware';
  /** File extensions that it takes, without the leading dot. */
  readonly extensions: readonly string[];
}

import type { BoundedJsonLimits } from '@zorlen/core';

/** Names a declaration's own schema wherever a resource URI is needed. */
export const rootResource = 'urn:zorlen:parameter-schema:root';

/** The one meta-schema that parameter schemas are written for. */
export const pinnedSchema = 'https://json-structure.org/meta/extended/v0/#';

/** The units extension as declarations name it, and as the meta-schema offers it. */
export const unitsExtension = { declared: 'JSONSchemaUnits', offered: 'JSONStructureUnits' };

/** The form of manifests. Their revisions digest it, so a change of the tables' rules needs a new one. */
export const manifestProfile = 'qiv-parameter-manifest-v1';

/** The limits of declarations, manifests and values, which come from model code and workers. */
export const parameterLimits: BoundedJsonLimits = {
  code: 'PARAMETER',
  maximumNodes: 400_000,
  maximumDepth: 96,
  maximumCharacters: 16 * 1024 * 1024,
};

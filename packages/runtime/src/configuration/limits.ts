import type { BoundedJsonLimits } from '@zorlen/core';

/** The limits of all JSON of a configuration: its schemas, its defaults and the values that a form sends. */
export const configurationLimits: BoundedJsonLimits = {
  code: 'CONFIGURATION',
  maximumNodes: 100_000,
  maximumDepth: 64,
  maximumCharacters: 4 * 1024 * 1024,
};

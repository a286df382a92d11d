/*
 * Measures how long it takes to project, compile, check and tabulate a parameter schema of 500
 * fields, and prints a line for each. Everything is built from one authored schema with matching
 * defaults. The manifests are compiled outside the measured work, so the checks and the table are
 * timed without it.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ParameterDeclaration } from '@zorlen/types';
import {
  admitParameterValues,
  compileParameterManifest,
  defaultParameterRecord,
  projectJsonSchemaToParameterDeclaration,
  projectParameterValues,
} from './index.ts';

// Half of the fields are lengths in ten nested objects, the others plain numbers, texts and choices.
const groups = Array.from({ length: 10 }, (_, group) => `group${group}`);
/**
 * These 50 names are used again in each of the ten groups, which makes the 500 fields.
 */
const fields = Array.from({ length: 50 }, (_, index) => `field${index}`);
/**
 * Taken in turn by index, the four kinds fall on 13, 13, 12 and 12 of the 50 names, so 25 of them
 * have a unit.
 */
const kinds = [
  { schema: { type: 'number', minimum: 0, 'x-qiv-unit': 'mm' }, value: 12.5 },
  { schema: { type: 'integer', minimum: 1, maximum: 100 }, value: 4 },
  { schema: { type: 'number', exclusiveMinimum: 0, 'x-qiv-unit': 'mm' }, value: 3 },
  { schema: { type: 'string', enum: ['flat', 'domed'] }, value: 'flat' },
] as const;
/**
 * Schemas and defaults are both picked through this function, so a field's default belongs to the
 * same kind as its schema.
 */
const members = <T>(pick: (kind: (typeof kinds)[number]) => T) =>
  Object.fromEntries(fields.map((name, index) => [name, pick(kinds[index % kinds.length]!)]));
const perGroup = <T>(value: T) => Object.fromEntries(groups.map((name) => [name, value]));

const group = {
  type: 'object',
  properties: members(({ schema }) => schema),
  required: fields,
  additionalProperties: false,
};
const authored = {
  schema: { type: 'object', properties: perGroup(group), additionalProperties: false },
  defaults: perGroup(members(({ value }) => value)),
  schemaId: 'urn:zorlen:bench:parameters',
  schemaName: 'BenchParameters',
};
const digest: ContentDigest = `sha256:${'0'.repeat(64)}`;
/**
 * The context is the same for each compilation; only the declaration differs.
 */
const compile = (declaration: ParameterDeclaration) =>
  compileParameterManifest({
    declaration,
    scope: { kind: 'source', authority: 'bench', root: '/bench', entry: 'main.ts' },
    source: { id: 'bench', version: '1', revision: '1', capability: 'json-structure' },
    dependency: digest,
    middleware: digest,
    resolution: {},
  });

const declaration = projectJsonSchemaToParameterDeclaration(authored);
const manifest = await compile(declaration);
await measure('project 500 fields from JSON Schema', 20, () =>
  projectJsonSchemaToParameterDeclaration(authored),
);
await measure('compile 500 fields', 20, () => compile(declaration));
// One round holds all 10,000 calls, so the printed time is their total: 50 ms would mean 5 µs a
// call. The manifest is frozen, so the check prepared in the first call serves the others.
await measure('check 500 values, 10,000 times', 1, () => {
  for (let round = 0; round < 10_000; round++) admitParameterValues(manifest, authored.defaults);
});
await measure('check one changed value, 10,000 times', 1, () => {
  for (let round = 0; round < 10_000; round++) {
    // `field0` has a minimum of 0 and the rounds start there, so each value passes and the values
    // are never checked a second time on their own.
    admitParameterValues(manifest, { group3: { field0: round } });
  }
});

// Each item of a list looks for its template among the bindings of all fields.
const holes = Array.from({ length: 1000 }, (_, index) => ({ x: index, y: index }));
const { schema } = authored;
const hole = { type: 'object', properties: { x: { type: 'number' }, y: { type: 'number' } } };
/**
 * The root still forbids additional properties, so `holes` has to be declared as well as given a
 * default.
 */
const withList = await compile(
  projectJsonSchemaToParameterDeclaration({
    ...authored,
    schema: {
      ...schema,
      properties: { ...schema.properties, holes: { type: 'array', items: hole } },
    },
    defaults: { ...authored.defaults, holes },
  }),
);
await measure('table of 500 fields and 1,000 items', 5, () =>
  projectParameterValues(withList, defaultParameterRecord),
);

async function measure(name: string, rounds: number, work: () => unknown): Promise<void> {
  const start = performance.now();
  // Awaiting each round keeps asynchronous compilations from overlapping.
  for (let round = 0; round < rounds; round++) await work();
  const milliseconds = (performance.now() - start) / rounds;
  console.log(`${name.padEnd(40)} ${milliseconds.toFixed(1).padStart(7)} ms`);
}

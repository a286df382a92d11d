/*
 * Turns the member keywords of a schema into one check for objects. `recordChecks` gathers the
 * properties of the schema and its ancestors, builds a list of small checks, and wraps them in a
 * closure that works out once which members count and hands their names to each. Faults of one
 * member go through `checkMember` to get its path, while faults of the record as a whole are
 * reported at the record's own path.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { compilePattern } from '../../patterns/index.ts';
import { shown, type StructureFinding } from '../findings.ts';
import { ancestorsOf, propertiesOf } from '../inheritance.ts';
import { choiceCheck } from './choice-check.ts';
import type { SchemaCompiler } from './compile-schema.ts';
import {
  checkMember,
  fits,
  isMatch,
  memberFits,
  report,
  spend,
  type InstanceRun,
  type ValueCheck,
} from './instance-run.ts';

/** `names` are those of the members that count: see `namesOf`. */
export type RecordCheck = (record: PlainRecord, run: InstanceRun, names: readonly string[]) => void;

/** The checks of the members of objects, maps and choices. */
export function recordChecks(schema: PlainRecord, compiler: SchemaCompiler): ValueCheck[] {
  // A tuple's properties describe positions in a list, which `tupleCheck` judges, so they must not
  // be applied to an object.
  const type = schema['type'];
  if (type === 'tuple') return [];
  // What a choice extends, its chosen schema extends too.
  const bases = type === 'choice' ? undefined : ancestorsOf(compiler.findType, schema);
  // The schema comes first, then its ancestors. Properties and `required` are taken from the whole
  // lineage; the other keywords are read from the schema itself.
  const lineage = [schema, ...(bases ?? [])];
  const properties = propertiesOf(lineage);
  const checks = [
    ...memberChecks(schema, properties, compiler),
    ...patternChecks(schema, compiler),
    ...nameChecks(schema, compiler),
    ...lineage.flatMap(requiredChecks),
    ...dependencyChecks(schema),
    ...countChecks(schema),
    ...hasChecks(schema, compiler),
    ...(type === 'choice' ? [choiceCheck(schema, compiler)] : []),
  ];
  if (checks.length === 0) return [];
  return [
    (value, run) => {
      // Anything but a plain object passes here, as its kind is judged by the check of `type`.
      if (!isPlainRecord(value)) return;
      const names = namesOf(value, properties, run);
      // The names are paid for before the checks loop over them, so records with very many members
      // count towards the work limit even when they cause no findings.
      spend(run, names.length);
      for (const check of checks) check(value, run, names);
    },
  ];
}

/** At the root, `$schema` and `$uses` speak about the document, unless the schema declares them. */
function namesOf(
  record: PlainRecord,
  properties: ReadonlyMap<string, unknown>,
  run: InstanceRun,
): string[] {
  // An empty path means the root. There {"$schema": "x", "a": 1} counts as one member, so it fits
  // a `maxProperties` of 1; deeper down the same object has two.
  const names = Object.keys(record);
  if (run.path.length > 0) return names;
  return names.filter((name) => (name !== '$schema' && name !== '$uses') || properties.has(name));
}

function memberChecks(
  schema: PlainRecord,
  properties: ReadonlyMap<string, unknown>,
  { compile }: SchemaCompiler,
): RecordCheck[] {
  // `values` plays the part for maps that `additionalProperties` plays for objects: true or absent
  // lets undeclared members pass, false refuses them, and a schema judges them.
  const others =
    getOwn(schema, schema['type'] === 'map' ? 'values' : 'additionalProperties') ?? true;
  if (properties.size === 0 && others === true) return [];
  const declared = new Map<string, ValueCheck>();
  for (const [name, property] of properties) declared.set(name, compile(property as PlainRecord));
  const ofOthers = typeof others === 'boolean' ? undefined : compile(others as PlainRecord);
  return [
    (record, run, names) => {
      for (const name of names) {
        // A declared schema takes precedence, so the schema for other members is never applied to
        // a declared name.
        const check = declared.get(name) ?? ofOthers;
        if (check !== undefined) checkMember(check, record, name, run);
        else if (others === false && run.selectors.get(record) !== name) {
          checkMember(refuseAdditional, record, name, run);
        }
      }
    },
  ];
}

/**
 * Must be called through `checkMember`, which puts the member's name at the end of the path that
 * is read here. The same holds for `refuseName`.
 */
function refuseAdditional(_member: unknown, run: InstanceRun): void {
  const message = `there is no property ${shown(run.path.at(-1))}`;
  report(run, 'INSTANCE_ADDITIONAL_PROPERTY_NOT_ALLOWED', message);
}

function patternChecks(schema: PlainRecord, { compile }: SchemaCompiler): RecordCheck[] {
  const schemas = getOwn(schema, 'patternProperties') ?? getOwn(schema, 'patternKeys') ?? {};
  // A name that matches several patterns is judged by the schema of each of them.
  return Object.entries(schemas).flatMap(([source, subschema]) => {
    const pattern = compilePattern(source);
    if (pattern === undefined) return [];
    const check = compile(subschema as PlainRecord);
    return (record: PlainRecord, run: InstanceRun, names: readonly string[]) => {
      for (const name of names) {
        // When matching takes too long, `isMatch` records a refusal and answers true, so the
        // member is judged as well.
        if (isMatch(pattern, name, run)) checkMember(check, record, name, run);
      }
    };
  });
}

function nameChecks(schema: PlainRecord, { compile }: SchemaCompiler): RecordCheck[] {
  const ofNames = getOwn(schema, 'propertyNames') ?? getOwn(schema, 'keyNames');
  if (ofNames === undefined) return [];
  // This schema is applied to the name as a string, not to the member's value.
  const check = compile(ofNames as PlainRecord);
  return [
    (record, run, names) => {
      for (const name of names) {
        // What the schema finds about the name is dropped and replaced by a single finding, placed
        // at the member instead of the record.
        if (fits(check, name, run)) continue;
        checkMember(refuseName, record, name, run);
      }
    },
  ];
}

function refuseName(_member: unknown, run: InstanceRun): void {
  report(run, 'INSTANCE_MAP_KEY_INVALID', `${shown(run.path.at(-1))} is no name for a member`);
}

/** `required` lists names, or sets of names of which exactly one has to be complete. */
function requiredChecks(schema: PlainRecord): RecordCheck[] {
  const required = (getOwn(schema, 'required') ?? []) as readonly string[] | readonly string[][];
  if (required.length === 0) return [];
  // A plain list gives one finding for each missing name, a list of sets at most one for the
  // record.
  if (!isListOfSets(required)) return [(record, run) => reportMissing(record, required, run)];
  return [
    (record, run) => {
      // With [["a", "b"], ["c"]], a record with a and c passes, since only the second set is
      // complete. One with just a completes none, and one with a, b and c completes two; both are
      // reported.
      const complete = required.filter((names) =>
        names.every((name) => Object.hasOwn(record, name)),
      );
      if (complete.length === 1) return;
      const sets = required.map((names) => names.join(' and ')).join(', or ');
      const message = `exactly one of these has to be there: ${sets}`;
      report(run, 'INSTANCE_REQUIRED_PROPERTY_MISSING', message);
    },
  ];
}

function isListOfSets(
  required: readonly string[] | readonly string[][],
): required is readonly string[][] {
  // The first entry decides for the whole list, so the caller has to deal with an empty list
  // before asking.
  return Array.isArray(required[0]);
}

function reportMissing(record: PlainRecord, names: readonly string[], run: InstanceRun): void {
  for (const name of names) {
    // Presence is what counts: a member whose value is null or undefined isn't missing.
    if (Object.hasOwn(record, name)) continue;
    report(run, 'INSTANCE_REQUIRED_PROPERTY_MISSING', `${shown(name)} is missing`);
  }
}

function dependencyChecks(schema: PlainRecord): RecordCheck[] {
  const dependencies = Object.entries(getOwn(schema, 'dependentRequired') ?? {});
  // Each entry becomes its own check. With {"card": ["name", "address"]}, a record without `card`
  // passes, and one with `card` alone gets a single finding that lists both absent names.
  return dependencies.map(([name, needed]: [string, readonly string[]]) => (record, run) => {
    if (!Object.hasOwn(record, name)) return;
    const missing = needed.filter((other) => !Object.hasOwn(record, other));
    if (missing.length === 0) return;
    const message = `${shown(name)} also needs ${missing.map(shown).join(', ')}`;
    report(run, 'INSTANCE_DEPENDENT_REQUIRED', message);
  });
}

/**
 * `isExceeded` is true when the limit is broken, in either direction. A count equal to the limit
 * passes: with `minProperties` 2, one member is reported and two are not.
 */
const countKeywords: readonly (readonly [
  keyword: string,
  isExceeded: (count: number, limit: number) => boolean,
  code: StructureFinding['code'],
])[] = [
  ['minProperties', (count, limit) => count < limit, 'INSTANCE_MIN_PROPERTIES'],
  ['maxProperties', (count, limit) => count > limit, 'INSTANCE_MAX_PROPERTIES'],
  ['minEntries', (count, limit) => count < limit, 'INSTANCE_MAP_MIN_ENTRIES'],
  ['maxEntries', (count, limit) => count > limit, 'INSTANCE_MAP_MAX_ENTRIES'],
];

function countChecks(schema: PlainRecord): RecordCheck[] {
  return countKeywords.flatMap(([keyword, isExceeded, code]) => {
    const limit = getOwn(schema, keyword) as number | undefined;
    if (limit === undefined) return [];
    return (_record: PlainRecord, run: InstanceRun, names: readonly string[]) => {
      // The count is of the names from `namesOf`, so document keywords at the root don't help to
      // reach a minimum or break a maximum.
      if (!isExceeded(names.length, limit)) return;
      report(run, code, `it has ${names.length} members; ${keyword} is ${limit}`);
    };
  });
}

function hasChecks(schema: PlainRecord, { compile }: SchemaCompiler): RecordCheck[] {
  const wanted = getOwn(schema, 'has') as PlainRecord | undefined;
  if (wanted === undefined) return [];
  const check = compile(wanted);
  return [
    (record, run, names) => {
      // One fitting member is enough and ends the search. An empty record has none and is
      // reported.
      if (names.some((name) => memberFits(check, record, name, run))) return;
      report(run, 'INSTANCE_MIN_CONTAINS', 'none of its members is as wanted');
    },
  ];
}

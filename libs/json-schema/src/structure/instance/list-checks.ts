/*
 * Turns the list keywords of a schema into checks that run against arrays. Subschemas are compiled
 * once, while the checks are built, and the returned closures judge values later, adding findings
 * to the run they are given. A fault of one item is reported through `checkMember`, so its path
 * ends in the item's index; faults of length or count stay at the path of the list itself.
 */
import { getOwn, type PlainRecord } from '@zorlen/core';
import { ancestorsOf, propertiesOf } from '../inheritance.ts';
import type { SchemaCompiler } from './compile-schema.ts';
import {
  checkMember,
  keyOf,
  memberFits,
  report,
  type InstanceRun,
  type ValueCheck,
} from './instance-run.ts';

type ListCheck = (list: readonly unknown[], run: InstanceRun) => void;

/** The checks of the items of arrays, sets and tuples. */
export function listChecks(schema: PlainRecord, compiler: SchemaCompiler): ValueCheck[] {
  // For a tuple, its names alone decide the length and the item schemas, so `items`, `uniqueItems`
  // and the count keywords aren't read for it.
  const checks =
    schema['type'] === 'tuple'
      ? [tupleCheck(schema, compiler)]
      : [
          ...itemChecks(schema, compiler),
          ...uniqueChecks(schema),
          ...countChecks(schema),
          ...containsChecks(schema, compiler),
        ];
  // A value that is no array passes here without a finding; saying that a list was expected is
  // left to the check of `type`.
  return checks.map((check) => (value, run) => {
    if (Array.isArray(value)) check(value, run);
  });
}

/**
 * Position i is judged by the schema of the property that `names[i]` names, be it declared here or
 * inherited.
 */
function tupleCheck(schema: PlainRecord, { findType, compile }: SchemaCompiler): ListCheck {
  const properties = propertiesOf([schema, ...(ancestorsOf(findType, schema) ?? [])]);
  const names = schema['tuple'] as readonly string[];
  const items = names.map((name) => compile(properties.get(name) as PlainRecord));
  return (list, run) => {
    if (list.length !== items.length) {
      const message = `it has ${list.length} items instead of ${items.length}: ${names.join(', ')}`;
      report(run, 'INSTANCE_TUPLE_LENGTH_MISMATCH', message);
    }
    // With three names and two items, indexes 0 and 1 are still judged after the length is
    // reported. Surplus items have no schema and get no finding of their own.
    for (const [index, check] of items.slice(0, list.length).entries()) {
      checkMember(check, list, index, run);
    }
  };
}

function itemChecks(schema: PlainRecord, { compile }: SchemaCompiler): ListCheck[] {
  const items = getOwn(schema, 'items') as PlainRecord | undefined;
  if (items === undefined) return [];
  const check = compile(items);
  return [
    (list, run) => {
      for (let index = 0; index < list.length; index += 1) checkMember(check, list, index, run);
    },
  ];
}

function uniqueChecks(schema: PlainRecord): ListCheck[] {
  if (schema['type'] !== 'set' && getOwn(schema, 'uniqueItems') !== true) return [];
  return [
    (list, run) => {
      const met = new Set<unknown>();
      for (const [index, item] of list.entries()) {
        const key = keyOf(item, run);
        // Each repeat is reported at its own place: in [1, 2, 1, 1] those are indexes 2 and 3.
        if (met.has(key)) checkMember(reportDuplicate, list, index, run);
        met.add(key);
      }
    },
  ];
}

function reportDuplicate(_item: unknown, run: InstanceRun): void {
  report(run, 'INSTANCE_SET_DUPLICATE', 'an earlier item is the same');
}

function countChecks(schema: PlainRecord): ListCheck[] {
  const least = (getOwn(schema, 'minItems') as number | undefined) ?? 0;
  const most = (getOwn(schema, 'maxItems') as number | undefined) ?? Infinity;
  if (least === 0 && most === Infinity) return [];
  return [
    ({ length }, run) => {
      if (length < least) report(run, 'INSTANCE_MIN_ITEMS', `it has ${length} items, not ${least}`);
      if (length > most) report(run, 'INSTANCE_MAX_ITEMS', `it has more than ${most} items`);
    },
  ];
}

function containsChecks(schema: PlainRecord, { compile }: SchemaCompiler): ListCheck[] {
  const wanted = getOwn(schema, 'contains') as PlainRecord | undefined;
  if (wanted === undefined) return [];
  const check = compile(wanted);
  // Without `minContains` one fitting item is needed, so an empty list fails.
  const least = (getOwn(schema, 'minContains') as number | undefined) ?? 1;
  const most = (getOwn(schema, 'maxContains') as number | undefined) ?? Infinity;
  return [
    (list, run) => {
      // `memberFits` drops the findings of items that don't fit, since these are no faults here.
      const count = list.filter((_item, index) => memberFits(check, list, index, run)).length;
      if (count < least) {
        report(run, 'INSTANCE_MIN_CONTAINS', `${count} of its items are as wanted, not ${least}`);
      }
      if (count > most) {
        report(run, 'INSTANCE_MAX_CONTAINS', `${count} of its items are as wanted, not ${most}`);
      }
    },
  ];
}

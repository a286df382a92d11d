/*
 * Checks parsed JSON against the shape of a parameter record. Members are checked first, table by
 * table, and `refineParameterEntry` then compares them with each other. The tables only inspect
 * their value and never rebuild it, so the record that passes keeps its members as they were
 * parsed.
 */
import { deepFreeze, getOwn, isJsonObject, isPlainRecord, type JsonObject } from '@zorlen/core';
import type { ParameterGroup, ParameterRecord } from '@zorlen/types';
import { z } from 'zod';

/**
 * A table whose members fit the schema. Zod's own tables lose a member named "__proto__", and the next edit would then
 * delete it from the file.
 */
function tableOf<Member>(member: z.ZodType<Member>) {
  const table = z.custom<Readonly<Record<string, Member>>>(isPlainRecord, {
    error: 'Expected an object',
    abort: true,
  });
  // Reached only by plain records, because `abort` stops at anything else; `Object.entries` would
  // throw on null.
  return table.check(({ value, issues }) => {
    for (const [key, item] of Object.entries(value)) {
      for (const { path, message } of member.safeParse(item).error?.issues ?? []) {
        // The member's name goes before its own path, so bad values in group "a" are told at
        // groups, a, values. With `continue: false` the cross-checks don't run on malformed
        // groups.
        issues.push({
          code: 'custom',
          path: [key, ...path],
          message,
          input: item,
          continue: false,
        });
      }
    }
  });
}

/** Units by JSON pointer into the group's values. */
const unitsSchema = tableOf(z.string().min(1));

const groupSchema: z.ZodType<ParameterGroup> = z.strictObject({
  values: z.custom<JsonObject>(isJsonObject, 'Expected an object of parameter values'),
  units: unitsSchema.exactOptional(),
  sourceUnits: unitsSchema.exactOptional(),
});

export const fileParameterEntrySchema: z.ZodType<ParameterRecord> = z
  .strictObject({ activeGroup: z.string(), groups: tableOf(groupSchema) })
  .superRefine(refineParameterEntry);

/** The record of an entry that nobody has edited yet. */
export const defaultParameterRecord: ParameterRecord = deepFreeze({
  activeGroup: 'default',
  groups: { default: { values: {} } },
});

function refineParameterEntry(record: ParameterRecord, context: z.RefinementCtx): void {
  const report = (path: string[], message: string) =>
    context.addIssue({ code: 'custom', path, message });
  const { activeGroup, groups } = record;
  if (Object.keys(groups).length === 0) {
    report(['groups'], 'Expected at least one parameter group');
  }
  // Looks at own members only, so "toString" is no active group unless a group has that name.
  if (!Object.hasOwn(groups, activeGroup)) {
    report(['activeGroup'], 'Active parameter group does not exist');
  }
  for (const [name, { units = {}, sourceUnits = {} }] of Object.entries(groups)) {
    for (const [pointer, unit] of Object.entries(sourceUnits)) {
      // A source unit without a chosen unit fails too, as undefined is not "mm". A chosen unit
      // without a source unit is fine.
      if (getOwn(units, pointer) === unit) continue;
      const message = 'A source unit must equal the chosen unit for the same pointer';
      report(['groups', name, 'sourceUnits', pointer], message);
    }
  }
}

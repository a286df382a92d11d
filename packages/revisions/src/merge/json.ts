// Records whose values are merged one by one, whatever their text looks like.

import {
  escapeSegment,
  formatPointer,
  getOwn,
  isEqual,
  isPlainRecord,
  resolvePointer,
  setOwn,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterGroup, ParameterRecord } from '@zorlen/types';
import type { Preference } from './text.ts';

/** Reads and writes the saved parameters of a model. Both fail on what is no valid record. */
export interface ParameterRecordCodec {
  readonly read: (bytes: Uint8Array) => JsonValue;
  readonly serialize: (value: JsonValue) => Uint8Array;
}

export interface Sides<Value> {
  readonly base: Value;
  readonly ours: Value;
  readonly theirs: Value;
}

export type ParametersConflict = Sides<Uint8Array> & {
  readonly type: 'parameters';
  readonly path: string;
  readonly reason: 'unvalidated' | 'invalid' | 'overlap';
  /** The values that both sides changed. */
  readonly pointers: readonly string[];
};

export type FileMerge<Conflict> =
  | { readonly status: 'merged'; readonly content: Uint8Array }
  | { readonly status: 'conflicted'; readonly conflict: Conflict };

/** `undefined` stands for a member that isn't there, which is a value like any other here. */
type Member = JsonValue | undefined;

interface MergeNotes {
  /** Gets the pointer of each value that both sides changed. */
  readonly conflicts: string[];
  readonly prefer?: Preference | undefined;
}

/** Objects are merged member by member, lists and single values as a whole. */
export function mergeJsonValue(sides: Sides<Member>, pointer: string, notes: MergeNotes): Member {
  const { base, ours, theirs } = sides;
  if (isEqual(ours, theirs) || isEqual(base, theirs)) return ours;
  if (isEqual(base, ours)) return theirs;
  if (!isPlainRecord(base) || !isPlainRecord(ours) || !isPlainRecord(theirs)) {
    notes.conflicts.push(pointer);
    return notes.prefer === 'theirs' ? theirs : ours;
  }
  const merged: Record<string, JsonValue> = {};
  // Both computers that merge have to get the same order, and each calls the other side "theirs".
  for (const key of [...new Set([...Object.keys(ours), ...Object.keys(theirs)])].toSorted()) {
    const member = (side: Record<string, unknown>) => getOwn(side, key) as Member;
    const members = { base: member(base), ours: member(ours), theirs: member(theirs) };
    const value = mergeJsonValue(members, `${pointer}/${escapeSegment(key)}`, notes);
    if (value !== undefined) setOwn(merged, key, value);
  }
  return merged;
}

export function mergeParameterRecord(
  path: string,
  sides: Sides<Uint8Array>,
  { codec, prefer }: { readonly codec?: ParameterRecordCodec; readonly prefer?: Preference } = {},
): FileMerge<ParametersConflict> {
  const conflicted = (reason: ParametersConflict['reason'], pointers: readonly string[] = []) => {
    const conflict = { type: 'parameters', path, reason, pointers, ...sides } as const;
    return { status: 'conflicted', conflict } as const;
  };
  if (!codec) return conflicted('unvalidated');
  const { read, serialize } = codec;
  const conflicts: string[] = [];
  try {
    const records = { base: read(sides.base), ours: read(sides.ours), theirs: read(sides.theirs) };
    const merged = mergeRecords(records as unknown as Sides<ParameterRecord>, {
      conflicts,
      prefer,
    });
    if (conflicts.length > 0 && !prefer) return conflicted('overlap', conflicts);
    return { status: 'merged', content: serialize(merged as unknown as JsonValue) };
  } catch {
    return conflicted('invalid');
  }
}

function mergeRecords(records: Sides<ParameterRecord>, notes: MergeNotes): ParameterRecord {
  const numbers = mapSides(records, withoutUnits) as unknown as Sides<JsonValue>;
  const merged = mergeJsonValue(numbers, '', notes) as unknown as Groups;
  const groups = Object.entries(merged.groups).map(([name, { values }]) => {
    const { base, ours, theirs } = mapSides(records, (record) => getOwn(record.groups, name));
    if (!ours || !theirs) return [name, ours ?? theirs]; // the other side has no such group
    const sides = { base: base ?? { values: {} }, ours, theirs };
    return [name, withUnits(values, sides, formatPointer(['groups', name, 'values']), notes)];
  });
  return {
    activeGroup: mergeActiveGroup(records, merged, notes),
    groups: Object.fromEntries(groups) as ParameterRecord['groups'],
  };
}

type Groups = Pick<ParameterRecord, 'groups'>;

/**
 * Whoever only looks at another group has changed no value, so nobody is asked which one is to be in force. Both computers
 * that merge have to get the same one.
 */
function mergeActiveGroup(
  records: Sides<ParameterRecord>,
  { groups }: Groups,
  { conflicts, prefer }: MergeNotes,
): string {
  const { base, ours, theirs } = mapSides(records, ({ activeGroup }) => activeGroup);
  const sides = prefer === 'theirs' ? [theirs, ours] : [ours, theirs];
  const chosen = (prefer ? sides : sides.toSorted()).filter((name) => name !== base);
  const group = [...chosen, base].find((name) => Object.hasOwn(groups, name));
  if (group === undefined) conflicts.push('/activeGroup');
  return group ?? base;
}

function mapSides<From, To>(sides: Sides<From>, to: (side: From) => To): Sides<To> {
  return { base: to(sides.base), ours: to(sides.ours), theirs: to(sides.theirs) };
}

function withoutUnits({ groups }: Groups): Groups {
  const numbers = Object.entries(groups).map(([name, { values }]) => [name, { values }]);
  return { groups: Object.fromEntries(numbers) as ParameterRecord['groups'] };
}

/**
 * A number keeps the unit of the side that it is from. Units stand in tables of their own: merged like all other values, 12 mm
 * on one side and a chosen inch on the other would become 12 inches.
 */
function withUnits(
  values: ParameterGroup['values'],
  { base, ours, theirs }: Sides<ParameterGroup>,
  place: string,
  notes: MergeNotes,
): ParameterGroup {
  const units: Record<string, string> = {};
  const sourceUnits: Record<string, string> = {};
  for (const pointer of Object.keys({ ...ours.units, ...theirs.units })) {
    const number = resolvePointer(values, pointer);
    const has = (side: ParameterGroup) => isEqual(resolvePointer(side.values, pointer), number);
    const unitIn = (side: ParameterGroup): JsonValue => [
      getOwn(side.units ?? {}, pointer) ?? null,
      getOwn(side.sourceUnits ?? {}, pointer) ?? null,
    ];
    const unit =
      has(ours) && has(theirs)
        ? mergeJsonValue(
            { base: has(base) ? unitIn(base) : null, ours: unitIn(ours), theirs: unitIn(theirs) },
            `${place}${pointer}`,
            notes,
          )
        : unitIn(has(theirs) ? theirs : ours);
    const [chosen, source] = unit as readonly (string | null)[];
    if (chosen) setOwn(units, pointer, chosen);
    if (source) setOwn(sourceUnits, pointer, source);
  }
  return {
    values,
    ...(Object.keys(units).length > 0 && { units }),
    ...(Object.keys(sourceUnits).length > 0 && { sourceUnits }),
  };
}

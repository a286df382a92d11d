// What the records of machines are made of. All are strict: a member that nobody knows is refused.

import { isJsonValue, isPlainRecord, type JsonValue } from '@zorlen/core';
import type { Quantity } from '@zorlen/types';
import { z } from 'zod';

/** A frozen record with exactly these members. An absent one is left out, never undefined. */
export const record = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.strictObject(shape).readonly();

/** A frozen list. What a machine tells is bounded, however much it has to tell. */
export const listOf = <Item extends z.ZodType>(item: Item, maximum = 512) =>
  z.array(item).max(maximum).readonly();

export const maybe = z.exactOptional;

const wellFormed = (maximum: number) =>
  z
    .string()
    .min(1)
    .max(maximum)
    .refine((text) => text.isWellFormed(), 'Expected well-formed Unicode');

/** Something that a person reads. */
export const text = wellFormed(512);
/** Something that programs compare. */
export const identity = wellFormed(256);
export const message = wellFormed(1024);
/** A time with its offset, such as "2026-03-01T08:30:00.000Z". */
export const instant = z.iso.datetime({ offset: true });
export const milliseconds = z.number().nonnegative();
export const json = z.custom<JsonValue>(isJsonValue, 'Expected a JSON value');
export const jsonRecord = z.custom<Readonly<Record<string, JsonValue>>>(
  (value) => isPlainRecord(value) && isJsonValue(value),
  'Expected a record of JSON values',
);

/** A number with its unit and meaning, as `createQuantity` of `@zorlen/units` gives it. */
export const quantity = z.custom<Quantity>(
  (value) =>
    isPlainRecord(value) &&
    (typeof value['value'] === 'number' || typeof value['value'] === 'string') &&
    isPlainRecord(value['unit']) &&
    typeof value['space'] === 'string',
  'Expected a quantity',
);

export const axisName = z.string().min(1).max(8);
export const perAxis = z.record(axisName, z.number()).readonly();
export type PerAxis = z.infer<typeof perAxis>;
export const axisRange = record({ min: z.number(), max: z.number() });

/** A place for material: a tray of a feeder, or the spool beside the machine. */
export const slotAddress = record({ unitId: identity, slotId: identity });
export type SlotAddress = z.infer<typeof slotAddress>;

/** Who asked for something, as the host's admission knows them. */
export const requester = record({ kind: z.enum(['user', 'agent']), id: identity });
export type MachineRequester = z.infer<typeof requester>;

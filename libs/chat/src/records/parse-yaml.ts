import { isPlainRecord } from '@zorlen/core';
import { parse } from 'yaml';
import type { z } from 'zod';

/** Reads a record that people may edit too. Nothing when the text is blank. What can't be read must not be replaced. */
export function parseYaml<Value>(
  text: string,
  schema: z.ZodType<Value>,
  recordName: string,
): Value | undefined {
  if (text.trim() === '') return undefined;
  let value: unknown;
  try {
    value = parse(text);
  } catch (cause) {
    throw invalid(recordName, cause);
  }
  const version = isPlainRecord(value) ? value.version : undefined;
  if (version !== undefined && version !== 1 && version !== 2) {
    const advice = 'update Qiv before editing this record.';
    throw new Error(`Unsupported ${recordName} version; ${advice}`);
  }
  const { data, error } = schema.safeParse(value);
  if (error) throw invalid(recordName, error);
  return data;
}

function invalid(recordName: string, cause: unknown): Error {
  return new Error(`Invalid ${recordName}; restore the record before editing it.`, { cause });
}

// What requests about files are made of, whichever protocol carries them.
import { z } from 'zod';

export const path = z.string();
export const bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array, 'Expected bytes');
export const flag = z.exactOptional(z.boolean());
export const fileMode = z.literal(['100644', '100755']);

// Matching takes as many steps as a glob and a path have characters, multiplied.
export const glob = z.string().max(1000);
const kind = z.exactOptional(z.literal(['dir', 'file']));
const globs = z.exactOptional(z.array(glob).readonly());

export const preconditions = z
  .array(
    z.union([
      z.object({ path, expectedSha256: z.string() }),
      z.object({ path, expected: bytes.nullable() }),
    ]),
  )
  .readonly();

/** A change of one entry. The protocols differ in what the data may be, and in further fields. */
export function changeEntry<
  WriteData extends z.ZodType,
  AppendData extends z.ZodType,
  Fields extends z.ZodRawShape,
>(writeData: WriteData, appendData: AppendData, fields: Fields) {
  return z.discriminatedUnion('op', [
    z.object({
      op: z.literal('write'),
      path,
      data: writeData,
      mode: z.exactOptional(fileMode),
      create: flag,
      ...fields,
    }),
    z.object({ op: z.literal('append'), path, data: appendData, ...fields }),
    z.object({
      op: z.literal('delete'),
      path,
      kind,
      recursive: flag,
      ...fields,
    }),
    z.object({ op: z.literal('move'), from: path, to: path, replace: flag, kind, ...fields }),
    z.object({ op: z.literal('mkdir'), path, recursive: flag, ...fields }),
  ]);
}

export const watchFields = {
  paths: z.array(path).readonly(),
  recursive: flag,
  includes: globs,
  excludes: globs,
  coalesce: z.exactOptional(z.unknown()),
};

import { isJsonObject, isWireJson, messageOf, type JsonObject } from '@zorlen/core';
import { z } from 'zod';

const codeSchema = z.string();
const reasonSchema = z.string();
const metadataSchema = z.custom<JsonObject>((value) => isJsonObject(value) && isWireJson(value));

/** The form in which the error of a bridged operation crosses: more of it than a frame's own error. */
export const bridgeErrorSchema = z.object({
  message: z.string(),
  name: z.string(),
  stack: z.string().optional(),
  code: codeSchema.optional(),
  reason: reasonSchema.optional(),
  metadata: metadataSchema.optional(),
});
export type BridgeError = z.infer<typeof bridgeErrorSchema>;

/** Leaves out whatever the thrown value doesn't carry in the right form. */
export function serializeBridgeError(error: unknown): BridgeError {
  const isError = error instanceof Error;
  const fields = Object(error) as Record<string, unknown>;
  return bridgeErrorSchema.parse({
    message: messageOf(error),
    name: 'Error',
    ...(isError && {
      ...fieldIn(fields, 'name', z.string()),
      ...fieldIn(fields, 'stack', z.string()),
    }),
    ...fieldIn(fields, 'code', codeSchema),
    ...fieldIn(fields, 'reason', reasonSchema),
    ...fieldIn(fields, 'metadata', metadataSchema),
  });
}

function fieldIn(fields: Record<string, unknown>, name: string, schema: z.ZodType): object {
  const field = schema.safeParse(fields[name]);
  return field.success ? { [name]: field.data } : {};
}

/** The error again, with the far end's name, stack and fields. */
export function deserializeBridgeError(record: BridgeError): Error {
  const { message, ...fields } = record;
  return Object.assign(new Error(message), fields);
}

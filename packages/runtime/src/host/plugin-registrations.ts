import type { z } from 'zod';

/** Registrations of one role are told apart by their ids alone. */
export function assertUniqueIds(role: string, registrations: readonly { readonly id: string }[]) {
  const seen = new Set<string>();
  for (const { id } of registrations) {
    if (seen.has(id)) throw new Error(`Duplicate ${role} id: ${id}`);
    seen.add(id);
  }
}

/** The options that a plug-in starts with: those of its registration, completed by its schema. */
export async function parseOptions(
  schema: z.ZodType | undefined,
  options: unknown = {},
): Promise<unknown> {
  return schema ? schema.parseAsync(options) : options;
}

import { messageOf } from '@zorlen/core';
import type { z } from 'zod';
import type { KernelLogger } from '../../contracts/kernel-runtime.ts';

/** Registrations of one role are told apart by their ids alone. */
export function assertUniqueIds(
  role: string,
  registrations: readonly { readonly id: string }[],
): void {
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

export interface StartedPlugin {
  readonly id: string;
  readonly implementation: { onDispose?(context: unknown): void | Promise<void> };
  readonly context: unknown;
}

/** Disposes of each, also after one has failed to let go. */
export async function disposeEach(
  role: 'Bundler' | 'Transcoder',
  plugins: readonly StartedPlugin[],
  logger: KernelLogger,
): Promise<void> {
  for (const { id, implementation, context } of plugins) {
    try {
      await implementation.onDispose?.(context);
    } catch (error) {
      logger.warn(`${role} disposal failed`, { data: { id, error: messageOf(error) } });
    }
  }
}

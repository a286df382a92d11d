/*
 * Turns a configuration file into plain options, or into a reason why it doesn't apply. The file
 * is bundled and executed in the VM, and its default export is then checked against a schema that
 * also gives the options their type. Failures that the VM reports become readings; a rejected call
 * goes on to the caller.
 */
import type { ModuleVm } from '@zorlen/module-vm';
import { suiteTimes } from '@zorlen/types';
import { z } from 'zod';
import { TestCollector } from './authoring/library.ts';
import { issueOf, registerMetrova } from './runner/run-file.ts';

/**
 * Zod drops keys that an object schema doesn't list, so exporters pass the check and are gone from
 * the options. A listed key may be absent, but not present as undefined.
 */
const optionsSchema = z.object({
  include: z.array(z.string()).exactOptional(),
  exclude: z.array(z.string()).exactOptional(),
  testNamePattern: z.string().max(1024).exactOptional(), // a run takes no longer one
  testTimeout: z.int().positive().max(suiteTimes.deadline).exactOptional(),
  bail: z.boolean().exactOptional(),
});

export type MetrovaConfigOptions = z.infer<typeof optionsSchema>;

export const metrovaConfigSchema = z.discriminatedUnion('status', [
  z.object({ status: z.literal('absent') }),
  z.object({ status: z.literal('applied'), configPath: z.string(), options: optionsSchema }),
  z.object({
    status: z.literal('not-applied'),
    configPath: z.string(),
    reason: z.enum(['unresolved-import', 'invalid']),
    message: z.string().min(1),
  }),
]);

export type MetrovaConfigReading = z.infer<typeof metrovaConfigSchema>;

/** Runs a configuration file and reads its data. Its exporters are left alone. */
export async function readMetrovaConfig(
  vm: ModuleVm,
  configPath: string,
  signal: AbortSignal,
): Promise<MetrovaConfigReading> {
  const notApplied = (reason: 'unresolved-import' | 'invalid', message: string) =>
    ({ status: 'not-applied', configPath, reason, message }) as const;
  registerMetrova(vm, new TestCollector().exports);
  const bundle = await vm.bundle({ entryPath: configPath }, signal);
  if (!bundle.success) {
    const messages = bundle.issues.map((issue) => issueOf(issue).message);
    // One such message is enough, even among others of another kind; the reading still carries
    // them all.
    const isUnresolved = messages.some((message) =>
      /could not resolve|is not available/i.test(message),
    );
    return notApplied(isUnresolved ? 'unresolved-import' : 'invalid', messages.join('\n'));
  }
  const executed = await vm.execute(bundle.code, signal);
  // Comes before the check of success, so it is done for failed executions too.
  vm.forgetExecution(bundle.code);
  if (!executed.success) {
    return notApplied('invalid', executed.issues.map(({ message }) => message).join('\n'));
  }
  // Without a default export this is undefined, which the schema refuses, so the reading is
  // "invalid".
  const { data: options, error } = optionsSchema.safeParse(executed.value['default']);
  return error
    ? notApplied('invalid', z.prettifyError(error))
    : { status: 'applied', configPath, options };
}

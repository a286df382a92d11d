/*
 * Turns each reading of a project's configuration into the defaults for a run and a report for the
 * agent. The schema fixes the shape of a report, and the type is inferred from it, so the two
 * can't drift apart. A session remembers the last fault it told, so the same returned function
 * must be used from run to run; a fresh one would tell a known fault again.
 */
import type { MetrovaConfigOptions, MetrovaConfigReading } from '@zorlen/metrova';
import { z } from 'zod';

export const testModelConfigSchema = z
  .discriminatedUnion('status', [
    z.strictObject({ status: z.literal('applied'), path: z.string().min(1) }),
    z.strictObject({
      status: z.literal('not-applied'),
      path: z.string().min(1),
      code: z.literal('METROVA_CONFIG_NOT_APPLIED'),
      reason: z.enum(['unresolved-import', 'invalid']),
      message: z.string().min(1),
    }),
  ])
  .describe(
    'Whether the project’s metrova.config.* was applied. When applied, its include, exclude, testNamePattern and ' +
      'testTimeout are defaults that the same input fields replace when given, and its bail true stops the run at ' +
      'the first failure; no input field sets bail. When not applied, the same file, reason and message are reported ' +
      'once, and again after any of them changes or after the configuration was absent or applied. ' +
      '"unresolved-import" means that the file imports a package that only a native run (the "metrova run" command ' +
      'or the "qiv test" command) provides.',
  );

export type ConfigReport = z.infer<typeof testModelConfigSchema>;

export interface AppliedConfig {
  readonly defaults?: MetrovaConfigOptions;
  readonly report?: ConfigReport;
}

/** Tells of a configuration that can't be applied once, and not with every run. */
export function createMetrovaConfigSession(): (reading: MetrovaConfigReading) => AppliedConfig {
  let reported: string | undefined;
  return (reading) => {
    if (reading.status !== 'not-applied') {
      reported = undefined;
      if (reading.status === 'absent') return {};
      return { defaults: reading.options, report: { status: 'applied', path: reading.configPath } };
    }
    const { configPath: path, reason, message } = reading;
    // JSON keeps the borders between the parts: "a", "bc" and "ab", "c" give different keys, while
    // plain joining would make them equal.
    const key = JSON.stringify([path, reason, message]);
    // A repeated fault looks like an absent configuration to the caller: neither defaults nor
    // report.
    if (key === reported) return {};
    reported = key;
    const code = 'METROVA_CONFIG_NOT_APPLIED';
    return { report: { status: 'not-applied', path, code, reason, message } };
  };
}

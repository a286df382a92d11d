/*
 * Takes a run from the caller's arguments to the agent's output. The configuration fills what the
 * arguments leave open, discovery finds the files, the runner runs them while progress is relayed,
 * and the result is projected. If that projection shows claims refused for unsupported evidence,
 * the kernels of the models concerned are looked up and the same result is projected again with
 * them; the tests don't run twice. When no file is found, a fixed failed result takes the place of
 * a run.
 */
import {
  discoverMetrovaFiles,
  metrovaCodes,
  summarizeRun,
  type DiscoveryFileSystem,
  type MetrovaConfigOptions,
  type MetrovaRunner,
  type RunResult,
} from '@zorlen/metrova';
import type { KernelEvidence } from '../categories/suggestions.ts';
import { projectMetrovaRun, type TestModelOutput } from '../projection/project-run.ts';
import type { AppliedConfig, ConfigReport } from './config-session.ts';
import { observeMetrovaRunProgress, type TestProgress } from './progress.ts';

/** What the caller of a run may choose. */
export interface TestRunArguments {
  readonly files?: readonly string[] | undefined;
  readonly include?: readonly string[] | undefined;
  readonly exclude?: readonly string[] | undefined;
  readonly testNamePattern?: string | undefined;
  readonly testTimeout?: number | undefined;
  readonly workUnitLimit?: number | undefined;
}

export interface TestRun {
  readonly args: TestRunArguments;
  readonly config?: AppliedConfig;
  readonly discovery: DiscoveryFileSystem;
  readonly projectPath: string;
  /** Runs the tests. The runner belongs to the caller. */
  readonly runner: Pick<MetrovaRunner, 'run'> & Partial<Pick<MetrovaRunner, 'on'>>;
  readonly onProgress?: (progress: TestProgress) => void;
  readonly kernelEvidence?: (sourcePath: string) => Promise<KernelEvidence | undefined>;
}

export type TestRunOutput = TestModelOutput & { readonly config?: ConfigReport };

/** Finds the project's tests, runs them, and tells what they found as the agent reads it. */
export async function runMetrovaTests(run: TestRun): Promise<TestRunOutput> {
  const { discovery, projectPath, runner, onProgress, kernelEvidence, config } = run;
  // Split off because discovery has no use for bail, and because it comes from the configuration
  // alone.
  const { bail, ...args } = withConfigDefaults(run.args, config?.defaults);
  const files = await discoverMetrovaFiles(discovery, projectPath, args);
  const { testNamePattern, testTimeout, workUnitLimit } = args;
  // The method is handed over on its own, so it is bound to keep its runner as this. Without a
  // listener or without on there is no relay, and the call in finally does nothing.
  const stopRelay =
    onProgress && runner.on && observeMetrovaRunProgress(runner.on.bind(runner), onProgress);
  let result: RunResult;
  try {
    result =
      files.length === 0
        ? withoutFiles
        : await runner.run({
            files,
            ...(testNamePattern !== undefined && { testNamePattern }),
            ...(testTimeout !== undefined && { testTimeout }),
            ...(workUnitLimit !== undefined && { workUnitLimit }),
            ...(bail && { bail }),
          });
  } finally {
    stopRelay?.();
  }
  const output = projectMetrovaRun(result);
  const kernels = kernelEvidence && (await evidenceKernels(output, kernelEvidence));
  return {
    ...(kernels && kernels.size > 0 ? projectMetrovaRun(result, kernels) : output),
    ...(config?.report && { config: config.report }),
  };
}

/**
 * The two fields after the spread replace those of the summary. With failed at 1, runStatus
 * answers "failed" before it reaches its check for zero selected tests, which would answer
 * "not-run".
 */
const withoutFiles: RunResult = {
  ...summarizeRun([], {
    notRunFiles: [],
    cancelled: false,
    bailed: false,
    issues: [
      {
        code: metrovaCodes.noTests,
        severity: 'error',
        message:
          'No file of tests was found. Tests stand in files such as plate.metrova.ts, unless files or include name others.',
      },
    ],
  }),
  success: false,
  failed: 1,
};

/** What a caller leaves open, the configuration decides. */
export function withConfigDefaults(
  args: TestRunArguments,
  defaults: MetrovaConfigOptions = {},
): TestRunArguments & { readonly bail: boolean } {
  const listOf = (key: 'include' | 'exclude') => {
    const own = args[key];
    const list = own && own.length > 0 ? own : defaults[key];
    return list && { [key]: [...list] };
  };
  const testNamePattern = args.testNamePattern ?? defaults.testNamePattern;
  // Only null or undefined falls back to the default, so a timeout of 0 from the caller stands.
  const testTimeout = args.testTimeout ?? defaults.testTimeout;
  // Taken out so that a caller's empty list doesn't slip through with the other fields when there
  // is no default to replace it.
  const { include: _, exclude: __, ...others } = args;
  return {
    ...others,
    ...listOf('include'),
    ...listOf('exclude'),
    ...(testNamePattern !== undefined && { testNamePattern }),
    ...(testTimeout !== undefined && { testTimeout }),
    bail: defaults.bail === true,
  };
}

/** The kernels of the models that could not answer a claim. */
export async function evidenceKernels(
  { failures, lineage = [] }: Pick<TestModelOutput, 'failures' | 'lineage'>,
  kernelEvidence: (sourcePath: string) => Promise<KernelEvidence | undefined>,
): Promise<Map<string, KernelEvidence>> {
  const refused = new Set(
    failures
      .filter(({ category }) => category === 'unsupported-evidence')
      .map(({ targetFile }) => targetFile),
  );
  // The choice goes by file, so all loads of a refused file are looked up, even those that the
  // refused claim doesn't name.
  const loads = lineage
    .filter(({ file }) => refused.has(file))
    .flatMap((file) => file.lineage.loads.map(({ evidence }) => evidence.sourcePath));
  const found = await Promise.all(
    Array.from(new Set(loads), async (path) => {
      // A rejected lookup counts as no evidence, since the tests have already run and their result
      // must still be told. The Set above ensures that each path is asked for once.
      const kernel = await kernelEvidence(path).catch(() => undefined);
      return kernel ? ([[path, kernel]] as const) : [];
    }),
  );
  return new Map(found.flat());
}

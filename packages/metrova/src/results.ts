import type { JsonObject, JsonValue } from '@zorlen/core';
import { z } from 'zod';

export interface MetrovaDiagnostic {
  readonly code: string;
  readonly severity: 'error';
  readonly message: string;
  readonly suggestion?: string;
  readonly details?: JsonObject;
}

/** A failure that brings its diagnostics along, such as a model that can't be loaded. */
export class MetrovaError extends Error {
  readonly diagnostics: readonly MetrovaDiagnostic[];

  constructor(diagnostics: readonly MetrovaDiagnostic[]) {
    super(diagnostics.map(({ message }) => message).join('\n'));
    this.name = 'MetrovaError';
    this.diagnostics = diagnostics;
  }
}

/** What became of one claim. "limit" and "inconclusive" leave it open. */
export type ClaimStatus =
  | 'passed'
  | 'failed'
  | 'unsupported'
  | 'inconclusive'
  | 'limit'
  | 'invalid'
  | 'engine-error';

export interface ClaimReport {
  readonly claimId: string;
  readonly status: ClaimStatus;
  readonly polarity: 'positive';
  readonly claim: { readonly capability: string; readonly expected: JsonValue };
  /** What was measured, in millimetres. */
  readonly result: JsonValue;
  readonly diagnostics: readonly MetrovaDiagnostic[];
  readonly evidence?: { readonly kind: 'mesh' | 'brep'; readonly accuracy?: number };
  /** The claim, its plan and its result as texts, which are equal whenever these are. */
  readonly canonicalClaim: string;
  readonly canonicalPlan: string;
  readonly canonicalResult: string;
}

export interface RunnerAssertion {
  /** The matcher. */
  readonly kind: string;
  readonly passed: boolean;
  readonly report?: ClaimReport;
  readonly diagnostics?: readonly MetrovaDiagnostic[];
  readonly loadId?: string;
  readonly durationMs?: number;
}

export interface RunnerTest {
  readonly name: string;
  /** The names of the groups around it. */
  readonly suite: readonly string[];
  readonly ordinal: number;
  readonly status: 'done' | 'skipped' | 'not-run';
  readonly assertions: readonly RunnerAssertion[];
  /** Why the test itself could not go on. */
  readonly diagnostics: readonly MetrovaDiagnostic[];
  readonly durationMs: number;
}

const counts = {
  discovered: z.number(),
  selected: z.number(),
  completed: z.number(),
  passed: z.number(),
  failed: z.number(),
  unsupported: z.number(),
  inconclusive: z.number(),
  skipped: z.number(),
  notRun: z.number(),
};

const moduleAccountingSchema = z.object(counts);
export type ModuleAccounting = z.infer<typeof moduleAccountingSchema>;

const runAccountingSchema = z.object({
  ...counts,
  discoveryComplete: z.boolean(),
  cancelled: z.boolean(),
  bailed: z.boolean(),
  notRunFiles: z.array(z.string()),
});
export type RunAccounting = z.infer<typeof runAccountingSchema>;

const sourceRevisionSchema = z.object({
  entry: z.string(),
  files: z.record(z.string(), z.string()),
});

/** Which models a file of tests has loaded, and from which sources. */
export const runLineageSchema = z.object({
  loads: z.array(
    z.object({
      loadId: z.string(),
      status: z.enum(['complete', 'failed']),
      evidence: z.object({
        sourcePath: z.string(),
        sourceRevision: sourceRevisionSchema.exactOptional(),
        rootDir: z.string().exactOptional(),
      }),
    }),
  ),
});
export type RunLineage = z.infer<typeof runLineageSchema>;
export type LoadLineage = RunLineage['loads'][number];

export interface ModuleResult {
  /** Whether the file could be bundled and run; its tests may have failed all the same. */
  readonly success: boolean;
  readonly issues: readonly { readonly code: string; readonly message: string }[];
  readonly tests: readonly RunnerTest[];
  readonly lineage?: RunLineage;
  readonly accounting?: ModuleAccounting;
}

export interface FileResult {
  readonly file: string;
  readonly result: ModuleResult;
  readonly durationMs?: number;
}

export interface RunResult {
  readonly success: boolean;
  readonly passed: number;
  readonly failed: number;
  readonly selectedTests: number;
  readonly files: readonly FileResult[];
  readonly lineageStatus: 'complete' | 'partial';
  readonly accounting: RunAccounting;
  /** Milliseconds that the run could take, where they were over before its end. */
  readonly expiredBudget?: number;
  /** What concerns the run as a whole. */
  readonly issues: readonly MetrovaDiagnostic[];
}

export interface RunOptions {
  readonly files: readonly string[];
  readonly testNamePattern?: string | RegExp;
  /** Milliseconds for each test. */
  readonly testTimeout?: number;
  /** The work units that each claim may cost. */
  readonly workUnitLimit?: number;
  readonly bail?: boolean;
}

export type RunEvent =
  | { readonly type: 'run-start'; readonly files: readonly string[] }
  | { readonly type: 'file-start'; readonly file: string }
  | {
      readonly type: 'test-start';
      readonly file: string;
      readonly test: Pick<RunnerTest, 'name' | 'suite' | 'ordinal'>;
    }
  | { readonly type: 'test-complete'; readonly file: string; readonly test: RunnerTest }
  | ({ readonly type: 'file-complete' } & FileResult)
  | { readonly type: 'run-complete'; readonly result: RunResult };

export type RunEventOf<Type extends RunEvent['type']> = Extract<RunEvent, { readonly type: Type }>;

/** Runs files of tests, one run at a time. */
export interface MetrovaRunner {
  run(options: RunOptions): Promise<RunResult>;
  on<Type extends RunEvent['type']>(
    type: Type,
    handler: (event: RunEventOf<Type>) => void,
  ): () => void;
  /** The run answers with what it has. */
  abort(reason: string): void;
  close(): Promise<void>;
}

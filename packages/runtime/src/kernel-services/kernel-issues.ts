import { kernelIssueCodes, type KernelIssue, type KernelIssueCode } from '@zorlen/types';
import type { KernelLogger } from '../contracts/kernel-runtime.ts';

/** An issue as bundlers and script runs report it. Its code may be one that only they know. */
export interface RawIssue extends Partial<Omit<KernelIssue, 'code' | 'type' | 'severity'>> {
  readonly message: string;
  readonly code?: string;
  readonly type?: string;
  readonly severity?: string;
}

/**
 * Issues of a bundle or a run as a kernel answers them. Those without a place are put at the file's start. For kernels that
 * get issues in another form than ours.
 */
export function convertRawIssuesToKernelIssues(
  issues: readonly RawIssue[],
  fallbackFileName: string,
): KernelIssue[] {
  const converted = issues.map((issue): KernelIssue => ({
    ...issue,
    code: isKernelIssueCode(issue.code) ? issue.code : 'RUNTIME',
    type: 'runtime',
    severity: issue.severity === 'warning' ? 'warning' : 'error',
  }));
  return enrichIssueLocation(converted, fallbackFileName);
}

function isKernelIssueCode(code: string | undefined): code is KernelIssueCode {
  return kernelIssueCodes.some((known) => known === code);
}

/** Puts issues that name no place at the start of the entry file. */
export function enrichIssueLocation(
  issues: readonly KernelIssue[],
  vmEntryPath: string,
): KernelIssue[] {
  const start = { fileName: vmEntryPath, startLineNumber: 1, startColumn: 1 };
  return issues.map((issue) => ({ ...issue, location: issue.location ?? start }));
}

/** Warns of a model whose function has no `return`: it is no failure, but hardly meant. */
export function createNothingReturnedIssue(kernelId: string): KernelIssue {
  return {
    message: 'The model returned nothing. Its function must return the shapes.',
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'warning',
    details: { producer: { kernelId } },
  };
}

export function logKernelIssues(issues: readonly KernelIssue[], logger: KernelLogger): void {
  for (const issue of issues) {
    logger.custom(issue.severity === 'warning' ? 'warn' : 'error', issue.message, { data: issue });
  }
}

/** What an evaluation, a render or an export throws for a model's faults: its issues are reported as they are. */
export class KernelBuildError extends Error {
  readonly issues: readonly KernelIssue[];

  constructor(issues: readonly KernelIssue[], options?: ErrorOptions) {
    super(issues.map(({ message }) => message).join('\n'), options);
    this.name = new.target.name;
    this.issues = issues;
  }
}

/** Thrown when a model asks for files that `readModelFiles` didn't give. It is run again with them. */
export class FilesWantedError extends KernelBuildError {
  readonly wantedFiles: readonly string[];

  constructor(wantedFiles: readonly string[]) {
    const message = `The model asks for more files each time it runs, such as "${wantedFiles[0]}".`;
    super([{ message, code: 'RESOURCE_LIMIT', type: 'runtime', severity: 'error' }]);
    this.wantedFiles = wantedFiles;
  }
}

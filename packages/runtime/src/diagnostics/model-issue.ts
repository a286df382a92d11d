import { messageOf } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { deriveLocationFromFrames } from './error-location.ts';
import { createFrameClassifier } from './frame-classifiers.ts';
import { resolveSourcePath } from './source-names.ts';
import { parseStackTrace } from './stack-trace.ts';
import { explainUndeclaredName } from './undeclared-name.ts';

export interface ModelRun {
  readonly kernelId: string;
  /** The source map of the bundle that ran, if the run came as far as that. */
  readonly sourceMap?: string | undefined;
  readonly entryUrl?: string | undefined;
  /** The bundle's code. */
  readonly code?: string | undefined;
}

/** Tells where in the person's own source a throw of model code came from. */
export function createModelIssue(
  error: unknown,
  { kernelId, sourceMap, entryUrl, code }: ModelRun,
): KernelIssue {
  const stackFrames = parseStackTrace(error, {
    classifyFrame: createFrameClassifier(),
    sourceMap,
    lastEntryName: entryUrl,
    resolveSourcePath,
  });
  const location = deriveLocationFromFrames(stackFrames, sourceMap, resolveSourcePath);
  return {
    message: explainRefusal(error) ?? explainUndeclaredName(messageOf(error), code),
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'error',
    stackFrames,
    ...(location && { location }),
    details: { producer: { kernelId } },
  };
}

/**
 * Says what models do in place of what the host refuses. `fetch` only says that it failed, and Node.js gives advice that is for
 * others. It also looks for "./list.csv" in its own folder, and says that there is none.
 */
export function explainRefusal(error: unknown): string | undefined {
  const { cause = error } = Object(error) as Partial<Error>;
  const {
    code,
    permission = 'Net', // missing where a request failed on its way
    syscall,
  } = Object(cause) as Readonly<Record<string, unknown>>;
  const isDenied = code === 'ERR_ACCESS_DENIED';
  if (isDenied && permission === 'Net') {
    return 'Models have no network. Put what this one loads into the project.';
  }
  return (isDenied && permission === 'FileSystemRead') || (code === 'ENOENT' && syscall === 'open')
    ? 'Models can’t open files. Import what this one reads from the project: import list from "./list.csv", or const list = require("./list.csv").'
    : undefined;
}

import { messageOf } from '@zorlen/core';
import type { ExecuteResult } from '@zorlen/runtime';

export type ExecutedModule = { readonly entryUrl: string } & (
  | { readonly value: Readonly<Record<string, unknown>> }
  | { readonly error: unknown }
);

/**
 * Runs code as a module of its own, each time anew. No module is ever freed again, so whoever has run the
 * same code before should keep its exports.
 */
export async function executeCode(
  code: string,
  signal: AbortSignal = new AbortController().signal,
): Promise<ExecuteResult> {
  try {
    signal.throwIfAborted();
    const module = await load(code);
    signal.throwIfAborted();
    return 'error' in module
      ? { ...failedExecution(module.error), thrown: module }
      : { success: true, ...module };
  } catch (error) {
    return failedExecution(error);
  }
}

export function failedExecution(error: unknown) {
  const issue = { code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
  return { success: false, issues: [{ message: messageOf(error), ...issue }] } as const;
}

async function load(code: string): Promise<ExecutedModule> {
  if (!globalThis.process) return executeCodeFromObjectUrl(code);
  const { executeCodeFromFile } = await import('./execute-from-file.ts');
  return executeCodeFromFile(code);
}

/** Runs code in a page, which has no files. */
async function executeCodeFromObjectUrl(code: string): Promise<ExecutedModule> {
  const entryUrl = URL.createObjectURL(new Blob([code], { type: 'application/javascript' }));
  try {
    return await importModule(entryUrl);
  } finally {
    URL.revokeObjectURL(entryUrl);
  }
}

/** Gives what the module exports, or what it threw. */
export function importModule(entryUrl: string): Promise<ExecutedModule> {
  return import(entryUrl).then(
    (value) => ({ entryUrl, value }),
    (error: unknown) => ({ entryUrl, error }),
  );
}

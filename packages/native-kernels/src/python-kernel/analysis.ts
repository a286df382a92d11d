/*
 * Asks the Python worker what a model depends on and which parameters it declares, and shares the
 * answer through the context. The files that a model was seen to read go into the request and into
 * the key, so when evaluation adds to them, the next call analyzes again.
 */
import type { KernelRuntime } from '@zorlen/runtime';
import type { ParameterDeclaration } from '@zorlen/types';
import { z } from 'zod';
import { pyprojectPath } from '../python/library-pins.ts';
import type { PythonKernelContext } from './context.ts';

const analysisSchema = z.object({
  resolved: z.array(z.string()),
  unresolved: z.array(z.string()),
  declaration: z.custom<ParameterDeclaration>((value) => typeof value === 'object').optional(),
});

export type Analysis = z.output<typeof analysisSchema>;

/** Has the worker read a model without running it, once for each operation. */
export async function analyzeModel(
  entryPath: string,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<Analysis> {
  const { operationId, signal, tracer } = runtime;
  // Each evaluation reads the project's pins.
  const observedDependencies = [...(await observedBy(entryPath, runtime, context)), pyprojectPath];
  const { kernelId, session, analysis: known } = context;
  const key = [entryPath, ...observedDependencies].join('\0');
  // The operation's number is compared too, because the same paths may hold other contents in a
  // later operation.
  if (known?.operationId === operationId && known.key === key) return known.result;
  const analyze = async () => {
    const span = tracer.startSpan(`${kernelId}.analyze`, { entryPath });
    try {
      return await session.request({
        method: 'analyze',
        params: { entryPath, observedDependencies },
        schema: analysisSchema,
        signal,
      });
    } finally {
      span.end();
    }
  };
  const result = analyze();
  // The promise is stored before it settles, so callers that overlap share one request. A failure
  // is shared in the same way until the operation or the key changes.
  context.analysis = { operationId, key, result };
  return result;
}

/** Where another process has run the model, the kernel's host may know what it has read. */
async function observedBy(
  entryPath: string,
  runtime: Pick<KernelRuntime, 'readModelFiles'>,
  { observedDependencies }: PythonKernelContext,
): Promise<readonly string[]> {
  const known = observedDependencies.get(entryPath);
  if (known) return known;
  const read = [...(await runtime.readModelFiles(entryPath)).keys()];
  // An empty answer isn't remembered, so the host is asked again next time.
  if (read.length > 0) observedDependencies.set(entryPath, read);
  return read;
}

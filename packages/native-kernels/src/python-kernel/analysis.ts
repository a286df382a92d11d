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
export function analyzeModel(
  entryPath: string,
  { operationId, signal, tracer }: KernelRuntime,
  context: PythonKernelContext,
): Promise<Analysis> {
  const { kernelId, session, analysis: known } = context;
  // Each evaluation reads the project's pins.
  const observedDependencies = [
    ...(context.observedDependencies.get(entryPath) ?? []),
    pyprojectPath,
  ];
  const key = [entryPath, ...observedDependencies].join('\0');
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
  context.analysis = { operationId, key, result };
  return result;
}

/*
 * Describes the kernel to the runtime: its file extension, options, view and export. The work
 * itself is left to the operations, which are made when the runtime asks for them.
 */
import { defineKernel, glbExport, modelView } from '@zorlen/runtime';
import { z } from 'zod';
import type { PlovaniteEngineBackend } from './engine.ts';
import { kernelId } from './identity.ts';

export type { PlovaniteEngineBackend } from './engine.ts';

/**
 * Strict, so an unknown option is an error rather than ignored.
 */
const optionsSchema = z.strictObject({
  libraryTracing: z.enum(['off', 'summary', 'per-call']).optional(),
});

export type PlovaniteOptions = z.output<typeof optionsSchema>;

export const plovaniteIdentity = { id: kernelId, version: '27' } as const;

/** Defines the kernel of models in the OpenSCAD language over an engine, which is loaded when a model needs it. */
export function createPlovaniteKernel(
  loadBackend: () => PlovaniteEngineBackend | Promise<PlovaniteEngineBackend>,
) {
  return defineKernel({
    ...plovaniteIdentity,
    extensions: ['scad'],
    optionsSchema,
    views: {
      model: modelView({ content: ['includeEdges'] }),
    },
    exports: {
      glb: glbExport({ content: ['includeEdges'] }),
    },
    // Imports `kernel.ts` on demand, so that defining the kernel doesn't load it. `loadBackend` is
    // passed on without being called here.
    async operations() {
      const { createOperations } = await import('./kernel.ts');
      return createOperations(loadBackend);
    },
  });
}

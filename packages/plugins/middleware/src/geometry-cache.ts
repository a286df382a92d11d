import type { JsonObject } from '@zorlen/core';
import {
  defineMiddlewareV2,
  type CanonicalAction,
  type KernelEvaluateRequest,
} from '@zorlen/runtime';

/** Builds no model that was built before, here or by another kernel host. */
export const geometryCache = defineMiddlewareV2({
  id: 'geometry-cache',
  name: 'Geometry cache',
  mutates: false,

  async wrapEvaluate(input, handler, { compute, signal, dependencyHash }) {
    if (compute.status === 'off') return handler(input);
    const { buildCodec: codec } = await import('./geometry-cache-codec.ts');
    const { source, value } = await compute.evaluate({
      action: buildActionOf(input, dependencyHash, codec),
      codec,
      policy: 'best-effort',
      signal,
      compute: () => handler(input),
    });
    return source === 'cache' ? { ...value, build: { reused: true } } : value;
  },
});

/** The dependencies name the kernel and all that it reads. */
function buildActionOf(
  input: KernelEvaluateRequest,
  dependencyHash: string,
  { id, version }: CanonicalAction['codec'],
): CanonicalAction {
  return {
    schemaVersion: 1,
    namespace: 'zorlen.geometry',
    producer: { id: 'geometry-cache', version: '1', implementationAssets: [] },
    operation: 'build',
    inputs: [{ kind: 'content', role: 'dependencies', digest: `sha256:${dependencyHash}` }],
    arguments: input as unknown as JsonObject,
    environment: null,
    codec: { id, version },
  };
}

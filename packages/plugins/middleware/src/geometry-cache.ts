import type { JsonObject } from '@zorlen/core';
import {
  defineMiddlewareV2,
  type CanonicalAction,
  type Dependency,
  type GeometryResult,
  type KernelEvaluateRequest,
} from '@zorlen/runtime';

/** Builds no model that was built before, here or by another kernel host. */
export const geometryCache = defineMiddlewareV2({
  id: 'geometry-cache',
  name: 'Geometry cache',
  mutates: false,

  async wrapEvaluate(input, handler, { compute, signal, dependencies, dependencyHash }) {
    if (compute.status === 'off') return handler(input);
    const { buildCodec: codec } = await import('./geometry-cache-codec.ts');
    const findOrBuild = (issueText: string) =>
      compute.evaluate({
        action: buildActionOf(input, dependencyHash, issueText, codec),
        codec,
        policy: 'best-effort',
        signal,
        async compute() {
          const built = await handler(input);
          return { ...built, issueText: issueTextOf(built, dependencies) };
        },
      });

    let found = await findOrBuild('');
    const issueText = issueTextOf(found.value, dependencies);
    // An edit of a comment leaves a build as it was, but moves the lines that its issues name.
    if (found.value.issueText !== issueText) found = await findOrBuild(issueText);
    const { issueText: _, ...built } = found.value;
    return found.source === 'cache' ? { ...built, build: { reused: true } } : built;
  },
});

/** The digests of the files that the issues name lines of. */
function issueTextOf({ issues }: GeometryResult, dependencies: readonly Dependency[]): string {
  const named = new Set(issues.map(({ location }) => location?.fileName));
  return dependencies
    .flatMap((one) => (one.type === 'file' && named.has(one.path) ? one.contentHash : []))
    .join();
}

/** The dependencies name the kernel and all that it reads. */
function buildActionOf(
  input: KernelEvaluateRequest,
  dependencyHash: string,
  issueText: string,
  { id, version }: CanonicalAction['codec'],
): CanonicalAction {
  return {
    schemaVersion: 1,
    namespace: 'zorlen.geometry',
    producer: { id: 'geometry-cache', version: '1', implementationAssets: [] },
    operation: 'build',
    inputs: [{ kind: 'content', role: 'dependencies', digest: `sha256:${dependencyHash}` }],
    arguments: input as unknown as JsonObject,
    environment: issueText,
    codec: { id, version },
  };
}

/*
 * Checks which advice follows from a made-up table of routes when two kinds of content are asked
 * for at once. The cases cover a kernel that lacks both for the format, one that carries both, one
 * without routes, and a source that can't be described.
 */
import type { CapabilityRoute } from '@zorlen/runtime';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { expect, test } from 'vitest';
import { contentRemedy } from './content-remedy.ts';

const routeOf = (kernelId: string, targetFormat: string, ...keys: string[]) =>
  ({
    kernelId,
    targetFormat,
    content: { schema: { properties: Object.fromEntries(keys.map((key) => [key, {}])) } },
  }) as unknown as CapabilityRoute;

/**
 * For lattice, step and glb carry includeEdges and no format carries includeTopology. The routes
 * of the other kernel have both, and must not leak into the advice for lattice.
 */
const routes = [
  routeOf('lattice', 'stl'),
  routeOf('lattice', 'step', 'includeEdges'),
  routeOf('lattice', 'glb', 'includeEdges'),
  routeOf('other', 'stl', 'includeEdges', 'includeTopology'),
];

function clientOf(kernelId: string | Error) {
  return {
    capabilities: { routes },
    async describe() {
      // An Error in place of a kernel name makes the description fail.
      if (kernelId instanceof Error) throw kernelId;
      return { kernelId };
    },
  } as unknown as RuntimeClient;
}

test.for<[kernelId: string | Error, to: string, remedy: string | undefined]>([
  [
    'lattice',
    'stl',
    'Export to glb or step to keep includeEdges, or omit it. No other export of this source carries includeTopology; omit it.',
  ],
  ['other', 'stl', undefined],
  ['unknown', 'stl', 'Omit includeEdges and includeTopology for this export.'],
  [new Error(), 'stl', 'Omit includeEdges and includeTopology for this export.'],
])(
  'a model of the kernel %s that can’t be exported to %s so: %s',
  async ([kernelId, to, remedy]) => {
    const failed = {
      path: 'a',
      to,
      keys: ['includeEdges', 'includeTopology'],
      signal: new AbortController().signal,
    } as const;
    expect(await contentRemedy(clientOf(kernelId), failed)).toBe(remedy);
  },
);

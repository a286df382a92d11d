/*
 * Checks the choice of a route for the format 'step', where each row gives a request and the
 * kernel whose route should win, or undefined when none is left.
 */
import { expect, test } from 'vitest';
import type { CapabilityRoute } from '../contracts/capabilities.ts';
import { bestRouteFor } from './capability-routes.ts';

const edges = { schema: { properties: { includeEdges: {} } }, defaults: {} };
const route = (kernelId: string, more: Partial<CapabilityRoute> = {}): CapabilityRoute => ({
  kernelId,
  targetFormat: 'step',
  fidelity: 'mesh',
  ...more,
});
/**
 * By rank these are 2, 1, 0 and 0, lowest first. The two exact routes tie, and the stable sort
 * keeps the earlier one in front.
 */
const routes = [
  route('mesh', { content: edges }),
  route('converted', { fidelity: 'brep', transcoderId: 'converter', sourceFormat: 'brep' }),
  route('exact', { fidelity: 'brep' }),
  route('exact too', { fidelity: 'brep' }),
];

test.each([
  ['exact surfaces and the shorter way', {}, 'exact'],
  ['the kernel that is asked for', { kernelId: 'converted' }, 'converted'],
  ['what carries the content', { content: { includeEdges: true } }, 'mesh'],
  ['nothing when no route fits', { content: { includeTopology: true } }, undefined],
])('the best route is %s', (_, request, kernelId) => {
  expect(bestRouteFor({ routes, registrations: [] }, 'step', request)?.kernelId).toBe(kernelId);
});

/*
 * Checks which content a view or export can carry and which middleware takes part for a request.
 * One kernel and four middleware entries serve all tests; they differ in what they declare per
 * format, so the expected lists follow from those declarations.
 */
import { expect, test } from 'vitest';
import type { MiddlewareContent, ResolvedMiddleware } from '../contracts/middleware.ts';
import { defineKernel } from '../plugins/capability-factories.ts';
import {
  exportTarget,
  middlewareFor,
  middlewareForTranscoding,
  supportedContent,
  validateRuntimeContent,
  viewTarget,
} from './content-routing.ts';

const glb = { title: 'GLB', mimeType: 'model/gltf-binary', extension: 'glb' };
const kernel = defineKernel({
  id: 'lattice',
  extensions: ['lattice'],
  version: '1',
  views: {
    model: { title: 'Model', mimeType: 'model/gltf-binary', content: ['includeTopology'] },
    drawing: { title: 'Drawing', mimeType: 'image/svg+xml' },
  },
  exports: { plain: glb, edged: { ...glb, content: ['includeEdges'] } },
  // Rejects if called: routing reads just the declarations of the kernel.
  operations: () => Promise.reject(new Error('not needed')),
})();

const middleware = (
  id: string,
  content?: MiddlewareContent,
  enabled = true,
): ResolvedMiddleware => ({
  id,
  middleware: { name: id, version: '1', ...(content && { content }) },
  options: {},
  enabled,
});
/**
 * An entry that declares nothing for a kind of target takes part there whenever it is enabled.
 * Hence drawings, which names views alone, is left out of the model view but runs for exports.
 */
const all = [
  middleware('always'),
  middleware('edges', {
    views: { 'model/gltf-binary': ['includeEdges'] },
    exports: { glb: ['includeEdges'] },
  }),
  middleware('drawings', { views: { 'image/svg+xml': ['includeEdges'] } }),
  middleware('disabled', { views: { 'image/svg+xml': ['includeTopology'] } }, false),
];
const idsOf = (entries: readonly ResolvedMiddleware[]) => entries.map(({ id }) => id);

const supported = (view: string) => supportedContent(viewTarget(kernel, view), all);

test('a view carries what its kernel supplies and what middleware adds to it', () => {
  expect(supported('model')).toEqual(['includeTopology', 'includeEdges']);
  // The disabled entry would add includeTopology here.
  expect(supported('drawing')).toEqual(['includeEdges']);
  // With no request, all supported content is on.
  expect(validateRuntimeContent('render', supported('model'), undefined)).toEqual({
    success: true,
    content: { includeTopology: true, includeEdges: true },
  });
  expect(validateRuntimeContent('render', supported('drawing'), { includeTopology: true })).toEqual(
    {
      success: false,
      issues: [
        {
          message:
            'Content property "includeTopology" is not supported by this route; supported properties: includeEdges.',
          code: 'RUNTIME_CONTENT_UNSUPPORTED',
          type: 'runtime',
          severity: 'error',
        },
      ],
    },
  );
  const malformed = { includeEdges: 'yes' } as never;
  // A value of the wrong type throws, while the unsupported property above came back as a failure.
  expect(() => validateRuntimeContent('render', supported('drawing'), malformed)).toThrow();
});

test('middleware that only adds content runs where it is asked for and missing', () => {
  const model = viewTarget(kernel, 'model');
  expect(idsOf(middlewareFor(model, { includeEdges: true }, all))).toEqual(['always', 'edges']);
  // Declined content counts as not asked for, so edges stays out.
  expect(idsOf(middlewareFor(model, { includeEdges: false }, all))).toEqual(['always']);
  const asked = { includeEdges: true };
  expect(idsOf(middlewareFor(exportTarget(kernel, 'plain'), asked, all))).toEqual([
    'always',
    'edges',
    'drawings',
  ]);
  // This export supplies includeEdges itself, so edges has nothing to add.
  expect(idsOf(middlewareFor(exportTarget(kernel, 'edged'), asked, all))).toEqual([
    'always',
    'drawings',
  ]);
});

test('content is added before the files are converted', () => {
  const plain = exportTarget(kernel, 'plain');
  const { source, outer } = middlewareForTranscoding(plain, { includeEdges: true }, all);
  // The entry edges declares content for exports and goes to the source; the other two declare
  // none for exports and wrap the conversion.
  expect([idsOf(source), idsOf(outer)]).toEqual([['edges'], ['always', 'drawings']]);
});

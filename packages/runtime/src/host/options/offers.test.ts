/*
 * Builds the offers of one made-up kernel, with one middleware and two transcoders, and checks
 * them from the client's side. The first test reads the manifest of routes; the others list views
 * and exports, resolve export targets and select views. All of them share the same offers object,
 * which is built once when the module loads. The formats are chosen so that some targets have one
 * source, some have several and some have none.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { EvaluationOffers } from '../../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../../contracts/middleware.ts';
import { defineKernel } from '../../plugins/capability-factories.ts';
import type { LoadedTranscoder } from '../parts.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { createDocumentOffers } from './offers.ts';

/**
 * Each name becomes a string option that defaults to 'a', so the defaults alone satisfy the schema
 * and are told in full.
 */
const options = (...names: string[]) =>
  z.object(Object.fromEntries(names.map((name) => [name, z.string().default('a')])));
const glb = { title: 'GLB', mimeType: 'model/gltf-binary', extension: 'glb' };
/**
 * Two exports share the extension stl to make targets ambiguous, and only scene declares options
 * and content. The operations reject because nothing here may start the kernel.
 */
const lattice = defineKernel({
  id: 'lattice',
  extensions: ['lattice'],
  version: '1',
  views: {
    model: { title: 'Model', mimeType: 'model/gltf-binary', optionsSchema: options('theme') },
    drawing: { title: 'Drawing', mimeType: 'image/svg+xml', instances: true },
  },
  exports: {
    scene: { ...glb, optionsSchema: options('unit', 'quality'), content: ['includeTopology'] },
    print: { ...glb, extension: 'stl' },
    'print-fine': { ...glb, extension: 'stl' },
    step: { ...glb, extension: 'step' },
  },
  operations: () => Promise.reject(new Error('not needed')),
})();
const owner: OperationOwner = {
  kind: 'document',
  file: { path: '', filename: 'a.lattice' },
  binding: { entryPath: 'a.lattice', kernel: { entry: lattice, started: undefined } },
};
const unbound: OperationOwner = { ...owner, binding: undefined };

/**
 * The edges are passed both beside the implementation and within it; the manifest reads the outer
 * ones.
 */
function transcoder(id: string, ...edges: LoadedTranscoder['edges']): [string, LoadedTranscoder] {
  const implementation = { edges, transcode: () => Promise.reject(new Error('not needed')) };
  return [id, { id, implementation, edges, options: {}, implementationAssets: [] }];
}
/**
 * Adds includeEdges to glb exports only, so scene gets a content key that its kernel doesn't
 * declare.
 */
const edges: ResolvedMiddleware = {
  id: 'edges',
  middleware: { name: 'edges', version: '1', content: { exports: { glb: ['includeEdges'] } } },
  options: {},
  enabled: true,
};
/**
 * The unit is pinned for the export and also declared by the edge, which shows that the two are
 * kept apart. The edge from glb to glb must not be joined to an export, and obj can be reached
 * from glb as well as from stl.
 */
const offers = createDocumentOffers(
  { kernels: [lattice] },
  {
    middleware: [edges],
    transcoders: new Map([
      transcoder(
        'mesh',
        {
          from: 'glb',
          to: 'obj',
          optionsSchema: options('unit'),
          pinnedSourceOptions: { unit: 'm' },
          content: ['includeEdges'],
        },
        { from: 'glb', to: 'glb' },
        { from: 'stl', to: 'ply' },
      ),
      transcoder('exact', { from: 'step', to: 'iges' }, { from: 'stl', to: 'obj' }),
    ]),
  },
);

test('clients see every way to a format, with its content and options', () => {
  const { routes, registrations } = offers.capabilitiesManifest;
  expect(registrations).toEqual([{ kind: 'kernel', extensions: ['lattice'] }]);
  const names = routes.map(({ kernelId, sourceFormat, targetFormat, transcoderId, fidelity }) =>
    [kernelId, sourceFormat, transcoderId, targetFormat, fidelity].filter(Boolean).join(' '),
  );
  // First come ten routes of the kernel, each export followed by its conversions, then the five
  // bare edges. The stl lines appear twice, once for print and once for print-fine.
  expect(names).toEqual([
    'lattice glb mesh',
    'lattice glb mesh obj mesh',
    'lattice stl mesh',
    'lattice stl mesh ply mesh',
    'lattice stl exact obj mesh',
    'lattice stl mesh',
    'lattice stl mesh ply mesh',
    'lattice stl exact obj mesh',
    'lattice step brep',
    'lattice step exact iges brep',
    'glb mesh obj mesh',
    'glb mesh glb mesh',
    'stl mesh ply mesh',
    'step exact iges brep',
    'stl exact obj mesh',
  ]);

  const [direct, converted, plain, convertedPlain] = routes;
  expect(direct?.content?.defaults).toEqual({ includeTopology: false, includeEdges: false });
  // The quality comes from the export. Its unit is pinned and dropped, so the unit seen here is
  // the transcoder's own.
  expect(converted).toMatchObject({
    exportOptions: { defaults: { quality: 'a', unit: 'a' } },
  });
  // Topology is gone because the edge to obj carries only edges.
  expect(converted?.content?.defaults).toEqual({ includeEdges: false });
  expect(plain).toEqual({ kernelId: 'lattice', targetFormat: 'stl', fidelity: 'mesh' });
  // Neither side declares options, so joining them must not produce an empty form.
  expect(convertedPlain).not.toHaveProperty('exportOptions');
});

test('an evaluation offers what the kernel declares, or names of it', () => {
  expect(offers.getDocumentViewOffers(owner).map(({ id }) => id)).toEqual(['model', 'drawing']);
  const instances = [{ id: 'front', title: 'Front' }];
  // Narrows the two declared views to one and gives it an instance, which then appears in the
  // offer.
  const drawings = { views: ['drawing'], instances: { drawing: instances } };
  expect(offers.getDocumentViewOffers(owner, drawings)).toEqual([
    { id: 'drawing', title: 'Drawing', mimeType: 'image/svg+xml', instances },
  ]);
  expect(offers.getDocumentExportOffers(owner, { exports: ['scene'] })).toMatchObject([
    { id: 'scene', ...glb, options: { defaults: { unit: 'a', quality: 'a' } } },
  ]);
  expect(offers.getDocumentViewOffers(unbound)).toEqual([]);
  // The name exists on every object's prototype, so a plain property lookup would find a function.
  // Only own keys may count as declared.
  expect(() => offers.getDocumentViewOffers(owner, { views: ['toString'] })).toThrow(
    new TypeError('Kernel lattice offered unknown view toString.'),
  );
});

const unknown = (target: string, available: string) =>
  `EXPORT_UNKNOWN Unknown export ${target}. Available: ${available}.`;

// Exact ids are tried first, then extensions, then conversions. With everything offered, obj
// resolves to scene, because the route from glb comes before the one from stl; with only print
// offered, the glb route has no source and the stl route is taken. For iges the step export isn't
// offered, so the answer lists what can still be reached, and obj is named once although two
// routes lead to it.
test.each<[string, EvaluationOffers | undefined, string]>([
  ['scene', undefined, 'scene as glb'],
  [
    'scene',
    { exports: ['print'] },
    'EXPORT_UNKNOWN Export scene is unavailable for this evaluation.',
  ],
  ['glb', undefined, 'scene as glb'],
  [
    'stl',
    undefined,
    'EXPORT_AMBIGUOUS Export extension stl matches print, print-fine; select an export ID.',
  ],
  ['stl', { exports: ['print-fine'] }, 'print-fine as stl'],
  ['obj', undefined, 'scene as obj'],
  ['obj', { exports: ['print'] }, 'print as obj'],
  [
    'ply',
    undefined,
    'EXPORT_AMBIGUOUS Route ply has multiple source exports for stl: print, print-fine; export an ID, then transcode.',
  ],
  ['iges', { exports: ['scene', 'print'] }, unknown('iges', 'scene (glb), print (stl), obj, ply')],
  ['wrl', { exports: ['step'] }, unknown('wrl', 'step (step), iges')],
  ['GLB', undefined, 'scene as glb'],
  ['constructor', { exports: [] }, unknown('constructor', 'none')],
])('the target %s among %j is %s', (target, offered, expected) => {
  const answer = offers.resolveDocumentExportTarget(owner, offered, target);
  expect(
    answer.success
      ? `${answer.exportId} as ${answer.format}`
      : `${answer.issues[0]?.code} ${answer.issues[0]?.message}`,
  ).toBe(expected);
});

/**
 * Lists drawing first although the kernel declares model first, so the default view shows whose
 * order counts.
 */
const drawings: EvaluationOffers = {
  views: ['drawing', 'model'],
  instances: {
    drawing: [
      { id: 'front', title: 'Front' },
      { id: 'side', title: 'Side' },
    ],
  },
};

// Without a request, the first offered view and its first instance are taken. A view that the
// kernel declares but the evaluation leaves out is unavailable, while an undeclared one is
// unknown.
test.each<[object, EvaluationOffers | undefined, string]>([
  [{}, undefined, 'model'],
  [{}, drawings, 'drawing front'],
  [{ instance: 'side' }, drawings, 'drawing side'],
  [{ view: 'model' }, drawings, 'model'],
  [{ instance: 'top' }, drawings, 'VIEW_UNAVAILABLE View drawing does not offer instance top.'],
  [
    { view: 'model' },
    { views: ['drawing'] },
    'VIEW_UNAVAILABLE View model is unavailable for this evaluation.',
  ],
  [
    { view: 'toString' },
    drawings,
    'VIEW_UNKNOWN View toString is unavailable for this evaluation.',
  ],
  [{}, { views: [] }, 'VIEW_UNAVAILABLE This evaluation offers no views.'],
])('the view for %j among %j is %s', (requested, offered, expected) => {
  const answer = offers.selectDocumentView(owner, offered, requested);
  expect(
    answer.success
      ? [answer.selection.view, answer.selection.instance].filter(Boolean).join(' ')
      : `${answer.issues[0]?.code} ${answer.issues[0]?.message}`,
  ).toBe(expected);
});

/*
 * Checks the way from a saved view to render options and to the words that go with the picture.
 * Each case changes one base view, sends it through savedCapture and compares only the fields that
 * matter. Where a capture results, buildOptions must also yield options that the runtime's own
 * schema accepts. Views that can't be taken must give a refusal with a fitting reason.
 */
import type { CapturedView } from '@zorlen/chat';
import { renderImageOptionsSchema } from '@zorlen/runtime';
import { expect, test } from 'vitest';
import { captureMessage } from './capture-message.ts';
import { buildOptions } from './capture-options.ts';
import { savedCapture } from './saved-capture.ts';

/**
 * Gizmo and axes differ on purpose of the checks below: the expected axes: true can only come from
 * the gizmo setting.
 */
const view: CapturedView = {
  id: 'v',
  camera: undefined,
  section: undefined,
  fieldOfView: 30,
  upDirection: 'z',
  display: { surfaces: true, lines: false, gizmo: true, grid: true, axes: false, matcap: false },
};
/**
 * The direction has length 2, so the expected positions hold only if it is normalized first.
 */
const pose = {
  kind: 'pose',
  frameId: 'qiv:root',
  target: [0, 0, 1],
  direction: [0, -2, 0],
  up: [0, 0, 1],
  verticalSpan: 2,
  perspectiveZoom: 1,
} as const;
/**
 * A flipped cut keeps the greater side, hence the normal [0, 0, 1] expected below.
 */
const cut = { kind: 'plane', plane: 'xy', offset: 0.01, isFlipped: true } as const;
const wedge = { kind: 'revolution', axis: 'z', startDegrees: 0, sweepDegrees: 90 } as const;

// The parallel pose stands at twice its span: 2 × 2 = 4 from the target [0, 0, 1] along -y, which
// gives [0, -4, 1]. The look along z can't use z as its up direction and gets y. The last case
// contains a revolution cut, which does no harm while the section is off.
test.for<[what: string, change: Partial<CapturedView>, capture: object]>([
  ['no camera', {}, { camera: { direction: [1, -1, 1], up: [0, 0, 1] } }],
  [
    'an unknown preset',
    { camera: { kind: 'preset', preset: 'isometric' } },
    { camera: { direction: [1, -1, 1] } },
  ],
  [
    'a look along its up axis',
    { camera: { kind: 'look', direction: [0, 0, 3] } },
    { camera: { framing: 'bounds', up: [0, 1, 0] } },
  ],
  [
    'a parallel pose',
    { camera: pose, fieldOfView: 0 },
    { camera: { position: [0, -4, 1], projection: { kind: 'orthographic', verticalSpan: 2 } } },
  ],
  [
    'a very wide pose',
    { camera: pose, fieldOfView: 179.5 },
    { camera: { projection: { verticalFieldOfView: 179 } } },
  ],
  [
    'a cut',
    { section: { active: true, cuts: [cut] } },
    { planes: [{ point: [0, 0, 0.01], normal: [0, 0, 1] }] },
  ],
  ['a cut that is off', { section: { active: false, cuts: [cut, wedge] } }, { planes: [] }],
])('a view with %s is taken as the window shows it', ([, change, capture]) => {
  const saved = savedCapture({ ...view, ...change });
  expect(saved).toMatchObject({ status: 'capture', workbench: capture });
  const { workbench } = saved as Extract<typeof saved, { status: 'capture' }>;
  // Without includeEdges the view's own setting counts, and it hides the lines.
  const options = buildOptions({ size: 1024, workbench });
  expect(renderImageOptionsSchema.parse(options)).toMatchObject({ lines: false, axes: true });
  // An explicit true beats the view's hidden lines. It shows as a missing key, since lines are
  // mentioned only to switch them off.
  expect(buildOptions({ size: 1024, workbench, includeEdges: true })).not.toHaveProperty('lines');
});

// A direction of no length counts as parallel to up and is therefore degenerate. In the last case
// the plane cut could be drawn, but the revolution cut beside it refuses the whole view.
test.for<[change: Partial<CapturedView>, message: RegExp]>([
  [{ camera: { ...pose, frameId: 'arm' } }, /stores its camera in frame arm; screenshot places/],
  [{ camera: { ...pose, direction: [0, 0, 0] } }, /stores a degenerate camera pose/],
  [{ section: { active: true, cuts: [cut, wedge] } }, /has a revolution cut/],
])('tells why a view can’t be taken: %o', ([change, message]) => {
  const refusal = { status: 'refused', message: expect.stringMatching(message) };
  expect(savedCapture({ ...view, ...change })).toEqual(refusal);
});

// Edges are switched off here through the request, as no saved view takes part.
test('pictures from six sides are asked for at once', () => {
  const options = buildOptions({ size: 768, mode: 'multi_angle', includeEdges: false });
  expect(renderImageOptionsSchema.parse(options)).toMatchObject({ mode: 'batch', lines: false });
  expect((options as { views: unknown[] }).views).toHaveLength(6);
});

test('tells what the picture shows', () => {
  const posed = { status: 'posed', linkTransforms: {}, atLimit: [], coordinates: {} } as const;
  expect(captureMessage({})).toEqual({});
  expect(captureMessage({ pose: posed })).toEqual({ message: 'Posed: no degrees of freedom.' });
  // Fixes the order of the parts, the rounding to six digits, and that a yz cut keeps the lesser
  // side.
  expect(
    captureMessage({
      section: { plane: 'yz', offset: 0.02 },
      pose: { ...posed, coordinates: { a: 1.23456789, b: 100 }, atLimit: ['b'] },
      sentences: ['A view.'],
    }),
  ).toEqual({
    message:
      'A view. Section: kept x ≤ 0.02 m; the cut faces are capped. Posed: a 1.23457, b 100; at a limit: b.',
  });
});

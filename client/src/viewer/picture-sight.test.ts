/*
 * Follows one viewer state through changes of its lines, pins and cuts, and checks which options
 * and warnings `sightOf` makes of them. The steps build on each other.
 */
import { Box3, Vector3 } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ModelView } from '../geometry/model-view.ts';
import type { Format } from '../model/offers.ts';
import { Scope } from '../scope.ts';
import { sightOf } from './picture-sight.ts';
import { ViewerState } from './state.ts';

test('whoever exports a picture has it without lines as the view, and learns what it lacks', () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  onTestFinished(() => void vi.unstubAllGlobals());
  const state = new ViewerState(new Scope());
  const pose = { target: new Vector3(), direction: new Vector3(1, 0, 0), up: new Vector3(0, 0, 1) };
  // This stands in for a view with just what is read here: as `sees` gives true, the camera is
  // framed by bounds, which needs neither canvas nor distance.
  state.view.value = {
    model: { reach: new Box3() },
    orbit: { pose, sees: () => true },
  } as unknown as ModelView;
  const png = { extension: 'png', choices: { schema: { properties: { camera: {} } } } };
  const see = () => sightOf(state, png as unknown as Format)!;
  expect(see().options).not.toHaveProperty('lines'); // the export's own options may leave them out
  state.options.toggle('lines');
  expect(see().options).toHaveProperty('lines', false);
  const tell = () => see().warning;
  expect(tell()).toBe('');
  state.options.pinned.value = [{ picks: [] }];
  expect(tell()).toMatch(/^Pinned measurements aren’t/);
  // The pin from before is still there, so both warnings come, the cut's first.
  state.options.cut({ kind: 'revolution', axis: 'z', startDegrees: 0, sweepDegrees: 90 });
  expect(tell()).toMatch(/^The cut around an axis isn’t .* Pinned measurements aren’t/);
});

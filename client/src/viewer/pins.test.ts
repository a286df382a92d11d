/*
 * Measures an edge of a cube, pins it, and checks that the finding comes and goes as the cube is
 * shown and hidden, while hiding the sphere changes nothing.
 */
import { Vector3 } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Clicker } from '../measure/fixtures/clicks.ts';
import { showModel } from '../measure/fixtures/show-model.ts';
import { Scope } from '../scope.ts';
import { pinnedFindings } from './measure-tool.tsx';
import { ViewerState } from './state.ts';

test('a pin goes with its part when that is hidden, and is back with it', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  onTestFinished(() => void vi.unstubAllGlobals());
  const state = new ViewerState(new Scope());
  const solids = await showModel('box.scad', 'cube([40, 20, 5]); translate([0, 0, 20]) sphere(5);');
  // In metres: the middle of the cube's upper front edge, which is 40 mm long.
  const edge = new Vector3(0.02, 0, 0.005);
  const clicked = new Clicker(solids).clickOn(edge, new Vector3(1, -0.3, 1), 0.05)!;
  state.options.pinned.value = [{ picks: [clicked.pick] }];
  const tellWithout = (...hidden: readonly string[]) => {
    solids.hide(new Set(hidden));
    // From metres to millimetres, rounded to thousandths: 0.04 gives 40000, then 40.
    return pinnedFindings({ state, solids }).map(({ value }) => Math.round(value * 1e6) / 1e3);
  };
  expect(tellWithout('sphere')).toEqual([40]);
  expect(tellWithout('cube')).toEqual([]);
  expect(tellWithout()).toEqual([40]);
});

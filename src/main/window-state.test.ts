/*
 * Tests how a window's place is stored, fitted to the displays and given room for its title bar,
 * with a laptop and a monitor that adjoins it on the right. Rows give places as x, y, width and
 * height, which a helper turns into rectangles. A fresh folder for each test means that no store
 * file exists until the test writes one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { WindowState } from '@zorlen/desktop-shell';
import { afterEach, beforeEach, test } from 'vitest';
import {
  defaultWindowState,
  fitToDisplays,
  leaveRoomForTitle,
  readWindowState,
  writeWindowState,
} from './window-state.ts';

const laptop = { x: 0, y: 25, width: 1440, height: 800 };
const monitor = { x: 1440, y: 0, width: 1920, height: 1080 };

let folder: string;
let storePath: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-window-'));
  storePath = join(folder, 'window-state.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

type Place = readonly [x: number, y: number, width: number, height: number];

const rectangle = ([x, y, width, height]: Place) => ({ x, y, width, height });

// The middle of the top edge picks the display: 1200 + 900 / 2 = 1650 lies on the monitor, so x
// rises to 1440. In the third row y is at most 25 + 800 - 600 = 225. The far edge is outside: 3360
// + 1 is past 1440 + 1920.
for (const [behaviour, bounds, fitted] of [
  ['keeps its place on the second display', [1200, 40, 900, 600], [1440, 40, 900, 600]],
  ['stays where it is when all of it is visible', [100, 50, 900, 600], [100, 50, 900, 600]],
  ['comes back from behind the lower edge', [100, 700, 900, 600], [100, 225, 900, 600]],
  ['shrinks to a smaller display', [-300, 25, 3000, 2000], [0, 25, 1440, 800]],
  ['is forgotten when nobody could grab it', [100, 24, 900, 600], undefined],
  ['is forgotten beyond the last display', [3360, 0, 2, 600], undefined],
] as const) {
  test(`a window ${behaviour}`, () => {
    assert.deepEqual(
      fitToDisplays(rectangle(bounds), [laptop, monitor]),
      fitted && rectangle(fitted),
    );
  });
}

test('a window opens as it was left', async () => {
  const state = { bounds: rectangle([1500, 10, 900, 600]), maximized: true, fullScreen: false };
  await writeWindowState(storePath, state);
  assert.deepEqual(await readWindowState(storePath, [laptop, monitor]), state);
  // With the monitor gone, the grab point 1500 + 450 = 1950 lies on no display.
  assert.equal(await readWindowState(storePath, [laptop]), undefined);
});

test('what was not written by us opens the window at its default place', async () => {
  assert.equal(await readWindowState(storePath, [laptop]), undefined);
  for (const text of [
    '{}',
    '{"bounds":',
    'null',
    '{"bounds":{"x":0,"y":30,"width":0,"height":600}}',
    '{"bounds":{"x":"0","y":30,"width":900,"height":600}}',
  ]) {
    writeFileSync(storePath, text);
    assert.equal(await readWindowState(storePath, [laptop]), undefined, text);
  }
  // A flag has to be the boolean true; the text "true" gives false, and the bounds are kept.
  writeFileSync(storePath, '{"bounds":{"x":0,"y":30,"width":900,"height":600},"maximized":"true"}');
  assert.deepEqual(await readWindowState(storePath, [laptop]), {
    bounds: rectangle([0, 30, 900, 600]),
    maximized: false,
    fullScreen: false,
  });
});

// The size is capped at 1920 by 1200 and centred: 1920 + (3840 - 1920) / 2 = 2880. A window as
// high as its area loses 40 pixels at top and bottom, 1080 to 1000; if it is as wide too, the
// sides lose them as well and it is maximized.
for (const [display, area, bounds, maximized] of [
  ['fills a display', [0, 25, 1920, 1055], [40, 65, 1840, 975], true],
  ['lies in the middle of a larger one', [1920, 0, 3840, 2160], [2880, 480, 1920, 1200], false],
  ['keeps its title bar on a wide one', [0, 0, 3440, 1080], [760, 40, 1920, 1000], false],
] as const) {
  test(`a window that was never moved ${display}`, () => {
    const state = { bounds: rectangle(bounds), maximized, fullScreen: false };
    assert.deepEqual(defaultWindowState([rectangle(area), laptop]), state);
  });
}

test('a window that was left as large as its display gets its title bar back', () => {
  const left = (place: Place, maximized = false) => ({
    bounds: rectangle(place),
    maximized,
    fullScreen: false,
  });
  const opened = (state: WindowState) => leaveRoomForTitle(state, [laptop, monitor]);
  assert.deepEqual(
    opened({ ...left([0, 0, 1, 1]), bounds: monitor }),
    left([1480, 40, 1840, 1000], true),
  );
  // Neither y 10 nor height 600 matches the monitor, so the state comes back unchanged, still
  // maximized.
  const smaller = left([1500, 10, 900, 600], true);
  assert.deepEqual(opened(smaller), smaller);
});

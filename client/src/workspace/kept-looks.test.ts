/*
 * Plays several windows one after the other over one storage, each with its own Looks, viewer and
 * KeptLooks. What a later window shows can therefore have come only through the stored text.
 * Showing a model follows the order that KeptLooks asks for: keep the old one, show the new one,
 * restore its look.
 */
import { signal } from '@preact/signals';
import type { ViewMeasurement } from '@zorlen/workbench';
import { beforeEach, expect, test, vi } from 'vitest';
import { Look } from '../model/look.ts';
import type { OpenModel } from '../model/open-model.ts';
import { Scope } from '../scope.ts';
import { ViewerState } from '../viewer/state.ts';
import { KeptLooks, Looks } from './kept-looks.ts';

/**
 * Outlives the windows of one test, but is emptied before the next.
 */
const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});

/** A window that has just been opened, with one view. */
function openWindow() {
  const looks = new Looks('/project', 'main');
  const viewer = new ViewerState(new Scope());
  const { pinned } = viewer.options;
  const kept = new KeptLooks(viewer, looks);
  let leave = () => {};
  const show = (path: string) => {
    // Has to run while the viewer still holds the options of the model that is left, since keep()
    // reads them from there.
    leave();
    viewer.show({
      path,
      state: signal({ name: 'building' }),
      restarts: signal(0),
      overruled: signal(),
      firstPicture: signal(),
      look: () => new Look(),
      leave: () => undefined,
    } as unknown as OpenModel);
    const endRestoring = kept.restore(path);
    leave = () => {
      endRestoring();
      kept.keep(path);
    };
    return pinned.value;
  };
  return { looks, pinned, show };
}

const pin = (part: string): ViewMeasurement => ({
  picks: [{ part, kind: 'edge', index: 2, at: [0, 0, 0.01] }],
});

test('pinned measurements are there again in the next window, also of a file that was renamed', () => {
  const first = openWindow();
  first.show('lid.scad');
  first.pinned.value = [pin('lid')];
  first.show('box.scad');
  // Nothing leaves box.scad in this window, so these two are stored by the effect that restore()
  // has started.
  first.pinned.value = [pin('box'), pin('foot')]; // the window is closed right after it

  const second = openWindow();
  expect(second.show('lid.scad')).toEqual([pin('lid')]);
  expect(second.show('box.scad')).toEqual([pin('box'), pin('foot')]);
  // An empty list takes the entry of box.scad out of the storage.
  second.pinned.value = [];
  second.show('new.scad');
  second.looks.noteMove('lid.scad', 'parts/cover.scad');

  const third = openWindow();
  expect(third.show('box.scad')).toEqual([]);
  expect(third.show('lid.scad')).toEqual([]);
  expect(third.show('parts/cover.scad')).toEqual([pin('lid')]);
});

test('what another version has left in the storage keeps no model from being shown', () => {
  openWindow().looks.set('lid.scad', { pinned: [pin('lid')] } as never);
  // The key is taken from what was just stored, so the test needn't know how it is built.
  const [key] = stored.keys();
  // The first text doesn't parse, the next two are no plain records, and the last is one whose
  // measurements don't fit the schema.
  for (const text of ['{', '[]', 'null', '{"lid.scad":[{"picks":7}]}']) {
    stored.set(key!, text);
    expect(openWindow().show('lid.scad')).toEqual([]);
  }
});

/*
 * Drives a ViewerState with models whose signals the tests set by hand, and checks that a view
 * survives being saved and restored, and what the status says, for how long. A build is a few
 * signal writes, which reach Status synchronously through the subscriptions that show() makes.
 * Where time matters, fake timers move it: Status measures with performance.now, which has to
 * advance together with setTimeout for the expected texts.
 */
import { signal } from '@preact/signals';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { KernelIssue } from '@zorlen/types';
import { workbenchViewSchema, type ViewCut, type ViewMeasurement } from '@zorlen/workbench';
import { Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ModelView } from '../geometry/model-view.ts';
import { Look } from '../model/look.ts';
import type { ModelState } from '../model/model-builder.ts';
import type { PictureChoice } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { notice } from '../notice/state.ts';
import { Scope } from '../scope.ts';
import { ViewerState } from './state.ts';

beforeEach(() => void vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} }));

/** A model that is built by the test itself. */
function createModel(path: string) {
  const state = signal<ModelState>({ name: 'building' });
  const restarts = signal(0);
  const firstPicture = signal<{ sources: { files: Record<string, string> } }>();
  const model = {
    path,
    state,
    restarts,
    overruled: signal(),
    firstPicture,
    parameters: {},
    look: () => new Look(),
    leave: () => undefined,
    reopen: () => undefined,
    choose: (look: Look, { view, instance }: PictureChoice) => {
      const picture = { view, title: view, kind: 'model', ...(instance && { instance }) } as const;
      look.shown.value = { picture: picture as never, content: new Uint8Array() };
    },
  };
  // The order counts: “building” marks what was told before as old, and the text has to be in
  // place before “current”, when Status compares the inputs. Both states are new objects, since a
  // signal tells nobody of a value it already has.
  const build = (text: string) => {
    state.value = { name: 'building' };
    firstPicture.value = { sources: { files: { [path]: text } } };
    state.value = { name: 'current', issues: [] };
  };
  return { model: model as unknown as OpenModel, state, restarts, build };
}

/**
 * The view is no more than an orbit with a pose, which is all that toRecord reads of it. Defaults
 * are evaluated at the call, so poseFrom may be declared further down.
 */
function createViewer(pose = poseFrom(0), scope = new Scope()): ViewerState {
  const viewer = new ViewerState(scope);
  viewer.view.value = { orbit: { pose } } as unknown as ModelView;
  return viewer;
}

const poseFrom = (x: number) => ({
  target: new Vector3(x, 0, 0),
  direction: new Vector3(0, -1, 0),
  up: new Vector3(0, 0, 1),
  verticalSpan: 0.1,
});

test.each(trialSeeds(1, 2, 3))(
  'a saved view shows a model as it was, and another model begins without what concerned the first (seed %d)',
  (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const pose = poseFrom(random(100));
    const viewer = createViewer(pose);
    const { options } = viewer;
    const newCut = (): ViewCut =>
      pick<ViewCut>([
        { kind: 'plane', plane: 'xy', offset: random(50), isFlipped: random(2) === 0 },
        { kind: 'revolution', axis: 'z', startDegrees: random(360), sweepDegrees: 90 },
      ]);
    const pinned: ViewMeasurement = {
      picks: [{ part: 'Lid', kind: 'corner', index: random(9), at: [0, 0, 0] }],
    };
    // Functions, so that the random values and the present cuts are read when a step runs. Pick
    // must not get an empty list, hence the check before uncut.
    const steps = [
      () => viewer.choose({ view: pick(['model', 'sketch']), instance: pick(['left', 'right']) }),
      () => options.toggle(pick(['surfaces', 'lines', 'gizmo', 'grid', 'axes', 'matcap'])),
      () => options.choose({ grid: { unit: pick(['mm', 'cm', 'in']) } }),
      () => options.choose({ fieldOfView: random(90), upDirection: pick(['x', 'y', 'z']) }),
      () => options.cut(newCut(), pick([undefined, ...options.cuts.value])),
      () => options.cuts.value.length > 0 && options.uncut(pick(options.cuts.value)),
      () => void (options.hidden.value = new Set([pick(['Lid', 'Box']), pick(['Lid', 'Fan'])])),
      () => void (options.pinned.value = [...options.pinned.value, pinned]),
    ];
    for (const path of ['box.scad', 'lid.scad', 'fan.scad']) {
      viewer.show(createModel(path).model);
      // In the second and third round the viewer comes from 30 random steps on another model, so
      // this fails if show() leaves cuts, hidden parts, measurements or the up direction behind.
      const { section, hiddenParts, measurements, upDirection } = viewer.toRecord('');
      expect([section?.cuts, hiddenParts, measurements, upDirection]).toEqual([[], [], [], 'z']);
      // It needs the same pose, because restore() writes wantedCamera while toRecord reads the
      // camera from the view. It also lives through all 30 steps, so restoring has to replace what
      // the record before it left.
      const other = createViewer(pose); // it has the view before in sight
      other.show(createModel(path).model);
      for (let step = 0; step < 30; step += 1) {
        pick(steps)();
        const record = viewer.toRecord('From above');
        const saved = workbenchViewSchema.parse(JSON.parse(JSON.stringify(record)));
        other.restore(saved);
        expect(other.toRecord('From above')).toEqual(record);
        expect(other.wantedCamera.value).toEqual(record.camera);
      }
    }
  },
);

test('the status tells what the picture can’t, and once', () => {
  vi.useFakeTimers();
  const { model, state } = createModel('box.scad');
  const viewer = createViewer();
  viewer.show(model);
  const { status } = viewer;
  const textAfter = (next: ModelState) => {
    state.value = next;
    return status.ofModel.value.message;
  };
  const faulty = { name: 'faulty', issues: [] } as const;
  const current = () => ({ name: 'current', issues: [] }) as const;
  // The first word comes after 300 ms and then one each second, so at 300, 1300 and 2300 ms; the
  // last of these tells floor(2.3) = 2 seconds.
  vi.advanceTimersByTime(2500);
  expect(status.ofModel.value).toMatchObject({
    message: 'Building for 2 s …',
    spoken: 'Building …',
  });
  expect(textAfter(faulty)).toBe('The model has a problem.');
  expect(textAfter(current())).toBe('');
  expect(status.ofModel.value.spoken).toBe('The model is right again.');
  const warning: KernelIssue = {
    message: 'The module "cylindr" is unknown.',
    code: 'RUNTIME',
    type: 'compilation',
    severity: 'warning',
  };
  // A warning alone gives no words, but it is remembered, so that its end is spoken like the end
  // of a fault.
  expect(textAfter({ name: 'current', issues: [warning] })).toBe('');
  expect(textAfter(current())).toBe('');
  expect(status.ofModel.value.spoken).toBe('The model is right again.');
  expect(textAfter(current())).toBe('');
  expect(status.ofModel.value.spoken).toBeUndefined();
  status.notePicture();
  expect(textAfter(faulty)).toBe('You see the last good shape.');
  // Without this step the next assignment would give the signal the same faulty object again, and
  // the status wouldn't be written anew.
  textAfter(current());
  status.notePicture(false); // the person has emptied the file
  expect(textAfter(faulty)).toBe('The model has a problem.');
  const offer: KernelIssue = {
    message: 'build123d isn’t prepared.',
    code: 'KERNEL_NOT_PREPARED',
    type: 'kernel',
    severity: 'error',
    details: { prepare: { input: { kernel: 'build123d' } } },
  };
  const waiting = () => ({ name: 'faulty', issues: [offer] }) as const; // no fault of the model
  // An offer isn't a fault, so without a picture there is nothing to say; with one, the picture is
  // asked for first and the offer makes no difference.
  expect(textAfter(waiting())).toBe('');
  status.notePicture();
  expect(textAfter(waiting())).toBe('You see the last good shape.');
});

test('what is told of a restart stays until the person changes the model', () => {
  const { model, state, restarts, build } = createModel('box.scad');
  const viewer = createViewer();
  viewer.show(model);
  build('cube(1);');
  // The count now exceeds the 0 that show() read, which notes the restart; the message waits for
  // the next “current”, whose inputs are kept for comparison.
  restarts.value = 1;
  build('cube(1);');
  const toldIn = ({ status }: ViewerState) => status.ofModel.value.message;
  expect(toldIn(viewer)).toBe('The model stopped unexpectedly and was built again.');
  state.value = { name: 'current', issues: [] }; // another view has its picture, too
  build('cube(1);'); // with the values that are saved by now
  expect(toldIn(viewer)).toBe('The model stopped unexpectedly and was built again.');
  build('cube(2);');
  expect(toldIn(viewer)).toBe('');
  // show() takes the count of 1 as its starting point, so a viewer that comes later isn't told of
  // the earlier restart.
  const later = createViewer();
  later.show(model);
  expect(toldIn(later)).toBe('');
});

test('what is told of an export stays until something else is seen and there was time to read it', () => {
  vi.useFakeTimers();
  const { model, state, restarts, build } = createModel('box.scad');
  const viewer = createViewer();
  const { status } = viewer;
  const told = () => status.ofOthers.value.map(({ message }) => message).join(' ');
  viewer.show(model);
  build('cube(1);');

  const first = status.begin('Exporting STL …');
  build('cube(2);');
  viewer.show(createModel('lid.scad').model);
  vi.advanceTimersByTime(60_000);
  expect(told()).toBe('Exporting STL …');

  viewer.show(model);
  first.say('The export failed.'); // since its process ended, which also has the model built anew
  restarts.value = 1;
  build('cube(2);');
  vi.advanceTimersByTime(60_000);
  expect(told()).toBe('The export failed.');
  // Different inputs end the message, and as it was said 60 s ago, well over the 10 s for reading,
  // it goes at once.
  build('cube(3);');
  expect(told()).toBe('');

  const changes = [() => build('cube(4);'), () => viewer.show(createModel('lid.scad').model)];
  for (const change of changes) {
    status.begin('Exporting STL …').say('Saved box.stl.');
    change();
    // The change starts a timer for what is left of 10 000 ms: all of it here, as no fake time has
    // passed since say().
    vi.advanceTimersByTime(9000);
    expect(told()).toBe('Saved box.stl.');
    vi.advanceTimersByTime(1000);
    expect(told()).toBe('');
  }

  viewer.show(model);
  state.value = { name: 'stopped', reason: 'You stopped it.' };
  status.begin('Exporting STL …').say('The export failed. The model isn’t being built.');
  vi.advanceTimersByTime(10_000);
  // Trying again forgets the inputs of what was told. Otherwise the build below, with the same
  // “cube(4);”, would count as nothing new and keep the failure in sight.
  status.ofModel.value.actions![0]!.run();
  build('cube(4);');
  expect(told()).toBe('');

  status.notePicture(false);
  expect(told()).toBe('The model has no shapes.');
  const heard: string[] = [];
  // subscribe() calls back at once, which gives the one entry expected; another would mean that
  // the build had written the list anew.
  status.ofOthers.subscribe(() => heard.push(told()));
  build('cube(5);');
  expect(heard).toEqual(['The model has no shapes.']); // its picture is yet to come
  status.notePicture();
  expect(told()).toBe('');
});

test('what becomes of an export is told though its view was closed meanwhile', () => {
  const scope = new Scope();
  const { status } = createViewer(undefined, scope);
  const task = status.begin('Exporting STL …');
  scope.close();
  // A step isn't an end, so it raises no notice even with the view closed; say() does, with the
  // warnings joined to its sentence.
  task.begin('Choose where the STL file goes …');
  expect(notice.value).toBeUndefined();
  task.say('Saved box.stl.', { warnings: ['It lacks hidden parts.'] });
  expect(notice.value?.message).toBe('Saved box.stl. It lacks hidden parts.');
});

test('of several exports at once, each end is told for as long as it takes to read it', () => {
  vi.useFakeTimers();
  const { status } = createViewer();
  const told = () => status.ofOthers.value.map(({ message }) => message);
  const stl = status.begin('Exporting STL …');
  const step = status.begin('Exporting STEP …');
  stl.say('The export failed.');
  step.begin('Choose where the STEP file goes …');
  expect(told()).toEqual(['The export failed.', 'Choose where the STEP file goes …']);
  // This text gets no reading time, as it counts as said at −Infinity: the next begin() removes it
  // at once, while the exports that have ended stay for their 10 s.
  status.notePicture(false); // of another model
  step.say('Saved box.step.');
  const obj = status.begin('Exporting OBJ …');
  expect(told()).toContain('The export failed.');
  vi.advanceTimersByTime(10_000);
  expect(told()).toEqual(['Exporting OBJ …']);

  obj.say('The export failed.');
  status.begin('Exporting OBJ …'); // whoever tries again has read it
  expect(told()).toEqual(['Exporting OBJ …']);
});

test('warnings of an export, which cover much of the picture, can be closed', () => {
  const { status } = createViewer();
  status.begin('Exporting G-code …').say('Saved a.gcode.', { warnings: ['It hangs in the air.'] });
  // Status adds “Close” by itself where there are warnings, and it removes the text without
  // waiting for the reading time.
  status.ofOthers.value[0]!.actions!.find(({ title }) => title === 'Close')!.run();
  expect(status.ofOthers.value).toEqual([]);
});

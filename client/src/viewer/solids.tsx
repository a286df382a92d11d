/*
 * Creates the WebGL view on a canvas and ties it to the viewer's state until the scope closes. The
 * chosen look supplies pictures; a shown model is put into the solids signal, and from there the
 * effects for pose, camera, selection and highlight take it up. Settings, hidden parts and cuts
 * reach the view through effects of their own.
 */
import { effect, untracked, useSignal } from '@preact/signals';
import { isometricDirection, namedDirections, type ViewCamera } from '@zorlen/workbench';
import { useEffect, useRef } from 'preact/hooks';
import { Vector3 } from 'three';
import { onDrawingLost } from '../geometry/lost-drawing.ts';
import { ModelView } from '../geometry/model-view.ts';
import type { OrbitCamera } from '../geometry/orbit-camera.ts';
import type { Look, ShownPicture } from '../model/look.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { endSplash } from '../splash.ts';
import { toCuts } from './cuts.ts';
import { describeParts, followPointer } from './parts-under-pointer.ts';
import { highlightPart } from './highlight.ts';
import { displacementsOf } from './motion.ts';
import type { ViewerState } from './state.ts';

/** The 3D view. It stays, out of sight, while a drawing is shown. */
export function Solids({ state }: { readonly state: ViewerState }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const partLabel = useRef<HTMLParagraphElement>(null);
  const problem = useSignal('');
  // Both the key of the canvas and a dependency of the effect. Raising it after a lost drawing
  // closes the old scope and builds a new view on a new canvas, as an old canvas would hand back
  // its lost context.
  const attempt = useSignal(0);
  const shown = state.look.value?.shown.value;
  const isDrawing = typeof shown?.content === 'string';

  useEffect(() => {
    const scope = new Scope();
    try {
      const view = new ModelView(canvas.current!, state.options.settings.peek(), scope);
      state.view.value = view;
      onDrawingLost(view.canvas, scope, () => (attempt.value += 1));
      scope.own(() => (state.view.value = undefined));
      connect(state, view, scope);
      followPointer(state, view, partLabel.current!, scope);
    } catch (error) {
      console.error(error);
      canvas.current!.ariaLabel = 'The 3D view doesn’t work here';
      problem.value = hasWebGl()
        ? `The model can’t be drawn: ${reasonOf(error)}`
        : 'This computer gives Qiv no 3D graphics (WebGL), so models can’t be drawn. All else works, exports too. ' +
          'Updating the graphics driver or starting Qiv again may help.';
    }
    return () => scope.close();
  }, [state, problem, attempt.value]);

  return (
    <>
      <canvas
        key={attempt.value}
        class="view"
        ref={canvas}
        role="img"
        tabIndex={0}
        hidden={isDrawing || problem.value !== ''}
        aria-description="The arrow keys turn it, + and − come closer and go back, Home shows all of it."
      />
      <p class="part" ref={partLabel} hidden />
      {!isDrawing && problem.value && <p class="hint">{problem.value}</p>}
    </>
  );
}

function hasWebGl(): boolean {
  // getContext gives null where WebGL 2 is unavailable, which tells that case from other failures.
  return document.createElement('canvas').getContext('webgl2') !== null;
}

/** Has the view show what the state says. */
function connect(state: ViewerState, view: ModelView, scope: Scope): void {
  const { options, status, solids } = state;
  const show = async ({ content }: ShownPicture) => {
    // A drawing's content is a string; it leaves the 3D view and the solids as they are.
    if (typeof content === 'string') return status.notePicture();
    const model = await view.show(content);
    // With no model to show, solids and label stay as they were.
    if (!model) return;
    requestAnimationFrame(endSplash); // with the frame that shows the model
    solids.value = model;
    view.canvas.ariaLabel = describeParts(model);
    status.notePicture(!model.isEmpty);
  };
  const clear = () => {
    view.clear();
    solids.value = undefined;
    view.canvas.ariaLabel = 'No model';
  };
  const showIn = async ({ shown }: Look, picture: ShownPicture) => {
    try {
      await show(picture);
    } catch (error) {
      // Only a kept picture may fail quietly; other errors are passed on.
      if (!picture.isKept) throw error;
      // Showing is asynchronous, so a newer picture may have taken this one's place, and that one
      // must not be cleared.
      if (shown.value !== picture) return; // the model is built by now
      shown.value = undefined;
      // Needed although the signal was just emptied, because the subscription below passes over
      // undefined.
      clear();
    }
  };
  // The work runs at once and again when a signal that it read changes. A function that it returns
  // is called before the next run and at the end.
  const follow = (work: () => void | (() => void)) => scope.own(effect(work));
  follow(() => {
    const { value: look } = state.look;
    // Untracked, so that no signal read while clearing becomes a reason to run this again.
    untracked(clear);
    return look?.shown.subscribe((picture) => void (picture && showIn(look, picture)));
  });
  follow(() => view.apply(options.settings.value));
  follow(() => view.hide(options.hidden.value));
  follow(() => view.cut(options.cuts.value.flatMap(toCuts)));
  // Reads the solids too, so a rebuilt model takes on the present joint positions.
  follow(() => view.pose(displacementsOf(solids.value?.mechanism, options.coordinates.value)));
  follow(() => {
    const { value: camera } = state.wantedCamera;
    // A camera wanted before the model is there waits: the effect has read the solids and runs
    // again once they arrive.
    if (!camera || !solids.value) return;
    lookBy(view.orbit, camera);
    // Taken once. If it stayed, each rebuild would turn the view back to it.
    state.wantedCamera.value = undefined;
  });
  follow(() => {
    void options.hidden.value; // what isn't seen any more isn't chosen either
    const part = solids.value?.parts.find(({ id }) => id === state.selected.value);
    if (part && !solids.value!.isSeen(part)) state.selected.value = undefined;
  });
  follow(() => {
    void options.cuts.value; // the veil is cut as the part is
    return highlightPart(view, solids.value, state.selected.value);
  });
}

/**
 * A pose sets target, direction, up and span together. The other kinds set just a direction, and
 * an unknown preset falls back to the isometric one.
 */
function lookBy(orbit: OrbitCamera, camera: ViewCamera): void {
  if (camera.kind === 'pose') {
    const { target, direction, up, verticalSpan } = camera;
    orbit.pose = {
      target: new Vector3(...target),
      direction: new Vector3(...direction),
      up: new Vector3(...up),
      verticalSpan,
    };
    return;
  }
  const named = (preset: string) => namedDirections.find(({ id }) => id === preset)?.direction;
  const direction =
    camera.kind === 'look' ? camera.direction : (named(camera.preset) ?? isometricDirection);
  orbit.lookFrom(new Vector3(...direction));
}

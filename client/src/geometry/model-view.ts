import { DirectionalLight, HemisphereLight, Scene, WebGLRenderer, type Object3D } from 'three';
import { joinShapes } from './join-shapes.ts';
import { disposeModel, loadModel } from './load-model.ts';
import type { Scope } from '../scope.ts';
import { OrbitCamera } from './orbit-camera.ts';
import { partNamesOf, showPartNames } from './part-names.ts';
import { createHitTest } from './hit-test.ts';

export interface ModelView {
  /** Takes the place of what was shown. Tells whether there is anything to see. */
  show(glb: Uint8Array): Promise<boolean>;
  /** Makes room for another model. */
  clear(): void;
}

const MAX_NAMED_PARTS = 20; // nobody listens to hundreds

/** Draws a model into the canvas, and names the part under the pointer. Throws where there is no WebGL. */
export function createModelView(
  canvas: HTMLCanvasElement,
  partLabel: HTMLElement,
  scope: Scope,
): ModelView {
  const renderer = new WebGLRenderer({ canvas, antialias: true, alpha: true });
  scope.own(() => renderer.dispose());
  const scene = new Scene();

  let isDue = false;
  const drawNow = () => renderer.render(scene, camera);
  const draw = () => {
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(() => {
      isDue = false;
      drawNow();
    });
  };
  const orbit = new OrbitCamera(canvas, draw);
  const { camera } = orbit;
  const lamp = new DirectionalLight('#ffffff', 2);
  lamp.position.set(-1, 1.5, 1);
  camera.add(lamp); // it follows the eye
  scene.add(camera, new HemisphereLight('#ffffff', '#8d8a86', 2.2));

  const observer = new ResizeObserver(() => {
    const { clientWidth, clientHeight } = canvas;
    if (clientWidth === 0 || clientHeight === 0) return; // a drawing has its place
    renderer.setPixelRatio(devicePixelRatio);
    renderer.setSize(clientWidth, clientHeight, false);
    orbit.setAspect(clientWidth / clientHeight);
    drawNow(); // the new size has emptied the canvas
  });
  observer.observe(canvas, { box: 'device-pixel-content-box' }); // on a finer screen it has more pixels
  scope.own(() => observer.disconnect());
  canvas.addEventListener('webglcontextrestored', draw); // the graphics driver had ended

  let model: Object3D | undefined;
  let joined: Object3D | undefined;
  let latest: Uint8Array | undefined;
  const hitTest = createHitTest(canvas, orbit, () => model);
  showPartNames(canvas, partLabel, hitTest);
  // Zooming slows down towards what is under the pointer, and never goes through it.
  canvas.addEventListener('wheel', (event) => orbit.attendTo(hitTest(event)?.point), {
    capture: true, // before the camera moves
    passive: true,
  });

  const removeModel = () => {
    for (const shown of [model, joined]) {
      if (!shown) continue;
      scene.remove(shown);
      disposeModel(shown);
    }
    model = joined = undefined;
  };
  scope.own(removeModel);
  return {
    async show(glb) {
      latest = glb;
      const loaded = await loadModel(glb);
      if (latest !== glb) return true; // a newer one has come meanwhile
      removeModel();
      model = loaded;
      joined = joinShapes(model);
      scene.add(model, joined);
      canvas.ariaLabel = describe(partNamesOf(model));
      orbit.follow(model);
      draw();
      return model.children.length > 0;
    },
    clear() {
      latest = undefined;
      canvas.ariaLabel = 'No model';
      removeModel();
      orbit.leave();
      draw();
    },
  };
}

/** For those who can't see the model. */
function describe(parts: readonly string[]): string {
  if (parts.length === 0) return 'No shapes';
  const others = parts.length - MAX_NAMED_PARTS;
  const named = parts.slice(0, MAX_NAMED_PARTS).join(', ');
  return `3D view of ${named}${others > 0 ? ` and ${others} more` : ''}`;
}

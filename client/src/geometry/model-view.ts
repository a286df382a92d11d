import {
  Box3,
  DirectionalLight,
  HemisphereLight,
  PerspectiveCamera,
  Scene,
  Sphere,
  Vector3,
  WebGLRenderer,
  type Object3D,
} from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { disposeModel, loadModel } from './load-model.ts';
import { showPartNames } from './part-names.ts';

export interface ModelView {
  show(glb: Uint8Array): Promise<void>;
}

/** Draws a model into the canvas; the person turns it with the mouse, touch or the arrow keys. */
export function createModelView(canvas: HTMLCanvasElement, partLabel: HTMLElement): ModelView {
  const renderer = new WebGLRenderer({ canvas, antialias: true, alpha: true });
  const scene = new Scene();
  const camera = new PerspectiveCamera(30);
  scene.add(camera, new HemisphereLight('#ffffff', '#8d8a86', 2.2));
  const lamp = new DirectionalLight('#ffffff', 2);
  lamp.position.set(-1, 1.5, 1);
  camera.add(lamp);

  let isDue = false;
  const draw = () => {
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(() => {
      isDue = false;
      renderer.render(scene, camera);
    });
  };

  const controls = new OrbitControls(camera, canvas);
  controls.addEventListener('change', draw);
  turnByKeys(canvas, controls);
  new ResizeObserver(() => {
    const { clientWidth, clientHeight } = canvas;
    renderer.setPixelRatio(devicePixelRatio);
    renderer.setSize(clientWidth, clientHeight, false);
    camera.aspect = clientWidth / clientHeight;
    camera.updateProjectionMatrix();
    draw();
  }).observe(canvas);

  let model: Object3D | undefined;
  let latest: Uint8Array | undefined;
  showPartNames({ canvas, label: partLabel, camera, model: () => model });

  return {
    async show(glb) {
      latest = glb;
      const loaded = await loadModel(glb);
      if (latest !== glb) return; // a newer one has come meanwhile
      const isFirst = !model;
      if (model) {
        scene.remove(model);
        disposeModel(model);
      }
      model = loaded;
      scene.add(model);
      canvas.ariaLabel = `3D view of ${model.children.map(({ userData }) => userData['name']).join(', ')}`;
      if (isFirst) lookAt(model, camera, controls);
      draw();
    },
  };
}

function lookAt(model: Object3D, camera: PerspectiveCamera, controls: OrbitControls): void {
  const { center, radius } = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
  const distance = (radius * 1.15) / Math.sin((camera.fov / 2) * (Math.PI / 180));
  controls.target.copy(center);
  camera.position.copy(new Vector3(0.9, 0.75, 1.3).setLength(distance).add(center));
  camera.near = radius / 50;
  camera.far = radius * 100;
  camera.updateProjectionMatrix();
  controls.minDistance = radius / 5;
  controls.maxDistance = radius * 30;
  controls.update();
}

const turns: Readonly<Record<string, (controls: OrbitControls) => void>> = {
  ArrowLeft: (controls) => controls.rotateLeft(0.1),
  ArrowRight: (controls) => controls.rotateLeft(-0.1),
  ArrowUp: (controls) => controls.rotateUp(0.1),
  ArrowDown: (controls) => controls.rotateUp(-0.1),
  '+': (controls) => controls.dollyIn(1.1),
  '-': (controls) => controls.dollyOut(1.1),
};

function turnByKeys(canvas: HTMLCanvasElement, controls: OrbitControls): void {
  canvas.addEventListener('keydown', (event) => {
    const turn = turns[event.key];
    if (!turn) return;
    event.preventDefault();
    turn(controls);
    controls.update();
  });
}

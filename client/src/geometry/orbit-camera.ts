import { Box3, PerspectiveCamera, Sphere, type Object3D } from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';

/** A camera around a model. The person turns it with the mouse, by touch or with the arrow keys. */
export class OrbitCamera {
  readonly camera = new PerspectiveCamera(30);
  readonly #controls: OrbitControls;
  #bounds: Sphere | undefined;

  constructor(canvas: HTMLCanvasElement, onMove: () => void) {
    this.camera.position.set(0.9, 0.75, 1.3);
    this.#controls = new OrbitControls(this.camera, canvas);
    this.#controls.zoomToCursor = true;
    this.#controls.addEventListener('change', onMove);
    canvas.addEventListener('dblclick', () => this.#showAll());
    canvas.addEventListener('keydown', (event) => {
      const move = moves[event.key];
      if (!move) return;
      event.preventDefault();
      move(this.#controls);
      this.#controls.update();
    });
  }

  /** Shows as much of the model as before when the picture gets another form. */
  setAspect(aspect: number): void {
    const before = this.#fullDistance();
    this.camera.aspect = aspect;
    this.camera.updateProjectionMatrix();
    if (this.#bounds) this.#moveTo((this.#controls.getDistance() * this.#fullDistance()) / before);
  }

  /** Steps back from a model that outgrows the picture, unless the person looks at a detail. */
  follow(model: Object3D): void {
    const isFirst = !this.#bounds;
    const showsDetail = this.#controls.getDistance() < this.#fullDistance() * 0.99;
    this.#bounds = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
    const { radius } = this.#bounds;
    this.camera.near = radius / 50;
    this.camera.far = radius * 100;
    this.camera.updateProjectionMatrix();
    this.#controls.minDistance = radius / 5;
    this.#controls.maxDistance = radius * 30;
    if (isFirst) this.#showAll();
    else if (!showsDetail)
      this.#moveTo(Math.max(this.#controls.getDistance(), this.#fullDistance()));
  }

  /** The next model is shown as a whole. */
  leave(): void {
    this.#bounds = undefined;
  }

  #showAll(): void {
    if (!this.#bounds) return;
    const { target } = this.#controls;
    this.camera.position.sub(target).add(this.#bounds.center);
    target.copy(this.#bounds.center);
    this.#moveTo(this.#fullDistance());
  }

  /** From where everything is in the picture. */
  #fullDistance(): number {
    if (!this.#bounds) return 0;
    const { center, radius } = this.#bounds;
    const reach = radius + center.distanceTo(this.#controls.target);
    const { fov, aspect } = this.camera;
    const halfAngle = Math.atan(Math.tan((fov * Math.PI) / 360) * Math.min(1, aspect));
    return (reach * 1.05) / Math.sin(halfAngle);
  }

  #moveTo(distance: number): void {
    const { target } = this.#controls;
    this.camera.position.sub(target).setLength(distance).add(target);
    this.#controls.update();
  }
}

const moves: Readonly<Record<string, (controls: OrbitControls) => void>> = {
  ArrowLeft: (controls) => controls.rotateLeft(0.1),
  ArrowRight: (controls) => controls.rotateLeft(-0.1),
  ArrowUp: (controls) => controls.rotateUp(0.1),
  ArrowDown: (controls) => controls.rotateUp(-0.1),
  '+': (controls) => controls.dollyIn(0.9),
  '-': (controls) => controls.dollyOut(0.9),
};

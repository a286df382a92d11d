import { Box3, PerspectiveCamera, Sphere, Vector3, type Object3D } from 'three';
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
    this.#controls.addEventListener('change', () => {
      this.#fitDepth();
      onMove();
    });
    canvas.addEventListener('dblclick', () => this.#showAll());
    canvas.addEventListener('pointerdown', () => this.#choosePivot());
    canvas.addEventListener('keydown', (event) => {
      if (event.ctrlKey || event.metaKey || event.altKey) return; // the browser's own, as for the zoom of the page
      if (event.key === 'Home') this.#showAll();
      const move = moves[event.key];
      if (!move) return;
      event.preventDefault();
      this.#choosePivot();
      move(this.#controls);
      this.#controls.update();
    });
  }

  /** To the middle of what the person looks at. */
  get distance(): number {
    return this.#controls.getDistance();
  }

  /** Turning and zooming go by this point's depth from now on. The picture stays as it is. */
  attendTo(point: Vector3 | undefined): void {
    if (!point) return;
    const { position } = this.camera;
    const ahead = this.camera.getWorldDirection(new Vector3());
    const depth = ahead.dot(point.clone().sub(position));
    if (depth > 0) this.#controls.target.copy(position).addScaledVector(ahead, depth);
  }

  /** Shows as much of the model as before when the picture gets another form. */
  setAspect(aspect: number): void {
    const before = this.#fullDistance();
    this.camera.aspect = aspect;
    this.camera.updateProjectionMatrix();
    if (this.#bounds) this.#moveTo((this.distance * this.#fullDistance()) / before);
  }

  /** Steps back from a model that outgrows the picture, unless the person looks at a detail. */
  follow(model: Object3D): void {
    const before = this.#bounds;
    this.#choosePivot();
    const showsDetail = this.distance < this.#fullDistance() * 0.99;
    const bounds = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
    if (bounds.radius <= 0) return this.leave(); // there is nothing to see
    this.#bounds = bounds;
    this.#controls.minDistance = bounds.radius / 500;
    this.#controls.maxDistance = bounds.radius * 30;
    const wouldBeLost =
      !before || bounds.radius < before.radius / 4 || !bounds.intersectsSphere(before);
    if (wouldBeLost) this.#showAll();
    else if (!showsDetail) this.#moveTo(Math.max(this.distance, this.#fullDistance()));
    this.#fitDepth();
  }

  /** The next model is shown as a whole. */
  leave(): void {
    this.#bounds = undefined;
  }

  /** A model that is in the picture turns around its middle, a detail around what is looked at. */
  #choosePivot(): void {
    const { target } = this.#controls;
    const lookedAt = target.clone();
    this.attendTo(this.#bounds?.center);
    if (this.distance < this.#fullDistance() * 0.8) target.copy(lookedAt);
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
    const { fov, aspect } = this.camera;
    const halfAngle = Math.atan(Math.tan((fov * Math.PI) / 360) * Math.min(1, aspect));
    return (this.#reach() * 1.05) / Math.sin(halfAngle);
  }

  /** How far the model goes from the middle of the picture. */
  #reach(): number {
    if (!this.#bounds) return 0;
    const { center, radius } = this.#bounds;
    return radius + center.distanceTo(this.#controls.target);
  }

  /** Depths can be told apart the better, the less there is of them. */
  #fitDepth(): void {
    const reach = this.#reach() * 1.01;
    if (reach === 0) return;
    this.camera.near = Math.max(this.distance - reach, this.distance / 20);
    this.camera.far = this.distance + reach;
    this.camera.updateProjectionMatrix();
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
  '=': (controls) => controls.dollyIn(0.9), // the same key without Shift
  '-': (controls) => controls.dollyOut(0.9),
};

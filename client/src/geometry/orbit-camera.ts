import {
  MathUtils,
  OrthographicCamera,
  PerspectiveCamera,
  Sphere,
  Vector3,
  type Box3,
  type Object3D,
} from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { holdDuringClicks } from './clicks.ts';

/** Where a model is looked at from, in its own frame and in metres. */
export interface CameraPose {
  /** The middle of the picture. */
  readonly target: Vector3;
  /** The direction from the target towards the eye. */
  readonly direction: Vector3;
  /** Where the upper edge of the picture is. */
  readonly up: Vector3;
  /** How much of the plane through the target is seen, from the lower edge to the upper one. */
  readonly verticalSpan: number;
}

/** What somebody saw of a model, for a picture of any form. */
export interface Sight {
  readonly pose: CameraPose;
  /** How far away the eye was, compared with where all of the model is seen from. */
  readonly distance: number;
}

const DEFAULT_FIELD_OF_VIEW = 30;

/** A camera around a model. The person turns it with the mouse, by touch or with the arrow keys. */
export class OrbitCamera {
  readonly #camera = new PerspectiveCamera(DEFAULT_FIELD_OF_VIEW);
  /** A second camera, which shows the same without perspective. */
  readonly #parallel = new OrthographicCamera();
  readonly #canvas: HTMLCanvasElement;
  readonly #onMove: () => void;
  #controls: OrbitControls;
  #isParallel = false;
  #freeHeight = 1;
  #bounds: Sphere | undefined;
  /** The bounds while no joint is moved. */
  #boundsAtRest = new Sphere();
  /** How far the eye was before it stepped back from a model that grew, and where it has been since. */
  #steppedBack: { readonly from: number; readonly to: number } | undefined;

  constructor(canvas: HTMLCanvasElement, onMove: () => void) {
    this.#canvas = canvas;
    this.#onMove = onMove;
    this.#camera.up.set(0, 0, 1);
    this.#camera.position.set(0.9, -1.3, 0.75);
    this.#controls = this.#createControls();
    holdDuringClicks(canvas);
    canvas.addEventListener('dblclick', () => this.showAll());
    canvas.addEventListener('pointerdown', () => this.#choosePivot());
    canvas.addEventListener('keydown', (event) => {
      if (event.ctrlKey || event.metaKey || event.altKey) return; // the browser's own, as for the zoom of the page
      if (event.key === 'Home') this.showAll();
      const move = moves[event.key];
      if (!move) return;
      event.preventDefault();
      this.#choosePivot();
      move(this.#controls);
      this.#controls.update();
    });
  }

  /** What the picture is taken with. */
  get camera(): PerspectiveCamera | OrthographicCamera {
    return this.#isParallel ? this.#parallel : this.#camera;
  }

  /** What moves with the eye belongs here. */
  get eye(): Object3D {
    return this.#camera;
  }

  /** The distance from the eye to the middle of what the person looks at. */
  get distance(): number {
    return this.#controls.getDistance();
  }

  get pose(): CameraPose {
    const { target } = this.#controls;
    const { position, quaternion } = this.#camera;
    return {
      target: target.clone(),
      direction: position.clone().sub(target).normalize(),
      up: new Vector3(0, 1, 0).applyQuaternion(quaternion),
      verticalSpan: this.#spanAt(this.distance),
    };
  }

  set pose({ target, direction, verticalSpan }: CameraPose) {
    this.#controls.target.copy(target);
    this.#camera.position.copy(direction).normalize().add(target);
    this.#moveTo(verticalSpan / this.#spanAt(1));
  }

  get sight(): Sight {
    return { pose: this.pose, distance: this.distance / this.#fullDistance() };
  }

  /** Shows as much of the model as was seen of it then. */
  set sight({ pose, distance }: Sight) {
    this.pose = pose;
    if (this.#bounds) this.#moveTo(distance * this.#fullDistance());
  }

  /** The controls listen at the document, which would keep the canvas and its 3D drawing for ever. */
  close(): void {
    this.#controls.dispose();
  }

  /** The direction that stays upright while the model is turned. */
  setUp(up: Vector3): void {
    if (up.equals(this.#camera.up)) return;
    const { target } = this.#controls;
    this.#controls.dispose();
    this.#camera.up.copy(up);
    this.#controls = this.#createControls();
    this.#controls.target.copy(target);
    this.lookFrom(new Vector3(1, -1, 1));
  }

  /** Sets the field of view in degrees; 0 shows the model without perspective. As much of it is seen as before. */
  setFieldOfView(degrees: number): void {
    const before = this.#spanAt(this.distance);
    this.#isParallel = degrees === 0;
    this.#camera.fov = degrees === 0 ? DEFAULT_FIELD_OF_VIEW : MathUtils.clamp(degrees, 1, 179);
    this.#camera.updateProjectionMatrix();
    this.#moveTo(before / this.#spanAt(1));
  }

  /** Whether all of the box is in the picture. */
  sees({ min, max }: Box3): boolean {
    const { camera } = this;
    camera.updateMatrixWorld();
    return [min.x, max.x].every((x) =>
      [min.y, max.y].every((y) =>
        [min.z, max.z].every((z) => {
          const place = new Vector3(x, y, z).project(camera);
          return place.toArray().every((value) => Math.abs(value) <= 1);
        }),
      ),
    );
  }

  /** Looks at the whole model from this direction. */
  lookFrom(direction: Vector3): void {
    if (this.#bounds) this.#controls.target.copy(this.#bounds.center);
    const { target } = this.#controls;
    this.#camera.position.copy(target).add(awayFromPole(direction, this.#camera.up));
    this.showAll();
  }

  /** Turning and zooming go by this point's depth from now on. The picture stays as it is. */
  attendTo(point: Vector3 | undefined): void {
    if (!point) return;
    const { position } = this.#camera;
    const ahead = this.#camera.getWorldDirection(new Vector3());
    const depth = ahead.dot(point.clone().sub(position));
    if (depth > 0) this.#turnAround(position.clone().addScaledVector(ahead, depth));
  }

  /** Shows as much of the model as before when the picture gets another form. Tools cover the part of its height that isn't free. */
  setAspect(aspect: number, freeHeight = 1): void {
    const before = this.#fullDistance();
    this.#freeHeight = freeHeight;
    this.#camera.aspect = aspect;
    this.#camera.updateProjectionMatrix();
    if (!this.#bounds) return;
    const ratio = this.#fullDistance() / before;
    const from = this.#distanceOfPerson() * ratio;
    this.#moveTo(this.distance * ratio);
    this.#steppedBack = { from, to: this.distance };
  }

  /**
   * Steps back from a model that outgrows the picture, and forward again when it shrinks, unless the person looks at a
   * detail.
   */
  follow(box: Box3): void {
    const before = this.#bounds;
    this.#choosePivot();
    const showsDetail = this.distance < this.#fullDistance() * 0.99;
    const bounds = box.getBoundingSphere(new Sphere());
    if (bounds.radius <= 0) return this.leave(); // there is nothing to see
    this.#bounds = bounds;
    this.#boundsAtRest = bounds;
    this.#controls.minDistance = bounds.radius / 500;
    this.#controls.maxDistance = bounds.radius * 30;
    const wouldBeLost =
      !before || bounds.radius < before.radius / 4 || !bounds.intersectsSphere(before);
    // Around the old middle, these would be small and at the side: a large model in place of a small one, its other half,
    // and one that begins at the origin in place of one around it.
    // Where the person has moved the picture to doesn't count: they would lose it with each build.
    const isAside =
      before &&
      !showsDetail &&
      (bounds.radius > before.radius * 2 ||
        bounds.center.distanceTo(before.center) > bounds.radius / 2);
    if (!showsDetail) this.attendTo(bounds.center);
    const from = this.#distanceOfPerson();
    if (!before) this.lookAtFirst(box);
    else if (wouldBeLost || isAside) this.showAll();
    else if (!showsDetail) this.#moveTo(Math.max(from, this.#fullDistance()));
    if (before && !showsDetail) {
      this.#steppedBack = { from: Math.min(from, this.distance), to: this.distance };
    }
    this.#fitDepth();
  }

  /** Looks at the model as somebody does who sees it for the first time. */
  lookAtFirst(box: Box3): void {
    this.lookFrom(tellingDirection(box));
  }

  /** What moves out of its place is seen too. The picture stays as it is. */
  include(box: Box3): void {
    if (!this.#bounds) return;
    // Not all that was ever moved: who put it back would find the model too near when they come back to it.
    this.#bounds = this.#boundsAtRest.clone().union(box.getBoundingSphere(new Sphere()));
    this.#fitDepth();
  }

  /** The next model is shown as a whole. */
  leave(): void {
    this.#bounds = undefined;
  }

  showAll(): void {
    if (!this.#bounds) return;
    const { target } = this.#controls;
    this.#camera.position.sub(target).add(this.#bounds.center);
    target.copy(this.#bounds.center);
    this.#moveTo(this.#fullDistance());
  }

  #createControls(): OrbitControls {
    const controls = new OrbitControls(this.#camera, this.#canvas);
    controls.zoomToCursor = true;
    controls.addEventListener('change', () => {
      this.#fitDepth();
      this.#onMove();
    });
    return controls;
  }

  /** A model that is in the picture turns around its middle, a detail around what is looked at. */
  #choosePivot(): void {
    const lookedAt = this.#controls.target.clone();
    this.attendTo(this.#bounds?.center);
    if (this.distance < this.#fullDistance() * 0.8) this.#turnAround(lookedAt);
  }

  /** The picture stays as it is, and only the distance to its middle is another one. */
  #turnAround(middle: Vector3): void {
    const before = this.distance;
    this.#controls.target.copy(middle);
    if (!this.#steppedBack) return;
    const { from, to } = this.#steppedBack;
    const further = this.distance - before;
    this.#steppedBack = { from: from + further, to: to + further };
  }

  /** Where the eye would be if the model hadn't grown. Once the person has zoomed, it is where they want it. */
  #distanceOfPerson(): number {
    const { from, to } = this.#steppedBack ?? { from: 0, to: 0 };
    return Math.abs(this.distance - to) < to * 1e-6 ? from : this.distance;
  }

  /** How much is seen from the lower edge to the upper one at that distance. */
  #spanAt(distance: number): number {
    return 2 * distance * Math.tan(MathUtils.degToRad(this.#camera.fov / 2));
  }

  /** The distance from which the whole model is in the picture. */
  #fullDistance(): number {
    const { fov, aspect } = this.#camera;
    const halfAngle = Math.atan(
      Math.tan((fov * Math.PI) / 360) * Math.min(this.#freeHeight, aspect),
    );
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
    this.#camera.near = Math.max(this.distance - reach, this.distance / 20);
    this.#camera.far = this.distance + reach;
    this.#camera.updateProjectionMatrix();
    this.#fitParallel(reach);
  }

  #fitParallel(reach: number): void {
    const { position, quaternion, aspect } = this.#camera;
    const camera = this.#parallel;
    const top = this.#spanAt(this.distance) / 2;
    Object.assign(camera, { top, bottom: -top, right: top * aspect, left: -top * aspect });
    // Without perspective, what is behind the eye can be seen too.
    Object.assign(camera, { near: this.distance - reach, far: this.distance + reach });
    camera.position.copy(position);
    camera.quaternion.copy(quaternion);
    camera.updateProjectionMatrix();
    camera.updateMatrixWorld();
  }

  #moveTo(distance: number): void {
    const { target } = this.#controls;
    this.#camera.position.sub(target).setLength(distance).add(target);
    this.#controls.update();
    this.#fitDepth();
    this.#onMove();
  }
}

/** Straight from above or below, the camera wouldn't know which way to hold the picture. */
function awayFromPole(direction: Vector3, up: Vector3): Vector3 {
  const away = direction.clone().normalize();
  if (away.clone().cross(up).length() > 1e-4) return away;
  const aside = up.y === 0 ? new Vector3(0, -1e-4, 0) : new Vector3(0, 0, 1e-4);
  return away.add(aside);
}

/** From where a model of this size is understood at first sight: its long side across, and flat ones from above. */
function tellingDirection(box: Box3): Vector3 {
  const { x, y, z } = box.getSize(new Vector3());
  const isFlat = z < 0.2 * Math.max(x, y);
  const side = y > 2 * x ? new Vector3(1.3, -0.9, 0) : new Vector3(0.9, -1.3, 0);
  return side.setZ(isFlat ? 1.3 : 0.75);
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

import type { ViewSettings } from '@zorlen/workbench';
import {
  DirectionalLight,
  Group,
  HemisphereLight,
  LineSegments,
  Scene,
  Sphere,
  Vector3,
  WebGLRenderer,
  type Intersection,
  type Matrix4,
} from 'three';
import { observePixels } from '../observe-pixels.ts';
import type { Scope } from '../scope.ts';
import type { CanvasPlace } from './clicks.ts';
import { deepen, type Cut } from './cuts.ts';
import { createAxes, createGrid } from './ground.ts';
import { hitTest, type Hits } from './hit-test.ts';
import { OrbitCamera } from './orbit-camera.ts';
import { createSectionCaps, disposeSectionCaps } from './section-caps.ts';
import { ShownModel } from './shown-model.ts';

export const metresPerUnit = { mm: 0.001, cm: 0.01, m: 1, in: 0.0254 } as const;

/** How far the tools that lie over the model reach down from its upper edge. */
const TOOLS_PIXELS = 45;

/** Of the model's size: how much deeper it is cut than asked for. Less is lost in rounding. */
const CUT_DEPTH = 1e-5;

const upVectors = { x: new Vector3(1, 0, 0), y: new Vector3(0, 1, 0), z: new Vector3(0, 0, 1) };

/** Draws a model into a canvas. What was chosen for one build of it holds for the next one too. */
export class ModelView {
  readonly canvas: HTMLCanvasElement;
  readonly orbit: OrbitCamera;
  /** What is drawn over the model and isn't part of it. */
  readonly marks = new Group();
  readonly #renderer: WebGLRenderer;
  readonly #scene = new Scene();
  readonly #drawListeners = new Set<() => void>();
  #model: ShownModel | undefined;
  #latest: Uint8Array | undefined;
  /** What the model was read from. */
  #shown: Uint8Array | undefined;
  #settings: ViewSettings;
  #hidden: ReadonlySet<string> = new Set();
  #cuts: readonly Cut[] = [];
  #cutDepth = 0;
  #displacements: ReadonlyMap<string, Matrix4> = new Map();
  #caps = new Group();
  #ground = new Group();
  #isDue = false;

  /** Throws where there is no WebGL. */
  constructor(canvas: HTMLCanvasElement, settings: ViewSettings, scope: Scope) {
    this.canvas = canvas;
    this.#settings = settings;
    this.#renderer = new WebGLRenderer({ canvas, antialias: true, alpha: true, stencil: true });
    this.#renderer.localClippingEnabled = true;
    this.orbit = new OrbitCamera(canvas, () => this.draw());
    const lamp = new DirectionalLight('#ffffff', 2);
    lamp.position.set(-1, 1.5, 1);
    this.orbit.eye.add(lamp, lamp.target); // they follow the eye
    const sky = new HemisphereLight('#ffffff', '#8d8a86', 2.2);
    sky.position.set(0, 0, 1);
    this.#scene.add(this.orbit.eye, sky, this.marks);

    const stopObserving = observePixels(canvas, () => this.#fit());
    canvas.addEventListener('webglcontextrestored', () => this.draw()); // the graphics driver had ended
    // Zooming slows down towards what is under the pointer, and never goes through it.
    const findPoint = createPointFinder((event) => this.hit(event)?.point);
    canvas.addEventListener('wheel', (event) => this.orbit.attendTo(findPoint(event)), {
      capture: true, // before the camera moves
      passive: true,
    });
    scope.own(() => {
      stopObserving();
      this.clear();
      this.orbit.close();
      this.#renderer.dispose();
    });
  }

  get model(): ShownModel | undefined {
    return this.#model;
  }

  /** Takes the place of what was shown. Gives nothing when a newer one has come meanwhile. */
  async show(glb: Uint8Array): Promise<ShownModel | undefined> {
    this.#latest = glb;
    const model = await ShownModel.load(glb);
    if (this.#latest !== glb) return void model.dispose();
    this.#removeModel();
    this.#model = model;
    this.#shown = glb;
    this.#scene.add(model.object);
    this.orbit.follow(model.surroundings);
    if (this.#displacements.size > 0) model.pose(this.#displacements);
    if (this.#hidden.size > 0) model.hide(this.#hidden);
    this.#dress();
    return model;
  }

  /**
   * Gives what the view would show if it had been opened only now, on this ground. The person sees nothing of it. Gives
   * nothing while it shows another model.
   */
  takeFirstPicture(content: Uint8Array | string, ground: string): OffscreenCanvas | undefined {
    if (!this.#model || content !== this.#shown) return undefined;
    const { width, height } = this.canvas;
    const picture = new OffscreenCanvas(width, height);
    const context = picture.getContext('2d')!;
    context.fillStyle = ground;
    context.fillRect(0, 0, width, height);
    const { pose } = this.orbit;
    this.marks.visible = false;
    this.orbit.lookAtFirst(this.#model.surroundings);
    this.#renderer.render(this.#scene, this.orbit.camera);
    context.drawImage(this.canvas, 0, 0);
    this.marks.visible = true;
    this.orbit.pose = pose;
    this.#renderer.render(this.#scene, this.orbit.camera);
    return picture;
  }

  /** Makes room for another model. */
  clear(): void {
    this.#latest = undefined;
    this.#removeModel();
    this.orbit.leave();
    this.draw();
  }

  apply(settings: ViewSettings): void {
    this.orbit.setUp(upVectors[settings.upDirection]);
    if (settings.fieldOfView !== this.#settings.fieldOfView) {
      this.orbit.setFieldOfView(settings.fieldOfView);
    }
    this.#settings = settings;
    this.#dress();
  }

  hide(ids: ReadonlySet<string>): void {
    if (ids.size === 0 && this.#hidden.size === 0) return;
    this.#hidden = ids;
    this.#model?.hide(ids);
    this.#dress();
  }

  cut(cuts: readonly Cut[]): void {
    if (cuts.length === 0 && this.#cuts.length === 0) return;
    this.#cuts = cuts;
    this.#dress();
  }

  /** Moves parts, by their ids, away from where the model has them. */
  pose(displacements: ReadonlyMap<string, Matrix4>): void {
    if (displacements.size === 0 && this.#displacements.size === 0) return;
    this.#displacements = displacements;
    if (!this.#model) return;
    this.#model.pose(displacements);
    this.orbit.include(this.#model.reach);
    if (this.#cuts.length > 0) this.#dress();
    else this.draw();
  }

  /** Draws with the next frame. */
  draw(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    requestAnimationFrame(() => {
      this.#isDue = false;
      this.#drawNow();
    });
  }

  /** Calls the listener now and after each frame. */
  onDraw(listener: () => void): () => void {
    this.#drawListeners.add(listener);
    listener();
    return () => this.#drawListeners.delete(listener);
  }

  /** Where a point of the model is in the canvas, in its pixels. */
  placeOf(point: Vector3): { readonly x: number; readonly y: number } {
    const { x, y } = point.clone().project(this.orbit.camera);
    const { clientWidth, clientHeight } = this.canvas;
    return { x: ((x + 1) / 2) * clientWidth, y: ((1 - y) / 2) * clientHeight };
  }

  /** The nearest point of the model. */
  hit(place: CanvasPlace): Pick<Intersection, 'object' | 'point'> | undefined {
    const { hits, cutFace } = this.hits(place);
    const nearest = hits.find(({ object }) => !this.#caps.children.includes(object));
    return cutFace && !(nearest && nearest.distance < cutFace.distance) ? cutFace : nearest;
  }

  hits(place: CanvasPlace): Hits {
    const { canvas, orbit } = this;
    const model = this.#model?.pointable;
    if (!model) return { hits: [], cutFace: undefined };
    const sectionLines = this.#caps.children.filter((shape) => shape instanceof LineSegments);
    return hitTest(place, {
      canvas,
      orbit,
      model,
      cuts: this.#cuts,
      depth: this.#cutDepth,
      sectionLines,
    });
  }

  #drawNow(): void {
    this.#renderer.render(this.#scene, this.orbit.camera);
    for (const listener of this.#drawListeners) listener();
  }

  #fit(): void {
    const { clientWidth, clientHeight } = this.canvas;
    if (clientWidth === 0 || clientHeight === 0) return; // a drawing has its place
    this.#renderer.setPixelRatio(devicePixelRatio);
    this.#renderer.setSize(clientWidth, clientHeight, false);
    const free = Math.max(0.5, 1 - (2 * TOOLS_PIXELS) / clientHeight);
    this.orbit.setAspect(clientWidth / clientHeight, free);
    this.#drawNow(); // the new size has emptied the canvas
  }

  /** Gives the model what was chosen for the view. */
  #dress(): void {
    disposeSectionCaps(this.#caps);
    this.#caps.removeFromParent();
    this.#ground.removeFromParent();
    disposeLines(this.#ground);
    const model = this.#model;
    if (model) {
      const settings = this.#settings;
      model.display({
        surfaces: settings['display.surfaces'],
        lines: settings['display.lines'],
        matcap: settings['display.matcap'],
      });
      const bounds = model.reach.getBoundingSphere(new Sphere());
      this.#cutDepth = CUT_DEPTH * bounds.radius;
      const cuts = deepen(this.#cuts, this.#cutDepth);
      model.cut(cuts);
      this.#caps = settings['display.surfaces']
        ? createSectionCaps(model, cuts, { bounds, depth: this.#cutDepth })
        : new Group();
      this.#ground = createGround(bounds, settings);
      this.#scene.add(this.#caps, this.#ground);
    }
    this.draw();
  }

  #removeModel(): void {
    this.#model?.object.removeFromParent();
    this.#model?.dispose();
    this.#model = undefined;
    this.#shown = undefined;
    this.#dress();
  }
}

function createGround({ center, radius }: Sphere, settings: ViewSettings): Group {
  const ground = new Group();
  if (radius <= 0) return ground;
  const reach = radius + center.length();
  if (settings['display.grid']) ground.add(createGrid(reach, metresPerUnit[settings['grid.unit']]));
  if (settings['display.axes']) ground.add(createAxes(reach));
  return ground;
}

function disposeLines(group: Group): void {
  group.traverse((node) => {
    const { geometry, material } = node as Partial<LineSegments>;
    geometry?.dispose();
    if (material && !Array.isArray(material)) material.dispose();
  });
}

const SAME_TURN_MILLISECONDS = 300; // a wheel tells of dozens of steps in a second

/** Looks for the point under the pointer once for each turn of the wheel. */
function createPointFinder(find: (event: MouseEvent) => Vector3 | undefined) {
  let found: Vector3 | undefined;
  let latest = { x: NaN, y: NaN, timeStamp: -Infinity };
  return (event: MouseEvent) => {
    const { x, y, timeStamp } = event;
    const isSameTurn =
      x === latest.x && y === latest.y && timeStamp - latest.timeStamp < SAME_TURN_MILLISECONDS;
    latest = { x, y, timeStamp };
    if (!isSameTurn) found = find(event);
    return found;
  };
}

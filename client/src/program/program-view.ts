import {
  Group,
  LineSegments,
  Mesh,
  Scene,
  WebGLRenderer,
  type Box3,
  type BufferGeometry,
  type Material,
} from 'three';
import { OrbitCamera } from '../geometry/orbit-camera.ts';
import type { Scope } from '../scope.ts';

/** What is drawn of a program. */
export interface ProgramDrawing {
  readonly group: Group;
  /** What the person wants to see as a whole. */
  readonly bounds: Box3;
  /** Draws the program up to one of its steps, counted from 0. */
  showUntil(step: number, showsWays: boolean): void;
}

/** The picture of a program, which the person turns as that of a model. */
export class ProgramView {
  readonly #renderer: WebGLRenderer;
  readonly #scene = new Scene();
  readonly #orbit: OrbitCamera;
  #drawing: ProgramDrawing | undefined;
  #isDue = false;

  /** Throws where there is no WebGL. */
  constructor(canvas: HTMLCanvasElement, scope: Scope) {
    // Without a graphics card, smooth lines take three times as long, which is seconds for a long print.
    const smooth = canvas.getContext('webgl2', { failIfMajorPerformanceCaveat: true });
    this.#renderer = new WebGLRenderer({ canvas, alpha: true, ...(smooth && { context: smooth }) });
    this.#orbit = new OrbitCamera(canvas, () => this.#draw());
    this.#scene.add(this.#orbit.eye);
    const observer = new ResizeObserver(() => this.#fit(canvas));
    observer.observe(canvas);
    canvas.addEventListener('webglcontextrestored', () => this.#draw());
    scope.own(() => {
      observer.disconnect();
      if (this.#drawing) disposeAll(this.#drawing.group);
      this.#orbit.close();
      this.#renderer.dispose();
    });
  }

  /** Shows a program, or nothing where it can't be read any more: what it was isn't what would run. */
  show(drawing: ProgramDrawing | undefined): void {
    if (this.#drawing) {
      this.#scene.remove(this.#drawing.group);
      disposeAll(this.#drawing.group);
    }
    this.#drawing = drawing;
    if (drawing) {
      this.#scene.add(drawing.group);
      this.#orbit.follow(drawing.bounds);
    }
    this.#draw();
  }

  showUntil(step: number, showsWays: boolean): void {
    this.#drawing?.showUntil(step, showsWays);
    this.#draw();
  }

  #draw(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    requestAnimationFrame(() => {
      this.#isDue = false;
      this.#renderer.render(this.#scene, this.#orbit.camera);
    });
  }

  #fit({ clientWidth, clientHeight }: HTMLCanvasElement): void {
    if (clientWidth === 0 || clientHeight === 0) return;
    this.#renderer.setPixelRatio(devicePixelRatio);
    this.#renderer.setSize(clientWidth, clientHeight, false);
    this.#orbit.setAspect(clientWidth / clientHeight, 0.85);
    this.#renderer.render(this.#scene, this.#orbit.camera); // the new size has emptied the canvas
  }
}

export function disposeAll(group: Group): void {
  group.traverse((object) => {
    if (!(object instanceof Mesh || object instanceof LineSegments)) return;
    const { geometry, material } = object as Mesh<BufferGeometry, Material>;
    geometry.dispose();
    material.dispose();
  });
  group.clear();
}

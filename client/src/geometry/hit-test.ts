import {
  Line,
  Raycaster,
  Vector2,
  Mesh,
  type Intersection,
  type LineSegments,
  type Material,
  type Object3D,
} from 'three';
import type { CanvasPlace } from './clicks.ts';
import { hitCutFace, type CutFaceHit } from './cut-face-hit.ts';
import { deepen, isCutAway, type Cut } from './cuts.ts';
import { JOINED_LAYER } from './join-shapes.ts';
import type { OrbitCamera } from './orbit-camera.ts';
import type { SectionLinesData } from './section-lines.ts';

const LINE_PIXELS = 4; // lines have no surface to point at

export interface HitTestOptions {
  readonly canvas: HTMLCanvasElement;
  readonly orbit: OrbitCamera;
  readonly model: Object3D;
  readonly cuts: readonly Cut[];
  /** How much deeper surfaces are cut than asked for. */
  readonly depth: number;
  /** The outlines of what the cuts have opened. */
  readonly sectionLines: readonly LineSegments[];
}

export interface Hits {
  /** The nearest first. */
  readonly hits: Intersection[];
  /** The material that a cut has opened there, which hides what is behind it. */
  readonly cutFace: CutFaceHit | undefined;
}

// Of the distance to a cut face: how far behind it something may be met that lies in it.
const ON_CUT_FACE = 1e-4;
const ON_OUTLINE = 0.004; // who points beside an outline meets it farther away

/** Gives what is under the pointer, but nothing that can't be seen. */
export function hitTest(
  { offsetX, offsetY }: CanvasPlace,
  { canvas, orbit, model, cuts, depth, sectionLines }: HitTestOptions,
): Hits {
  const { clientWidth, clientHeight } = canvas;
  const place = new Vector2((offsetX / clientWidth) * 2 - 1, 1 - (offsetY / clientHeight) * 2);
  const raycaster = new Raycaster();
  raycaster.layers.enable(JOINED_LAYER);
  raycaster.setFromCamera(place, orbit.camera);
  raycaster.params.Line.threshold = (orbit.pose.verticalSpan / clientHeight) * LINE_PIXELS;
  const outlines = raycaster
    .intersectObjects([...sectionLines], false)
    .filter(({ object, point }) => {
      const { others } = object.userData as SectionLinesData;
      return !isCutAway(point, others);
    });
  const deepCuts = deepen(cuts, depth);
  const hits = raycaster.intersectObject(model).filter(({ object, point }) => {
    // An edge that lies in a cut can be measured where the outline of the cut shows it.
    const isOutlined = object instanceof Line && outlines.length > 0;
    return isSeen(object) && !isCutAway(point, isOutlined ? cuts : deepCuts);
  });
  if (cuts.length === 0) return { hits, cutFace: undefined };
  const surfaces: Mesh[] = [];
  model.traverseVisible((node) => {
    if (node instanceof Mesh && isSeen(node)) surfaces.push(node);
  });
  const cutFace = hitCutFace(raycaster, surfaces, cuts, depth);
  const isInFront = (slack: number) => (hit: Intersection) =>
    !cutFace || hit.distance <= cutFace.distance * (1 + slack);
  return {
    hits: [
      ...hits.filter(isInFront(ON_CUT_FACE)),
      ...outlines.filter(isInFront(ON_OUTLINE)),
    ].toSorted((one, other) => one.distance - other.distance),
    cutFace,
  };
}

function isSeen(object: Object3D): boolean {
  const { material } = object as Mesh | Line;
  if (!(material as Material).visible) return false;
  for (let node: Object3D | null = object; node; node = node.parent)
    if (!node.visible) return false;
  return true;
}

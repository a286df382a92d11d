/*
 * Builds one three.js object for each pointed place, gathers them in a group of their own and
 * hangs that into the view's marks, with a redraw after adding and after removing. The number of
 * outline points and the kind of pick decide between a dot, a veil and a thick line.
 */
import {
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Group,
  Mesh,
  MeshBasicMaterial,
  Points,
  PointsMaterial,
  type Material,
  type Object3D,
  type Vector3,
} from 'three';
import { LineMaterial } from 'three/addons/lines/LineMaterial.js';
import { LineSegments2 } from 'three/addons/lines/LineSegments2.js';
import { LineSegmentsGeometry } from 'three/addons/lines/LineSegmentsGeometry.js';
import type { ModelView } from '../geometry/model-view.ts';
import type { Pointed } from '../measure/pointing.ts';

const accent = '#1b86a8';

/** Marks corners, edges and faces over the model. The returned function takes the marks off. */
export function mark(view: ModelView, places: readonly Pointed[]): () => void {
  const marks = new Group();
  for (const place of places) marks.add(createMark(place));
  view.marks.add(marks);
  view.draw();
  return () => {
    marks.removeFromParent();
    // No two marks share a geometry or material, so these can go without harm to others. Removing
    // the group alone would leave their buffers on the graphics card.
    for (const { geometry, material } of marks.children as Mesh[]) {
      geometry.dispose();
      (material as Material).dispose();
    }
    view.draw();
  };
}

function createMark({ pick, outline }: Pointed): Object3D {
  // Corners and edges are seen through the model, so that nobody has to look for them.
  const seenThrough = { color: accent, transparent: true, depthTest: false } as const;
  // Asked before the kind, as a single point makes neither a triangle nor a segment.
  if (outline.length === 1) {
    return new Points(
      geometryOf(outline),
      new PointsMaterial({ ...seenThrough, size: 9, sizeAttenuation: false }),
    );
  }
  if (pick.kind === 'face') {
    const veil = { color: accent, transparent: true, opacity: 0.4, side: DoubleSide } as const;
    // The veil lies in the plane of its face. The offset draws it slightly nearer, or the two
    // would flicker through each other.
    const material = new MeshBasicMaterial({
      ...veil,
      polygonOffset: true,
      polygonOffsetFactor: -1,
    });
    return new Mesh(geometryOf(outline), material);
  }
  // Segments need both ends: A, B, C becomes A, B, B, C. The line closes only if the outline
  // repeats its first point.
  const segments = outline.slice(1).flatMap((point, index) => [outline[index]!, point]);
  const geometry = new LineSegmentsGeometry();
  geometry.setPositions(segments.flatMap((point) => point.toArray()));
  return new LineSegments2(geometry, new LineMaterial({ ...seenThrough, linewidth: 4 }));
}

function geometryOf(points: readonly Vector3[]): BufferGeometry {
  const positions = new Float32Array(points.flatMap((point) => point.toArray()));
  return new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3));
}

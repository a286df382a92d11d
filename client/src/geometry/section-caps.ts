import {
  BackSide,
  DecrementWrapStencilOp,
  DoubleSide,
  FrontSide,
  Group,
  IncrementWrapStencilOp,
  Mesh,
  MeshBasicMaterial,
  NotEqualStencilFunc,
  PlaneGeometry,
  ReplaceStencilOp,
  Vector3,
  type Color,
  type LineSegments,
  type Material,
  type Plane,
  type Sphere,
  type WebGLRenderer,
} from 'three';
import { closedSolidsOf } from './closed-solids.ts';
import { clippingPlanesOf, type Cut } from './cuts.ts';
import { createSectionLines, type CutFace } from './section-lines.ts';
import type { ShownModel } from './shown-model.ts';

const HATCH_PIXELS = 9; // from line to line

/**
 * Closes the faces that planes cut open. Where a line of sight leaves a solid more often than it enters it in front of
 * a plane, the plane shows its inside: the graphics card counts that for each solid and plane, and then draws the
 * plane there. The geometry itself is never cut, so a cut can be moved as fast as the model is drawn.
 *
 * The planes lie deeper than asked for, by that depth. The outlines are measured, and lie where they should.
 */
export function createSectionCaps(
  { drawnSurfaces, seenSurfaces }: Pick<ShownModel, 'drawnSurfaces' | 'seenSurfaces'>,
  cuts: readonly Cut[],
  { bounds, depth }: { readonly bounds: Sphere; readonly depth: number },
): Group {
  const caps = new Group();
  const faces = cuts.flatMap((cut) => facesOf(cut, cuts));
  let order = 0;
  for (const solid of closedSolidsOf(drawnSurfaces)) {
    for (const face of faces) {
      order += 3; // each counts by itself
      for (const surface of solid) {
        caps.add(
          createCounter(surface, face.plane, BackSide, order),
          createCounter(surface, face.plane, FrontSide, order + 1),
        );
      }
      caps.add(createCap(solid[0]!, face, bounds, order + 2));
    }
  }
  const lines = faces.flatMap((face) => {
    const outlines = createSectionLines(seenSurfaces, face);
    const { normal } = face.plane;
    for (const { position } of outlines) position.copy(normal as Vector3).multiplyScalar(-depth);
    return outlines;
  });
  return lines.length > 0 ? caps.add(...lines) : caps;
}

/** A wedge opens each of its planes only as far as the other one. */
export function facesOf(cut: Cut, cuts: readonly Cut[]): CutFace[] {
  const others = cuts.filter((other) => other !== cut);
  const [one, other] = cut;
  if (!other) return [{ plane: one, others }];
  return [
    { plane: one, others: [...others, [other.clone().negate()]] },
    { plane: other, others: [...others, [one.clone().negate()]] },
  ];
}

export function disposeSectionCaps(caps: Group): void {
  for (const shape of caps.children as (Mesh | LineSegments)[]) {
    const isCounter = shape instanceof Mesh && !(shape.geometry instanceof PlaneGeometry);
    if (!isCounter) shape.geometry.dispose(); // a counter shares the model's geometry
    (shape.material as Material).dispose();
  }
}

function createCounter(
  { geometry, matrixWorld }: Mesh,
  plane: Plane,
  side: typeof BackSide | typeof FrontSide,
  order: number,
): Mesh {
  const operation = side === BackSide ? IncrementWrapStencilOp : DecrementWrapStencilOp;
  const material = new MeshBasicMaterial({
    side,
    clippingPlanes: clippingPlanesOf([[plane]]),
    colorWrite: false,
    depthWrite: false,
    depthTest: false,
    stencilWrite: true,
    stencilFail: operation,
    stencilZFail: operation,
    stencilZPass: operation,
  });
  const counter = new Mesh(geometry, material);
  counter.matrixAutoUpdate = false;
  counter.matrix.copy(matrixWorld);
  counter.renderOrder = order;
  return counter;
}

function createCap(
  surface: Mesh,
  { plane, others }: CutFace,
  { center, radius }: Sphere,
  order: number,
): Mesh {
  const { color } = surface.material as Material & { readonly color?: Color };
  const material = new MeshBasicMaterial({
    color: color ?? '#999',
    side: DoubleSide,
    clippingPlanes: clippingPlanesOf(others),
    polygonOffset: true, // its outline lies in it, and would be hidden here and there
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
    stencilWrite: true,
    stencilRef: 0,
    stencilFunc: NotEqualStencilFunc,
    stencilFail: ReplaceStencilOp,
    stencilZFail: ReplaceStencilOp,
    stencilZPass: ReplaceStencilOp,
  });
  material.onBeforeCompile = hatch;
  const cap = new Mesh(new PlaneGeometry(2 * radius, 2 * radius), material);
  plane.projectPoint(center, cap.position);
  cap.lookAt(cap.position.clone().sub(plane.normal as Vector3));
  cap.renderOrder = order;
  cap.onAfterRender = (renderer) => (renderer as WebGLRenderer).clearStencil();
  return cap;
}

/** Draws slanting lines over what is cut, as drawings of sections have them. They are equally wide at any distance. */
function hatch(shader: { fragmentShader: string }): void {
  const pitch = (HATCH_PIXELS * devicePixelRatio).toFixed(1);
  shader.fragmentShader = shader.fragmentShader.replace(
    '#include <dithering_fragment>',
    /* glsl */ `#include <dithering_fragment>
    float across = mod((gl_FragCoord.x - gl_FragCoord.y) * 0.7071, ${pitch}) / ${pitch};
    gl_FragColor.rgb *= mix(0.5, 0.92, smoothstep(0.04, 0.12, abs(across - 0.5)));`,
  );
}

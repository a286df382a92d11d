/*
 * Works out how to take a picture of a saved workbench view, or why that can't be done.
 * savedCapture first places the camera, then converts the cuts, and returns the first refusal it
 * meets. Presets and looks are framed around the model's bounds, while a stored pose gets a fixed
 * position computed from its span and field of view. The result carries sentences that tell what
 * the picture shows and leaves out.
 */
import type { CapturedView } from '@zorlen/chat';
import { cross, normalize } from '@zorlen/kinematics/vectors';
import { renderImageVerticalFieldOfViewRange } from '@zorlen/runtime';
import { isometricDirection, namedDirections, rootFrame, type Vector } from '@zorlen/workbench';
import { boundsCamera, type CaptureCamera, type WorkbenchCapture } from './capture-options.ts';
import { workbenchViewSections } from './section-planes.ts';

export interface CaptureRefusal {
  readonly status: 'refused';
  readonly message: string;
}

export interface SavedCapture {
  readonly status: 'capture';
  readonly workbench: WorkbenchCapture;
  /** What the picture shows, for the model. */
  readonly sentences: readonly string[];
  /** The name of the view's camera, if it is one of the named ones. */
  readonly angle?: string;
}

/** Tells how to take a picture that looks as the saved view does in the window. */
export function savedCapture(view: CapturedView): SavedCapture | CaptureRefusal {
  const { id, camera: saved, fieldOfView, display } = view;
  const placed = workbenchViewCamera(view);
  // Only the refusal has a status here, so the key is enough to tell the two results apart. The
  // same holds for the sections below.
  if ('status' in placed) return placed;
  const sections = workbenchViewSections(view);
  if ('status' in sections) return sections;
  const { planes, description } = sections;
  const projection = fieldOfView === 0 ? 'orthographic' : `${fieldOfView}° field of view`;
  return {
    status: 'capture',
    workbench: { camera: placed.camera, planes, display },
    sentences: [
      `Workbench view ${id}: ${placed.label}, ${projection}.`,
      ...(description === undefined ? [] : [description]),
      'The grid, pinned measurements and components hidden in the viewer are not drawn.',
    ],
    ...(saved?.kind === 'preset' && { angle: saved.preset }),
  };
}

const upAxes: Readonly<Record<CapturedView['upDirection'], Vector>> = {
  x: [1, 0, 0],
  y: [0, 1, 0],
  z: [0, 0, 1],
};

export function workbenchViewCamera(
  view: CapturedView,
): { readonly camera: CaptureCamera; readonly label: string } | CaptureRefusal {
  const upAxis = upAxes[view.upDirection];
  const { camera } = view;
  const projection = projectionOf(view.fieldOfView);
  // A camera can't be turned upright by an up vector that lies along its line of sight, so such a
  // vector is replaced by y. A look along [0, 0, 3] with z up gets [0, 1, 0].
  const framed = (direction: Vector, up: Vector, label: string) => ({
    camera: boundsCamera(direction, isParallel(direction, up) ? [0, 1, 0] : up, projection),
    label,
  });
  if (camera?.kind === 'look') return framed(camera.direction, camera.up ?? upAxis, 'look');
  if (camera?.kind === 'pose') return poseCamera(view, camera);
  // A view without a camera finds no match, and neither does a preset that isn't among the named
  // directions. Both fall back to the isometric corner, with the view's own up axis.
  const named = namedDirections.find(({ id }) => id === camera?.preset);
  return named
    ? framed(named.direction, named.up, `${named.id} preset`)
    : framed(isometricDirection, upAxis, 'isometric preset');
}

type SavedPose = Extract<CapturedView['camera'], { readonly kind: 'pose' }>;

function poseCamera({ id, fieldOfView }: CapturedView, pose: SavedPose) {
  const { frameId, target, direction, up, verticalSpan, perspectiveZoom } = pose;
  const refused = (message: string): CaptureRefusal => ({ status: 'refused', message });
  // The pose's coordinates belong to its frame and are not converted here, so only those of the
  // root frame can be used as they are.
  if (frameId !== rootFrame) {
    return refused(
      `View ${id} stores its camera in frame ${frameId}; screenshot places cameras in ${rootFrame} only. Reframe the view with a preset or look in arrange_workbench.`,
    );
  }
  if (isParallel(direction, up)) return refused(`View ${id} stores a degenerate camera pose.`);

  // The clamped angle serves both the distance and the projection, so they stay consistent.
  // Whether the view is parallel is still asked of the stored value, as clamping may change a
  // zero.
  const angle = clampFieldOfView(fieldOfView);
  // Perspective places the eye where the span fills the angle: half the span divided by the
  // tangent of half the angle, and dividing by 360 halves and converts to radians at once. A span
  // of 2 at 90° and zoom 1 gives a distance of 1. Zoom 2 doubles the distance, and the projection
  // gets the same zoom. In a parallel projection distance does not affect size, so twice the span
  // is used.
  const distance =
    fieldOfView === 0
      ? 2 * verticalSpan
      : (verticalSpan * perspectiveZoom) / (2 * Math.tan((angle * Math.PI) / 360));
  // The direction leads from the target to the eye, not the way the camera looks.
  const toEye = normalize(direction);
  const position: Vector = [
    target[0] + toEye[0] * distance,
    target[1] + toEye[1] * distance,
    target[2] + toEye[2] * distance,
  ];
  const projection =
    fieldOfView === 0
      ? ({ kind: 'orthographic', verticalSpan, zoom: 1 } as const)
      : ({ kind: 'perspective', verticalFieldOfView: angle, zoom: perspectiveZoom } as const);
  const camera: CaptureCamera = { framing: 'fixed', target, position, up, projection };
  return { camera, label: 'saved pose' };
}

/** The projection for cameras that find their own distance. */
function projectionOf(fieldOfView: number) {
  // Zero stands for a parallel projection and must be caught before clamping, which could turn it
  // into a narrow perspective.
  return fieldOfView === 0
    ? ({ kind: 'orthographic' } as const)
    : ({ kind: 'perspective', verticalFieldOfView: clampFieldOfView(fieldOfView) } as const);
}

function clampFieldOfView(degrees: number): number {
  const [narrowest, widest] = renderImageVerticalFieldOfViewRange;
  return Math.min(Math.max(degrees, narrowest), widest);
}

const PARALLEL = 1e-6; // the sine of the angle

/** Whether two directions are parallel. They also count as that when one of them has no length. */
function isParallel(direction: Vector, up: Vector): boolean {
  // The length of the cross product of unit vectors is the sine of their angle. It is also near
  // zero for opposite directions, so those count as parallel too.
  return Math.hypot(...cross(normalize(direction), normalize(up))) < PARALLEL;
}

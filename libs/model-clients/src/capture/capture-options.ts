/*
 * Translates a capture request, or a saved view, into options for the renderer. Both ways start
 * from the same look, which buildViewerCaptureImageOptions derives from the render profile and the
 * picture size. A saved view supplies its own camera, planes and display settings. Otherwise the
 * camera is framed around the model's bounds, once from the corner or once for each named
 * direction.
 */
import type { CaptureRequest, CapturedView } from '@zorlen/chat';
import { renderImageHeadlampAimRadius, type RenderImageOptions } from '@zorlen/runtime';
import { isometricDirection, namedDirections } from '@zorlen/workbench';
import { pixelRatioOf, renderProfile } from './render-profile.ts';
import { planeOfSection, type SectionPlane } from './section-planes.ts';

type Batch = Extract<RenderImageOptions, { readonly mode: 'batch' }>;
export type CaptureCamera = Batch['views'][number]['camera'];

/** How a saved view is taken. */
export interface WorkbenchCapture {
  readonly camera: CaptureCamera;
  readonly planes: readonly SectionPlane[];
  readonly display: CapturedView['display'];
}

export interface CaptureOptions extends Pick<CaptureRequest, 'includeEdges' | 'mode' | 'section'> {
  /** The side of the picture in pixels: pictures are square. */
  readonly size: number;
  readonly workbench?: WorkbenchCapture | undefined;
}

const background = '#242424';
const world = { up: '+z', forward: '-y', unit: 'meter' } as const;

export function buildOptions({
  size,
  includeEdges,
  section,
  mode,
  workbench,
}: CaptureOptions): RenderImageOptions {
  const look = buildViewerCaptureImageOptions(size, size);
  // A saved view decides for itself what is drawn, except that an explicit includeEdges overrides
  // its lines: true draws them even if the view hides them. Surfaces and lines are mentioned only
  // when they are off.
  if (workbench) {
    const { camera, planes, display } = workbench;
    return {
      ...look,
      background,
      ...(!display.surfaces && { surfaces: false }),
      ...(!(includeEdges ?? display.lines) && { lines: false }),
      world,
      axes: display.gizmo,
      scaleBar: true,
      ...(planes.length > 0 && { sections: { planes: [...planes] } }),
      mode: 'single',
      camera,
      quality: 1,
    };
  }
  // Here lines disappear only on an explicit false; an undefined includeEdges leaves them to the
  // renderer.
  const common = {
    ...look,
    background,
    ...(includeEdges === false && { lines: false }),
    world,
    axes: true,
    scaleBar: true,
    ...(section && { sections: { planes: [planeOfSection(section)] } }),
    quality: 1,
  };
  if (mode === 'multi_angle') {
    // The id comes back as the name of the exported file, which captureModel checks, so ids and
    // order must stay those of namedDirections.
    const views = namedDirections.map(({ id, label, direction, up }) => {
      const projection = { kind: 'orthographic' } as const;
      return { id, label, camera: boundsCamera(direction, up, projection) };
    });
    return { ...common, mode: 'batch', views };
  }
  const projection = { kind: 'perspective', verticalFieldOfView: 45 } as const;
  return {
    ...common,
    mode: 'single',
    camera: boundsCamera(isometricDirection, [0, 0, 1], projection),
  };
}

type BoundsCamera = Extract<CaptureCamera, { readonly framing: 'bounds' }>;

/** Shows the whole model. */
export function boundsCamera(
  direction: BoundsCamera['direction'],
  up: BoundsCamera['up'],
  projection: BoundsCamera['projection'],
): CaptureCamera {
  // No position is given: with this framing the camera finds its own distance from the bounds.
  return { framing: 'bounds', direction, up, margin: 0.1, projection };
}

export function buildViewerCaptureImageOptions(width: number, height: number) {
  const { ambientOcclusion, headlamp, lineWidthCssPixels, edgeColor } = renderProfile;
  const { ambientIntensity, environment, exposure, toneMapping } = renderProfile;
  // The radius is taken out of the rest because the renderer wants it in picture pixels under
  // another name. The other occlusion values are passed on unscaled.
  const { radiusCssPixels, ...occlusion } = ambientOcclusion;
  // Keeps lines equally thick to the eye in larger pictures. At 1024 pixels the ratio is 1024 /
  // 800 = 1.28, so a line of 1.5 becomes 1.92 pixels wide. At 768 it would be 0.96 and is held at
  // 1.
  const pixelRatio = pixelRatioOf(width, height);
  // Converts the headlamp's offsets, which are measured against its target distance, to the
  // renderer's aim radius. A target distance of zero would make this infinite.
  const aim = renderImageHeadlampAimRadius / headlamp.targetDistance;
  return {
    width,
    height,
    lineWidth: lineWidthCssPixels * pixelRatio,
    lineColor: edgeColor,
    ao: { radiusPixels: radiusCssPixels * pixelRatio, ...occlusion },
    toneMapping,
    lighting: {
      headlamp: {
        intensity: headlamp.intensity,
        rightOffset: (headlamp.rightOffset + headlamp.targetRightSkew) * aim,
        upOffset: (headlamp.upOffset + headlamp.targetUpSkew) * aim,
      },
      lights: [],
      ambient: ambientIntensity / Math.PI,
      environment,
      space: 'view' as const,
      exposure,
    },
  };
}

import type { RenderImageCamera, RenderImageSettings } from '@zorlen/runtime';
import { annotate } from '../annotations/annotate.ts';
import { labelMarkup } from '../annotations/label.ts';
import { scaleMarkup } from '../annotations/scale-bar.ts';
import { sceneAxesMarkup } from '../annotations/scene-axes.ts';
import { annotationSlots, reservedRows, type AnnotationSlots } from '../annotations/slots.ts';
import { resolveCamera, type PixelwrightCamera } from '../camera/pixelwright-camera.ts';
import type { SceneBounds } from '../camera/scene-bounds.ts';
import type { RasterImage } from '../raster/raster-image.ts';
import type { Rasterizer } from '../rasterizer.ts';
import { renderScene } from './render-scene.ts';
import type { Scene } from './scene.ts';
import { createSight, type PictureArea, type Sight } from './sight.ts';

export interface SceneView {
  /** Names the picture's file. */
  readonly id: string;
  readonly label?: string;
  readonly camera: RenderImageCamera;
}

export function viewsOf(settings: RenderImageSettings): readonly SceneView[] {
  return settings.mode === 'batch' ? settings.views : [{ id: 'render', camera: settings.camera }];
}

/** Draws one picture, with what stands in its corners. */
export function renderView(
  scene: Scene,
  view: SceneView,
  settings: RenderImageSettings,
  rasterizer: Rasterizer,
): RasterImage {
  const { axes, scaleBar, world } = settings;
  const slots = annotationSlots(settings);
  const { camera, area } = frameView(scene.bounds, view, settings, slots);
  const image = renderScene(scene, camera, area, settings);
  const sight = createSight(camera, area);
  const markup = [
    labelMarkup(view.label, slots),
    scaleBar ? scaleMarkup(scaleOf(sight, metresIn[world.unit], slots.scaleWidth), slots) : '',
    axes ? sceneAxesMarkup(sight, slots) : '',
  ];
  annotate(rasterizer, image, markup.join(''));
  return image;
}

/** A camera that looks at the whole model keeps it clear of the annotations; others see what they are told to. */
function frameView(
  bounds: SceneBounds,
  { label, camera }: SceneView,
  settings: RenderImageSettings,
  slots: AnnotationSlots,
): { readonly camera: PixelwrightCamera; readonly area: PictureArea } {
  const { width, height, axes, scaleBar } = settings;
  if (camera.framing === 'fixed' || !(label || axes || scaleBar)) {
    const area = { width, height, viewTop: 0, viewHeight: height };
    return { camera: resolveCamera(camera, { bounds, width, height }), area };
  }
  // Only what annotations take beyond the margin is lost to the view.
  const free = camera.margin * height;
  const reserved = reservedRows(slots, { label, axes, scaleBar });
  const viewTop = Math.max(0, reserved.top - free);
  const viewHeight = height - viewTop - Math.max(0, reserved.bottom - free);
  const framed = { ...camera, margin: free / viewHeight };
  return {
    camera: resolveCamera(framed, { bounds, width, height: viewHeight }),
    area: { width, height, viewTop, viewHeight },
  };
}

export const metresIn = { meter: 1, millimeter: 0.001 } as const;

const units = [
  ['km', 1000],
  ['m', 1],
  ['mm', 1e-3],
  ['µm', 1e-6],
] as const;

/** The scale at the camera's target, in the largest unit of which a scale bar shows one or more. */
function scaleOf(sight: Sight, metresPerUnit: number, pixels: number) {
  const metresPerPixel = sight.unitsPerSample * metresPerUnit;
  const [lengthSymbol, metres] =
    units.find(([, metres]) => metresPerPixel * pixels * 0.55 >= metres) ?? units.at(-1)!;
  return { unitsPerPixel: metresPerPixel / metres, lengthSymbol };
}

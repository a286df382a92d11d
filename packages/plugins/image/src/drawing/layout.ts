import type { DrawingImageSettings } from '@zorlen/runtime';
import { annotationSlots, scaleHeight, type AnnotationSlots } from '../annotations/slots.ts';
import { RenderError } from '../render-error.ts';

/** Where the drawing stands in its picture, in pixels. */
export interface SvgLayout extends AnnotationSlots {
  readonly contentX: number;
  readonly contentY: number;
  readonly contentWidth: number;
  readonly contentHeight: number;
}

type LayoutOptions = Pick<
  DrawingImageSettings,
  'width' | 'height' | 'margin' | 'label' | 'axes' | 'scaleBar'
>;

/** Leaves room for the annotations above and below the drawing. */
export function createLayout(options: LayoutOptions, sourceAspect: number): SvgLayout {
  const { width, height, label, axes, scaleBar } = options;
  const slots = annotationSlots(options);
  const { inset, guard, chipHeight, axesSide } = slots;
  const topReserved = label ? inset + chipHeight + guard : inset;
  const lowest = Math.max(axesSide, scaleBar ? scaleHeight(slots) : 0);
  const bottomReserved = inset + lowest + (axes || scaleBar ? guard : 0);
  const margin = Math.min(width, height) * options.margin;
  const availableWidth = width - 2 * (inset + margin);
  const availableHeight = height - topReserved - bottomReserved - 2 * margin;
  if (availableWidth <= 0 || availableHeight <= 0) {
    const message = 'SVG margin and annotations leave no room for the drawing';
    throw new RenderError('parse', message);
  }
  const contentWidth = Math.max(
    1,
    Math.floor(Math.min(availableWidth, availableHeight * sourceAspect)),
  );
  const contentHeight = Math.max(1, Math.floor(contentWidth / sourceAspect));
  return {
    ...slots,
    contentX: Math.round((width - contentWidth) / 2),
    contentY: Math.round(topReserved + margin + (availableHeight - contentHeight) / 2),
    contentWidth,
    contentHeight,
  };
}

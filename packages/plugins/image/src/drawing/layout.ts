/*
 * Fits the drawing into its picture. The annotations and the margin are taken off first, then the
 * largest box of the drawing's aspect is centred in the rest and rounded to whole pixels.
 */
import type { DrawingImageSettings } from '@zorlen/runtime';
import { annotationSlots, reservedRows, type AnnotationSlots } from '../annotations/slots.ts';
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
  const { width, height } = options;
  const slots = annotationSlots(options);
  const reserved = reservedRows(slots, options);
  // The margin is a share of the shorter side: 0.1 of 400 × 300 gives 30 pixels at every edge.
  const margin = Math.min(width, height) * options.margin;
  const availableWidth = width - 2 * (slots.inset + margin);
  const availableHeight = height - reserved.top - reserved.bottom - 2 * margin;
  if (availableWidth <= 0 || availableHeight <= 0) {
    const message = 'SVG margin and annotations leave no room for the drawing';
    throw new RenderError('parse', message);
  }
  // Whichever side is tighter decides. With 300 × 200 available and an aspect of 2, the width is
  // min(300, 400) = 300 and the height 150. Very thin drawings still get one pixel.
  const contentWidth = Math.max(
    1,
    Math.floor(Math.min(availableWidth, availableHeight * sourceAspect)),
  );
  const contentHeight = Math.max(1, Math.floor(contentWidth / sourceAspect));
  return {
    ...slots,
    contentX: Math.round((width - contentWidth) / 2),
    contentY: Math.round(reserved.top + margin + (availableHeight - contentHeight) / 2),
    contentWidth,
    contentHeight,
  };
}

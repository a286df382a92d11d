/** What stands in the corners of a picture, in pixels. All sizes follow from the picture's shorter side. */
export interface AnnotationSlots {
  readonly width: number;
  readonly height: number;
  /** The space from the picture's edge to its annotations. */
  readonly inset: number;
  /** The space between annotations and what is shown. */
  readonly guard: number;
  readonly fontSize: number;
  readonly chipHeight: number;
  /** 0 without axes. */
  readonly axesSide: number;
  readonly scaleWidth: number;
}

export function annotationSlots({
  width,
  height,
  axes,
}: {
  readonly width: number;
  readonly height: number;
  readonly axes: boolean;
}): AnnotationSlots {
  const shorter = Math.min(width, height);
  const inset = Math.max(1, Math.round(0.03 * shorter));
  const guard = Math.max(2, Math.round(0.02 * shorter));
  const fontSize = Math.max(12, Math.round(0.025 * shorter));
  return {
    width,
    height,
    inset,
    guard,
    fontSize,
    chipHeight: Math.ceil(2.15 * fontSize),
    axesSide: axes ? Math.max(16, Math.round(0.18 * shorter)) : 0,
    scaleWidth: Math.min(Math.round(0.42 * shorter), Math.floor(width / 2 - inset - guard)),
  };
}

export function scaleHeight({ fontSize }: Pick<AnnotationSlots, 'fontSize'>): number {
  return Math.ceil(3 * fontSize);
}

/** The rows that annotations take at the top and at the bottom of their picture. */
export function reservedRows(
  slots: AnnotationSlots,
  annotations: {
    readonly label?: string | undefined;
    readonly axes: boolean;
    readonly scaleBar: boolean;
  },
): { readonly top: number; readonly bottom: number } {
  const { inset, guard, chipHeight, axesSide } = slots;
  const { label, axes, scaleBar } = annotations;
  const tallest = Math.max(axesSide, scaleBar ? scaleHeight(slots) : 0);
  return {
    top: label ? inset + chipHeight + guard : inset,
    bottom: inset + tallest + (axes || scaleBar ? guard : 0),
  };
}

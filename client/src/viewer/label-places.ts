/** The middle of a label's lower edge, in pixels. */
export interface LabelPlace {
  readonly x: number;
  readonly y: number;
}

export interface PlacedLabel extends LabelPlace {
  readonly width: number;
}

export const LABEL_HEIGHT = 18;

/** Takes the first place where the label covers none of the earlier ones. The width and the length of a bar cross in its middle. */
export function chooseLabelPlace(
  places: readonly LabelPlace[],
  width: number,
  earlier: readonly PlacedLabel[],
): LabelPlace {
  const isFree = ({ x, y }: LabelPlace) =>
    earlier.every(
      (other) =>
        Math.abs(x - other.x) >= (width + other.width) / 2 || Math.abs(y - other.y) >= LABEL_HEIGHT,
    );
  return places.find(isFree) ?? places[0]!;
}

/** The middle of a label's lower edge, in pixels. */
export interface LabelPlace {
  readonly x: number;
  readonly y: number;
}

export interface PlacedLabel extends LabelPlace {
  readonly width: number;
}

export const LABEL_HEIGHT = 18;

/**
 * Takes the first place where the label covers none of the earlier ones. The width and the length of a bar cross in its
 * middle. Where only a detail is in the picture, other places may lie beside it, and nobody would read the label there.
 */
export function chooseLabelPlace(
  places: readonly LabelPlace[],
  width: number,
  earlier: readonly PlacedLabel[],
  picture: Pick<Element, 'clientWidth' | 'clientHeight'>,
): LabelPlace {
  const isSeen = ({ x, y }: LabelPlace) =>
    x > 0 && x < picture.clientWidth && y > 0 && y < picture.clientHeight;
  const isFree = ({ x, y }: LabelPlace) =>
    earlier.every(
      (other) =>
        Math.abs(x - other.x) >= (width + other.width) / 2 || Math.abs(y - other.y) >= LABEL_HEIGHT,
    );
  const [best, ...others] = places;
  return [best!, ...others.filter(isSeen)].find(isFree) ?? best!;
}

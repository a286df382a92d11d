const BLACK = '#000000';
const GREY = '#808080';
const LEAST_OF_WHITE = 0xf0;

/**
 * The colours ("#rrggbb") that lines are cut and engraved by. Where there is one alone, it tells nothing apart, and many
 * models are painted for their looks: such lines are black, which is undefined here. White ones couldn't be seen on a page.
 */
export function distinctColors(
  colors: readonly (string | undefined)[],
): readonly (string | undefined)[] {
  const visible = colors.map((color) => {
    if (color === undefined || color === BLACK) return undefined;
    const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
    return channels.every((channel) => channel >= LEAST_OF_WHITE) ? GREY : color;
  });
  return new Set(visible).size > 1 ? visible : colors.map(() => undefined);
}

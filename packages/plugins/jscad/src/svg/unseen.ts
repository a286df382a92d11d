const unseen = /<!--[^]*?-->|<(clipPath|mask|pattern|marker)\b(?:[^<>]*\/>|[^]*?<\/\1\s*>)/g;

/**
 * Leaves out shapes that only cut or fill other ones. The library's reader draws them, too: extruded, the edge of the page
 * that Illustrator and Figma cut drawings to is a block over everything. Comments go, too, since they may hold such tags.
 */
export function withoutUnseen(svg: string): string {
  return svg.replace(unseen, '');
}

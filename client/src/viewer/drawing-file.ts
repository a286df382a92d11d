/** The drawing as a file that other programs open in its true size. */
export function drawingFile(svg: string) {
  const bytes = new TextEncoder().encode(withSize(withThinLines(svg)));
  return { name: 'drawing.svg', mimeType: 'image/svg+xml', bytes };
}

/** Drawings are in millimetres. Unless a file says so, programs take each for a pixel. */
function withSize(svg: string): string {
  return svg.replace(/<svg\b[^>]*>/, (tag) => {
    const [, width, height] =
      /\sviewBox="\s*[^\s,"]+[\s,]+[^\s,"]+[\s,]+([^\s,"]+)[\s,]+([^\s,"]+)\s*"/.exec(tag) ?? [];
    if (height === undefined || /\s(?:width|height)=/.test(tag)) return tag;
    return tag.replace('<svg', `<svg width="${width}mm" height="${height}mm"`);
  });
}

/** Few programs know widths in pixels of the screen. They would draw lines of a millimetre, and measure them too. */
function withThinLines(svg: string): string {
  return svg.replaceAll(/<\w+\b[^>]*\svector-effect="non-scaling-stroke"[^>]*>/g, (tag) =>
    tag
      .replace(/\svector-effect="[^"]*"/, '')
      .replace(/\sstroke-width="[^"]*"/, ' stroke-width="0.1"'),
  );
}

/** The drawing as a file that other programs open in its true size. */
export function drawingFile(svg: string) {
  const bytes = new TextEncoder().encode(withSize(svg));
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

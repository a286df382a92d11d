/** The drawing as a file that other programs open in its true size. */
export function drawingFile(svg: string) {
  const bytes = new TextEncoder().encode(withSize(withPlainColors(withThinLines(svg))));
  return { name: 'drawing.svg', mimeType: 'image/svg+xml', bytes };
}

/** How far the drawing's lines reach, in millimetres. The sheet that it lies on is larger. */
export function sizeOfDrawing(svg: string): readonly [width: number, height: number] | undefined {
  const { documentElement: root } = new DOMParser().parseFromString(svg, 'image/svg+xml');
  if (root.hasAttribute('width')) return undefined; // it is a picture, in pixels
  // Only its paths come into the page: a model may have put scripts beside them.
  const copy = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  copy.style.cssText = 'position: absolute; width: 0; height: 0; visibility: hidden';
  for (const path of root.querySelectorAll('path')) {
    const line = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    line.setAttribute('d', path.getAttribute('d') ?? '');
    copy.append(line);
  }
  document.body.append(copy);
  const { width, height } = copy.getBBox();
  copy.remove();
  return width > 0 || height > 0 ? [width, height] : undefined;
}

/** Pictures of circuits are painted. Their lines alone would lack the board's outline and holes, so nothing is cut by them. */
export function isPainted(svg: string): boolean {
  return /<svg\b[^>]*\swidth=/.test(svg);
}

/** Drawings are in millimetres. Unless a file says so, programs take each for a pixel. */
function withSize(svg: string): string {
  return svg.replace(/<svg\b[^>]*>/, (tag) => {
    const scale = /\sdata-real-to-screen-transform="matrix\(([\d.]+)/.exec(tag)?.[1];
    // Schematics have a scale, too, but nothing has the size of its symbol.
    if (scale !== undefined && !/\sclass="[^"]*schematic/.test(tag)) {
      return tag.replaceAll(
        /(\s(?:width|height)=)"([\d.]+)"/g,
        (_, name: string, pixels: string) =>
          `${name}"${Number((Number(pixels) / Number(scale)).toFixed(4))}mm"`,
      );
    }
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

/** Inkscape, for one, paints whatever has its opacity within the colour black. */
function withPlainColors(svg: string): string {
  return svg.replaceAll(/<\w+\b[^>]*>/g, (tag) =>
    tag
      .replaceAll(/(\s(?:fill|stroke)=)"transparent"/g, '$1"none"')
      .replaceAll(
        /\s(fill|stroke)="rgba\(([^"]*),\s*([\d.]+)\)"/g,
        (same, name: string, color: string, opacity: string) =>
          tag.includes(` ${name}-opacity=`)
            ? same
            : ` ${name}="rgb(${color})" ${name}-opacity="${opacity}"`,
      ),
  );
}

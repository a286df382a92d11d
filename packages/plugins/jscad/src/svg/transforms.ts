import svgpath from 'svgpath';

const transform = /(?<=\btransform\s*=\s*)(["'])([^]*?)\1/gi;

/**
 * Writes each transform of a drawing as a move, a turn and a scale. The library's reader applies these in that order, knows no
 * matrix, and turns everything about the origin.
 */
export function plainTransforms(svg: string): string {
  return svg.replace(transform, (_, _quote, written: string) => `"${plainForm(written)}"`);
}

function plainForm(written: string): string {
  const points: (readonly [number, number])[] = [];
  svgpath('M0 0M1 0M0 1')
    .transform(written)
    .abs()
    .iterate(([, x, y]) => void points.push([Number(x), Number(y)]));
  const [[x, y], [ax, ay], [bx, by]] = points as [
    readonly [number, number],
    readonly [number, number],
    readonly [number, number],
  ];
  const [a, b, c, d] = [ax - x, ay - y, bx - x, by - y];
  const width = Math.hypot(a, b);
  const height = Math.hypot(c, d);
  if (Math.abs(a * c + b * d) > 1e-4 * width * height) {
    throw new Error(
      `it slants shapes by "${written}". Make paths of them in the program that drew it.`,
    );
  }
  const turn = (Math.atan2(b, a) * 180) / Math.PI;
  const isMirrored = a * d - b * c < 0;
  const scale = [width, isMirrored ? -height : height];
  const list = (...numbers: readonly number[]) => numbers.map((one) => one.toFixed(9)).join(',');
  return `translate(${list(x, y)}) rotate(${list(turn)}) scale(${list(...scale)})`;
}

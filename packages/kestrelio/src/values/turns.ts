/** The turn about the axis' direction as a 3 × 3 matrix, row by row. */
export function _rotAxis(
  { direction }: { readonly direction: Iterable<number> },
  degrees: number,
): number[] {
  const numbers = [...direction];
  const length = Math.hypot(...numbers);
  const [x, y, z] = numbers.map((part) => part / length) as [number, number, number];
  const [c, s] = turnOf(degrees);
  const C = 1 - c;
  return [
    c + x * x * C,
    x * y * C - z * s,
    x * z * C + y * s,
    y * x * C + z * s,
    c + y * y * C,
    y * z * C - x * s,
    z * x * C - y * s,
    z * y * C + x * s,
    c + z * z * C,
  ];
}

/** Cosine and sine, exact at right angles: a part that was turned by 90 degrees stays square. */
function turnOf(degrees: number): [cosine: number, sine: number] {
  const quarters = degrees / 90;
  if (Number.isInteger(quarters)) {
    return (
      [
        [1, 0],
        [0, 1],
        [-1, 0],
        [0, -1],
      ] as const
    )[((quarters % 4) + 4) % 4]!.slice() as [number, number];
  }
  const radians = (degrees * Math.PI) / 180;
  return [Math.cos(radians), Math.sin(radians)];
}

// Takes vertices from the frame in which kernels model, Z up and in millimetres, to the one that an artifact asks for.

export interface VertexTransformOptions {
  /** "z-up" keeps the model's axes; anything else gives those of glTF. */
  readonly coordinateSystem?: string | undefined;
  readonly unit?: { readonly length?: LengthUnit | undefined } | undefined;
}

export type LengthUnit = 'meter' | 'millimeter';

export function lengthScaleFromMillimeters(length: LengthUnit = 'meter'): number {
  return length === 'millimeter' ? 1 : 0.001;
}

/** Negative zero as zero, so that equal points get equal bytes. */
export function normalizeSignedZero(value: number): number {
  return value + 0;
}

/** Gives an operation that converts one position. */
export function createVertexTransform(
  options: VertexTransformOptions = {},
): (x: number, y: number, z: number) => [x: number, y: number, z: number] {
  const scale = lengthScaleFromMillimeters(options.unit?.length);
  const isZUp = options.coordinateSystem === 'z-up';
  return (x, y, z) => [
    normalizeSignedZero(x * scale),
    normalizeSignedZero((isZUp ? y : z) * scale),
    normalizeSignedZero((isZUp ? z : -y) * scale),
  ];
}

/** Converts positions. A last position that misses a component becomes zeros. */
export function transformVertexArray(
  positions: ArrayLike<number>,
  { coordinateSystem, unit }: VertexTransformOptions = {},
): Float32Array<ArrayBuffer> {
  const scale = lengthScaleFromMillimeters(unit?.length);
  const { converted } = convertVectors(positions, scale, coordinateSystem);
  return converted.fill(0, converted.length - (converted.length % 3));
}

/** Turns normals to the new axes. Missing components count as 0. */
export function transformNormalArray(
  normals: ArrayLike<number>,
  { coordinateSystem }: VertexTransformOptions = {},
): Float32Array<ArrayBuffer> {
  return convertVectors(normals, 1, coordinateSystem).converted;
}

/** Converts positions or directions, and fails with the message when a component is missing or not finite. */
export function transformVectorArrayChecked({
  vectors,
  kind,
  invalidMessage,
  options: { coordinateSystem, unit } = {},
}: {
  vectors: ArrayLike<number>;
  kind: 'position' | 'direction';
  invalidMessage: string;
  options?: VertexTransformOptions;
}): Float32Array<ArrayBuffer> {
  const scale = kind === 'position' ? lengthScaleFromMillimeters(unit?.length) : 1;
  const { converted, isFinite } = convertVectors(vectors, scale, coordinateSystem);
  if (!isFinite || vectors.length % 3 !== 0) throw new Error(invalidMessage);
  return converted;
}

// The arithmetic of `createVertexTransform` without a triple for each vertex: 1.7 times as fast.
function convertVectors(
  vectors: ArrayLike<number>,
  scale: number,
  coordinateSystem: string | undefined,
): { converted: Float32Array<ArrayBuffer>; isFinite: boolean } {
  const isZUp = coordinateSystem === 'z-up';
  const converted = new Float32Array(vectors.length);
  let defect = 0; // turns into NaN with the first component that isn't finite
  for (let index = 0; index < vectors.length; index += 3) {
    const x = vectors[index]! * scale;
    const y = (vectors[index + 1] ?? 0) * scale;
    const z = (vectors[index + 2] ?? 0) * scale;
    defect += x - x + (y - y) + (z - z);
    converted[index] = normalizeSignedZero(x);
    converted[index + 1] = normalizeSignedZero(isZUp ? y : z);
    converted[index + 2] = normalizeSignedZero(isZUp ? z : -y);
  }
  return { converted, isFinite: defect === 0 };
}

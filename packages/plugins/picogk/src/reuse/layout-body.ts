/**
 * Checks a stored layout, which is a 64-byte header followed by six arrays of 32-bit little-endian
 * values laid end to end. The header's counts are held against the byte length before the arrays
 * are walked, because the walk takes its offsets from those counts. A refusal is a thrown
 * TypeError, and a sound layout simply returns.
 */
const headerBytes = 64;
const magic = 'PKLAY001';
const maxCount = 2_147_483_647;

/** Refuses a stored render layout that no worker may read. */
export function validateLayoutBytes(bytes: Uint8Array): void {
  const isFramed = bytes.length >= headerBytes;
  if (!isFramed || Buffer.from(bytes.subarray(0, 8)).toString('latin1') !== magic) {
    throw new TypeError('Layout codec version/length.');
  }
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const flags = view.getUint32(12, true);
  if (view.getUint32(8, true) !== 1 || flags > 1) {
    throw new TypeError('Layout codec version/flags.');
  }
  const counts = Array.from({ length: 6 }, (_, index) => view.getUint32(16 + 4 * index, true));
  assertCounts(counts, bytes.length);
  assertStability(view, flags === 1);
  assertElements(view, counts);
}

function assertCounts(counts: readonly number[], byteLength: number): void {
  const [positions = 0, normals = 0, indices = 0, sources = 0, uv = 0, tangents = 0] = counts;
  // Nine positions make 3 vertices, so sources must count 0 or 3, uv 0 or 6, and tangents 0 or 12.
  // Counts of 9, 9, 3, 3, 6 and 12 add up to 42 values, hence 64 + 168 = 232 bytes.
  const vertices = positions / 3;
  const total = counts.reduce((sum, count) => sum + count, 0);
  const isWhole =
    counts.every((count) => count <= maxCount) &&
    positions % 3 === 0 &&
    normals === positions &&
    indices % 3 === 0 &&
    [0, vertices].includes(sources) &&
    [0, 2 * vertices].includes(uv) &&
    [0, 4 * vertices].includes(tangents) &&
    byteLength === headerBytes + 4 * total;
  if (!isWhole) throw new TypeError('Layout codec array shape.');
}

function assertStability(view: DataView, isUsed: boolean): void {
  const places = Array.from({ length: 6 }, (_, index) => 40 + 4 * index);
  if (!isUsed) {
    // The raw bits are compared, so a float of negative zero is refused here too.
    if (places.every((at) => view.getUint32(at, true) === 0)) return;
    throw new TypeError('Layout unused stability.');
  }
  // The fifth value is a signed integer and the others are floats. Infinity passes the test below.
  const values = places.map((at, index) =>
    index === 4 ? view.getInt32(at, true) : view.getFloat32(at, true),
  );
  if (!values.every((value) => value >= 0)) throw new TypeError('Layout invalid stability.'); // nor is NaN
}

function assertElements(view: DataView, counts: readonly number[]): void {
  const isFloat = (at: number) => Number.isFinite(view.getFloat32(at, true));
  const vertices = counts[0]! / 3;
  const isIndex = (at: number) => view.getUint32(at, true) < vertices;
  const isSource = (at: number) => view.getUint32(at, true) <= maxCount;
  // The offset runs on from one array to the next, so the checks must stand in the order of the
  // counts.
  let at = headerBytes;
  for (const [array, isValid] of [
    isFloat,
    isFloat,
    isIndex,
    isSource,
    isFloat,
    isFloat,
  ].entries()) {
    for (const end = at + 4 * counts[array]!; at < end; at += 4) {
      if (!isValid(at)) throw new TypeError('Layout invalid geometry/topology.');
    }
  }
}

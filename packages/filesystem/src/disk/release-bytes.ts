/**
 * Gives back the memory of bytes that came over a port and that nobody needs any more. The collector would let hundreds of
 * megabytes gather before it looks.
 */
export function releaseBytes(contents: Iterable<Uint8Array | null>): void {
  for (const content of contents) {
    const buffer = content?.buffer;
    if (buffer instanceof ArrayBuffer && buffer.byteLength >= worthwhileBytes) buffer.transfer(0);
  }
}

/** To give back a small piece takes longer than it helps. One that was given back already has none. */
const worthwhileBytes = 64 * 1024;

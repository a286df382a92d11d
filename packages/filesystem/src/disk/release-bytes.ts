/**
 * Gives back the memory of bytes that came over a port and that nobody needs any more. The collector would let hundreds of
 * megabytes gather before it looks.
 */
export function releaseBytes(contents: Iterable<Uint8Array | null>): void {
  for (const content of contents) {
    const buffer = content?.buffer;
    if (buffer instanceof ArrayBuffer && !buffer.detached) buffer.transfer(0);
  }
}

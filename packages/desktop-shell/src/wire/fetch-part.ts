/** Fills a part of a frame with what the process at the WebSocket's address lends under the name. */
export async function fetchPart(
  socketAddress: string,
  name: string,
  part: Uint8Array<ArrayBuffer>,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  // The other process may run other people's code, so it can't choose where the page sends a request.
  if (!/^[0-9a-f]{32}$/.test(name)) throw new Error('A frame names no lent part.');
  const address = new URL(name, socketAddress.replace(/^ws:/, 'http:'));
  const response = await fetch(address, {
    cache: 'no-store',
    credentials: 'omit',
    redirect: 'error',
    signal,
  });
  if (!response.ok || !response.body) throw new Error('A part of a frame is not there any more.');
  if (typeof ReadableStreamBYOBReader === 'undefined') {
    return new Uint8Array(await response.arrayBuffer());
  }
  return fill(part, response.body);
}

/** Reads into the part's own memory: fresh memory costs more time than all the rest of the way. */
async function fill(
  part: Uint8Array<ArrayBuffer>,
  body: ReadableStream<Uint8Array>,
): Promise<Uint8Array<ArrayBuffer>> {
  const reader = body.getReader({ mode: 'byob' });
  let filled = 0;
  while (filled < part.length) {
    const { value } = await reader.read(part.subarray(filled));
    if (!value?.length) throw new Error('A part of a frame ended early.');
    filled += value.length;
    part = new Uint8Array(value.buffer); // the reader moved the memory to another buffer
  }
  // Until its end is read, the browser counts the request as unfinished and keeps what belongs to it.
  const { done } = await reader.read(new Uint8Array(1));
  if (!done) throw new Error('A part of a frame is too long.');
  return part;
}

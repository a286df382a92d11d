import type { Bindings } from './instance.ts';

interface NumberArray<Numbers> {
  new (buffer: ArrayBufferLike, address: number, length: number): Numbers;
}

/** Copies numbers out of the build's memory, which moves when it grows. */
export function readNumbers<Numbers extends { slice(): Numbers }>(
  { wasmMemory }: Bindings,
  type: NumberArray<Numbers>,
  pointer: number,
  length: number,
): Numbers {
  const address = pointer >>> 0; // negative beyond 2 GB
  return new type(wasmMemory.buffer, address, length).slice();
}

/*
 * Checks thousands of open tubes, none of which counts as an issue, and expects the WebAssembly
 * memory to end at the size it had before.
 */
import { expect, test } from 'vitest';
import { startOcct } from './fixtures/start-occt.ts';
import type { OpenCascadeInstance } from './instance.ts';
import { findShapeIssue } from './shape-issues.ts';

test('checking open shapes takes no memory for good', async () => {
  const oc = await startOcct();
  const { byteLength } = oc.wasmMemory.buffer;
  for (let size = 1; size <= 3000; size += 1) {
    using shape = makeTube(oc, size);
    const named = { kernelId: 'any', name: 'Tube', shape };
    expect(
      findShapeIssue(oc, named, { isEmpty: false, isClosed: false, faceCount: 4 }),
    ).toBeUndefined();
  }
  // WebAssembly memory can't shrink, so an equal length means that it never grew during the loop.
  expect(oc.wasmMemory.buffer.byteLength).toBe(byteLength);
});

/** Four walls without a floor and a lid. */
function makeTube(oc: OpenCascadeInstance, size: number) {
  using maker = new oc.BRepPrimAPI_MakeBox(size, 1, 1);
  using box = maker.Shape();
  using wires = new oc.TopExp_Explorer(box, oc.TopAbs_ShapeEnum.TopAbs_WIRE);
  using outline = wires.Current();
  using way = new oc.gp_Vec(1, 2, 3);
  // Sweeping a wire instead of a face gives walls only: its four edges become the four faces
  // passed as faceCount.
  using prism = new oc.BRepPrimAPI_MakePrism(outline, way, false, true);
  return prism.Shape();
}

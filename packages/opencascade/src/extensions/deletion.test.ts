/*
 * Makes and deletes so many objects that memory would have to grow if theirs weren't used again,
 * and checks that a second deletion throws.
 */
import { expect, test } from 'vitest';
import { startOcct } from '../fixtures/start-occt.ts';

test.for(['single', 'multi'] as const)(
  'deleted objects make room in the %s build',
  async (variant) => {
    const oc = await startOcct(variant);
    const origin = new oc.gp_Pnt(0, 0, 0);
    const { byteLength } = oc.wasmMemory.buffer;
    for (let size = 1; size <= 8000; size += 1) {
      using maker = new oc.BRepPrimAPI_MakeBox(origin, size, 1, 1);
      using shape = maker.Shape();
      using explorer = new oc.TopExp_Explorer(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE);
      using face = explorer.Current();
      using placement = new oc.gp_Trsf();
      using way = new oc.gp_Vec(size, 0, 0);
      placement.SetTranslation(way);
      using location = new oc.TopLoc_Location(placement);
      using moved = face.Moved(location);
      moved.Reverse();
    }
    for (let count = 0; count < 120_000; count += 1) {
      new oc.Geom2dAPI_InterCurveCurve().delete();
    }
    // The buffer is read anew, as growing replaces it. WebAssembly memory never shrinks, so an
    // equal size means that it didn't grow at any time in between.
    expect(oc.wasmMemory.buffer.byteLength).toBe(byteLength);

    const box = new oc.BRepPrimAPI_MakeBox(origin, 1, 1, 1);
    box.delete();
    expect(() => box.delete()).toThrow('already deleted');
  },
);

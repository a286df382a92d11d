/*
 * Runs model-like code against views of a real OpenCascade instance, and checks what the views
 * add: errors with a useful stack, a stop after an abort, and a record of the native objects for
 * the scope to free. The instance, scope and view are shared by all tests, so the abort context
 * has to be cleared between them. The last test lays tracing over the same view.
 */
import {
  clearAbortContext,
  RenderAbortedError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { afterEach, expect, test } from 'vitest';
import { startOcct } from './fixtures/start-occt.ts';
import { adopt, NativeScope, release } from './scope.ts';
import { wrapOcWithTracing } from './tracing.ts';
import { unwrapNative, wrapOcForExceptions } from './wrappers.ts';

const oc = await startOcct();
const scope = new NativeScope();
const view = wrapOcForExceptions(oc, scope.note);

// An aborted signal that stayed set would make every later call through the view throw.
afterEach(clearAbortContext);

test('a failure is thrown at the call that model code made', () => {
  const { TopoDS } = view;
  const box = new view.BRepPrimAPI_MakeBox(1, 1, 1).Shape();
  expect(() => TopoDS.Face(box)).toThrow(
    expect.objectContaining({
      name: 'OcKernelError',
      typeName: 'Standard_TypeMismatch',
      stack: expect.stringMatching(/^OcKernelError.*\n.*TopoDS\.Face.*\n.*wrappers\.test/),
    }),
  );
  // A box without size can be constructed; it fails only when its shape is asked for, so the stack
  // has to name that call.
  const flat = new view.BRepPrimAPI_MakeBox(0, 0, 0);
  expect(() => flat.Shape()).toThrow(
    expect.objectContaining({ stack: expect.stringContaining('BRepPrimAPI_MakeBox.Shape') }),
  );
  expect(() => new view.gp_Dir(0, 0, 0)).toThrow('zero norm');
  expect(() => view.FS.readFile('/nowhere')).toThrow(expect.not.objectContaining({ typeName: '' }));
});

test('a view is what it shows', () => {
  const box = new view.BRepPrimAPI_MakeBox(new view.gp_Pnt(0, 0, 0), 1, 2, 3).Shape();
  expect(box).toBeInstanceOf(view.TopoDS_Shape);
  // Guarded calls are kept per member, so reading `IsNull` twice gives the same function.
  expect([box.ShapeType(), box.constructor.name, box.IsNull === box.IsNull]).toEqual([
    view.TopAbs_ShapeEnum.TopAbs_SOLID,
    'TopoDS_Shape',
    true,
  ]);
  const raw = unwrapNative(box);
  expect(raw).not.toBe(box);
  // Unwrapping what is already raw changes nothing, so callers needn't know which of the two they
  // hold.
  expect(unwrapNative(raw)).toBe(raw);
  expect([view.TopoDS, new view.TopTools_IndexedMapOfShape().Add(box)]).toEqual([view.TopoDS, 1]);
});

test('nothing calls OpenCascade once the operation was stopped, but objects can be freed', () => {
  const box = new view.BRepPrimAPI_MakeBox(1, 1, 1);
  // The box has to exist before this, since constructors are refused afterwards too.
  setAbortContext({ signal: AbortSignal.abort() });
  expect(() => box.Shape()).toThrow(RenderAbortedError);
  expect(() => new view.gp_Pnt()).toThrow(RenderAbortedError);
  // The argument comes from the raw instance, so that the refusal can only be that of `Clean`.
  expect(() => view.BRepTools.Clean(new oc.TopoDS_Shape(), false)).toThrow(RenderAbortedError);
  box.delete();
  expect((box as unknown as { isDeleted(): boolean }).isDeleted()).toBe(true);
});

test('what a model leaves behind is freed, unless someone holds it', async () => {
  const kept = await scope.run(async () => {
    const map = new view.TopTools_IndexedMapOfShape();
    const shapes = [1, 2, 3].map((size) => new view.BRepPrimAPI_MakeBox(size, 1, 1).Shape());
    for (const shape of shapes) map.Add(shape);
    // Returns one more native object, which nobody keeps.
    map.FindKey(1);
    shapes[0]!.delete();
    // Takes a hold on the second shape that outlasts the run.
    adopt(unwrapNative(shapes[1]) as TopoDS_Shape);
    return shapes.map(unwrapNative) as (TopoDS_Shape & { isDeleted(): boolean })[];
  });
  // The first was deleted by the model, the second is held, and the third was freed with the
  // scope.
  expect(kept.map((shape) => shape.isDeleted())).toEqual([true, false, true]);
  expect(scope.hasObjects).toBe(false);
  // The second hold on this shape: one release leaves it alive, the next frees it, and a further
  // one does no harm.
  const shape = adopt(kept[1]!);
  release(shape);
  expect(shape.isDeleted()).toBe(false);
  release(shape);
  release(shape);
  expect(shape.isDeleted()).toBe(true);
});

test('calls are counted until the summary is flushed', () => {
  const spans: unknown[] = [];
  const tracer = {
    startSpan(name: string, attributes?: object) {
      spans.push([name, attributes]);
      return { end() {} };
    },
  };
  const { tracedInstance, summary } = wrapOcWithTracing(view, tracer, { mode: 'summary' });
  const box = new tracedInstance.BRepPrimAPI_MakeBox(1, 1, 1).Shape();
  expect(box.IsNull()).toBe(false);
  // This call goes through the raw instance and isn't counted, which leaves `IsNull` at 1.
  expect(oc.TopoDS.Solid(unwrapNative(box) as TopoDS_Shape).IsNull()).toBe(false);
  summary.flush();
  // Nothing was called since the first flush, so this one adds no span.
  summary.flush();
  expect(spans).toEqual([
    ['oc.summary', expect.objectContaining({ 'calls.TopoDS_Shape.IsNull': 1 })],
  ]);
});

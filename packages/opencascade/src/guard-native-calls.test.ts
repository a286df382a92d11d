/*
 * Tests the guard around native calls together with the scope that frees objects and the tracing
 * on top. All tests share one instance, whose classes are changed in place before the first test
 * runs. Each native object that a guarded call returns is noted in the shared scope, which is how
 * the scope learns what to free after a run.
 */
import {
  clearAbortContext,
  RenderAbortedError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { afterEach, expect, test } from 'vitest';
import { startOcct } from './fixtures/start-occt.ts';
import { guardNativeCalls } from './guard-native-calls.ts';
import { adopt, NativeScope, release } from './scope.ts';
import { wrapOcWithTracing } from './tracing.ts';

const oc = await startOcct();
const scope = new NativeScope();
// Classes that begin with Bnd_ stay unguarded, which the test of a stopped operation relies on.
guardNativeCalls(oc, scope.note, /^Bnd_/);

// The abort context outlives a test, and would make the guarded calls of the next one throw.
afterEach(clearAbortContext);

// Stacks must begin with the error, then name the native call, then this file: nothing of the
// guard may stand between. The missing size is refused before native code runs, and arguments are
// counted from 1.
test.for<[fault: string, call: () => unknown, error: object]>([
  [
    'a static function',
    () => oc.TopoDS.Face(new oc.BRepPrimAPI_MakeBox(1, 1, 1).Shape()),
    {
      name: 'OcKernelError',
      typeName: 'Standard_TypeMismatch',
      stack: expect.stringMatching(
        /^OcKernelError.*\n.*TopoDS\.Face.*\n.*guard-native-calls\.test/,
      ),
    },
  ],
  [
    'a method of a base class',
    () => new oc.BRepPrimAPI_MakeBox(0, 0, 0).Shape(),
    { stack: expect.stringMatching(/^OcKernelError.*\n.*\.Shape.*\n.*guard-native-calls\.test/) },
  ],
  [
    'a constructor',
    () => new oc.gp_Dir(0, 0, 0),
    {
      message: expect.stringContaining('zero norm'),
      stack: expect.stringMatching(/\n.*new gp_Dir.*\n.*guard-native-calls\.test/),
    },
  ],
  [
    'a method of a point or the like',
    () => new oc.gp_Vec(0, 0, 0).Normalized(),
    { stack: expect.stringMatching(/\n.*gp_Vec\.Normalized.*\n.*guard-native-calls\.test/) },
  ],
  [
    'a missing size',
    () => new oc.gp_Pnt(0, 0, undefined as unknown as number),
    { message: 'gp_Pnt: argument 3 is undefined.' },
  ],
])('a failure is thrown at the call that model code made: %s', ([, call, error]) => {
  expect(call).toThrow(expect.objectContaining(error));
});

test('a guarded class is what it was', () => {
  // The guard replaces the constructor but keeps the prototype, so instanceof and the class name
  // still hold for shapes that native code made.
  const box = new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(0, 0, 0), 1, 2, 3).Shape();
  expect(box).toBeInstanceOf(oc.TopoDS_Shape);
  expect([box.ShapeType(), box.constructor.name]).toEqual([
    oc.TopAbs_ShapeEnum.TopAbs_SOLID,
    'TopoDS_Shape',
  ]);
  expect(new oc.TopTools_IndexedMapOfShape().Add(box)).toBe(1);
});

test('nothing calls OpenCascade once the operation was stopped, but objects can be freed', () => {
  // These are made first, because guarded constructors throw after the stop.
  const box = new oc.BRepPrimAPI_MakeBox(1, 1, 1);
  const shape = new oc.TopoDS_Shape();
  const map = new oc.TopTools_IndexedMapOfShape();
  setAbortContext({ signal: AbortSignal.abort() });
  expect(() => box.Shape()).toThrow(RenderAbortedError);
  expect(() => new oc.gp_Pnt()).toThrow(RenderAbortedError);
  expect(() => oc.BRepTools.Clean(shape, false)).toThrow(RenderAbortedError);
  expect(new oc.Bnd_Box().IsVoid()).toBe(true); // left as it was
  // The guard leaves delete out, or a stopped operation could not free its memory.
  for (const object of [box, shape, map]) object.delete();
  expect((box as unknown as { isDeleted(): boolean }).isDeleted()).toBe(true);
});

test('what a model leaves behind is freed, unless someone holds it', async () => {
  // The run ends before the objects are looked at. Of the six, the first was deleted by hand and
  // the second is adopted, so only the second is still alive. Results of methods, such as the key
  // from the map and the moved point, are freed like constructed objects.
  const made = await scope.run(async () => {
    const map = new oc.TopTools_IndexedMapOfShape();
    const shapes = [1, 2, 3].map((size) => new oc.BRepPrimAPI_MakeBox(size, 1, 1).Shape());
    for (const shape of shapes) map.Add(shape);
    shapes[0]!.delete();
    adopt(shapes[1]!);
    const point = new oc.gp_Pnt(1, 2, 3);
    return [...shapes, map.FindKey(1), point, point.Translated(new oc.gp_Vec(1, 1, 1))];
  });
  const isDeleted = (object: object) => (object as { isDeleted(): boolean }).isDeleted();
  expect(made.map(isDeleted)).toEqual([true, false, true, true, true, true]);
  // Adopted for the second time, so it outlives one release. After three it is gone, and the
  // surplus one must not throw.
  const kept = adopt(made[1]!);
  release(kept);
  expect(isDeleted(kept)).toBe(false);
  release(kept);
  release(kept);
  expect(isDeleted(kept)).toBe(true);
  // Made outside of a run, so the next run neither counts it nor frees it.
  const later = new oc.gp_Pnt();
  await scope.run(async () => expect(scope.hasObjects).toBe(false));
  expect(isDeleted(later)).toBe(false);
});

test('calls are counted until the summary is flushed', () => {
  const spans: unknown[] = [];
  const tracer = {
    startSpan(name: string, attributes?: object) {
      spans.push([name, attributes]);
      return { end() {} };
    },
  };
  const { tracedInstance, unwrap, summary } = wrapOcWithTracing(oc, tracer, { mode: 'summary' });
  const box = new tracedInstance.BRepPrimAPI_MakeBox(1, 1, 1).Shape();
  expect(box.IsNull()).toBe(false);
  // Untraced bindings get the native object itself. The call to IsNull on their result isn't
  // counted, which leaves the count at 1.
  expect(oc.TopoDS.Solid(unwrap(box) as typeof box).IsNull()).toBe(false);
  summary.flush();
  // The first flush empties the counts, so this one adds no span.
  summary.flush();
  expect(spans).toEqual([
    ['oc.summary', expect.objectContaining({ 'calls.TopoDS_Shape.IsNull': 1 })],
  ]);
});

// Aim: the kernel's share stays below 10 % of what OpenCascade itself takes for a model and its view with edges.
// Copies of one solid take time for their placement only. Models of very many small objects take more: the kernel also
// frees what they leave behind.
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { builtInOcctBuild, initOcct, type OpenCascadeInstance } from '@zorlen/opencascade';
import { opencascade } from './index.ts';
import type { OpencascadeHandle } from './shapes.ts';

/**
 * The bare runs share this instance. Its output callbacks do nothing, so what OpenCascade prints
 * doesn't mix with the results.
 */
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} });

// The functions themselves are listed, since startModel needs their source text and the report
// their names.
for (const model of [plate, edges, points]) {
  const runBare = () => {
    const shape = model(oc);
    // Both sides have to mesh equally finely for a fair share: 0.12 is also the linear tolerance
    // in startModel, and 0.35 is 20 degrees in radians, rounded. Change them together.
    oc.ReplicadMeshExtractor.extract(shape, 0.12, 0.35, false).delete();
    oc.ReplicadEdgeMeshExtractor.extract(shape, 0.12, 0.35).delete();
  };
  // The kernel starts before the timing begins, since startModel is awaited here.
  const [bare, kernel] = await fastestOf(runBare, await startModel(model));
  // With 100 ms alone and 110 ms in the kernel this gives (1.1 - 1) * 100 = 10. A faster kernel
  // gives a negative share.
  const share = ((kernel! / bare! - 1) * 100).toFixed(0);
  console.log(
    `${model.name}: OpenCascade alone ${bare!.toFixed(0)} ms, the kernel ${kernel!.toFixed(0)} ms (${share} %)`,
  );
}
for (const count of [1, 100, 1000]) {
  const [time] = await fastestOf(await startModel(bolts, count));
  console.log(`${count} bolts: ${time!.toFixed(0)} ms`);
}

/** Gives what builds and shows the model as the application does. */
async function startModel(
  model: (...args: never[]) => unknown,
  count = 1,
): Promise<() => Promise<void>> {
  // The kernel gets the model as source text, so a model may use nothing but its parameters: an
  // import or a helper of this module wouldn't exist in a.js. Models without a count ignore the
  // second argument.
  const code = `const model = ${model}; export default (oc) => model(oc, ${count});`;
  const kernel = await startKernel<OpencascadeHandle>(opencascade(), { 'a.js': code });
  // Each run evaluates and then renders, while the kernel started above is reused.
  return async () => {
    const handle = await kernel.evaluate('a.js');
    await kernel.render(handle, {
      options: { tessellation: { linearTolerance: 0.12, angularTolerance: 20 } },
      content: { includeEdges: true },
    });
  };
}

/** 210 x 110 x 10 mm, with 200 holes whose rims are rounded. */
function plate(oc: OpenCascadeInstance) {
  const builder = new oc.TopoDS_Builder();
  const tools = new oc.TopoDS_Compound();
  builder.MakeCompound(tools);
  for (let index = 0; index < 200; index += 1) {
    // The centres run from (10, 10) to (200, 100), 20 in a row and 10 rows. From z = -1 a height
    // of 12 ends at 11, so each tool sticks out of the block by 1 mm on both sides and no end face
    // coincides with one of the block.
    const place = new oc.gp_Pnt(10 + 10 * (index % 20), 10 + 10 * Math.floor(index / 20), -1);
    const axis = new oc.gp_Ax2(place, new oc.gp_Dir(0, 0, 1));
    builder.Add(tools, new oc.BRepPrimAPI_MakeCylinder(axis, 3, 12).Shape());
  }
  const block = new oc.BRepPrimAPI_MakeBox(210, 110, 10).Shape();
  // The tools are one compound, so the 200 holes take a single cut.
  const drilled = new oc.BRepAlgoAPI_Cut(block, tools, new oc.Message_ProgressRange()).Shape();
  const rims = new oc.BRepFilletAPI_MakeFillet(drilled, oc.ChFi3d_FilletShape.ChFi3d_Rational);
  const edges = new oc.TopExp_Explorer(drilled, oc.TopAbs_ShapeEnum.TopAbs_EDGE);
  for (; edges.More(); edges.Next()) {
    const edge = oc.TopoDS.Edge(edges.Current());
    // Straight edges, such as those of the block and the seams of the holes, stay sharp.
    const isRound =
      new oc.BRepAdaptor_Curve(edge).GetType() === oc.GeomAbs_CurveType.GeomAbs_Circle;
    if (isRound) rims.Add(0.5, edge);
  }
  return rims.Shape();
}

/** Measures 12,000 edges. */
function edges(oc: OpenCascadeInstance) {
  const builder = new oc.TopoDS_Builder();
  const row = new oc.TopoDS_Compound();
  builder.MakeCompound(row);
  const box = new oc.BRepPrimAPI_MakeBox(1, 2, 3).Shape();
  // The explorer reaches an edge through each face that it borders: 500 boxes with 6 faces of 4
  // edges make 12,000 visits.
  for (let index = 0; index < 500; index += 1) {
    const placement = new oc.gp_Trsf();
    placement.SetTranslation(new oc.gp_Vec(2 * index, 0, 0));
    builder.Add(row, box.Moved(new oc.TopLoc_Location(placement)));
  }
  let length = 0;
  const explorer = new oc.TopExp_Explorer(row, oc.TopAbs_ShapeEnum.TopAbs_EDGE);
  for (; explorer.More(); explorer.Next()) {
    const curve = new oc.BRepAdaptor_Curve(oc.TopoDS.Edge(explorer.Current()));
    const start = curve.Value(curve.FirstParameter());
    // The edges are straight, so the distance of their ends is their length.
    length += start.Distance(curve.Value(curve.LastParameter()));
  }
  // The sum goes into the result: each box adds 2 * 4 * (1 + 2 + 3) = 48, so the length is 24,000.
  return new oc.BRepPrimAPI_MakeBox(length, 1, 1).Shape();
}

/** Very many small calls. */
function points(oc: OpenCascadeInstance) {
  const step = new oc.gp_Vec(0.01, 0, 0);
  let point = new oc.gp_Pnt(0, 0, 0);
  // Each step makes a new point, and the last lies near x = 1000.
  for (let index = 0; index < 100_000; index += 1) point = point.Translated(step);
  return new oc.BRepPrimAPI_MakeBox(point, 1, 1, 1).Shape();
}

/**
 * Fuses one bolt and returns placed copies of it as a list. The shaft starts inside the head and
 * stands out by 35 mm. Heads 16 mm wide at steps of 20 mm leave 4 mm between neighbours.
 */
function bolts(oc: OpenCascadeInstance, count: number) {
  const head = new oc.BRepPrimAPI_MakeCylinder(8, 5).Shape();
  const shaft = new oc.BRepPrimAPI_MakeCylinder(4, 40).Shape();
  const bolt = new oc.BRepAlgoAPI_Fuse(head, shaft, new oc.Message_ProgressRange()).Shape();
  return Array.from({ length: count }, (_, index) => {
    const placement = new oc.gp_Trsf();
    placement.SetTranslation(new oc.gp_Vec(20 * index, 0, 0));
    return bolt.Moved(new oc.TopLoc_Location(placement));
  });
}

/*
 * Checks on tees of equal pipes that splitting keeps a solid whole through a STEP file, and that
 * interface names still point to matching faces afterwards. Both tests fuse the same two rods. The
 * first writes the split shape and reads it back; the second runs the whole product preparation
 * and compares faces before and after.
 */
import { expect, test } from 'vitest';
import { measureArea, measureVolume } from '../booleans/measures.ts';
import { combineSolids } from '../booleans/combine-solids.ts';
import { withScratchFile } from '../brep-bytes.ts';
import { listDistinctFaces } from '../distinct-faces.ts';
import { measureMesh } from '../fixtures/measure-mesh.ts';
import { startOcct } from '../fixtures/start-occt.ts';
import { prepareStepProducts } from './products.ts';
import { splitPipes } from './split-pipes.ts';

const oc = await startOcct();

type Triple = [x: number, y: number, z: number];

/** A rod that begins at a place; `side` tells where its seam runs. */
function rod(radius: number, from: Triple, way: Triple, side: Triple) {
  // The circle starts at the frame's x direction, so the seam of the extruded wall runs along
  // `side`.
  const frame = new oc.gp_Ax2(
    new oc.gp_Pnt(...from),
    new oc.gp_Dir(...way),
    new oc.gp_Dir(...side),
  );
  const circle = new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Circ(frame, radius)).Edge();
  const outline = new oc.BRepBuilderAPI_MakeWire(circle).Wire();
  const disc = new oc.BRepBuilderAPI_MakeFace(outline, true).Face();
  // `gp_Dir` keeps only the direction, while `gp_Vec` keeps the length too: [100, 0, 0] makes a
  // rod 100 mm long.
  return new oc.BRepPrimAPI_MakePrism(disc, new oc.gp_Vec(...way), false, true).Shape();
}

const tee = (radius: number) =>
  combineSolids(oc, 'fuse', rod(radius, [-50, 0, 0], [100, 0, 0], [0, 1, 0]), [
    rod(radius, [0, 0, 0], [0, 0, 40], [1, 0, 0]),
  ]).shape;

test.for([3, 5, 13.7])(
  'a tee of pipes with a radius of %d mm stays whole in STEP files',
  (radius) => {
    const shape = tee(radius);
    const reread = withScratchFile(oc, (path) => {
      const range = new oc.Message_ProgressRange();
      const writer = new oc.STEPControl_Writer();
      writer.Transfer(splitPipes(oc, shape).shape, 'STEPControl_AsIs', true, range);
      writer.Write(path);
      const reader = new oc.STEPControl_Reader();
      reader.ReadFile(path);
      reader.TransferRoots(range);
      return reader.OneShape();
    });
    expect(measureVolume(oc, reread).size).toBeCloseTo(measureVolume(oc, shape).size);
    expect(measureMesh(oc, reread).openEdgeCount).toBe(0);
  },
);

test('names stay on their faces where walls become halves', () => {
  const shape = tee(3);
  const faces = listDistinctFaces(oc, shape);
  const interfaces = faces.map((_, faceIndex) => ({
    kind: 'face' as const,
    name: `face ${faceIndex}`,
    faceIndex,
  }));
  const [product] = prepareStepProducts(oc, [{ name: 'tee', shape, interfaces }]);
  const written = listDistinctFaces(oc, product!.shape);
  // Without more faces than before, nothing was split, and the comparison below would prove
  // nothing.
  expect(written.length).toBeGreaterThan(faces.length);
  const kindAndEnds = (face: (typeof faces)[number]) => {
    const kind = new oc.BRepAdaptor_Surface(face, true).GetType();
    // Flat ends must keep their centres, such as (0, 0, 40) for the branch. Walls are compared by
    // kind alone, since half a wall has another centre than the whole. Adding 0 turns -0 into 0,
    // which `toEqual` tells apart.
    return kind === 'GeomAbs_Plane'
      ? [kind, ...measureArea(oc, face).center.map((at) => Math.round(at) + 0)]
      : kind;
  };
  expect(
    product!.interfaces.map(
      (known) => known.kind === 'face' && kindAndEnds(written[known.faceIndex]!),
    ),
  ).toEqual(faces.map(kindAndEnds));
});

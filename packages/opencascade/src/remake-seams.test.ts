/*
 * Reads a cone from a STEP file, shows that one of its faces gets no triangles, and that
 * `remakeSeams` brings them back. The remade shape is meshed the same way as the one read, so the
 * two counts can be compared. An assembly of two placed copies then takes the other path, where a
 * shared part is remade once and put back at each place.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { withScratchFile } from './brep-bytes.ts';
import { startOcct } from './fixtures/start-occt.ts';
import { remakeSeams } from './remake-seams.ts';
import { extractShapeFaces } from './shape-faces.ts';
import { findShapeIssue } from './shape-issues.ts';

test('a cone whose seam is off by a hair gets its triangles, or is told to have none', async () => {
  const oc = await startOcct();
  const bytes = await readFile(new URL('fixtures/skewed-cone.step', import.meta.url));
  const reader = new oc.STEPControl_Reader();
  withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, bytes);
    reader.ReadFile(path);
  });
  reader.TransferRoots(new oc.Message_ProgressRange());
  const read = reader.OneShape();
  // Counts only faces that got triangles: a face that fails to mesh has an empty group or none.
  const facesOf = (shape: typeof read) =>
    extractShapeFaces(oc, shape, {
      linearTolerance: 0.1,
      angularTolerance: 0.3,
    }).faceGroups.filter(({ count }) => count > 0).length;

  const solidsOf = (shape: typeof read) => {
    const explorer = new oc.TopExp_Explorer(shape, oc.TopAbs_ShapeEnum.TopAbs_SOLID);
    const solids: (typeof read)[] = [];
    for (; explorer.More(); explorer.Next()) solids.push(explorer.Current());
    return solids;
  };

  const faceCount = facesOf(read);
  expect(faceCount).toBe(2);
  const issue = findShapeIssue(
    oc,
    { kernelId: 'any', name: 'Cone', shape: read },
    { isEmpty: false, isClosed: false, faceCount },
  );
  expect(issue?.message).toContain('without some of its faces');
  expect(facesOf(remakeSeams(oc, read))).toBe(3);

  // Two of them in an assembly stay one surface at two places.
  const assembly = new oc.TopoDS_Compound();
  const builder = new oc.TopoDS_Builder();
  builder.MakeCompound(assembly);
  const move = new oc.gp_Trsf();
  move.SetTranslation(new oc.gp_Vec(20, 0, 0));
  builder.Add(assembly, read);
  // Moving and reversing keep the underlying surface shared, so two parts have one prototype and
  // `remakeEach` runs.
  builder.Add(assembly, read.Moved(new oc.TopLoc_Location(move)).Reversed());
  const [one, other, ...others] = solidsOf(remakeSeams(oc, assembly));
  expect(others).toEqual([]);
  // Partners share their geometry whatever their place and orientation, which two separate remakes
  // would not.
  expect(one!.IsPartner(other!)).toBe(true);
  expect(one!.Orientation()).not.toBe(other!.Orientation());
  // Scaling touches the unplaced prototype only, so the 20 mm are put back as they were.
  expect(other!.Location().Transformation().TranslationPart().X()).toBe(20);
  expect([facesOf(one!), facesOf(other!)]).toEqual([3, 3]);
});

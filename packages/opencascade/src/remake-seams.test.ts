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
  const facesOf = (shape: typeof read) =>
    extractShapeFaces(oc, shape, {
      linearTolerance: 0.1,
      angularTolerance: 0.3,
    }).faceGroups.filter(({ count }) => count > 0).length;

  const faceCount = facesOf(read);
  expect(faceCount).toBe(2);
  const issue = findShapeIssue(
    oc,
    { kernelId: 'any', name: 'Cone', shape: read },
    { isEmpty: false, isClosed: false, faceCount },
  );
  expect(issue?.message).toContain('without some of its faces');
  expect(facesOf(remakeSeams(oc, read))).toBe(3);
});

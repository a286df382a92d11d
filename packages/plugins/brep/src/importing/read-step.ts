/*
 * Reads a STEP file, or the shape that an earlier reading kept, and meshes it before the looks are
 * put on. If the kept shape can't be read, the file itself is read again.
 */
import { readBrep, writeBrep } from '@zorlen/opencascade';
import { withLooks, type FormatReader } from './format-reader.ts';
import { meshParts } from './mesh-parts.ts';
import { startOpenCascade } from './start-opencascade.ts';
import { readStepParts } from './step-parts.ts';

export const readStep: FormatReader = async (bytes, { mesh, compiled, shapes }) => {
  const oc = await startOpenCascade(compiled);
  const known = shapes && readBrep(oc, shapes.brep);
  if (known) return { model: withLooks(await meshParts(oc, known, mesh), shapes.looks), shapes };
  const read = readStepParts(oc, bytes);
  if (!read) return undefined;
  const { shape, looks } = read;
  const model = withLooks(await meshParts(oc, shape, mesh), looks);
  const brep = writeBrep(oc, shape);
  // Without a written shape the model still goes out, and a later call has to start from the file.
  return { model, ...(brep && { shapes: { brep, looks } }) };
};

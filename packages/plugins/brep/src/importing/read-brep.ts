/*
 * Reads a BREP file by parsing its text and meshing the shape. A null shape gives `undefined`, and
 * no shapes are returned for a later reading.
 */
import type { FormatReader } from './format-reader.ts';
import { meshParts } from './mesh-parts.ts';
import { startOpenCascade } from './start-opencascade.ts';

export const readBrep: FormatReader = async (bytes, { mesh, compiled }) => {
  const oc = await startOpenCascade(compiled);
  const shape = oc.BRepToolsWrapper.Read(new TextDecoder().decode(bytes));
  return shape.IsNull() ? undefined : { model: await meshParts(oc, shape, mesh) };
};

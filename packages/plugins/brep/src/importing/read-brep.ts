import type { FormatReader } from './format-reader.ts';
import { loadOcctBackend } from './load-occt-backend.ts';

export const readBrep: FormatReader = async (bytes, { mesh, compiled }) => {
  const model = (await loadOcctBackend(compiled)).ReadBrepFile(bytes, mesh);
  return model.success ? { model } : undefined;
};

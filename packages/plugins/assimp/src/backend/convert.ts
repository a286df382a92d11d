import { getOwn } from '@zorlen/core';
import { readModel } from '@zorlen/gltf-plugin/read-model';
import type { ReadModel } from '../reading/contract.ts';
import { readers } from '../reading/readers.ts';
import { writers } from '../writing/writers.ts';
import type { Converted, ConvertOptions, NamedFile } from './contract.ts';

type Conversion = Omit<ConvertOptions, 'signal'>;

/** Makes a GLB of a file of any other format, or such a file of a GLB. */
export async function convertFiles(
  files: readonly NamedFile[],
  options: Conversion,
): Promise<Converted> {
  const [file] = files;
  if (!file) throw new Error('There is no file to convert');
  const [, stem = '', extension = ''] = /^(.*?)(?:\.([^.]*))?$/.exec(file.name) ?? [];
  if (options.to === 'glb') {
    const model = await importModel(file, extension.toLowerCase(), options);
    const bytes = await model.toGlb();
    return { files: [{ name: `${stem}.glb`, bytes }], warnings: model.warnings ?? [] };
  }
  const loadWriter = getOwn(writers, options.to);
  if (!loadWriter) throw new Error(`Models can't be written as ${options.to.toUpperCase()}`);
  const { document } = await readModel({ from: extension.toLowerCase(), files });
  const write = await loadWriter();
  const written = await write({ document, name: stem, options: options.exportOptions ?? {} });
  return { files: written };
}

/** The steps between reading and writing, by the names that callers have for them. */
const steps: Readonly<Record<string, (model: ReadModel) => void>> = {
  joinVertices: (model) => model.joinVertices(),
  // Without normals, whoever shows a glTF lights each triangle as it lies. Written out, they would take most of the file.
  generateNormals: () => undefined,
  embedTextures: () => undefined, // readers do nothing else with them
};

async function importModel(
  file: NamedFile,
  extension: string,
  { postProcess = [], scale = 1, plate, resolve = async () => undefined }: Conversion,
): Promise<ReadModel> {
  const loadReader = getOwn(readers, extension);
  if (!loadReader) throw new Error(`${file.name} has a format that can't be read`);
  const read = await loadReader();
  const model = await read(file, async (name) => resolve(name), { plate });
  for (const name of postProcess) {
    const step = getOwn(steps, name);
    if (!step) throw new Error(`There is no step "${name}" between reading and writing a model`);
    step(model);
  }
  if (scale !== 1) model.scale(scale);
  return model;
}

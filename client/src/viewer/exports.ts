import { fileNameOf } from '@zorlen/core';
import type { Format } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { isPrintProgram } from '../program/names.ts';
import { currentPlace } from '../project/place.ts';
import { reasonOf } from '../reason-of.ts';
import type { Status } from './status.ts';

/** Exports the model and has the person choose where the files go. */
export async function exportModel(
  model: OpenModel,
  format: Format,
  { status, open }: { readonly status: Status; readonly open: (path: string) => void },
): Promise<void> {
  status.say(`Exporting ${format.title} …`);
  try {
    const result = await model.export(format);
    if (!result.success) throw new Error(result.issues.map(({ message }) => message).join(' '));
    const [first, ...others] = result.files;
    const isAlone = first && others.length === 0;
    const files = isAlone
      ? [{ ...first, name: renamed(first.name, model.path) }]
      : inFolder(result.files, model.path);
    const { root: startIn } = currentPlace.value ?? {};
    const paths = await qivPage.saveFiles({ files, ...(startIn !== undefined && { startIn }) });
    if (!paths) return status.say('');
    const saved = paths.map((path) => path.replaceAll('\\', '/'));
    const warnings = result.issues.map(({ message }) => ` ${message}`);
    const folder = isAlone ? '' : ` in the folder “${stemOf(model.path)}”`;
    const program = saved.find(isPrintProgram);
    const path = program && pathInProject(program, startIn);
    status.say(
      `Saved ${saved.map(fileNameOf).join(' and ')}${folder}.${warnings.join('')}`,
      path === undefined ? undefined : { title: 'Look through it', run: () => open(path) },
    );
  } catch (error) {
    status.say(`The export failed. ${reasonOf(error)}`);
  }
}

function pathInProject(path: string, root: string | undefined): string | undefined {
  const start = `${root?.replaceAll('\\', '/')}/`;
  return path.startsWith(start) ? path.slice(start.length) : undefined;
}

/**
 * Files that name each other keep their names, in a folder of the model's own: those of another model, which are
 * called the same, can't take their place. Only the first one, which names the others, is called after the model.
 */
function inFolder<File extends { readonly name: string }>(
  files: readonly File[],
  modelPath: string,
): File[] {
  return files.map((file, index) => {
    const name = index === 0 ? renamed(file.name, modelPath) : file.name;
    return { ...file, name: `${stemOf(modelPath)}/${name}` };
  });
}

/** "model.step" of "parts/arm.replicad.ts" is "arm.step". */
function renamed(fileName: string, modelPath: string): string {
  return stemOf(modelPath) + fileName.slice(fileName.indexOf('.'));
}

function stemOf(path: string): string {
  const [name] = fileNameOf(path).split('.');
  return name || 'model';
}

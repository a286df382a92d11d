import { fileNameOf } from '@zorlen/core';
import type { OpenModel } from '../model/open-model.ts';
import type { Format } from '../model/offers.ts';
import { reasonOf } from '../reason-of.ts';
import { currentPlace } from '../window/place.ts';
import type { Status } from './status.ts';

/** Exports the model and has the person choose where the files go. */
export async function exportModel(model: OpenModel, format: Format, status: Status): Promise<void> {
  status.say(`Exporting ${format.title} …`);
  try {
    const result = await model.export(format);
    if (!result.success) throw new Error(result.issues.map(({ message }) => message).join(' '));
    const [first, ...others] = result.files;
    const isAlone = first && others.length === 0;
    const files = isAlone ? [{ ...first, name: renamed(first.name, model.path) }] : result.files;
    const { root: startIn } = currentPlace.value ?? {};
    const paths = await qivPage.saveFiles({ files, ...(startIn !== undefined && { startIn }) });
    const names = paths?.map((path) => fileNameOf(path.replaceAll('\\', '/')));
    status.say(names ? `Saved ${names.join(' and ')}.` : '');
  } catch (error) {
    status.say(`The export failed. ${reasonOf(error)}`);
  }
}

/** "model.step" of "parts/arm.replicad.ts" is "arm.step". */
function renamed(fileName: string, modelPath: string): string {
  const [name = ''] = fileNameOf(modelPath).split('.');
  return name + fileName.slice(fileName.indexOf('.'));
}

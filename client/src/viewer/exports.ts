import { fileNameOf } from '@zorlen/core';
import type { ExportFile } from '@zorlen/runtime';
import { tellHidden } from '../model/hidden-parts.ts';
import type { Format } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { reasonOfEnd } from '../model/reason-of-end.ts';
import { isPrintProgram } from '../program/names.ts';
import { currentPlace } from '../project/place.ts';
import { quickLook } from '../quick-look.ts';
import { drawingFile } from './drawing-file.ts';
import { chosenOptions } from './export-options.ts';
import { saveExport } from './save-export.ts';
import type { Status } from './status.ts';

/** Exports the model with the options that were chosen last, and has the person choose where the files go. */
export async function exportModel(
  model: OpenModel,
  format: Format,
  {
    status,
    hiddenParts,
    open,
  }: {
    readonly status: Status;
    readonly hiddenParts: readonly string[];
    readonly open: (path: string) => void;
  },
): Promise<void> {
  status.say(`Exporting ${format.title} …`);
  try {
    const { target, options: settled } = format;
    const options = { ...chosenOptions(format), ...settled };
    const result = await model.export({ target, options });
    if (!result.success) {
      const reasons = result.issues.map(({ message }) => message);
      // What isn't seen may be why a model doesn't fit the printer.
      if (target.startsWith('gcode')) reasons.push(tellHidden('It', hiddenParts));
      throw new Error(reasons.join(' ').trim());
    }
    const before = shapeOf(model);
    status.say(`Choose where the ${fileOf(format)} goes …`);
    const saved = await saveExport(model.path, result.files, { sources: sourcesOf(model) });
    if (!saved) return status.say('');
    const told = new Set(model.issues.value.map(({ message }) => message));
    const warnings = [
      tellHidden('It', hiddenParts),
      shapeOf(model) === before ? '' : 'The model has changed since. The file has it as it was.',
      ...result.issues.map(({ message }) => (told.has(message) ? '' : message)),
    ].filter(Boolean);
    const program = saved.paths.find(isPrintProgram);
    const path = program && pathInProject(program, currentPlace.value?.root);
    status.say(saved.message, {
      warnings,
      ...(path !== undefined && {
        action: { title: 'Look through it', run: () => open(path) },
      }),
    });
  } catch (error) {
    status.say(`The export failed. ${reasonOfEnd(error)}`);
  }
}

/** Shows the model in the system's own preview, which takes USDZ files. */
export async function previewModel(model: OpenModel, usdz: Format, status: Status): Promise<void> {
  status.say('Preparing the preview …');
  try {
    const result = await model.export(usdz);
    if (!result.success) throw new Error(result.issues.map(({ message }) => message).join(' '));
    await quickLook({ bytes: result.files[0]!.bytes, displayName: fileNameOf(model.path) });
    status.say('');
  } catch (error) {
    status.say(`The preview failed. ${reasonOfEnd(error)}`);
  }
}

export interface ShownDrawing {
  readonly svg: string;
  /** What it is called among the drawings of its model, if there are others. */
  readonly name?: string;
}

/** Has the person choose where the drawing goes that they see. */
export async function exportDrawing(
  model: OpenModel,
  { svg, name }: ShownDrawing,
  { to, status }: { readonly to: 'svg' | 'dxf'; readonly status: Status },
): Promise<void> {
  try {
    const file = drawingFile(svg);
    const files = to === 'svg' ? [file] : await convertDrawing(model, file, to);
    const saved = await saveExport(model.path, files, { drawing: name, sources: sourcesOf(model) });
    status.say(saved?.message ?? '');
  } catch (error) {
    status.say(`The export failed. ${reasonOfEnd(error)}`);
  }
}

/** "STL file", or "print program" for "Print program (.gcode)". */
function fileOf({ title }: Format): string {
  const [name = title] = title.split(/ \(| by /);
  return name === title ? `${title} file` : name.charAt(0).toLowerCase() + name.slice(1);
}

/** Tells one shape of the model from another: a dialog may wait behind the window while the person works on. */
function shapeOf({ firstPicture, parameters }: OpenModel): string {
  return JSON.stringify([firstPicture.value?.sources.files, parameters.values]);
}

function sourcesOf({ firstPicture }: OpenModel): string[] {
  return Object.keys(firstPicture.value?.sources.files ?? {});
}

async function convertDrawing(
  model: OpenModel,
  file: ExportFile,
  to: string,
): Promise<readonly ExportFile[]> {
  const result = await model.convertDrawing(file, to);
  if (result.success) return result.data;
  throw new Error(result.issues.map(({ message }) => message).join(' '));
}

function pathInProject(path: string, root: string | undefined): string | undefined {
  const start = `${root?.replaceAll('\\', '/')}/`;
  return path.startsWith(start) ? path.slice(start.length) : undefined;
}

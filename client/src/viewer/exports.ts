import { fileNameOf, isEqual, type JsonObject } from '@zorlen/core';
import type { ExportFile } from '@zorlen/runtime';
import { changedValues, inputsOf } from '../model/inputs.ts';
import { reasonIn } from '../model/issue-list.ts';
import type { Format, PictureChoice } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { noChanges, tellChanges, type PictureChanges } from '../model/picture-changes.ts';
import { reasonOfEnd } from '../model/reason-of-end.ts';
import { isPrintProgram } from '../program/names.ts';
import { currentPlace } from '../project/place.ts';
import { quickLook } from '../quick-look.ts';
import { drawingFile } from './drawing-file.ts';
import { chosenOptions, optionFields, takesCamera } from './export-options.ts';
import { saveExport } from './save-export.ts';
import type { Sight } from './picture-sight.ts';
import type { Status, Task } from './status.ts';

/** Exports the model with the options that were chosen last, and has the person choose where the files go. */
export async function exportModel(
  model: OpenModel,
  format: Format,
  {
    status,
    changes,
    findSight,
    open,
  }: {
    readonly status: Status;
    readonly changes: PictureChanges;
    /** For pictures: how they come to show what is seen. */
    readonly findSight: () => Sight | undefined;
    readonly open: (path: string) => void;
  },
): Promise<void> {
  const task = status.begin(`Exporting the ${fileOf(format)} of ${fileNameOf(model.path)} …`);
  try {
    const sight = findSight();
    const { target, options: settled } = format;
    const options = { ...chosenOptions(format), ...settled, ...sight?.options };
    // The window may still show other values than those that a slow model is being built with.
    const latest = sight?.changed && (await model.finish(model.readPicture(sight.changed.picture)));
    // The export keeps its values, whatever the person chooses meanwhile.
    const { value: group } = model.parameters.activeGroup;
    const values = changedValues(model);
    const seenGlb = latest && (await sight.changed.change(latest.content));
    const result = seenGlb
      ? await model.finish(takePicture(model, seenGlb, { target, options }))
      : await model.export({
          target,
          options,
          // Lines that are guessed from the triangles have gaps, and ticks along round edges.
          ...(takesCamera(format) && { content: { includeEdges: true } }),
        });
    if (!result.success) {
      const reasons = [reasonIn(result.issues)];
      // What isn't seen may be why a model doesn't fit the printer.
      if (target.startsWith('gcode')) reasons.push(tellChanges('The print', changes));
      throw new Error(reasons.join(' ').trim());
    }
    const tellNewShape = followShape(model, values);
    task.begin(`Choose where the ${fileOf(format)} goes …`);
    const saved = await saveExport(model.path, result.files, {
      group,
      sources: sourcesOf(model),
    });
    if (!saved) return task.say('');
    const told = new Set(model.issues.value.map(({ message }) => message));
    const warnings = [
      tellChanges('It', sight ? noChanges : changes), // a picture shows them
      sight?.warning ?? '',
      tellNewShape(),
      ...result.issues.map(({ message }) => (told.has(message) ? '' : message)),
    ].filter(Boolean);
    const program = saved.paths.find(isPrintProgram);
    const path = program && pathInProject(program, currentPlace.value?.root);
    const look = path === undefined ? [] : [{ title: 'Look through it', run: () => open(path) }];
    task.say(saved.message, { warnings, actions: [...look, ...saved.actions] });
  } catch (error) {
    tellFailure(model, error, task);
  }
}

/** Shows the model in the system's own preview, which takes USDZ files. */
export async function previewModel(model: OpenModel, usdz: Format, status: Status): Promise<void> {
  const task = status.begin('Preparing the preview …');
  try {
    const result = await model.export(usdz);
    if (!result.success) throw new Error(reasonIn(result.issues));
    await quickLook({ bytes: result.files[0]!.bytes, displayName: fileNameOf(model.path) });
    task.say('');
  } catch (error) {
    task.say(`The preview failed. ${reasonOfEnd(error)}`);
  }
}

/** Has the person choose where the drawing goes that they see, as the model is by now. */
export async function exportDrawing(
  model: OpenModel,
  chosen: PictureChoice,
  { to, status }: { readonly to: 'svg' | 'dxf'; readonly status: Status },
): Promise<void> {
  const task = status.begin(`Exporting the drawing of ${fileNameOf(model.path)} …`);
  try {
    const { title, group, files, tellNewShape } = await model.finish(
      makeDrawing(model, chosen, to),
    );
    const drawings = model.offers.value.pictures.filter(({ kind }) => kind === 'drawing');
    task.begin('Choose where the drawing goes …');
    const saved = await saveExport(model.path, files, {
      group,
      drawing: drawings.length > 1 ? title : undefined,
      sources: sourcesOf(model),
    });
    if (!saved) return task.say('');
    const warnings = [tellNewShape()].filter(Boolean);
    task.say(saved.message, { warnings, actions: saved.actions });
  } catch (error) {
    tellFailure(model, error, task);
  }
}

/** Names the model, since another one may be seen by now. */
function tellFailure({ path }: OpenModel, error: unknown, task: Task): void {
  task.say(`The export of ${fileNameOf(path)} failed. ${reasonOfEnd(error)}`);
}

/** "STL file", or "print program" for "Print program (.gcode)". */
function fileOf({ title }: Format): string {
  const [name = title] = title.split(/ \(| by /);
  return name === title ? `${title} file` : name.charAt(0).toLowerCase() + name.slice(1);
}

/**
 * Tells later whether the model has changed since it had these values: a dialog may wait behind the window while the person
 * works on.
 */
function followShape(model: OpenModel, values = changedValues(model)): () => string {
  const inputs = inputsOf(model, values);
  return () =>
    isEqual(inputsOf(model), inputs)
      ? ''
      : 'The model has changed since. The file has it as it was.';
}

function sourcesOf({ firstPicture }: OpenModel): string[] {
  return Object.keys(firstPicture.value?.sources.files ?? {});
}

/** Makes a picture of what the window shows in place of the model itself. */
async function takePicture(
  model: OpenModel,
  seenGlb: Uint8Array,
  { target, options }: { readonly target: string; readonly options: JsonObject },
) {
  // The picture of a model also takes the options of the GLB that it is made from.
  const glb = model.offers.value.formats.find(({ extension }) => extension === 'glb');
  const ofGlb = new Set(glb ? optionFields(glb).map(({ name }) => name) : []);
  const own = Object.entries(options).filter(([name]) => !ofGlb.has(name));
  const result = await model.convert({
    from: 'glb',
    to: target,
    files: [{ name: 'model.glb', mimeType: 'model/gltf-binary', bytes: seenGlb }],
    options: Object.fromEntries(own),
  });
  return result.success ? { ...result, files: result.data } : result;
}

async function makeDrawing(model: OpenModel, chosen: PictureChoice, to: 'svg' | 'dxf') {
  const { picture, content } = await model.readPicture(chosen);
  const { title } = picture;
  if (typeof content !== 'string') throw new Error(`“${title}” isn’t a drawing.`);
  const { value: group } = model.parameters.activeGroup;
  const tellNewShape = followShape(model);
  const file = drawingFile(content);
  const files = to === 'svg' ? [file] : await convertDrawing(model, file, to);
  return { title, group, files, tellNewShape };
}

async function convertDrawing(
  model: OpenModel,
  file: ExportFile,
  to: string,
): Promise<readonly ExportFile[]> {
  const result = await model.convert({ from: 'svg', to, files: [file] });
  if (result.success) return result.data;
  throw new Error(reasonIn(result.issues));
}

function pathInProject(path: string, root: string | undefined): string | undefined {
  const start = `${root?.replaceAll('\\', '/')}/`;
  return path.startsWith(start) ? path.slice(start.length) : undefined;
}

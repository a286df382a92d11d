/*
 * Runs a conversion for the runtime and wraps its outcome. `transcodeModel` takes the title from
 * the model's own JSON, hands the files to the backend and turns what comes back into export
 * files. Failures from there pass through `failureMessage`, which adds advice, and end as an issue
 * in the result.
 */
import { isPlainRecord, messageOf, type PlainRecord } from '@zorlen/core';
import { readGlbChunks } from '@zorlen/gltf';
import {
  createKernelError,
  createKernelSuccess,
  type KernelFailure,
  type KernelLogger,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { AssimpError, type AssimpBackend, type NamedFile } from './backend/contract.ts';

export interface TranscodeServices {
  readonly logger: Pick<KernelLogger, 'log'>;
  readonly signal: AbortSignal;
}

/** Whatever is wrong with the model is a result, not a throw. */
export async function transcodeModel(
  { from, to, files, options = {} }: TranscodeRequest,
  { logger, signal }: TranscodeServices,
  { assimp }: { readonly assimp: AssimpBackend },
): Promise<TranscodeResult> {
  const inputs = files.map(({ name, bytes }) => ({ name, bytes }));
  // The first file counts as the model and gives the title; any others just go along to the
  // backend.
  const [model] = inputs;
  if (!model) return refuse('No input files provided for transcoding');
  try {
    logger.log(`Transcoding ${from} -> ${to}`);
    // The title stands last, so it replaces one in the options, even when the scene has no name
    // and it is undefined.
    const exportOptions = { ...options, title: titleOf(model) };
    const converted = await assimp.convert(inputs, { to, exportOptions, signal });
    // The kind of each file is its extension, as the backend may add others to the model:
    // "part-1.jpg" gives "jpg".
    const exported = converted.files.map(({ name, bytes }) =>
      createExportFile(name.slice(name.lastIndexOf('.') + 1), name, bytes),
    );
    logger.log(`Successfully transcoded to ${to}`);
    return createKernelSuccess(exported);
  } catch (error) {
    return refuse(failureMessage(error));
  }
}

function refuse(message: string): KernelFailure {
  return createKernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
}

/** Some formats have room for a title. The scene's name is one. */
function titleOf(model: NamedFile): string | undefined {
  const scenes = gltfJson(model)?.['scenes'];
  const scene: unknown = Array.isArray(scenes) ? scenes[0] : undefined;
  const name = isPlainRecord(scene) ? scene['name'] : undefined;
  return typeof name === 'string' && name !== '' ? name : undefined;
}

/** The JSON of a glTF or GLB, or nothing where there is none. */
export function gltfJson({ name, bytes }: NamedFile): PlainRecord | undefined {
  // Any other extension is read as a GLB, whatever it says.
  if (!name.toLowerCase().endsWith('.gltf')) return readGlbChunks(bytes)?.json;
  try {
    const json: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isPlainRecord(json) ? json : undefined;
  } catch {
    return undefined;
  }
}

/** Tells the person how to get the file all the same. */
export function failureMessage(failure: unknown): string {
  const message = failure instanceof Error ? messageOf(failure) : 'Transcoding failed';
  if (failure instanceof AssimpError && failure.code === 'LIMIT_EXCEEDED') {
    return `${message} The model is too large to export here. Try a coarser tessellation.`;
  }
  // Matches the words of the error that `writeObject` throws in `writing/3mf.ts`. Change both
  // together, or the advice is lost.
  if (message.includes('is not manifold and oriented')) {
    return `${message} The model has open or inconsistently oriented surfaces. Turn off Require manifold to export it anyway.`;
  }
  return message;
}

import { writeBambuContainer } from '@zorlen/bambu-studio-plugin/container';
import {
  createKernelError,
  createKernelSuccess,
  slicerOptionsSchema,
  type SlicerOptions,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue, KernelIssueCode } from '@zorlen/types';
import { mergedColors } from './mesh/merged-colors.ts';
import { readTriangleMesh, type TriangleModel } from './mesh/triangle-model.ts';
import {
  resolveReferenceSettings,
  SlicerSettingError,
  type ReferenceSettings,
} from './reference/settings.ts';
import {
  sliceReference,
  UnprintableModelError,
  type SlicedProgram,
} from './reference/slice-reference.ts';

/** What is wrong with the model or the settings is a result, not a throw. */
export async function transcodeToProgram(
  { to, files, options }: TranscodeRequest,
  { signal }: { readonly signal: AbortSignal },
): Promise<TranscodeResult> {
  const [file] = files;
  if (!file) return refuse('RUNTIME', 'There is no model to slice.');
  try {
    return await sliceBuiltIn(file.bytes, to, {
      options: slicerOptionsSchema.parse(options ?? {}),
      signal,
    });
  } catch (error) {
    if (error instanceof SlicerSettingError) return refuse(error.code, error.message);
    if (error instanceof UnprintableModelError) return refuse('GEOMETRY_INVALID', error.message);
    throw error;
  }
}

async function sliceBuiltIn(
  glb: Uint8Array,
  to: string,
  { options, signal }: { readonly options: SlicerOptions; readonly signal: AbortSignal },
): Promise<TranscodeResult> {
  const settings = resolveReferenceSettings(options);
  const model = await readTriangleMesh(glb);
  const program = await sliceReference(model, settings, signal);
  const bytes = to === 'gcode' ? program.gcode : packProgram(program, settings, model);
  return createKernelSuccess(
    [createExportFile(to, `model.${to}`, bytes)],
    warningsOf(model, program),
  );
}

const POLYMER_GRAMS_PER_MM3 = 0.00124; // of PLA; others differ by a tenth

function packProgram(
  { gcode, filamentLength, min, max }: SlicedProgram,
  { material, plate, filamentDiameter }: ReferenceSettings,
  { color }: TriangleModel,
): Uint8Array {
  const volume = (filamentLength * Math.PI * filamentDiameter ** 2) / 4;
  return writeBambuContainer({
    gcode,
    filaments: [
      {
        id: 1,
        type: material,
        ...(color !== undefined && { color }),
        usedMetres: filamentLength / 1000,
        usedGrams: volume * POLYMER_GRAMS_PER_MM3,
      },
    ],
    plate: {
      ...(plate !== undefined && { bed_type: plate }),
      bbox_objects: [{ name: 'model', bbox: [min[0], min[1], max[0], max[1]] }],
    },
  });
}

function warningsOf(model: TriangleModel, { isOpen }: SlicedProgram): KernelIssue[] {
  const warnings: KernelIssue[] = [];
  if (new Set(model.parts.map(({ color }) => color)).size > 1) {
    warnings.push(mergedColors(model, 'The built-in slicer prints with one filament', 'reference'));
  }
  if (isOpen) {
    warnings.push({
      severity: 'warning',
      code: 'GEOMETRY_INVALID',
      type: 'kernel',
      message:
        'The surface of the model has holes. They were closed with straight lines: look through the layers before you print.',
    });
  }
  return warnings;
}

function refuse(code: KernelIssueCode, message: string): TranscodeResult {
  return createKernelError([{ message, code, type: 'runtime', severity: 'error' }]);
}

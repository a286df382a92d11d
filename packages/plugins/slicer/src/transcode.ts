/*
 * Turns the first model file of a request into a printer program, through a Bambu Studio slicer
 * handed in by the caller or through the built-in one, as the engine option says. Both ways read
 * the bytes into a triangle mesh, slice it, and return one export file named after the target,
 * with warnings beside it. The rule that decides whether colours have to be merged shapes the
 * parts sent to Bambu Studio, and also the advice the built-in slicer gives about it. Errors known
 * to come from the settings, the model or Bambu Studio become refusals.
 */
import { FlatModelError } from '@zorlen/assimp-plugin/solid-parts';
import { readPlateProgram, writeBambuContainer } from '@zorlen/bambu-studio-plugin/container';
import type { BambuStudioSlicer } from '@zorlen/bambu-studio-plugin/remote';
import { codeOf, messageOf } from '@zorlen/core';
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
import { writeBinaryStl } from './mesh/binary-stl.ts';
import { isClosedMesh } from './mesh/closed-mesh.ts';
import { mergedColors } from './mesh/merged-colors.ts';
import { readTriangleMesh, type TriangleModel } from './mesh/triangle-model.ts';
import {
  leastLineWidth,
  resolveReferenceSettings,
  SlicerSettingError,
  type ReferenceSettings,
} from './reference/settings.ts';
import {
  inCode,
  sliceReference,
  UnprintableModelError,
  type SlicedProgram,
} from './reference/slice-reference.ts';

/** What is wrong with the model or the settings is a result, not a throw. */
export async function transcodeToProgram(
  { to, files, options }: TranscodeRequest,
  { signal }: { readonly signal: AbortSignal },
  { sliceWithBambuStudio }: { readonly sliceWithBambuStudio?: BambuStudioSlicer | undefined } = {},
): Promise<TranscodeResult> {
  const [file] = files;
  if (!file) return refuse('RUNTIME', 'There is no model to slice.');
  const chosen = slicerOptionsSchema.parse(options ?? {});
  const request = { to, options: chosen, signal };
  try {
    // The awaits are needed: a promise returned as it is would reject after this try had been
    // left, and the catch below would never see the error.
    return chosen.engine === 'bambu-studio'
      ? await sliceThroughBambuStudio(file.bytes, request, sliceWithBambuStudio)
      : await sliceBuiltIn(file.bytes, request);
  } catch (error) {
    // Told by the prefix of its code and not by its class, since only the type of that slicer is
    // imported here.
    if (codeOf(error)?.startsWith('BAMBU_STUDIO_')) {
      return refuse('TRANSCODER_EXECUTION_FAILED', messageOf(error));
    }
    if (error instanceof SlicerSettingError) return refuse(error.code, error.message);
    if (error instanceof UnprintableModelError || error instanceof FlatModelError) {
      return refuse('GEOMETRY_INVALID', error.message);
    }
    // Whatever isn't recognized above goes on to the caller, so that a programming error isn't
    // reported as a faulty model.
    throw error;
  }
}

/**
 * What both engines need besides the bytes; the options have already been through the schema.
 */
interface SliceRequest {
  readonly to: string;
  readonly options: SlicerOptions;
  readonly signal: AbortSignal;
}

async function sliceThroughBambuStudio(
  glb: Uint8Array,
  { to, options, signal }: SliceRequest,
  slice: BambuStudioSlicer | undefined,
): Promise<TranscodeResult> {
  // Asked before the model is read, so that a missing slicer costs no parsing.
  if (!slice) {
    const message =
      'Slicing with Bambu Studio needs the Qiv desktop app with Bambu Studio installed.';
    return refuse('TRANSCODER_CAPABILITY_MISSING', message);
  }
  const model = await readTriangleMesh(glb);
  // singleFilament only decides here how parts are merged; the slicer gets the settings that
  // remain.
  const { singleFilament = false, ...bambuStudio } = options.bambuStudio ?? {};
  const reason = mergeReason(model, singleFilament);
  // With a reason to merge, the whole model goes as one part under its own colour, if it has one.
  // Otherwise a red and a blue part make two STLs, each with its colour beside the bytes.
  const parts = (reason === undefined ? model.parts : [model]).map((part) => ({
    stl: writeBinaryStl(part),
    ...(part.color !== undefined && { color: part.color }),
  }));
  const { plate, preset } = options;
  const archive = await slice({ bambuStudio, plate, preset }, parts, signal);
  // The slicer answers with a container. Plain gcode is taken out of it; for other targets the
  // archive is passed on whole.
  const bytes = to === 'gcode' ? readPlateProgram(archive) : archive;
  const warnings: KernelIssue[] = [];
  if (reason !== undefined) {
    const wayOut =
      reason === joinedByOpenscad
        ? ' From a replicad or JSCAD model, each part prints in its own.'
        : '';
    warnings.push(mergedColors(model, reason, 'bambu-studio', wayOut));
  }
  return createKernelSuccess([createExportFile(to, `model.${to}`, bytes)], warnings);
}

/**
 * A constant because sliceThroughBambuStudio compares the reason with it to choose the advice; a
 * reworded copy would silently lose that advice.
 */
const joinedByOpenscad = 'OpenSCAD joins parts that touch';

/** Why the model's colours aren't printed as parts of their own. */
function mergeReason(
  { parts, isFromOpenscad }: TriangleModel,
  singleFilament: boolean,
): string | undefined {
  // A missing colour counts as one of its own: a red part and an uncoloured one make two, so the
  // checks go on. Two red parts make one, and there is nothing to explain.
  if (new Set(parts.map(({ color }) => color)).size < 2) return undefined;
  // Comes before the look at the meshes, so that closed parts are merged too when one filament was
  // chosen.
  if (singleFilament) return 'One filament was chosen';
  // Parts stay apart only if each is closed by itself; a single open one merges the whole model.
  if (parts.every(isClosedMesh)) return undefined;
  // To take them apart again would cost spools and hours: many colour a model for its looks alone.
  return isFromOpenscad ? joinedByOpenscad : 'Some colours are only on surfaces of a solid';
}

async function sliceBuiltIn(
  glb: Uint8Array,
  { to, options, signal }: SliceRequest,
): Promise<TranscodeResult> {
  // Comes before the mesh is read, so that settings which can't be resolved are refused without
  // that work.
  const settings = resolveReferenceSettings(options);
  const model = await readTriangleMesh(glb);
  const isForBambu = to === 'gcode.3mf';
  const program = await sliceReference(model, settings, { signal, isForBambu });
  const bytes = to === 'gcode' ? program.gcode : packProgram(program, settings, model);
  return createKernelSuccess(
    [createExportFile(to, `model.${to}`, bytes)],
    warningsOf(model, program, { settings, isForBambu }),
  );
}

/**
 * Colour and plate are left out when unknown, not written as undefined. Of min and max only x and
 * y are used, since the box is the model's footprint on the plate.
 */
function packProgram(
  { gcode, filamentLength, min, max }: SlicedProgram,
  { material, density, plate, filamentDiameter }: ReferenceSettings,
  { color }: TriangleModel,
): Uint8Array {
  // The volume of a cylinder, in mm³. For 1000 mm of filament 1.75 mm thick it is about 2405;
  // divided by 1000 that is 2.405 cm³, which at a density of 1.24 weighs about 2.98 g.
  const volume = (filamentLength * Math.PI * filamentDiameter ** 2) / 4;
  return writeBambuContainer({
    gcode,
    filaments: [
      {
        id: 1,
        type: material,
        ...(color !== undefined && { color }),
        usedMetres: filamentLength / 1000,
        usedGrams: (volume / 1000) * density,
      },
    ],
    plate: {
      ...(plate !== undefined && { bed_type: plate }),
      bbox_objects: [{ name: 'model', bbox: [min[0], min[1], max[0], max[1]] }],
    },
  });
}

function warningsOf(
  model: TriangleModel,
  { isOpen, leftOutAt, inAirAt, leansOutFrom, narrowFoot, sizeWarning }: SlicedProgram,
  { settings, isForBambu }: { readonly settings: ReferenceSettings; readonly isForBambu: boolean },
): KernelIssue[] {
  const warnings: KernelIssue[] = [];
  if (new Set(model.parts.map(({ color }) => color)).size > 1) {
    const reason = 'The built-in slicer prints with one filament';
    // Bambu Studio is recommended only where it would help: for a container, with a known printer
    // model, and with parts that mergeReason would keep apart. It gets false because no choice of
    // a single filament applies to this engine.
    const wayOut =
      isForBambu && settings.printerModel !== undefined && mergeReason(model, false) === undefined
        ? ' With Bambu Studio installed, each part prints in its own.'
        : '';
    warnings.push(mergedColors(model, reason, 'reference', wayOut));
  }
  const warn = (message: string, code: KernelIssueCode = 'GEOMETRY_INVALID') =>
    warnings.push({ severity: 'warning', code, type: 'kernel', message });
  if (settings.plateWarning) warn(settings.plateWarning, 'TRANSCODER_OPTIONS_INVALID');
  if (isOpen) {
    warn(
      'The surface of the model has holes. They were closed with straight lines: look through the layers before you print.',
    );
  }
  if (sizeWarning) warn(sizeWarning);
  // Number drops the zeros that toFixed leaves behind: 3.1999 is told as 3.2 mm, not 3.20 mm.
  const height = (z: number) => `${Number(z.toFixed(2))} mm`; // as the program's layers have it
  if (leftOutAt !== undefined) {
    const least = Number(leastLineWidth(settings).toFixed(3));
    warn(`Walls thinner than ${least} mm are left out, first at a height of ${height(leftOutAt)}.`);
  }
  // A finding that doesn't apply leaves false in the list, which the filter removes. Comparing
  // with undefined lets a height of 0 count as a finding.
  const unsupported = [
    inAirAt !== undefined && `At a height of ${height(inAirAt)} something begins in the air`,
    leansOutFrom !== undefined &&
      `From a height of ${height(leansOutFrom)} on a wall leans out too far`,
  ].filter((words) => words !== false);
  for (const [index, words] of unsupported.entries()) {
    // With both findings there are two warnings, and the advice they share stands only on the
    // last.
    const isLast = index === unsupported.length - 1;
    const wayOut = `Turn the model so that less of it hangs, lay separate parts side by side, or cut it in two, ${inCode('rotate([180, 0, 0])')}`;
    warn(`${words}, and the built-in slicer makes no supports.${isLast ? ` ${wayOut}` : ''}`);
  }
  if (narrowFoot !== undefined) {
    const width = Number(narrowFoot.toFixed(1));
    warn(
      `The model stands on a foot that is only ${width} mm wide, and the built-in slicer makes no brim: it may break loose. Lay it down, or give it a wider foot.`,
    );
  }
  return warnings;
}

function refuse(code: KernelIssueCode, message: string): TranscodeResult {
  return createKernelError([{ message, code, type: 'runtime', severity: 'error' }]);
}

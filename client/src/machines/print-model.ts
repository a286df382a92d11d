/*
 * Turns an open model into a plan for a print job, with a program that is saved in the project and
 * named after the values it was made with. planPrint hands a planner the functions it needs, and
 * these are called back while the plan is made. The callback that exports the model notes the
 * active group in a variable outside it, which the name is built from afterwards. The host
 * connection and the abort signal share one scope.
 */
import { codeOf, isEqual, messageOf, randomUuid, type JsonObject } from '@zorlen/core';
import type { JobPlan } from '@zorlen/chat/machine-settings';
import { modelExtensionsOf } from '@zorlen/desktop-runtime/kernel-ids';
import type {
  MachineAcceptedContainer,
  MachineDirectoryEntry,
  MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import { splitFileName } from '../file-name.ts';
import { reasonIn } from '../model/issue-list.ts';
import { nameWithValues } from '../model/name-for-file.ts';
import type { OpenModel } from '../model/open-model.ts';
import { tellChanges, type PictureChanges } from '../model/picture-changes.ts';
import { connectAgentHost } from '../project/agent-channel.ts';
import { keepProjectId } from '../project/project-id.ts';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { loadSettings, withOwner } from './print-settings.ts';
import { withSavedValues } from './sliced-job.ts';

export interface PrintOrder {
  readonly model: OpenModel;
  readonly machine: MachineDirectoryEntry;
  readonly provider: MachineProviderDescriptor;
  /** What the print won't have as the person sees it. */
  readonly changes: PictureChanges;
  /** Whether the person has agreed to print all colours with one filament. */
  readonly singleFilament?: boolean;
}

/** Whether the model could be printed if it had a single colour. */
export async function failsByItsColors(error: unknown): Promise<boolean> {
  const { fewerColorsAdvice } = await import('@zorlen/bambu-studio-plugin/choices');
  // Such an error has either the code or just the advice within its message, so both are checked.
  return codeOf(error) === 'TOO_FEW_SPOOLS' || messageOf(error).includes(fewerColorsAdvice);
}

/** Slices a model for a printer as it is now, with what is saved for its type. The program stays in the project. */
export async function planPrint(
  project: Project,
  { model, machine, provider, changes, singleFilament = false }: PrintOrder,
): Promise<JobPlan> {
  const [{ createJobPlanner, writeArtifactSet }, { bambuPlates, presetLayerHeights }] =
    await Promise.all([loadSettings(), import('@zorlen/bambu-studio-plugin/choices')]);
  let group = 'default'; // the values that the model is sliced with
  const projectId = await keepProjectId(project);
  const files = await project.files;
  const scope = new Scope();
  const host = connectAgentHost(project, scope);
  try {
    const plan = await withOwner(project, (settings) =>
      createJobPlanner({
        projectId,
        modelExtensions: modelExtensionsOf(qivPage.bootstrap.runtimeKernelIds),
        settings,
        summarize,
        presets: Object.keys(presetLayerHeights),
        bambuStudio: {
          plates: bambuPlates.map(({ id }) => id),
          // The client is awaited inside the callbacks, so planning doesn't wait for the host
          // until it is asked something.
          isInstalled: async () => (await host.client).call('hasBambuStudio', {}),
          describe: async ({ hints, profiles }) =>
            (await host.client).call('describePrintPresets', { hints, profiles }),
        },
        readArtifact: ({ path }) => files.readFile(path),
        async exportModel({ toolCallId, targetFile, to, options }) {
          // Noted at the start of the export, since the person can switch groups while slicing
          // goes on. Read at the end, the name could tell of the wrong one.
          group = model.parameters.activeGroup.value;
          // Kept from before the export, to compare with the values after it.
          const { values } = model.parameters;
          const result = await model.export({ target: to, options });
          if (!result.success) {
            const reasons = [reasonIn(result.issues), tellChanges('The print', changes)];
            // A missing reason joins as empty text, and trim removes the space that it leaves at
            // either end.
            throw new Error(reasons.join(' ').trim());
          }
          const [program] = result.files;
          // The export is saved under the model's own stem: "bracket.js" exported as "3mf" becomes
          // "bracket.3mf".
          const [stem] = splitFileName(targetFile);
          const set = { toolCallId, targetFile, format: to };
          const saved = await writeArtifactSet(
            { ...set, files: [{ ...program!, name: `${stem}.${to}` }] },
            { writeBinaryFile: (path, bytes) => files.writeFile(path, bytes) },
          );
          if (!saved) throw new Error('The program couldn’t be saved in the project.');
          const { sourceRevision } = result;
          // If the values have changed during the export, the saved ones may not be those the
          // program was made with. The sources then go without them.
          const isOfSaved = isEqual(values, model.parameters.values);
          const sources =
            sourceRevision && isOfSaved
              ? await withSavedValues(sourceRevision, project)
              : sourceRevision;
          // What the picture shows differently comes first, then the issues of an export that
          // succeeded. Empty messages are dropped.
          const warnings = [
            tellChanges('The print', changes),
            ...result.issues.map(({ message }) => message),
          ].flatMap((message) => (message ? { message } : []));
          return {
            content: {
              files: [...saved],
              warnings,
              ...(sources && { sourceRevision: sources }),
            } as unknown as JsonObject,
            isError: false,
          };
        },
      }).plan({
        toolCallId: randomUuid(),
        machine,
        provider,
        input: { targetFile: model.path },
        singleFilament,
        signal: scope.signal,
      }),
    );
    // The ending is cut off and put back, so the group comes before it: "token.gcode.3mf" with
    // "Left half" becomes "token-left-half.gcode.3mf".
    const { name } = plan.program;
    const [, ending] = splitFileName(name);
    return { ...plan, program: { ...plan.program, name: nameWithValues(name, group) + ending } };
  } finally {
    // Runs after a failure too, so that nothing tied to this scope outlives the planning.
    scope.close();
  }
}

/** Tells the colours above all: each of them needs a spool. */
async function summarize({
  bytes,
  container,
}: {
  readonly bytes: Uint8Array;
  readonly container: MachineAcceptedContainer;
}) {
  const [{ readPlateProgram }, { summarizePrint }] = await Promise.all([
    import('@zorlen/bambu-studio-plugin/container'),
    import('@zorlen/slicer-plugin/toolpath'),
  ]);
  // A plate's program has to be read out of its container first. Otherwise the bytes are the
  // program itself.
  return summarizePrint(container.payloadSelection === 'plate' ? readPlateProgram(bytes) : bytes);
}

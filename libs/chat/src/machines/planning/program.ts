/*
 * Turns a finished program file into a job plan for one machine. The stated plate is checked
 * first, then the file is read once, and the same bytes serve for the artifact's digest, for the
 * choice of container and for the summary. The container that is chosen for the artifact is also
 * what the summary is made with. A plate or a kind of file that the machine doesn't take ends the
 * planning with an error, while a program that can't be summarized is still planned, with a
 * warning.
 */
import { contentDigestOf, fileNameOf, messageOf, type JsonObject } from '@zorlen/core';
import {
  fffProcessOf,
  type MachineAcceptedContainer,
  type MachineArtifactReference,
  type MachineDirectoryEntry,
  type MachineProgramSummary,
} from '@zorlen/runtime/machines';
import { containerText } from '../texts.ts';
import type { JobPlan, PlanningDependencies, PlanTarget, PlanWarning } from './plan.ts';
import { asksFor, reportedPlateOf } from './setup.ts';

/** Plans a program that is finished already. */
export async function planProgram(
  dependencies: PlanningDependencies,
  target: PlanTarget,
  {
    path,
    plate,
    signal,
  }: { readonly path: string; readonly plate?: string | undefined; readonly signal: AbortSignal },
): Promise<JobPlan> {
  // Comes before the read, so that a wrong plate fails without touching the file.
  const configuration = statedPlateConfiguration(target, plate);
  const bytes = await dependencies.readArtifact({ path, signal });
  const { artifact, container } = artifactReference(target.machine, {
    path,
    bytes,
    projectId: dependencies.projectId,
  });
  const name = fileNameOf(path);
  const { program, warnings } = await summarize(dependencies, { name, bytes, container });
  // A plate that the printer reports itself outranks the stated one. Unlike the configuration,
  // this doesn't depend on the job's form: a printer that neither sees its plate nor asks for it
  // gets a stated plate and an empty configuration.
  const isStated = plate !== undefined && reportedPlateOf(target.machine) === undefined;
  return {
    artifact,
    configuration,
    program,
    ...(isStated && { statedPlate: plate }),
    ...(warnings.length > 0 && { warnings }),
  };
}

/** What the person says of the plate, for a printer that can't see it. */
export function statedPlateConfiguration(
  { machine }: Pick<PlanTarget, 'machine'>,
  plate: string | undefined,
): JsonObject {
  if (plate === undefined) return {};
  const { name, descriptor } = machine;
  const process = fffProcessOf(descriptor.capabilities);
  if (!process) {
    throw new Error(`plate applies to a 3D printer; ${name} is not one, so pass no plate.`);
  }
  const { plates } = process.bed;
  if (!plates.some(({ id }) => id === plate)) {
    const ids = plates.map(({ id }) => id).join(', ');
    throw new Error(`plate "${plate}" is not one of ${name}'s plates: ${ids}.`);
  }
  // Only now, after the checks above, may the answer be empty: an unknown plate is an error even
  // where the printer sees its own.
  const isAsked = asksFor(machine, 'operatorConfirmedBedType');
  if (reportedPlateOf(machine) !== undefined || !isAsked) return {};
  return { operatorConfirmedBedType: plate };
}

/** Names a program by its content, so that no other one can take its place. */
export function artifactReference(
  { name, descriptor }: MachineDirectoryEntry,
  {
    path,
    bytes,
    projectId,
  }: { readonly path: string; readonly bytes: Uint8Array; readonly projectId: string },
): { readonly artifact: MachineArtifactReference; readonly container: MachineAcceptedContainer } {
  const { jobs } = descriptor.capabilities;
  if (jobs.type !== 'supported') throw new Error(`${name} takes no jobs.`);
  const container = containerOf(jobs.accepts, path, bytes);
  if (!container) {
    const containers = jobs.accepts.map(containerText).join(', ');
    throw new Error(`${name} accepts ${containers}; ${path} is not one of them.`);
  }
  const { mediaType, contract, payloadSelection, requiredMembers } = container;
  // Just the first required member can be selected. An empty list matters only for plate payloads,
  // and the check below is what makes `member!` hold further down.
  const [member] = requiredMembers;
  if (payloadSelection === 'plate' && member === undefined) {
    throw new Error(`${name} names no plate to run in ${mediaType}.`);
  }
  const artifact = {
    projectId,
    path,
    digest: contentDigestOf(bytes),
    length: bytes.length,
    mediaType,
    contract,
    selectedMember: payloadSelection === 'plate' ? member! : path,
  };
  return { artifact, container };
}

/** The ending tells the kind, and the first bytes whether it can be true: programs with plates are archives. */
function containerOf(
  accepts: readonly MachineAcceptedContainer[],
  path: string,
  bytes: Uint8Array,
): MachineAcceptedContainer | undefined {
  // An empty file has no first byte, so it counts as no archive instead of failing.
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b; // "PK"
  // The length of the longest matching ending, or 0 for none. With ".3mf" and ".gcode.3mf", the
  // path "Part.GCODE.3MF" gives 10, not 4. Only the path is lowered, so extensions have to be in
  // lower case.
  const endingOf = ({ extensions = [] }: MachineAcceptedContainer) =>
    Math.max(
      0,
      ...extensions.filter((one) => path.toLowerCase().endsWith(one)).map((one) => one.length),
    );
  // The more specific ending wins, and equal ones keep the machine's order, as the sort is stable.
  return accepts
    .filter((one) => (one.payloadSelection === 'plate') === isArchive && endingOf(one) > 0)
    .toSorted((first, second) => endingOf(second) - endingOf(first))[0];
}

export async function summarize(
  dependencies: Pick<PlanningDependencies, 'summarize'>,
  program: {
    readonly name: string;
    readonly bytes: Uint8Array;
    readonly container: MachineAcceptedContainer;
  },
): Promise<{ readonly program: MachineProgramSummary; readonly warnings: PlanWarning[] }> {
  const { name } = program;
  const unknown = { name, facts: { process: 'other' } };
  try {
    const summary = await dependencies.summarize?.(program);
    // Without a summarizer, or with one that returns nothing, the facts stay unknown and no
    // warning is given. A name in the summary replaces the file's name.
    return { program: summary ? { name, ...summary } : unknown, warnings: [] };
  } catch (error) {
    const { id } = program.container.contract;
    const warning = {
      code: 'RUNTIME_CONTENT_UNSUPPORTED',
      severity: 'warning',
      message: `Qiv could not read ${name} as ${id} (${messageOf(error)}), so its layers and time are unknown; the machine checks it again before anything starts.`,
    };
    return { program: unknown, warnings: [warning] };
  }
}

import { signal } from '@preact/signals';
import { randomUuid, type JsonObject } from '@zorlen/core';
import type { JobPlan } from '@zorlen/chat/machine-settings';
import type {
  MachineDirectoryEntry,
  MachineJob,
  MachineOperations,
  MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import type { OpenModel } from '../model/open-model.ts';
import type { Project } from '../project/project.ts';
import { filamentsOf, placeForSlot, slotsOf } from './filaments.ts';
import { addProgramToTry, findPrograms, referTo, type Program } from './programs.ts';
import type { MachineParameters } from './state.ts';

type Attempt = (machineId: string, task: () => Promise<unknown>) => Promise<unknown>;

type JobRequest = Pick<JobPlan, 'artifact'> &
  Partial<Pick<JobPlan, 'program'>> & { readonly configuration: MachineParameters };

export interface ProgramChoices {
  readonly configuration: MachineParameters;
  /** The slot that filament comes from, unless somebody says otherwise. */
  readonly savedSlot?: number | undefined;
}

/** The programs that machines were asked to run, and what the person decides of them. */
export class MachineJobsState {
  /** The newest job comes first. */
  readonly jobs = signal<readonly MachineJob[]>([]);
  /** Machines that are just looking at a program. */
  readonly preparing = signal<ReadonlySet<string>>(new Set());
  readonly #machines: MachineOperations;
  readonly #project: () => Project;
  readonly #attempt: Attempt;
  readonly #known = new Map<string, MachineJob>();
  #isToTell = false;

  constructor(machines: MachineOperations, project: () => Project, attempt: Attempt) {
    this.#machines = machines;
    this.#project = project;
    this.#attempt = attempt;
  }

  /** Settles when the services end. */
  async follow(signal: AbortSignal): Promise<void> {
    for await (const job of this.#machines.watchJobs({ signal })) {
      this.#known.set(job.jobId, job);
      this.#tellSoon();
    }
  }

  /** Hundreds of old jobs arrive at once. */
  #tellSoon(): void {
    if (this.#isToTell) return;
    this.#isToTell = true;
    setTimeout(() => {
      this.#isToTell = false;
      this.jobs.value = [...this.#known.values()].toSorted((first, second) =>
        first.createdAt < second.createdAt ? 1 : -1,
      );
    });
  }

  async findPrograms(entry: MachineDirectoryEntry): Promise<readonly Program[]> {
    return findPrograms(this.#project(), entry);
  }

  async addProgramToTry(entry: MachineDirectoryEntry): Promise<void> {
    await addProgramToTry(this.#project(), entry);
  }

  /**
   * Has the machine look at a program. It runs only once the person has accepted it. Its filament comes from the saved slot,
   * if that suits.
   */
  async prepare(
    entry: MachineDirectoryEntry,
    program: Program,
    { configuration, savedSlot }: ProgramChoices,
  ): Promise<void> {
    const job = await this.#request(entry, async () => {
      return { artifact: await referTo(this.#project(), program), configuration };
    });
    if (job?.state !== 'awaiting-approval' || savedSlot === undefined) return;
    const filaments = filamentsOf(job.program);
    const place = placeForSlot(filaments, slotsOf(entry), savedSlot);
    if (place !== undefined) await this.takeFrom(job, place, savedSlot);
  }

  /** Takes one of the job's filaments from another slot, and has the machine look whether that is right. */
  async takeFrom(job: MachineJob, place: number, slot: number): Promise<void> {
    const { jobId, machineId, program } = job;
    const amsMapping = filamentsOf(program).map((one, at) => (at === place ? slot : one.slot));
    const configuration = { ...(job.configuration as JsonObject), amsMapping };
    await this.#attempt(machineId, async () => {
      await this.#machines.resolveJob({ jobId, resolution: { decision: 'change', configuration } });
    });
  }

  /**
   * Slices a model for a printer, and has the printer look at the program. Returns the warnings of the slicer, or throws
   * the reason why there is no program.
   */
  async print(
    machine: MachineDirectoryEntry,
    provider: MachineProviderDescriptor,
    model: OpenModel,
  ): Promise<readonly string[]> {
    const { planPrint } = await import('./print-model.ts');
    const plan = await planPrint(this.#project(), model, { machine, provider });
    await this.#request(machine, async () => plan);
    return (plan.warnings ?? []).map(({ message }) => message);
  }

  async #request(
    { machineId }: MachineDirectoryEntry,
    makePlan: () => Promise<JobRequest>,
  ): Promise<MachineJob | undefined> {
    let job: MachineJob | undefined;
    this.#mark(machineId, true);
    await this.#attempt(machineId, async () => {
      const { artifact, configuration, program } = await makePlan();
      job = await this.#machines.requestJob({
        jobId: randomUuid(),
        machineId,
        artifact,
        configuration,
        ...(program && { program }),
      });
      return job.failure?.message;
    });
    this.#mark(machineId, false);
    return job;
  }

  async accept(
    { jobId, machineId, prepared }: MachineJob,
    confirmed: { readonly attestations: readonly string[]; readonly attended: boolean },
  ): Promise<void> {
    if (!prepared) return;
    const { preparedDigest } = prepared;
    await this.#attempt(machineId, async () => {
      await this.#machines.resolveJob({
        jobId,
        resolution: { decision: 'accept', preparedDigest, ...confirmed },
      });
    });
  }

  async withdraw({ jobId, machineId }: MachineJob): Promise<void> {
    await this.#attempt(machineId, async () => {
      await this.#machines.withdrawJob({ jobId });
    });
  }

  #mark(machineId: string, isPreparing: boolean): void {
    const preparing = new Set(this.preparing.value);
    if (isPreparing) preparing.add(machineId);
    else preparing.delete(machineId);
    this.preparing.value = preparing;
  }
}

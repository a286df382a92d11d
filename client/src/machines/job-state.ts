import { signal } from '@preact/signals';
import { randomUuid } from '@zorlen/core';
import type {
  MachineDirectoryEntry,
  MachineJob,
  MachineOperations,
} from '@zorlen/runtime/machines';
import type { Project } from '../project/project.ts';
import { addProgramToTry, findPrograms, referTo, type Program } from './programs.ts';
import type { MachineParameters } from './state.ts';

type Attempt = (machineId: string, task: () => Promise<unknown>) => Promise<unknown>;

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

  /** Has the machine look at a program. It runs only once the person has accepted it. */
  async prepare(
    { machineId }: MachineDirectoryEntry,
    program: Program,
    configuration: MachineParameters,
  ): Promise<void> {
    this.#mark(machineId, true);
    await this.#attempt(machineId, async () => {
      const artifact = await referTo(this.#project(), program);
      const jobId = randomUuid();
      const job = await this.#machines.requestJob({ jobId, machineId, artifact, configuration });
      return job.failure?.message;
    });
    this.#mark(machineId, false);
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

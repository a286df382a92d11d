import { signal } from '@preact/signals';
import { randomUuid, type JsonObject, type Unsubscribe } from '@zorlen/core';
import type { JobPlan } from '@zorlen/chat/machine-settings';
import type {
  MachineDirectoryEntry,
  MachineJob,
  MachineOperations,
} from '@zorlen/runtime/machines';
import type { OpenModel } from '../model/open-model.ts';
import { hasSources } from '../project/has-sources.ts';
import type { Project } from '../project/project.ts';
import { filamentsOf, placeForSlot, slotsOf, withOnlySlot } from './filaments.ts';
import type { PlannedPrint, PrintOrder } from './print-model.ts';
import { addProgramToTry, findPrograms, referTo, type Program } from './programs.ts';
import type { MachineParameters } from './state.ts';

type Attempt = (machineId: string, task: () => Promise<unknown>) => Promise<unknown>;

type JobRequest = Pick<JobPlan, 'artifact'> &
  Partial<Pick<JobPlan, 'program'>> & { readonly configuration: MachineParameters };

export interface Printed {
  /** Undefined when the printer took none, which its card tells. */
  readonly job: MachineJob | undefined;
  /** What the slicer says of the model. */
  readonly warnings: readonly string[];
}

export interface ProgramChoices {
  readonly configuration: MachineParameters;
  /** The slot that filament comes from, unless somebody says otherwise. */
  readonly savedSlot?: number | undefined;
}

interface PrintedModel extends PrintOrder, Pick<PlannedPrint, 'sources'> {
  /** The project's folder. */
  readonly root: string;
}

/** The programs that machines were asked to run, and what the person decides of them. */
export class MachineJobsState {
  /** The newest job comes first. */
  readonly jobs = signal<readonly MachineJob[]>([]);
  /** Machines that are just looking at a program. */
  readonly preparing = signal<ReadonlySet<string>>(new Set());
  /** The id of the job that the person has just asked for, to be brought into sight. */
  readonly wanted = signal<string | undefined>(undefined);
  readonly #machines: MachineOperations;
  readonly #project: () => Project;
  readonly #attempt: Attempt;
  readonly #known = new Map<string, MachineJob>();
  /** What this page has sliced, by the ids of the jobs. */
  readonly #printed = new Map<string, PrintedModel>();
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
    if (place !== undefined) await this.takeFrom(entry, job, { place, slot: savedSlot });
  }

  /**
   * Takes one of the job's filaments from another slot, and has the machine look whether that is right. For another material
   * the model is sliced again, while it is open.
   */
  async takeFrom(
    entry: MachineDirectoryEntry,
    job: MachineJob,
    { place, slot }: { readonly place: number; readonly slot: number },
  ): Promise<void> {
    const filaments = filamentsOf(job.program);
    const order = this.#printed.get(job.jobId);
    const material = slotsOf(entry).find(({ number }) => number === slot)?.material;
    const isOther = material !== undefined && material !== filaments[place]?.type;
    if (order && isOther && filaments.length === 1) {
      const again = await this.print({ ...order, machine: withOnlySlot(entry, slot) }).catch(
        () => undefined, // the machine tells below what is wrong with the slot
      );
      if (again?.job?.state === 'awaiting-approval') return this.withdraw(job);
    }
    const amsMapping = filaments.map((one, at) => (at === place ? slot : one.slot));
    await this.checkAgain(job, { ...(job.configuration as JsonObject), amsMapping });
  }

  /** Has the machine look at a job that waits, perhaps with other values. */
  async checkAgain(
    { jobId, machineId, configuration: former }: MachineJob,
    configuration = former,
  ): Promise<void> {
    await this.#attempt(machineId, async () => {
      await this.#machines.resolveJob({ jobId, resolution: { decision: 'change', configuration } });
    });
  }

  /** Slices a model for a printer, and has the printer look at the program. Throws the reason why there is none. */
  async print(order: PrintOrder): Promise<Printed> {
    const { planPrint } = await import('./print-model.ts');
    const project = this.#project();
    const { plan, sources } = await planPrint(project, order);
    const jobId = randomUuid();
    this.#printed.set(jobId, { ...order, sources, root: project.root }); // its card may appear before the answer
    const job = await this.#request(order.machine, async () => plan, jobId);
    const warnings = (plan.warnings ?? []).map(({ message }) => message);
    return { job, warnings };
  }

  /** The model that this page has sliced for a job. */
  modelOf({ jobId }: MachineJob): OpenModel | undefined {
    return this.#printed.get(jobId)?.model;
  }

  /**
   * Tells whether the model has changed since this page sliced it, now and whenever one of its files changes. It needn't be
   * open any more.
   */
  followModel(
    { jobId }: MachineJob,
    project: Project,
    tell: (isOutdated: boolean) => void,
  ): Unsubscribe {
    const { sources, root } = this.#printed.get(jobId) ?? {};
    if (!sources || root !== project.root) return () => undefined;
    // Each installation changes these. What a model uses of a package is among its sources, too.
    const { 'package.json': _, 'package-lock.json': __, ...files } = sources.files;
    return project.follow(Object.keys(files), async () => {
      try {
        tell(!(await hasSources(project, { ...sources, files })));
      } catch {
        // The files are served anew in a moment, and looked at again.
      }
    });
  }

  /** Slices the model as it is now. The new job takes the place of the old one, with its spools. */
  async sliceAgain(job: MachineJob): Promise<void> {
    const { job: next } = await this.print(this.#printed.get(job.jobId)!);
    if (next?.state !== 'awaiting-approval') return;
    const spools = (job.configuration as JsonObject)['amsMapping'];
    const isAlike = filamentsOf(next.program).length === filamentsOf(job.program).length;
    if (spools !== undefined && isAlike) {
      await this.checkAgain(next, { ...(next.configuration as JsonObject), amsMapping: spools });
    }
    await this.withdraw(job);
  }

  async #request(
    { machineId }: MachineDirectoryEntry,
    makePlan: () => Promise<JobRequest>,
    jobId = randomUuid(),
  ): Promise<MachineJob | undefined> {
    let job: MachineJob | undefined;
    this.#mark(machineId, true);
    await this.#attempt(machineId, async () => {
      const { artifact, configuration, program } = await makePlan();
      job = await this.#machines.requestJob({
        jobId,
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

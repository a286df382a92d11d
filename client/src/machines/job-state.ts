import { signal } from '@preact/signals';
import { isEqual, messageOf, randomUuid, type JsonObject, type Unsubscribe } from '@zorlen/core';
import type { JobPlan } from '@zorlen/chat/machine-settings';
import type {
  MachineArtifactReference,
  MachineDirectoryEntry,
  MachineJob,
  MachineOperations,
  MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import type { LayoutTab } from '@zorlen/workbench';
import { askToConfirm } from '../dialog/ask.tsx';
import type { OpenModel } from '../model/open-model.ts';
import type { PictureChanges } from '../model/picture-changes.ts';
import type { ProjectModels } from '../model/project-models.ts';
import type { Project } from '../project/project.ts';
import { keepProjectId } from '../project/project-id.ts';
import { filamentsOf, placeForSlot, slotsOf, withOnlySlot } from './filaments.ts';
import { removeOldPrograms } from './old-programs.ts';
import { addProgramToTry, contentOf, findPrograms, referTo, type Program } from './programs.ts';
import { changeSince, sourcesOf, type ModelChange } from './sliced-job.ts';
import type { MachineParameters } from './state.ts';

type Attempt = (machineId: string, task: () => Promise<unknown>) => Promise<unknown>;

type JobRequest = Pick<JobPlan, 'artifact'> &
  Partial<Pick<JobPlan, 'program'>> & { readonly configuration: MachineParameters };

export interface ProgramChoices {
  readonly configuration: MachineParameters;
  /** The slot that filament comes from, unless somebody says otherwise. */
  readonly savedSlot?: number | undefined;
}

interface ProjectBeside {
  readonly dock: { isInFront(tab: LayoutTab): boolean };
  readonly models: ProjectModels;
  openFile(path: string): void;
  /** What is changed in the picture of the model alone, where it is seen. */
  pictureChangesOf(path: string): PictureChanges;
}

interface JobsOptions {
  /** Returns the project that is open, or throws. */
  readonly project: () => Project;
  readonly providerOf: (entry: MachineDirectoryEntry) => MachineProviderDescriptor;
  readonly attempt: Attempt;
}

/** The programs that machines were asked to run, and what the person decides of them. */
export class MachineJobsState {
  /** The newest job comes first. */
  readonly jobs = signal<readonly MachineJob[]>([]);
  /** Machines that are just looking at a program. */
  readonly preparing = signal<ReadonlySet<string>>(new Set());
  /** The id of the job that the person has just asked for, to be brought into sight. */
  readonly wanted = signal<string | undefined>(undefined);
  /** The project beside the machines, whose models are sliced again and whose programs are looked through. */
  readonly workspace = signal<ProjectBeside | undefined>(undefined);
  readonly #machines: MachineOperations;
  readonly #options: JobsOptions;
  readonly #known = new Map<string, MachineJob>();
  /** Jobs that the person is just changing. */
  readonly #changing = new Set<string>();
  /** Jobs whose colours the person has agreed to lose. */
  readonly #inOneColor = new Set<string>();
  #isToTell = false;

  constructor(machines: MachineOperations, options: JobsOptions) {
    this.#machines = machines;
    this.#options = options;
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

  /** The first is offered: the one that the person looks at, or else the latest. */
  async findPrograms(entry: MachineDirectoryEntry): Promise<readonly Program[]> {
    const programs = await findPrograms(this.#options.project(), entry);
    const { value: workspace } = this.workspace;
    const seen = programs.filter(({ path }) => workspace?.dock.isInFront({ kind: 'file', path }));
    return [...new Set([...seen, ...programs])];
  }

  async addProgramToTry(entry: MachineDirectoryEntry): Promise<void> {
    await addProgramToTry(this.#options.project(), entry);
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
      return { artifact: await referTo(this.#options.project(), program), configuration };
    });
    if (job?.state !== 'awaiting-approval' || savedSlot === undefined) return;
    const filaments = filamentsOf(job.program);
    const place = placeForSlot(filaments, slotsOf(entry), savedSlot);
    if (place !== undefined) await this.takeFrom(entry, job, { place, slot: savedSlot });
  }

  /**
   * Takes one of the job's filaments from another slot, and has the machine look whether that is right. For another material
   * the model is sliced again.
   */
  async takeFrom(
    entry: MachineDirectoryEntry,
    job: MachineJob,
    { place, slot }: { readonly place: number; readonly slot: number },
  ): Promise<void> {
    const filaments = filamentsOf(job.program);
    const material = slotsOf(entry).find(({ number }) => number === slot)?.material;
    const isOther = material !== undefined && material !== filaments[place]?.type;
    if (isOther && filaments.length === 1 && (await this.canSliceAgain(job))) {
      const again = await this.#printAgain(withOnlySlot(entry, slot), job).catch(
        () => undefined, // the machine tells below what is wrong with the slot
      );
      if (again?.state === 'awaiting-approval') return this.withdraw(job);
    }
    const amsMapping = filaments.map((one, at) => (at === place ? slot : one.slot));
    await this.checkAgain(job, { ...(job.configuration as JsonObject), amsMapping });
  }

  /**
   * Has the machine look once more at a job that can't start. What is wrong with a program is mended in its file, which then
   * makes a new job in place of this one.
   */
  async checkMended(entry: MachineDirectoryEntry, job: MachineJob): Promise<void> {
    const artifact = await this.#mendedArtifact(job).catch(() => undefined); // the machine tells that it is gone
    if (!artifact) return this.checkAgain(job);
    const { amsMapping: _, ...configuration } = job.configuration as JsonObject;
    const next = await this.#request(entry, async () => ({ artifact, configuration }));
    await this.#replace(job, next);
  }

  /** Returns nothing while the program is the one that was checked. The agent has its own programs checked anew. */
  async #mendedArtifact(job: MachineJob): Promise<MachineArtifactReference | undefined> {
    const { artifact, requestedBy } = job;
    const project = this.#options.project();
    const isOurs = requestedBy.kind === 'user' && !sourcesOf(job);
    if (!isOurs || !(await this.isOfProject(job, project))) return undefined;
    const content = await contentOf(project, artifact.path);
    return content.digest === artifact.digest ? undefined : { ...artifact, ...content };
  }

  /** Has the machine look at a job that waits, perhaps with other values. */
  async checkAgain(
    { jobId, machineId, configuration: former }: MachineJob,
    configuration = former,
  ): Promise<void> {
    this.#changing.add(jobId);
    await this.#options.attempt(machineId, async () => {
      await this.#machines.resolveJob({ jobId, resolution: { decision: 'change', configuration } });
    });
    this.#changing.delete(jobId);
  }

  /** The same when nobody has asked for it. */
  async lookAgain({ jobId, configuration }: MachineJob): Promise<void> {
    if (this.#changing.has(jobId)) return; // or what the person has just chosen would be undone
    const resolution = { decision: 'change', configuration } as const;
    await this.#machines.resolveJob({ jobId, resolution }).catch(() => undefined);
  }

  /**
   * Slices a model for a printer, and has the printer look at the program. Throws the reason why there is none. Returns
   * nothing when the printer took none, which its card tells.
   */
  async print(
    machine: MachineDirectoryEntry,
    model: OpenModel,
    changes: PictureChanges,
    former?: MachineJob,
  ): Promise<MachineJob | undefined> {
    const { failsByItsColors, planPrint } = await import('./print-model.ts');
    const provider = this.#options.providerOf(machine);
    const project = this.#options.project();
    const order = { model, machine, provider, changes };
    let singleFilament = false;
    const plan = await planPrint(project, order).catch(async (error: unknown) => {
      if (!(await failsByItsColors(error))) throw error;
      const isAgreed = former !== undefined && this.#inOneColor.has(former.jobId);
      singleFilament = isAgreed || (await askForOneColor(error));
      if (!singleFilament) throw error;
      return planPrint(project, { ...order, singleFilament });
    });
    const { projectId } = plan.artifact;
    void this.#machines
      .listJobs({ projectId })
      .then((jobs) => removeOldPrograms(project, jobs))
      .catch(() => undefined); // the next print tries again
    const job = await this.#request(machine, async () => plan);
    if (job && singleFilament) this.#inOneColor.add(job.jobId);
    return job;
  }

  /** Whether the job's files are those of the project that is open. */
  async isOfProject({ artifact }: MachineJob, project: Project): Promise<boolean> {
    return artifact.projectId === (await keepProjectId(project));
  }

  /** Whether the job can be made anew as the person asked for it. What the agent chose for a print, only the agent knows. */
  async canSliceAgain(job: MachineJob): Promise<boolean> {
    if (!sourcesOf(job) || !this.workspace.value || job.requestedBy.kind !== 'user') return false;
    return this.isOfProject(job, this.#options.project());
  }

  /** Tells what of the model has changed since it was sliced, now and whenever one of its files changes. */
  followModel(
    job: MachineJob,
    project: Project,
    tell: (change?: ModelChange) => void,
  ): Unsubscribe {
    const sources = sourcesOf(job);
    if (!sources) return () => undefined;
    return project.follow(Object.keys(sources.files), async () => {
      try {
        const isHere = await this.isOfProject(job, project);
        tell(isHere ? await changeSince(sources, project) : 'unknown');
      } catch {
        // The files are served anew in a moment, and looked at again.
      }
    });
  }

  /** Slices the model as it is now. The new job takes the place of the old one, with its spools. */
  async sliceAgain(entry: MachineDirectoryEntry, job: MachineJob): Promise<void> {
    const filaments = filamentsOf(job.program);
    const [only] = filaments;
    const machine = only && filaments.length === 1 ? withOnlySlot(entry, only.slot) : entry;
    await this.#replace(job, await this.#printAgain(machine, job));
  }

  /** The next job has the spools that were chosen for the former one, unless its colours are others. */
  async #replace(job: MachineJob, next: MachineJob | undefined): Promise<void> {
    if (next?.state !== 'awaiting-approval') return;
    const { amsMapping: spools } = job.configuration as JsonObject;
    const colorsOf = ({ program }: MachineJob) => filamentsOf(program).map(({ color }) => color);
    const colors = colorsOf(next);
    const isRecolored = !isEqual(colors, colorsOf(job));
    // A single filament was planned for the former spool alone.
    if (spools !== undefined && (!isRecolored || colors.length === 1)) {
      const amsMapping = isRecolored ? [] : spools; // without a choice, the printer takes the likest
      await this.checkAgain(next, { ...(next.configuration as JsonObject), amsMapping });
    }
    await this.withdraw(job);
  }

  async #printAgain(machine: MachineDirectoryEntry, job: MachineJob) {
    const workspace = this.workspace.value!;
    const { models } = workspace;
    const { entry } = sourcesOf(job)!;
    const model = models.use(entry); // it needn't be seen any more
    try {
      await untilBuilt(model);
      return await this.print(machine, model, workspace.pictureChangesOf(entry), job);
    } finally {
      models.leave(model);
    }
  }

  async #request(
    { machineId }: MachineDirectoryEntry,
    makePlan: () => Promise<JobRequest>,
    jobId = randomUuid(),
  ): Promise<MachineJob | undefined> {
    let job: MachineJob | undefined;
    this.#mark(machineId, true);
    await this.#options.attempt(machineId, async () => {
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
    await this.#options.attempt(machineId, async () => {
      await this.#machines.resolveJob({
        jobId,
        resolution: { decision: 'accept', preparedDigest, ...confirmed },
      });
    });
  }

  async withdraw({ jobId, machineId }: MachineJob): Promise<void> {
    await this.#options.attempt(machineId, async () => {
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

const askForOneColor = (refusal: unknown) =>
  askToConfirm({
    title: 'Print it in one colour?',
    detail: messageOf(refusal),
    action: 'Print in one colour',
  });

function untilBuilt({ state }: OpenModel): Promise<void> {
  return new Promise((resolve) => {
    const leave = state.subscribe(({ name }) => {
      if (name === 'building') return;
      resolve();
      queueMicrotask(() => leave());
    });
  });
}

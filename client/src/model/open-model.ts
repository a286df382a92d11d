import { signal } from '@preact/signals';
import { fileNameOf, type JsonObject, type Unsubscribe } from '@zorlen/core';
import type { ParameterOperation } from '@zorlen/parameters';
import type { SourceRevision, TranscodeResult } from '@zorlen/runtime';
import type { RuntimeClientEvents, TranscodeInput } from '@zorlen/runtime/client';
import type { KernelIssue, ParameterManifest, ParameterRecord } from '@zorlen/types';
import { untilCalm } from '../editor/typing.ts';
import { showNotice } from '../notice/state.ts';
import type { FormField } from '../parameters/form.ts';
import type { InputUnits } from '../parameters/input-units.ts';
import { ModelValues } from '../parameters/model-values.ts';
import { ParameterState } from '../parameters/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { ChangedParts } from './changed-parts.ts';
import { listIssues } from './issue-list.ts';
import { preparationOffer, preparedKernels } from './kernel-preparations.ts';
import type { KeptPicture } from './kept-picture.ts';
import { Look, type ShownPicture } from './look.ts';
import type { Model, ModelBuilder, ModelListener, ModelState, Offers } from './model-builder.ts';
import type { ExportResult } from './model-host.ts';
import type { ExportChoice, PictureChoice } from './offers.ts';
import { OthersChoice } from './others-choice.ts';
import { Output } from './output.ts';

const PATIENCE_MILLISECONDS = 300; // a quick build puts its own issues in place of the old ones

/** Where the values of one model are saved. */
export interface SavedValues {
  /** While changes are being saved, the record is behind what the person sees. */
  readonly isSaving: boolean;
  /** While the person undoes or restores something, or changes branches, other values come with the files. */
  isRestoring(): boolean;
  /** Answers with the reason why the change isn't saved, or with nothing. */
  save(operation: ParameterOperation): Promise<string | undefined>;
  read(): Promise<ParameterRecord | undefined>;
  /** Calls `read` at once, and again when the values were changed. */
  follow(read: () => Promise<void>): Unsubscribe;
  /** Takes over those of a file that is gone. */
  takeFrom(former: string): Promise<void>;
  /** Tells where the model's file was before, while its values are still there. */
  followFormer(tell: (former: string | undefined) => void): Unsubscribe;
  readonly inputUnits: InputUnits;
  readonly changedParts: ChangedParts;
}

interface FirstPicture {
  readonly shown: ShownPicture;
  readonly sources: SourceRevision;
}

/** A model that is seen somewhere in the window, with all that there is to know about it. */
export class OpenModel implements ModelListener {
  /** The model's path in the project, or its name. */
  readonly path: string;
  readonly parameters: ParameterState;
  readonly state = signal<ModelState>({ name: 'building' });
  readonly offers = signal<Offers>({ pictures: [], formats: [] });
  readonly output = new Output();
  /** What is wrong with the code. What was wrong with older code is not told of what is being built. */
  readonly issues = signal<readonly KernelIssue[]>([]);
  /** Where its file was before it was renamed, if the values that were set for it are still there. */
  readonly formerPath = signal<string | undefined>(undefined);
  /** A parameter that the text has just changed in vain, as another value is set beside it. */
  readonly overruled = signal<FormField | undefined>(undefined);
  /** How often its kernel host ended and another one took over. */
  readonly restarts = signal(0);
  /** The first of its pictures as it was built last with the saved values, for the next start. */
  readonly firstPicture = signal<FirstPicture | undefined>(undefined);
  readonly #modelValues = new ModelValues();
  readonly #builder: ModelBuilder;
  readonly #saved: SavedValues | undefined;
  readonly #kept: KeptPicture | undefined;
  readonly #leaveRecord: Unsubscribe | undefined;
  readonly #leaveFormer: Unsubscribe | undefined;
  readonly #leavePreparations: Unsubscribe;
  #telling: ReturnType<typeof setTimeout> | undefined;
  /** The kernel that became ready while the model was being built without it. */
  #lateKernel: string | undefined;
  readonly #exports = new Set<Promise<unknown>>();
  /** Settles once the values that the person chose last are saved. */
  #keeping: Promise<unknown> | undefined;
  /** What the record of values was asked for last. */
  #reading: Promise<ParameterRecord | undefined> | undefined;
  /** Whether another group of values in the next record is the choice of somebody else. */
  #isOthersChoice = false;
  readonly #othersChoice: OthersChoice;
  #isClosed = false;

  constructor(
    path: string,
    model: Model,
    builder: ModelBuilder,
    saved?: SavedValues,
    kept?: KeptPicture,
  ) {
    this.path = path;
    this.#builder = builder;
    this.#saved = saved;
    this.#kept = kept;
    this.#othersChoice = new OthersChoice(fileNameOf(path), (group) => {
      void this.parameters.selectGroup(group);
    });
    this.parameters = new ParameterState({
      notify: (message) => this.#othersChoice.tellInstead(message),
      preview: (values) => builder.preview(values),
      keep: (operation, values) => {
        const problem = this.#keepParameters(operation, values);
        this.#keeping = problem.catch(() => undefined);
        return problem;
      },
      inputUnits: saved?.inputUnits,
    });
    builder.open(model, this);
    this.#leaveRecord = saved?.follow(() => this.#showRecord());
    this.#leaveFormer = saved?.followFormer((former) => (this.formerPath.value = former));
    this.#leavePreparations = preparedKernels.subscribe((kernel) => {
      const others = this.issues.value.filter(
        (issue) => preparationOffer(issue)?.kernel !== kernel,
      );
      if (others.length < this.issues.value.length) {
        this.issues.value = others;
        builder.restart();
      } else if (this.state.value.name === 'building') this.#lateKernel = kernel;
    });
  }

  /** The files that it is made from and that have values of their own, which it doesn't take. */
  get changedParts(): readonly string[] {
    return this.#saved?.changedParts.paths.value ?? [];
  }

  /** Whether it is seen nowhere any more. Then it makes nothing, and who opens its file gets another one. */
  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** A place that shows the model, in one of its pictures or in the first one. */
  look(picture?: PictureChoice): Look {
    const look = new Look(picture);
    this.#builder.show(look);
    if (!picture) void this.#showKept(look);
    return look;
  }

  choose(look: Look, picture: PictureChoice): void {
    look.chosen.value = picture;
    this.#builder.show(look);
  }

  leave(look: Look): void {
    this.#builder.leave(look);
  }

  async export(format: ExportChoice): Promise<ExportResult> {
    // Its builder may work for another model by then.
    if (this.#isClosed) throw new Error(`${this.path} isn’t open any more.`);
    return this.finish(this.#exportAsSaved(format));
  }

  /** The file tells what it was made from. With values that are still being saved, it would soon seem to be of others. */
  async #exportAsSaved(format: ExportChoice): Promise<ExportResult> {
    await this.#keeping;
    return this.#builder.export(format);
  }

  /** Stays open until an export has ended, though the person turns to another model. */
  async finish<Result>(result: Promise<Result>): Promise<Result> {
    this.#exports.add(result);
    try {
      return await result;
    } finally {
      this.#exports.delete(result);
    }
  }

  /** Settles once the exports that run now have ended. Gives nothing where none runs. */
  untilExported(): Promise<unknown> | undefined {
    return this.#exports.size > 0 ? Promise.allSettled(this.#exports) : undefined;
  }

  /** A picture as the model is by now. */
  async readPicture(chosen: PictureChoice): Promise<ShownPicture> {
    if (this.#isClosed) throw new Error(`${this.path} isn’t open any more.`);
    return this.#builder.readPicture(chosen);
  }

  /** Makes another format of a file, such as a drawing. */
  convert(conversion: TranscodeInput): Promise<TranscodeResult> {
    return this.#builder.convert(conversion);
  }

  /** Takes over the values that were saved for it under another path. Builds follow the record. */
  async takeValuesOf(former: string): Promise<void> {
    if (this.formerPath.value !== former) return; // it was a double click
    this.formerPath.value = undefined;
    this.#isOthersChoice = false;
    try {
      await this.#saved!.takeFrom(former);
    } catch (error) {
      this.formerPath.value = former;
      showNotice(`The values of “${former}” weren’t taken over. ${reasonOf(error)}`);
    }
  }

  stop(): void {
    this.#builder.stop();
  }

  reopen(): void {
    this.#builder.reopen();
  }

  /** Builds the model anew, after something has changed that its files don't tell. */
  rebuild(): void {
    this.#builder.restart();
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#telling);
    this.#othersChoice.withdraw();
    this.#leaveRecord?.();
    this.#leaveFormer?.();
    this.#saved?.changedParts.close();
    this.#leavePreparations();
    this.#builder.rest();
  }

  readonly onState = (state: ModelState): void => {
    clearTimeout(this.#telling);
    if (state.name === 'building') {
      this.state.value = state;
      this.output.beginBuild();
      this.#telling = setTimeout(() => (this.issues.value = []), PATIENCE_MILLISECONDS);
      return;
    }
    this.output.endBuild({ hasFailed: state.name === 'faulty' });
    this.parameters.isBuilt.value = state.name === 'current';
    const lateKernel = this.#lateKernel;
    this.#lateKernel = undefined;
    const lacks = (issue: KernelIssue) => preparationOffer(issue)?.kernel === lateKernel;
    if (lateKernel !== undefined && 'issues' in state && state.issues.some(lacks)) {
      return this.#builder.restart();
    }
    const wait = state.name === 'faulty' ? untilCalm() : 0;
    if (wait > 0) {
      this.state.value = { name: 'unfinished' };
      this.#telling = setTimeout(() => this.onState(state), wait);
      return;
    }
    this.state.value = state;
    this.issues.value = 'issues' in state ? listIssues(state.issues) : [];
  };

  readonly onDescribed = (manifest: ParameterManifest): void => {
    this.parameters.showManifest(manifest);
    this.overruled.value = this.#modelValues.follow(this.parameters.form.value);
  };

  readonly onOffers = (offers: Offers): void => {
    this.offers.value = offers;
  };

  readonly onFirstPicture = (shown: ShownPicture, sources: SourceRevision): void => {
    if (!this.#kept) return; // it isn't what the next start opens
    this.#kept.keepSoon(shown, sources);
    this.firstPicture.value = { shown, sources };
    const parts = Object.entries(sources.files)
      .filter(([path, digest]) => path !== this.path && digest !== 'missing')
      .map(([path]) => path);
    this.#saved?.changedParts.follow(parts);
  };

  readonly onLog = (entries: RuntimeClientEvents['log'][0]): void => {
    this.output.add(entries);
  };

  readonly onRestart = (): void => {
    this.restarts.value += 1;
  };

  /** The last picture stands there while the model is built for the first time. */
  async #showKept(look: Look): Promise<void> {
    const kept = await this.#kept?.of(this.path);
    const isFirstBuild = this.state.value.name === 'building' && !look.shown.value;
    if (kept && isFirstBuild && !look.chosen.value) look.shown.value = kept;
  }

  async #keepParameters(
    operation: ParameterOperation,
    values: JsonObject,
  ): Promise<string | undefined> {
    const changedAt = performance.now();
    this.#builder.use(values); // saving takes a moment
    if (!this.#saved) return undefined;
    if (operation.kind === 'select-group') this.#othersChoice.withdraw();
    const problem = await this.#saved.save(operation);
    if (problem) this.#isOthersChoice = false; // the group from before comes back
    if (this.#saved.isSaving || this.#isClosed) return problem;
    this.#builder.useSaved(changedAt);
    await this.#showRecord();
    return problem;
  }

  /** Only the last answer counts: one from before a change may come once the change is saved. */
  async #showRecord(): Promise<void> {
    const reading = this.#saved!.read();
    this.#reading = reading;
    const record = await reading;
    if (this.#reading !== reading || this.#saved!.isSaving || this.#isClosed) return;
    const { value: before } = this.parameters.activeGroup;
    if (this.#saved!.isRestoring()) this.#othersChoice.withdraw();
    else if (record && this.#isOthersChoice) this.#othersChoice.tell(record, before);
    this.#isOthersChoice = record !== undefined;
    this.parameters.showRecord(record);
  }
}

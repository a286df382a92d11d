import type { JsonObject } from '@zorlen/core';
import type { SourceRevision, TranscodeResult } from '@zorlen/runtime';
import {
  requestRuntimePort,
  type RuntimeClientEvents,
  type RuntimeSource,
  type TranscodeInput,
} from '@zorlen/runtime/client';
import type { ForkContext, KernelIssue, ParameterManifest } from '@zorlen/types';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import { describeOnNewHost } from './lone-description.ts';
import type { Look, ShownPicture } from './look.ts';
import { ModelHost, type ExportResult } from './model-host.ts';
import type { ExportChoice, Format, Picture, PictureChoice } from './offers.ts';
import { UsedFiles } from './used-files.ts';

export interface Model {
  readonly source: RuntimeSource;
  /** Values in place of the model's own and the saved ones. */
  readonly parameters?: JsonObject;
}

export type ModelState =
  | { readonly name: 'building' }
  /** The picture is what the code and the parameters say; the issues are warnings. */
  | { readonly name: 'current'; readonly issues: readonly KernelIssue[] }
  /** The model can't be built as it is. */
  | { readonly name: 'faulty'; readonly issues: readonly KernelIssue[] }
  /** The model can't be built as it is, but the person is still typing. */
  | { readonly name: 'unfinished' }
  /** Nothing happens until it is opened again. */
  | { readonly name: 'stopped'; readonly reason: string };

export interface Offers {
  readonly pictures: readonly Picture[];
  readonly formats: readonly Format[];
}

/** Whoever wants to know how it goes with a model. */
export interface ModelListener {
  onState(state: ModelState): void;
  onDescribed(manifest: ParameterManifest): void;
  onOffers(offers: Offers): void;
  /** The model's first picture, as its files and the saved values have it. */
  onFirstPicture(shown: ShownPicture, sources: SourceRevision): void;
  /** What the model prints, and what its kernel tells. */
  onLog(entries: RuntimeClientEvents['log'][0]): void;
  /** What built the model has ended, and another takes over. */
  onRestart(): void;
}

const HEARING_MILLISECONDS = 1000; // a host may hear of a change so much earlier than we do
const HEED_MILLISECONDS = 300; // until a host that isn't busy tells what it builds from
const PATIENCE_MILLISECONDS = 2000; // until the host begins with what is new

/** Has kernel hosts build one model after the other, and takes another host when one ends. */
export class ModelBuilder {
  readonly #context: ForkContext;
  /** The files that the model is made from. Undefined for models that don't lie in a project. */
  readonly #usedFiles: UsedFiles | undefined;
  readonly #looks = new Set<Look>();
  #listener: ModelListener | undefined;
  #model: Model | undefined;
  #sinceSave: ReturnType<typeof setTimeout> | undefined;
  #host: ModelHost | undefined;
  /** Stands for the current start: another object with each start, none after a stop. */
  #run: object | undefined;
  #isDescribed = false;
  /** Ends the description of a model that is stopped. */
  #description = new AbortController();

  constructor(context: ForkContext, project: Project | undefined) {
    this.#context = context;
    this.#usedFiles =
      project &&
      new UsedFiles(project, {
        onSave: (path, hash) => this.#noticeSave(path, hash),
        onReturn: () => this.reopen(),
      });
    this.#start();
  }

  open(model: Model, listener: ModelListener): void {
    clearTimeout(this.#sinceSave); // or a save of the model before would have this one built anew
    this.#replaceIfDeaf(performance.now());
    this.#model = model;
    this.#listener = listener;
    this.#isDescribed = false;
    this.#description.abort();
    this.#looks.clear();
    this.#usedFiles?.follow('path' in model.source ? [model.source.path] : []);
    this.#host?.open(model, []);
    this.reopen();
  }

  /** The model isn't seen any more. The host stays for the next one. */
  rest(): void {
    this.#replaceIfDeaf(performance.now());
    this.#model = undefined;
    this.#listener = undefined;
    this.#description.abort();
    this.#looks.clear();
    this.#usedFiles?.follow([]);
    this.#host?.rest();
  }

  /** Builds the model with other values than it was opened with. */
  use(parameters: JsonObject): void {
    this.#model = { ...this.#model!, parameters };
    this.#host?.use(parameters);
    this.#noticeChange(performance.now());
  }

  /** Shows other values for a moment, as while a slider moves. */
  preview(parameters: JsonObject): void {
    this.#host?.preview(parameters);
  }

  /** Builds the model with the saved values, among which a change of this time is by now. */
  useSaved(changedAt: number): void {
    this.#model = { source: this.#model!.source };
    this.#host?.useSaved();
    this.#noticeChange(changedAt);
  }

  /** Gives the look its picture, now and after each build. Call it again when it has chosen another. */
  show(look: Look): void {
    this.#looks.add(look);
    this.#host?.show(look);
  }

  leave(look: Look): void {
    this.#looks.delete(look);
    this.#host?.leave(look);
  }

  async export(format: ExportChoice): Promise<ExportResult> {
    if (!this.#host) throw new Error('The model isn’t being built.');
    return this.#host.export(format);
  }

  async readPicture(chosen: PictureChoice): Promise<ShownPicture> {
    if (!this.#host) throw new Error('The model isn’t being built.');
    return this.#host.readPicture(chosen);
  }

  async convert(conversion: TranscodeInput): Promise<TranscodeResult> {
    if (!this.#host) throw new Error('The model isn’t being built.');
    return this.#host.convert(conversion);
  }

  stop(): void {
    this.#stop('You stopped it.');
  }

  /** Tries again after it stopped. */
  reopen(): void {
    if (!this.#run) this.#start();
  }

  /** Builds the model on another host, since this one can't get what it lacks. */
  restart(): void {
    this.#end();
    this.#start();
  }

  /** Ends its host. */
  close(): void {
    this.#listener = undefined;
    this.#description.abort();
    this.#usedFiles?.follow([]);
    this.#end();
  }

  /** A host hears of saves itself, unless it is busy. */
  #noticeSave(path: string, hash: string): void {
    this.#noticeChange(performance.now());
    const host = this.#host;
    clearTimeout(this.#sinceSave);
    this.#sinceSave = setTimeout(() => {
      if (host !== this.#host || !host?.isBuildingOther(path, hash)) return;
      host.buildAnew();
      this.#replaceIfDeaf(performance.now());
    }, HEED_MILLISECONDS);
  }

  /** A file or a value of the model has changed, which may mend what kept it from being built. */
  #noticeChange(changedAt: number): void {
    this.#replaceIfDeaf(changedAt - HEARING_MILLISECONDS);
    this.reopen();
  }

  /** What is being built may never end, and then its host hears neither of another model nor of a save. */
  #replaceIfDeaf(since: number): void {
    const host = this.#host;
    if (!host?.isBuilding) return;
    setTimeout(() => {
      if (host !== this.#host || host.hasToldSince(since)) return;
      if (host.isExporting) return this.#replaceIfDeaf(since); // the export would be lost
      this.#end();
      this.#start();
    }, PATIENCE_MILLISECONDS);
  }

  #stop(reason: string): void {
    this.#end();
    this.#listener?.onState({ name: 'stopped', reason });
    if (!this.#isDescribed) void this.#describe();
  }

  /** A host describes a model once it is built. If a value keeps that from ending, people need to see it to change it. */
  async #describe(): Promise<void> {
    if (!this.#model) return;
    this.#description.abort();
    this.#description = new AbortController();
    const { signal } = this.#description;
    const manifest = await describeOnNewHost(this.#context, this.#model.source, signal);
    if (manifest && !signal.aborted) this.#toListener.onDescribed(manifest);
  }

  #end(): void {
    this.#run = undefined;
    this.#host?.close();
    this.#host = undefined;
  }

  #start(): void {
    const run = {};
    this.#run = run;
    this.#buildOnHosts(run).catch((error: unknown) => {
      if (this.#run === run) this.#stop(reasonOf(error));
    });
  }

  async #buildOnHosts(run: object): Promise<void> {
    for (let failures = 0; ;) {
      const port = await requestRuntimePort(zorlen, this.#context);
      const host = new ModelHost(port, this.#toListener, (paths) => this.#usedFiles?.follow(paths));
      if (this.#run !== run) return host.close();
      this.#host = host;
      if (this.#model) host.open(this.#model, this.#looks);
      const reason = await host.ended;
      if (this.#run !== run) return;
      host.close(); // it may be there still, and only refuse to begin
      failures = host.hasShown ? 0 : failures + 1;
      // A model that ends its host before anything is seen would do so for ever.
      if (failures === 2) throw new Error(reason);
      this.#listener?.onRestart();
    }
  }

  /** A host outlives the model that it was started for. */
  readonly #toListener: ModelListener = {
    onState: (state) => this.#listener?.onState(state),
    onDescribed: (manifest) => {
      this.#isDescribed = true;
      this.#listener?.onDescribed(manifest);
    },
    onOffers: (offers) => this.#listener?.onOffers(offers),
    onFirstPicture: (...picture) => this.#listener?.onFirstPicture(...picture),
    onLog: (entries) => this.#listener?.onLog(entries),
    onRestart: () => this.#listener?.onRestart(),
  };
}

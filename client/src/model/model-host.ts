import { isEqual, type JsonObject } from '@zorlen/core';
import { readGlbChunks } from '@zorlen/gltf/topology';
import type { TranscodeResult } from '@zorlen/runtime';
import {
  utilityRuntimeClient,
  type DocumentChange,
  type RuntimeClient,
  type RuntimeDocument,
  type RuntimeDocumentView,
  type TranscodeInput,
} from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { noteModelRead } from '../model-read.ts';
import { noteFirstPicture } from './first-picture.ts';
import { reasonIn } from './issue-list.ts';
import type { Look, ShownPicture } from './look.ts';
import type { Model, ModelListener } from './model-builder.ts';
import {
  formatsOf,
  isSamePicture,
  picturesOf,
  type BuiltModel,
  type ExportChoice,
  type Picture,
  type PictureChoice,
} from './offers.ts';
import { reasonOfEnd } from './reason-of-end.ts';

export type ExportResult = Awaited<ReturnType<RuntimeDocument['export']>>;

/** A picture as the host keeps it current for a look. */
interface Subscription {
  readonly picture: Picture;
  readonly view: RuntimeDocumentView;
}

/** One kernel host with the model that it builds, until the host ends. */
export class ModelHost {
  /** Resolves with the reason once the host has ended. */
  readonly ended: Promise<string>;
  hasShown = false;
  isBuilding = false;
  readonly #end: (reason: string) => void;
  readonly #client: RuntimeClient;
  readonly #listener: ModelListener;
  readonly #onSources: (paths: readonly string[]) => void;
  /** The looks with their subscriptions. Looks without one wait for the model's first build. */
  readonly #looks = new Map<Look, Subscription | undefined>();
  /** The views that wait for a picture. */
  readonly #rendering = new Set<RuntimeDocumentView>();
  #pictures: readonly Picture[] = [];
  #document: RuntimeDocument | undefined;
  readonly #darkness = matchMedia('(prefers-color-scheme: dark)');
  readonly #closing = new AbortController();
  #warnings: readonly KernelIssue[] = [];
  /** The files of what is being built, with the hashes of their contents. */
  #sources: Readonly<Record<string, string>> = {};
  /** Whether it builds with the values that are saved. */
  #hasSavedValues = true;
  /** Changes that wait until the values before them are shown. */
  #nextChanges: DocumentChange[] = [];
  /** When the host told last that it begins or ends a build, or gave an export; it can't before it is there. */
  #heardAt = Infinity;
  #exports = 0;

  /** `onSources` hears what each build was made from. */
  constructor(
    port: MessagePort,
    listener: ModelListener,
    onSources: (paths: readonly string[]) => void,
  ) {
    const { promise, resolve } = Promise.withResolvers<string>();
    this.ended = promise;
    this.#end = resolve;
    this.#listener = listener;
    this.#onSources = onSources;
    this.#client = utilityRuntimeClient({ port });
    for (const event of ['capabilities', 'state'] as const) {
      this.#client.on(event, () => (this.#heardAt = performance.now()));
    }
    this.#client.on('log', (entries) => listener.onLog(entries));
    this.#client.on('state', (state) => {
      // A document stays busy when a newer build takes the place of one that runs, and tells nothing of it.
      if (state === 'evaluating' && this.isBuilding) listener.onState({ name: 'building' });
    });
    this.#darkness.addEventListener('change', () => this.#changeTheme(), {
      signal: this.#closing.signal,
    });
    this.#client.connect().catch((error: unknown) => resolve(reasonOfEnd(error)));
  }

  /** Takes the place of the model before it. */
  open(model: Model, looks: Iterable<Look>): void {
    this.rest();
    this.hasShown = false;
    this.#hasSavedValues = model.parameters === undefined;
    this.#nextChanges = [];
    this.#pictures = [];
    for (const look of looks) this.#looks.set(look, undefined);
    try {
      this.#document = this.#client.open(model);
    } catch (error) {
      return this.#end(reasonOfEnd(error)); // the next host takes the model
    }
    this.#tell(this.#document);
  }

  /** Builds nothing until another model is opened. */
  rest(): void {
    this.#document?.close();
    this.#document = undefined;
    this.#looks.clear();
  }

  /** Builds with other values. Exports get them from now on. */
  use(parameters: JsonObject): void {
    this.#nextChanges = [];
    this.#hasSavedValues = false;
    void this.#document?.update({ parameters });
  }

  /** Builds with the values that are saved. */
  useSaved(): void {
    void this.#changeOnceShown({ parameters: {} });
  }

  /** Whether it builds or renders what is made from another content of the file. */
  isBuildingOther(path: string, hash: string): boolean {
    return (
      (this.isBuilding || this.#rendering.size > 0) && this.#sources[path] !== `sha256:${hash}`
    );
  }

  /** Leaves the present build for one from what is saved now. */
  buildAnew(): void {
    void this.#document?.update({});
  }

  /** Shows other values for a moment. Of those that come while it builds, only the last ones count. */
  preview(parameters: JsonObject): void {
    void this.#changeOnceShown({ parameters, transient: true });
  }

  /** A change stops the build before it, and a slow model would never be seen. */
  async #changeOnceShown(change: DocumentChange): Promise<void> {
    const lasting = this.#nextChanges.filter(({ transient }) => !transient);
    this.#nextChanges = [...lasting, change];
    try {
      const built = await this.#document?.evaluation();
      if (built?.superseded === false && built.evaluation.success) {
        await Promise.all(this.#looks.values().map((shown) => shown?.view.read()));
      }
    } catch {
      // It took too long, or the host has ended.
    }
    for (const next of this.#nextChanges.splice(0)) {
      if (!next.transient) this.#hasSavedValues = true;
      void this.#document?.update(next);
    }
  }

  /** Keeps the look's picture current, which is the one that it chose if the model has it. */
  show(look: Look): void {
    const picture = this.#pictureFor(look.chosen.value);
    const before = this.#looks.get(look);
    if (before && isEqual(before.picture, picture)) return;
    before?.view.close();
    this.#looks.set(look, picture && this.#subscribe(look, picture));
  }

  leave(look: Look): void {
    this.#looks.get(look)?.view.close();
    this.#looks.delete(look);
  }

  /** Exports the model that is open. */
  async export({ target, options, content }: ExportChoice): Promise<ExportResult> {
    this.#exports += 1;
    try {
      const result = await this.#document!.export(target, {
        ...(options && { options }),
        ...(content && { content }),
      });
      this.#heardAt = performance.now();
      return result;
    } finally {
      this.#exports -= 1;
    }
  }

  /** Exports a picture as the model is by now. What is seen may be older, as while a slow model is built. */
  async readPicture(chosen: PictureChoice): Promise<ShownPicture> {
    this.#exports += 1;
    try {
      return await this.#readLatest(chosen);
    } finally {
      this.#exports -= 1;
    }
  }

  /** Makes another format of a file. */
  convert(conversion: TranscodeInput): Promise<TranscodeResult> {
    return this.#client.transcode(conversion);
  }

  /** Whether an export runs or waits. Meanwhile the host may hear nothing for a long time. */
  get isExporting(): boolean {
    return this.#exports > 0;
  }

  /** Whether it has begun or ended a build or given an export since this time. */
  hasToldSince(time: number): boolean {
    return this.#heardAt >= time;
  }

  /** Ends the host. */
  close(): void {
    this.#closing.abort();
    void this.#client.terminate();
  }

  async #readLatest(chosen: PictureChoice): Promise<ShownPicture> {
    const document = this.#document!;
    for (;;) {
      const built = await document.evaluation();
      if (built.superseded) continue;
      if (!built.evaluation.success) throw new Error(reasonIn(built.evaluation.issues));
      const picture = this.#pictureFor(chosen)!;
      const view = this.#openView(document, picture); // that of a look ends when the person turns to another picture
      const outcome = await view.read().finally(() => view.close());
      if (outcome.superseded) continue;
      const { rendering } = outcome;
      // What an error has left of a model may be looked at, but a file of it would lack a part.
      if (!rendering.success || rendering.issues.some(isError)) {
        throw new Error(reasonIn(rendering.issues));
      }
      return { picture, content: rendering.artifact.content as Uint8Array | string };
    }
  }

  /** The one that was chosen if the model has it, or else its first one. */
  #pictureFor(chosen: PictureChoice | undefined): Picture | undefined {
    return this.#pictures.find((offered) => isSamePicture(offered, chosen)) ?? this.#pictures[0];
  }

  #openView(
    document: RuntimeDocument,
    { view, instance, hasThemes }: Picture,
  ): RuntimeDocumentView {
    return document.view({
      view,
      ...(instance !== undefined && { instance }),
      ...(hasThemes && { options: this.#theme }),
    });
  }

  get #theme() {
    return { theme: this.#darkness.matches ? 'dark' : 'light' };
  }

  #changeTheme(): void {
    for (const shown of this.#looks.values()) {
      if (shown?.picture.hasThemes) void shown.view.update({ options: this.#theme });
    }
  }

  #subscribe(look: Look, picture: Picture): Subscription {
    const view = this.#openView(this.#document!, picture);
    view.on('status', (status) => {
      if (status === 'rendering') this.#rendering.add(view);
      else this.#rendering.delete(view);
    });
    view.on('rendered', (rendered) => {
      look.issues = rendered.issues;
      look.hasFailed = !rendered.success;
      if (rendered.success) {
        this.hasShown = true;
        noteFirstPicture(); // also of an empty one, for which nobody has to wait any longer
        const shown = { picture, content: rendered.artifact.content as Uint8Array | string };
        const issues = [...this.#warnings, ...rendered.issues];
        look.hasFailed = isEmptyByFault(shown.content, issues);
        if (look.hasFailed) return this.#tellResult();
        look.shown.value = shown;
        const { sourceRevision: sources, transient } = rendered;
        const isFirst = isSamePicture(picture, this.#pictures[0]);
        if (isFirst && sources && !transient && this.#hasSavedValues) {
          this.#listener.onFirstPicture(shown, sources);
        }
      }
      this.#tellResult();
    });
    return { picture, view };
  }

  #tell(document: RuntimeDocument): void {
    const { onState, onDescribed } = this.#listener;
    document.on('status', (status) => {
      this.isBuilding = status === 'evaluating';
      if (status === 'evaluating') onState({ name: 'building' });
      // A model with a fault gives an evaluation too; only without a host there is none.
      if (status === 'error') document.evaluation().catch((error) => this.#end(reasonOfEnd(error)));
    });
    document.on('described', (description) => {
      if (description.success) onDescribed(description.parameters);
    });
    document.on('sources', ({ files }) => {
      noteModelRead();
      this.#sources = files;
      const entries = Object.entries(files);
      this.#onSources(entries.flatMap(([path, hash]) => (hash === 'missing' ? [] : path)));
    });
    document.on('evaluated', (evaluation) => {
      this.#warnings = evaluation.success ? evaluation.issues : [];
      if (evaluation.success) this.#offer(evaluation);
      else onState({ name: 'faulty', issues: evaluation.issues });
    });
  }

  #offer(built: BuiltModel): void {
    this.#pictures = picturesOf(built);
    const formats = formatsOf(built, this.#client.capabilities!);
    this.#listener.onOffers({ pictures: this.#pictures, formats });
    for (const look of this.#looks.keys()) this.show(look);
    if (this.#looks.size > 0) return;
    this.hasShown = true; // nobody waits for a picture
    this.#tellResult();
  }

  #tellResult(): void {
    const looks = Array.from(this.#looks.keys());
    const issues = [...this.#warnings, ...looks.flatMap((look) => look.issues)];
    const hasFailed = looks.some((look) => look.hasFailed);
    this.#listener.onState({ name: hasFailed ? 'faulty' : 'current', issues });
  }
}

/**
 * Whether a fault has left nothing of the model. It may come as a warning, as for a function that returns nothing yet.
 * An emptied file and one of modules alone come without any.
 */
function isEmptyByFault(content: Uint8Array | string, issues: readonly KernelIssue[]): boolean {
  if (typeof content === 'string' || issues.length === 0) return false;
  const { meshes = [] } = (readGlbChunks(content)?.json ?? {}) as { meshes?: readonly unknown[] };
  return meshes.length === 0;
}

const isError = ({ severity }: KernelIssue) => severity === 'error';

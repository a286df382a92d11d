import { isEqual, type JsonObject } from '@zorlen/core';
import {
  utilityRuntimeClient,
  type DocumentChange,
  type RuntimeClient,
  type RuntimeDocument,
  type RuntimeDocumentView,
} from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { formatsOf, picturesOf, type BuiltModel, type Picture } from './offers.ts';
import type { Model, ModelViewer } from './open-models.ts';
import { reasonOfEnd } from './reason-of-end.ts';

export type ExportResult = Awaited<ReturnType<RuntimeDocument['export']>>;

/** One kernel host with the model that it builds, until the host ends. */
export class ModelHost {
  /** Gives the reason. */
  readonly ended: Promise<string>;
  hasShown = false;
  isBuilding = false;
  readonly #end: (reason: string) => void;
  readonly #client: RuntimeClient;
  readonly #viewer: ModelViewer;
  readonly #onSources: (paths: readonly string[]) => void;
  #document: RuntimeDocument | undefined;
  #view: RuntimeDocumentView | undefined;
  #picture: Picture | undefined;
  #warnings: readonly KernelIssue[] = [];
  /** They wait until the values before them are shown. */
  #nextChanges: DocumentChange[] = [];
  /** When the host told last that it begins or ends a build; it can't before it is there. */
  #heardAt = Infinity;

  /** It tells what each build was made from. */
  constructor(
    port: MessagePort,
    viewer: ModelViewer,
    onSources: (paths: readonly string[]) => void,
  ) {
    const { promise, resolve } = Promise.withResolvers<string>();
    this.ended = promise;
    this.#end = resolve;
    this.#viewer = viewer;
    this.#onSources = onSources;
    this.#client = utilityRuntimeClient({ port });
    this.#client.on('capabilities', ({ registrations }) => {
      const kernels = registrations.filter(({ kind }) => kind === 'kernel');
      viewer.onModelKinds(kernels.flatMap(({ extensions }) => extensions));
    });
    for (const event of ['capabilities', 'state'] as const) {
      this.#client.on(event, () => (this.#heardAt = performance.now()));
    }
    this.#client.connect().catch((error: unknown) => resolve(reasonOfEnd(error)));
  }

  /** Takes the place of the model before it, and shows this picture if the model has it. */
  open(model: Model, picture?: Picture): void {
    this.#document?.close();
    this.hasShown = false;
    this.#nextChanges = [];
    this.#view = undefined;
    this.#picture = picture;
    this.#document = this.#client.open(model);
    this.#tell(this.#document);
  }

  /** Builds with other values. Exports get them from now on. */
  use(parameters: JsonObject): void {
    this.#nextChanges = [];
    void this.#document?.update({ parameters });
  }

  /** Builds with the values that are saved. */
  useSaved(): void {
    void this.#changeOnceShown({ parameters: {} });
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
      if (built?.superseded === false && built.evaluation.success) await this.#view?.read();
    } catch {
      // It took too long, or the host has ended.
    }
    for (const next of this.#nextChanges.splice(0)) void this.#document?.update(next);
  }

  /** Shows another of the pictures that the model offers. */
  show(picture: Picture): void {
    if (this.#view && isEqual(picture, this.#picture)) return;
    const { view, instance } = picture;
    this.#view?.close();
    this.#picture = picture;
    this.#view = this.#document?.view({ view, ...(instance !== undefined && { instance }) });
    this.#view?.on('rendered', (rendered) => {
      const issues = [...this.#warnings, ...rendered.issues];
      if (!rendered.success) return this.#viewer.onState({ name: 'faulty', issues });
      this.hasShown = true;
      this.#viewer.onPicture(picture, rendered.artifact.content as Uint8Array | string);
      this.#viewer.onState({ name: 'current', issues });
    });
  }

  /** Exports the model that is open. */
  export(target: string): Promise<ExportResult> {
    return this.#document!.export(target);
  }

  /** Whether it has begun or ended a build since this time. */
  hasToldSince(time: number): boolean {
    return this.#heardAt >= time;
  }

  /** Ends the host. */
  close(): void {
    void this.#client.terminate();
  }

  #tell(document: RuntimeDocument): void {
    const { onState, onDescribed } = this.#viewer;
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
      const entries = Object.entries(files);
      this.#onSources(entries.flatMap(([path, hash]) => (hash === 'missing' ? [] : path)));
    });
    document.on('evaluated', (evaluation) => {
      this.#warnings = evaluation.success ? evaluation.issues : [];
      if (evaluation.success) this.#offer(evaluation);
      else onState({ name: 'faulty', issues: evaluation.issues });
    });
  }

  /** Goes on with the picture that is shown, if the model still has it. */
  #offer(built: BuiltModel): void {
    const pictures = picturesOf(built);
    const formats = formatsOf(built, this.#client.capabilities!);
    this.#viewer.onOffers({ pictures, formats });
    const picture = pictures.find((offered) => isEqual(offered, this.#picture)) ?? pictures[0];
    if (picture) this.show(picture);
  }
}

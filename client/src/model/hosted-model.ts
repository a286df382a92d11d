import { messageOf, type JsonObject } from '@zorlen/core';
import {
  utilityRuntimeClient,
  type DocumentChange,
  type RuntimeClient,
  type RuntimeDocument,
  type RuntimeDocumentView,
} from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import type { ModelFiles, ModelViewer } from './open-model.ts';

/** A model on one kernel host, until that host ends. */
export class HostedModel {
  /** Gives the reason. */
  readonly ended: Promise<string>;
  hasShown = false;
  readonly #client: RuntimeClient;
  readonly #document: RuntimeDocument;
  readonly #view: RuntimeDocumentView;
  #next: DocumentChange | undefined;
  #isChanging = false;

  constructor(
    port: MessagePort,
    { model, parameters }: { readonly model: ModelFiles; readonly parameters: JsonObject },
    viewer: ModelViewer,
  ) {
    this.#client = utilityRuntimeClient({ port });
    this.#document = this.#client.open({ source: model, parameters });
    this.#view = this.#document.view({ content: { includeEdges: true } });
    this.ended = endOf(this.#document);
    this.#tell(viewer);
  }

  /** Builds with other values. Of those that come while it builds, only the last ones count. */
  async change(change: DocumentChange): Promise<void> {
    this.#next = change;
    if (this.#isChanging) return;
    this.#isChanging = true;
    try {
      while (this.#next) {
        const next = this.#next;
        this.#next = undefined;
        await this.#document.update(next);
        await this.#view.read();
      }
    } catch {
      // The host has ended, which `ended` tells.
    } finally {
      this.#isChanging = false;
    }
  }

  /** Ends the host. */
  close(): void {
    void this.#client.terminate();
  }

  #tell(viewer: ModelViewer): void {
    let warnings: readonly KernelIssue[] = [];
    this.#document.on('status', (status) => {
      if (status === 'evaluating') viewer.onState({ name: 'building' });
    });
    this.#document.on('described', (description) => {
      if (description.success) viewer.onParameters(description.parameters);
    });
    this.#document.on('evaluated', ({ success, issues }) => {
      warnings = success ? issues : []; // errors come again with the rendering, which fails too
    });
    this.#view.on('rendered', (rendered) => {
      const issues = [...warnings, ...rendered.issues];
      if (!rendered.success) return viewer.onState({ name: 'faulty', issues });
      this.hasShown = true;
      viewer.onGeometry(rendered.artifact.content as Uint8Array);
      viewer.onState({ name: 'current', issues });
    });
  }
}

function endOf(document: RuntimeDocument): Promise<string> {
  return new Promise((resolve) => {
    document.on('status', (status) => {
      // A model with a fault gives an evaluation too; only without a host there is none.
      if (status === 'error') {
        document.evaluation().catch((error: unknown) => resolve(messageOf(error)));
      }
    });
  });
}

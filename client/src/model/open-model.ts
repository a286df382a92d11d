import { messageOf, type JsonObject } from '@zorlen/core';
import { requestRuntimePort, type RuntimeBridge } from '@zorlen/runtime/client';
import type { KernelIssue, ParameterManifest } from '@zorlen/types';
import { HostedModel } from './hosted-model.ts';

export interface ModelFiles {
  readonly entry: string;
  readonly files: Readonly<Record<string, string>>;
}

export type ModelState =
  | { readonly name: 'building' }
  /** The geometry is what the code and the parameters say; the issues are warnings. */
  | { readonly name: 'current'; readonly issues: readonly KernelIssue[] }
  /** The model can't be built as it is. */
  | { readonly name: 'faulty'; readonly issues: readonly KernelIssue[] }
  /** Nothing happens until it is opened again. */
  | { readonly name: 'stopped'; readonly reason: string };

/** Whoever shows the model. */
export interface ModelViewer {
  onState(state: ModelState): void;
  onParameters(manifest: ParameterManifest): void;
  onGeometry(glb: Uint8Array): void;
  /** What built the model has ended, and another takes over. */
  onRestart(): void;
}

export interface OpenModel {
  /** Builds with these values; `transient` while a slider moves. */
  change(parameters: JsonObject, transient: boolean): void;
  /** Tries again after it stopped. */
  reopen(): void;
}

declare const zorlen: RuntimeBridge;

/** Has kernel hosts build the model, one after the other if need be. */
export function openModel(model: ModelFiles, viewer: ModelViewer): OpenModel {
  let parameters: JsonObject = {};
  let hosted: HostedModel | undefined;
  let isLeaving = false;

  const buildOnHosts = async () => {
    for (let failures = 0; ;) {
      const port = await requestRuntimePort(zorlen, { purpose: 'ephemeral' });
      hosted = new HostedModel(port, { model, parameters }, viewer);
      const reason = await hosted.ended;
      if (isLeaving) return;
      hosted.close(); // it may be there still, and only refuse to begin
      failures = hosted.hasShown ? 0 : failures + 1;
      // A model that ends its host before anything is seen would do so for ever.
      if (failures === 2) throw new Error(reason);
      viewer.onRestart();
    }
  };
  const reopen = () => {
    viewer.onState({ name: 'building' });
    buildOnHosts().catch((error: unknown) => {
      viewer.onState({ name: 'stopped', reason: messageOf(error) });
    });
  };
  reopen();
  // Otherwise a page that reloads would leave its host behind, perhaps in an endless loop.
  addEventListener('pagehide', () => {
    isLeaving = true;
    hosted?.close();
  });

  return {
    change(values, transient) {
      parameters = values;
      void hosted?.change({ parameters, transient });
    },
    reopen,
  };
}

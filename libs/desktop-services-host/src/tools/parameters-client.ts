/*
 * Gives an agent a way to read and change the saved parameters of a model. Reading asks the
 * runtime to describe the model and joins that manifest with the saved record, or with the default
 * one. Changing goes through the actor for that folder and entry instead: the request gets an id,
 * and the outcome is picked out of the actor's reports by that id. Both paths end in the same
 * function, which shapes a manifest and a record into the answer.
 */
import type { ModelParameters, ParametersClient } from '@zorlen/chat';
import { CodedError, onAbort, randomUuid } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import { withRuntime } from '@zorlen/model-clients';
import {
  defaultParameterRecord,
  manifestOf,
  parameterEntryPath,
  projectParameterValues,
  requireParameterRecord,
  unusedParameterValues,
  type ParameterOutcome,
  type ParameterSetActor,
} from '@zorlen/parameters';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import type { AgentProject } from '../parts.ts';

export interface ParametersClientOptions {
  /** The folder whose models these are. */
  readonly folder: string;
  /**
   * Called once for each read, so that file access is tied to the abort signal of that read.
   */
  readonly filesFor: (signal: AbortSignal) => Pick<ToolFileSystem, 'exists' | 'readBinaryFile'>;
  readonly runtimeClientFor: (folder: string) => Promise<RuntimeClient>;
  /** The one editor of saved parameters, also for the person. */
  readonly parameters: AgentProject['parameters'];
}

/** Lets an agent read and change the saved parameters of models. */
export function createParametersClient(options: ParametersClientOptions): ParametersClient {
  const { folder, filesFor, runtimeClientFor, parameters } = options;
  return {
    async read(entry, signal) {
      const runtime = () => runtimeClientFor(folder);
      const manifest = await withRuntime({ runtime }, signal, async (client) =>
        manifestOf(await client.describe({ source: { path: entry }, signal })),
      );
      const files = filesFor(signal);
      const path = parameterEntryPath(entry);
      // Only a missing file stands for the default record. The bytes of a file that exists have to
      // pass the check, with no fallback here.
      const record = (await files.exists(path))
        ? requireParameterRecord(await files.readBinaryFile(path))
        : defaultParameterRecord;
      return modelParametersOf(manifest, record);
    },
    async apply(entry, operation, signal) {
      const actor = parameters.open(folder, entry);
      // The agent may have changed the model a moment ago, before the watch has told of it.
      actor.send({ type: 'watch.changed', refresh: 'manifest' });
      const requestId = randomUuid();
      // Listening starts before the submit, since an outcome reported while the actor handles that
      // event would otherwise be missed.
      const settled = outcomeOf(actor, requestId);
      actor.send({ type: 'submit', request: { requestId, operation } });
      // An abort only asks the actor to cancel. The wait goes on until the actor reports how it
      // ended, so a change that was committed first still returns its values.
      const forget = onAbort(signal, () => actor.send({ type: 'cancel', requestId }));
      const outcome = await settled.finally(forget);
      if (outcome.status !== 'committed') {
        const code = outcome.status === 'rejected' ? 'validationError' : 'ioError';
        throw new CodedError(code, outcome.message);
      }
      // Read after the commit, when the actor is taken to hold a current manifest and record; the
      // assertion relies on that.
      const { manifest, entry: record } = actor.getSnapshot().context.current!;
      return modelParametersOf(manifest, record, operation.group);
    },
  };
}

/** The values of a group. One that was renamed or deleted gives way to the one in force. */
function modelParametersOf(
  manifest: ParameterManifest,
  record: ParameterRecord,
  changed = record.activeGroup,
): ModelParameters {
  const { activeGroup, groups } = record;
  // With 'a' active and a change to 'b', the values of 'b' are shown, with group 'b' next to
  // activeGroup 'a'. If the change deleted 'b', those of 'a' are shown and group is left out.
  const group = Object.hasOwn(groups, changed) ? changed : activeGroup;
  // This copy names the shown group as the active one for the two projections, while the answer
  // still reports the record's own activeGroup.
  const shown = { ...record, activeGroup: group };
  const unusedValues = unusedParameterValues(manifest, shown);
  return {
    activeGroup,
    ...(group !== activeGroup && { group }),
    groups: Object.keys(groups),
    parameters: projectParameterValues(manifest, shown),
    ...(Object.keys(unusedValues).length > 0 && { unusedValues }),
  };
}

function outcomeOf(actor: ParameterSetActor, requestId: string): Promise<ParameterOutcome> {
  const { promise, resolve, reject } = Promise.withResolvers<ParameterOutcome>();
  // The listener hears reports about other requests to the same actor too, so each branch compares
  // the id before it settles the promise.
  const { unsubscribe } = actor.on('*', (report) => {
    if (report.type === 'settled' || report.type === 'command-rejected') {
      if (report.outcome.requestId === requestId) resolve(report.outcome);
    } else if (report.type === 'cancelled' && report.requestId === requestId) {
      reject(new CodedError('ioError', 'The change was withdrawn before it was saved.'));
    }
  });
  return promise.finally(unsubscribe);
}

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, randomUuid } from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { createCaptures } from '../actors/captures.ts';
import { createCheckoutEffects } from '../actors/checkouts.ts';
import { createLeases } from '../actors/leases.ts';
import { createOperations } from '../actors/operations.ts';
import { createRecording } from '../actors/recording.ts';
import { mintStart, noteStart } from '../actors/start-revision.ts';
import type { SaveAnswer } from '../channel/requests.ts';
import type { RevisionRow } from '../contract/history.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { readGitPerson } from '../git/person.ts';
import { createNativeGitRevisionPort, type LocalRevisionPort } from '../git/port.ts';
import { readHistory } from '../history/listings.ts';
import { openControlRecord } from '../records/control-record.ts';
import { createOperationLog, recordDevicesOf } from '../records/operation-log.ts';
import type { CheckoutStatusChanged, CutAnswer } from '../workflows/facts.ts';
import { runCheckout } from '../workflows/run-checkout.ts';
import { watchCheckout } from './watching.ts';

export interface ProjectRevisionsOptions {
  /** The project folder. */
  readonly workspaceRoot: string;
  readonly projectId: string;
  /** Reads and watches the folder. */
  readonly files: FileSystemProvider;
  /** Writes into it. */
  readonly writer: FileSystemProvider & Required<Pick<FileSystemProvider, 'writeFileChecked'>>;
  readonly warn: (message: string, error: unknown) => void;
  /** How long nobody may have written anything before it is saved. */
  readonly quietMilliseconds?: number;
}

export interface ProjectRevisions {
  readonly port: LocalRevisionPort;
  readonly status: CheckoutStatusChanged | undefined;
  save(trigger?: CutTrigger): Promise<SaveAnswer>;
  history(limit?: number): Promise<RevisionRow[]>;
  /** Hears of the status now, and of each that follows. */
  onStatus(listener: (status: CheckoutStatusChanged) => void): () => void;
  /** Saves what is left, and stops. */
  close(): Promise<void>;
}

/** Long enough for a thought between two edits. */
const defaultQuietMilliseconds = 5000;

/** Git looks by itself whether there is enough to pack. */
const savesBetweenTidying = 100;

/** A full disk or a missing program may be mended meanwhile. */
const retryMilliseconds = 60_000;

/** Keeps a project saved while it is edited. Fails where the folder's repository can't keep revisions. */
export async function openProjectRevisions(
  options: ProjectRevisionsOptions,
): Promise<ProjectRevisions> {
  const { workspaceRoot, projectId, files, writer, warn } = options;
  const port = createNativeGitRevisionPort({
    repositoryPath: workspaceRoot,
    // Beside the project, so that no checkout lies in another.
    checkouts: { projectId, directory: join(workspaceRoot, '..', '.qiv', 'checkouts', projectId) },
  });
  if (!existsSync(join(workspaceRoot, '.git'))) await noteStart(writer);
  await port.initStore();
  const person = await readGitPerson({ repositoryPath: workspaceRoot });

  const recording = createRecording(port);
  const captures = createCaptures({ port, recording, filesOf: () => files });
  const identity = { resolve: async () => person, via: 'desktop' };
  await mintStart({ port, captures, recording, identity, files: writer });
  const devices = openControlRecord(
    join(workspaceRoot, '.git', 'qiv', 'devices.json'),
    recordDevicesOf,
  );
  const operations = createOperations(createOperationLog(port, devices), identity, warn);
  const effects = createCheckoutEffects({
    port,
    operations,
    recording,
    captures,
    leases: createLeases(join(workspaceRoot, '.git', 'qiv', 'leases')),
    identity,
    writerOf: () => writer,
    warn,
  });

  const listeners = new Set<(status: CheckoutStatusChanged) => void>();
  const asked = new Map<string, (answer: SaveAnswer) => void>();
  let status: CheckoutStatusChanged | undefined;
  let generation = 0;
  let savesToTidy = savesBetweenTidying;
  let callOffSave: (() => void) | undefined;

  const saveAfter = (milliseconds: number) => {
    callOffSave?.();
    callOffSave = after(milliseconds, () => void save('idle'));
  };
  const hear = (fact: CutAnswer | CheckoutStatusChanged) => {
    if (fact.type !== 'checkoutStatusChanged') return answerAsker(fact);
    status = fact;
    if (fact.status === 'dirty') saveAfter(options.quietMilliseconds ?? defaultQuietMilliseconds);
    if (fact.status === 'failed') saveAfter(retryMilliseconds);
    for (const listener of listeners) listener(fact);
  };
  const answerAsker = (fact: CutAnswer) => {
    if (fact.type === 'revisionMinted') {
      savesToTidy -= 1;
      if (savesToTidy === 0) {
        savesToTidy = savesBetweenTidying;
        port.tidyStore().catch((error: unknown) => warn('The history could not be packed.', error));
      }
    }
    asked.get(fact.requestId ?? '')?.(saveAnswerOf(fact));
    asked.delete(fact.requestId ?? '');
  };
  const checkout = runCheckout(liveCheckoutId, effects, hear);

  const save = (trigger: CutTrigger = 'save'): Promise<SaveAnswer> => {
    const requestId = randomUuid();
    const answer = Promise.withResolvers<SaveAnswer>();
    asked.set(requestId, answer.resolve);
    checkout.send({ type: 'cut', requestId, trigger, leaseIds: [] });
    return answer.promise;
  };
  const changed = (paths?: readonly string[]) => {
    generation += 1;
    checkout.send({ type: 'changed', generation, ...(paths && { paths }) });
    if (status?.status === 'dirty')
      saveAfter(options.quietMilliseconds ?? defaultQuietMilliseconds);
  };
  const endWatch = await watchCheckout(files, changed, warn);

  return {
    port,
    get status() {
      return status;
    },
    save,
    history: (limit) => readHistory(port, { limit }),
    onStatus(listener) {
      listeners.add(listener);
      if (status) listener(status);
      return () => listeners.delete(listener);
    },
    async close() {
      callOffSave?.();
      await endWatch();
      const answer = await save('close');
      checkout.stop();
      await operations.settled();
      callOffSave?.();
      if (answer.status === 'failed') throw new Error(answer.reason);
    },
  };
}

function saveAnswerOf(fact: CutAnswer): SaveAnswer {
  switch (fact.type) {
    case 'revisionMinted':
      return { status: 'saved', revisionId: fact.revisionId };
    case 'nothingToSave':
      return { status: fact.waitFor || fact.heldBy ? 'waiting' : 'nothingToSave' };
    case 'casLost':
      return { status: 'failed', reason: 'Something else changed this project first. Try again.' };
    case 'cutFailed':
      return { status: 'failed', reason: fact.reason };
    case 'cutCancelled':
      return { status: 'nothingToSave' };
  }
}

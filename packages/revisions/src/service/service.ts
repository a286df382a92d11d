import { existsSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { Topic } from '@zorlen/core';
import type { PersonsChange } from '@zorlen/filesystem';
import type { ProjectDecisions } from '@zorlen/types';
import { createChatSharing } from '../actors/chat-sharing.ts';
import type { Conflicts } from '../actors/conflicts.ts';
import { createProjectEffects } from '../actors/lines.ts';
import { editsOf, type PersonsEdit } from '../actors/persons-edits.ts';
import { takeRunMark } from '../actors/run-marks.ts';
import type { TypedEdit } from '../actors/typed-edits.ts';
import { hasNoWork } from '../actors/yielding.ts';
import type {
  CloudProject,
  RevisionRequest,
  SaveAnswer,
  SignInAnswer,
} from '../channel/requests.ts';
import type { RevisionChannelFrame, RevisionEvent, RevisionStatus } from '../channel/status.ts';
import type { CloudAccount } from '../cloud/service.ts';
import type { RevisionHistoryView } from '../contract/history.ts';
import type { RevisionPort, VersionTagRequest } from '../contract/port.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import type { HostPasswords } from '../git/passwords.ts';
import type { RunChats } from '../history/run-chats.ts';
import { createHistoryView } from '../history/view.ts';
import { createIntents } from '../placement/intents.ts';
import {
  createTurnSessions,
  retireLeasesWithoutChat,
  type TurnSessions,
} from '../placement/sessions.ts';
import type { CheckoutStatusChanged } from '../workflows/facts.ts';
import type { ProjectEvent } from '../workflows/project-state.ts';
import type { CheckoutRemoval } from '../workflows/remove-checkout.ts';
import { runProject, type RunningProject } from '../workflows/run-project.ts';
import { createRevisionActors, type CheckoutFiles } from './actors.ts';
import { followMoves, lastPush, pushExplicitly } from './backup.ts';
import { beginHistory } from './begin-history.ts';
import { createBranchCheckouts } from './branch-checkouts.ts';
import { createBranchFolders } from './branch-folders.ts';
import { watchCheckouts } from './checkout-watches.ts';
import { openChildren } from './children.ts';
import type { EngineFailure } from './engine-failures.ts';
import { watchGitMoves } from './git-moves.ts';
import { createIdleSaves } from './idle-saves.ts';
import { createLargeFiles } from './large-files.ts';
import { openRepository } from './open-repository.ts';
import { createPageView } from './page-view.ts';
import { assertReady } from './readiness.ts';
import { createRevisionFolders } from './revision-folders.ts';
import { createSaveCheckout, type SaveCheckout } from './saves.ts';
import { createShownCheckout, type ShownCheckout } from './shown-checkout.ts';
import { createSyncAttempts, type SyncAttempt } from './sync-attempts.ts';
import { tidyAfterSaves } from './tidying.ts';

export interface ProjectRevisionsOptions {
  /** The project folder. */
  readonly workspaceRoot: string;
  readonly projectId: string;
  /** Gives the files of the project folder, or of the folder of a branch. */
  readonly openFolder: (root: string) => CheckoutFiles;
  /** Lets pages build the models of a folder, until the answer is called. */
  readonly admitFolder: (root: string) => () => void;
  /** Settles once pages can have the folders that were admitted. Absent: at once. */
  readonly foldersAdmitted?: () => Promise<void>;
  /** Keeps where the person wants the project backed up. */
  readonly decisions: ProjectDecisions;
  /** A folder of Qiv's own for this project, where Git works when it talks to remotes. Whatever lies there is replaced. */
  readonly relayFolder: string;
  readonly warn: (message: string, error: unknown) => void;
  /** What this computer is called where its changes arrive: by the name that its system has, if nobody says otherwise. */
  readonly computer?: string;
  /** Hears of each failure of Git and its repository, and of what a remote has refused. */
  readonly engineFailed?: (failure: EngineFailure) => void;
  /** Hears how each try to reach the backup has ended. */
  readonly syncAttempted?: (attempt: SyncAttempt) => void;
  /** Keeps the passwords of Git hosts. Without it, only the person's own Git signs in. */
  readonly passwords?: HostPasswords;
  /** The person's account in the maker's cloud. Without one, projects are kept elsewhere. */
  readonly cloudAccount?: () => CloudAccount | undefined;
  /** How long nobody may have written anything before it is saved. */
  readonly quietMilliseconds?: number;
  /** After so long, it is saved although somebody still writes. */
  readonly longestMilliseconds?: number;
}

export interface ProjectRevisions extends ShownCheckout {
  readonly port: RevisionPort;
  readonly history: RevisionHistoryView;
  readonly runChats: Pick<RunChats, 'addTo'>;
  /** A folder with the files as they were. */
  openRevision(revisionId: string): Promise<{ readonly root: string }>;
  /** A folder with the files of the branch as they are now, where its agent works in them. */
  openBranch(branch: string): Promise<{ readonly root: string }>;
  readonly conflicts: Pick<Conflicts, 'readConflict' | 'recordEditorConflict'>;
  /** For the turns of agents. */
  readonly turns: Pick<TurnSessions, 'placement' | 'executions'>;
  /** Somebody waits for files of this folder whose bytes are still to come. */
  hurryLargeFiles(root: string, paths: readonly string[]): void;
  /** Asks again for large files that are still to come, from now on also the remote with this address. */
  fetchLargeFiles(from?: string): Promise<void>;
  /** The folder that the branch gets when an agent works on it. */
  checkoutIdOf(branch: string): Promise<string>;
  /** Saves the files of a branch, and puts its folder away. Returns why that can't be done, if so. */
  removeCheckout(removal: CheckoutRemoval): Promise<string | undefined>;
  /** The files of the project folder become those of the branch. */
  switchTo(request: { readonly requestId: string; readonly branch: string }): Promise<void>;
  readonly status: RevisionStatus;
  /** What the project folder has told of itself. */
  readonly live: CheckoutStatusChanged | undefined;
  nameVersion(
    version: Pick<VersionTagRequest, 'revisionId' | 'name' | 'number' | 'note'>,
  ): Promise<void>;
  /** What the person has in the cloud and could have here. */
  cloudProjects(): Promise<readonly CloudProject[]>;
  /** Lets the person in at a Git host, also later and for large files. */
  signIn(
    request: Omit<Extract<RevisionRequest, { readonly type: 'signIn' }>, 'type'>,
  ): Promise<SignInAnswer>;
  /** Pushes where the person decides when. Fails with what they can do. */
  push(repositoryUrl: string): Promise<void>;
  /** Whether an agent works in the project folder. Then the history has to be told what the person does there. */
  readonly isAgentThere: boolean;
  /** Tells what the person has typed while an agent works in the project folder. It is saved as theirs. */
  noteTyped(edit: TypedEdit): void;
  /** Tells likewise which files they have made, replaced, moved or deleted there. */
  noteChanges(changes: readonly PersonsChange[]): void;
  send(event: ProjectEvent): void;
  /** What the first page is to hear of the opening. */
  takeNotices(): readonly RevisionEvent[];
  /** What pages are to hear. */
  readonly frames: Topic<RevisionChannelFrame>;
  /** Saves what is left, and stops. */
  close(): Promise<void>;
}

/** Keeps a project saved while it is edited. Fails where the folder's repository can't keep revisions. */
export async function openProjectRevisions(
  options: ProjectRevisionsOptions,
): Promise<ProjectRevisions> {
  const { workspaceRoot, projectId, warn } = options;
  await assertReady(workspaceRoot);
  // Beside the project, so that no checkout lies in another.
  const checkoutsDirectory = join(workspaceRoot, '..', '.qiv', 'checkouts', projectId);
  const { port, cloud, signIn } = openRepository({ ...options, checkoutsDirectory });
  const hasRepository = existsSync(join(workspaceRoot, '.git')); // before anything of ours lies there
  const actors = await createRevisionActors({
    ...options,
    port,
    cloud,
    forgetPassword: signIn.forget,
    computer: options.computer ?? hostname().replace(/\.local$/, ''),
  });
  const files = actors.writerOf({ root: workspaceRoot });
  const notices = await beginHistory({ ...actors, files, hasRepository });
  const marks = await takeRunMark(actors.recordOf('marks'));
  await retireLeasesWithoutChat(workspaceRoot, actors.leases, marks).catch((error: unknown) =>
    warn('The runs that hold files could not be looked through.', error),
  );
  if (marks.isAlone) {
    await port
      .findMovedCheckouts()
      .catch((error: unknown) => warn('The folders of branches could not be found.', error));
  }

  const gitMoves = await watchGitMoves(port); // from before the checkouts are read
  const syncAttempts = createSyncAttempts(options.syncAttempted);
  const project = runProject(
    projectId,
    createProjectEffects(actors),
    openChildren({ ...actors, syncAttempts }, marks),
  );
  // Whoever listens does so before the machines have anything to tell.
  actors.conflicts.keptEdits.subscribe(() => project.send({ type: 'conflictsChanged' }));
  project.facts.subscribe((fact) => {
    if (fact.type === 'revisionMinted') syncAttempts.saved();
  });
  tidyAfterSaves({ ...actors, project });
  const stopMoves = followMoves(project, cloud, port, projectId);
  const saveCheckout = createSaveCheckout(project);
  const idleSaves = createIdleSaves({ ...options, ...actors, project, saveCheckout });
  const largeFiles = createLargeFiles({ ...actors, project });
  const pages = createPageView({ ...actors, project, largeFiles });

  await untilCheckoutsAreKnown(project).catch(async (error: unknown) => {
    stopMoves();
    project.stop();
    await marks.release(); // it may be tried again
    throw error;
  });

  const branchCheckouts = createBranchCheckouts({ ...actors, project, saveCheckout, pages });
  const endWatches = await watchCheckouts({
    ...actors,
    project,
    changed(change) {
      idleSaves.changed(change.checkoutId);
      pages.tell({ type: 'checkout.changed', ...change });
    },
  });

  const endMoves = gitMoves.follow(project);

  const turns = createTurnSessions({
    ...actors,
    project,
    marks,
    checkoutsDirectory,
    placeIntent: createIntents({ ...actors, project, files }),
    saveBeside: (checkoutId) => saveCheckout(checkoutId, 'hidden'),
    sharing: createChatSharing(actors),
  });
  const noteEdit = (edit: PersonsEdit) => {
    if (!actors.agentSteps.typed(liveCheckoutId, edit)) return;
    if ('from' in edit) void turns.noteMove(liveCheckoutId, edit);
    idleSaves.typed();
  };
  const revisionFolders = createRevisionFolders({
    ...options,
    ...actors,
    directory: join(checkoutsDirectory, '.earlier'), // no branch can be called so
  });
  const branchFolders = createBranchFolders({ ...options, port, project, revisionFolders });

  return {
    ...createShownCheckout({ ...actors, project, pages, saveCheckout }),
    port,
    history: createHistoryView({ port, ...actors.conflicts }),
    runChats: actors.runChats,
    openRevision: revisionFolders.open,
    openBranch: branchFolders.open,
    conflicts: actors.conflicts,
    turns,
    checkoutIdOf: branchCheckouts.idOf,
    removeCheckout: branchCheckouts.remove,
    switchTo: branchCheckouts.switchTo,
    hurryLargeFiles: largeFiles.hurry,
    fetchLargeFiles: largeFiles.fetch,
    async nameVersion({ revisionId, name, number, note }) {
      const actor = await actors.identity.resolve({ trigger: 'save' });
      await port.tag({ revisionId, name, number, note, actor });
      project.send({ type: 'sync', event: { type: 'recordsChanged' } });
      pages.tell({ type: 'versionsChanged' });
    },
    signIn: (request) => signIn.tryAndKeep(port, request),
    push: (repositoryUrl) => pushExplicitly(project, repositoryUrl),
    cloudProjects: async () => ((await hasNoWork(port)) ? cloud.listProjects() : []),
    takeNotices: () => notices.splice(0),
    frames: pages.frames,
    send: project.send,
    get status() {
      return pages.status;
    },
    get live() {
      return project.state.reports.get(liveCheckoutId);
    },
    get isAgentThere() {
      const live = pages.status.branches?.find(({ checkoutId }) => checkoutId === liveCheckoutId);
      return live !== undefined && live.leaseChatIds.length > 0;
    },
    noteTyped: ({ path, before, after }) => noteEdit({ path, before, after }),
    noteChanges: (changes) => editsOf(changes).forEach(noteEdit),
    async close() {
      idleSaves.stop();
      turns.close();
      branchCheckouts.stop();
      branchFolders.close();
      endMoves();
      await endWatches();
      await largeFiles.close();
      const answers = await saveAll(project, port, saveCheckout);
      stopMoves();
      await lastPush(project);
      actors.transfers.stop();
      project.stop();
      await Promise.all([
        actors.operations.settled(),
        actors.comparisons.close(),
        revisionFolders.closeAll(),
        marks.release(),
      ]);
      const failed = answers.find((answer) => answer.status === 'failed');
      if (failed) throw new Error(failed.reason);
    },
  };
}

async function saveAll(
  project: RunningProject,
  port: RevisionPort,
  saveCheckout: SaveCheckout,
): Promise<SaveAnswer[]> {
  const findLeft = async () => {
    const places = await port.listWorktrees().catch(() => undefined);
    const wasDeleted = (checkoutId: string) => places?.every(({ id }) => id !== checkoutId);
    return project.state.checkouts.filter(({ id }) => !wasDeleted(id)).map(({ id }) => id);
  };
  const save = async (id: string) => ({ id, answer: await saveCheckout(id, 'close') });
  const answers = await Promise.all((await findLeft()).map(save));
  if (answers.every(({ answer }) => answer.status !== 'failed')) return [];
  // The folder of a branch is put away once its agents are done, with all saved.
  const left = await findLeft();
  return answers.flatMap(({ id, answer }) => (left.includes(id) ? answer : []));
}

/** Nothing can be saved before the checkouts are known. */
async function untilCheckoutsAreKnown(project: RunningProject): Promise<void> {
  const waiting = new AbortController();
  const known = project.statuses.first(
    ({ registrySettled }) => registrySettled || undefined,
    waiting,
  );
  const failure = project.facts.first(
    (fact) => (fact.type === 'checkoutFailed' ? fact.reason : undefined),
    waiting,
  );
  const reason = await Promise.race([known.then(() => undefined), failure]);
  waiting.abort();
  if (reason !== undefined) throw new Error(reason);
}

/*
 * Builds the parts that save, merge and send the revisions of one project and returns them as a
 * single record. The parts share one port, one identity and one set of leases, fences and
 * captures, so what one of them notes is there for the others. Their records go into `.git/qiv`
 * below the workspace root, while folders are opened on first use and then kept by root. The order
 * of the steps counts: recording and leases come before what is made from them, and the agent
 * steps are resumed before the caller gets anything.
 */
import { join } from 'node:path';
import type { JsonValue } from '@zorlen/core';
import { openFolderLinks, qivPathPolicy } from '@zorlen/filesystem';
import { requireParameterRecord, serializeParameterRecord } from '@zorlen/parameters';
import type { FileSystemProvider, ParameterRecord, ProjectDecisions } from '@zorlen/types';
import { createAgentSteps } from '../actors/agent-steps.ts';
import { createAgentsEdits } from '../actors/agents-edits.ts';
import { createAdoption } from '../actors/adoption.ts';
import { createBranchPlaces } from '../actors/branch-places.ts';
import { createChats } from '../actors/chats.ts';
import { createConflicts } from '../actors/conflicts.ts';
import { createExports } from '../actors/exports.ts';
import { createFences } from '../actors/fences.ts';
import { openKeptTyping } from '../actors/kept-typing.ts';
import { createLeases } from '../actors/leases.ts';
import { createRunChats } from '../history/run-chats.ts';
import { createOperations } from '../actors/operations.ts';
import type { RevisionIdentity } from '../actors/provenance.ts';
import { createPutAwayRepositories } from '../actors/put-away-repositories.ts';
import { createReplacements } from '../actors/replacements.ts';
import { createRemovedCheckouts } from '../actors/removed-checkouts.ts';
import { createTransfers } from '../actors/transfers.ts';
import { createTreeWrites } from '../actors/tree-writes.ts';
import type { CloudService } from '../cloud/service.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { readGitPerson } from '../git/person.ts';
import type { TreeWriter } from '../materialize/landing.ts';
import type { MergeOptions } from '../merge/trees.ts';
import type { PlaceholderWriter } from '../large-objects/placeholders.ts';
import { openBackedUp } from '../records/backed-up.ts';
import { openControlRecord } from '../records/control-record.ts';
import { createOperationLog, recordDevicesOf } from '../records/operation-log.ts';
import { openSyncQueue } from '../records/sync-queue.ts';
import { createCaptures } from '../saving/captures.ts';
import { createComparisons } from '../saving/comparisons.ts';
import { createEarlierFiles } from '../saving/earlier-files.ts';
import { createFilteredFiles } from '../saving/filtered-files.ts';
import { createOwnRepositories } from '../saving/own-repositories.ts';
import { createRecording } from '../saving/recording.ts';
import { createStayingFiles } from '../saving/staying-files.ts';
import { fillFolder } from './revision-folders.ts';

/** The files of one checkout. */
export interface CheckoutFiles {
  /** Reads and watches them. */
  readonly files: FileSystemProvider;
  readonly writer: TreeWriter & PlaceholderWriter;
}

export interface RevisionActorsOptions {
  /**
   * The main checkout. Its `.git` folder also takes the records of the other checkouts, which are
   * told apart by checkout id.
   */
  readonly workspaceRoot: string;
  readonly projectId: string;
  readonly cloud: CloudService;
  /** Forgets with what the person signs in at the address. */
  readonly forgetPassword?: (url: string) => Promise<void>;
  readonly port: RevisionPort;
  /** What the person has decided about the project, and what is known of it on this computer alone. */
  readonly decisions: ProjectDecisions;
  /**
   * Called at most once for a root, since the answer is kept for as long as the actors live.
   */
  readonly openFolder: (root: string) => CheckoutFiles;
  /** What this computer is called. */
  readonly computer: string;
  readonly warn: (message: string, error: unknown) => void;
}

/**
 * Taken from what the function returns, so a part added to that record is in the type without a
 * second edit.
 */
export type RevisionActors = Awaited<ReturnType<typeof createRevisionActors>>;

/** What the effects of all machines of a project share. */
export async function createRevisionActors(options: RevisionActorsOptions) {
  const { workspaceRoot, projectId, port, openFolder, cloud, computer, warn } = options;
  // A name may hold a slash: `ignored/a.json` becomes `.git/qiv/ignored/a.json` below the
  // workspace root.
  const recordOf = (name: string) => join(workspaceRoot, '.git', 'qiv', name);
  // Read once. A name changed in Git's settings later on is seen when the actors are created
  // again.
  const person = await readGitPerson({ repositoryPath: workspaceRoot });
  const identity: RevisionIdentity = {
    // Without a run the person is the author. With `runId` "r1" it is the agent of that run, and
    // the person stands in `onBehalfOf`.
    resolve: async ({ runId }) =>
      runId === undefined ? person : { kind: 'agent', id: 'Agent', runId, onBehalfOf: person },
    via: 'desktop',
  };

  // Keyed by the root exactly as written, so two spellings of one folder would be opened twice.
  const opened = new Map<string, CheckoutFiles>();
  // `files` and `writer` of a root come from the same opened object, whichever of them is asked
  // for first.
  const folderOf = ({ root }: Pick<CheckoutPlace, 'root'>) =>
    opened.getOrInsertComputed(root, openFolder);
  // Asks the port at each call. Only a plain `true` counts, so a port that says nothing of links
  // is taken to have them.
  const areTexts = async () => (await port.describe()).lacksLinks === true;
  const lacksModes = async () => (await port.describe()).lacksModes === true;
  // Unlike the folders, the links are opened anew at each call.
  const linksOf = ({ root }: Pick<CheckoutPlace, 'root'>) =>
    openFolderLinks(root, { policy: qivPathPolicy, areTexts });
  const filesOf = (place: Pick<CheckoutPlace, 'root'>) => folderOf(place).files;
  const writerOf = (place: Pick<CheckoutPlace, 'root'>) => folderOf(place).writer;

  const earlierFiles = createEarlierFiles({ port, recordsFolder: recordOf('earlier') });
  const recording = createRecording(port, earlierFiles);
  // `isAgentThere` uses `leases`, which is declared further down. That works as long as it is
  // called after this function has got there; a call during creation would throw.
  const stayingFiles = createStayingFiles({
    port,
    filesOf,
    // Encoding keeps an id to one file name: `a/b` becomes `a%2Fb.json` and makes no folder of its
    // own. The folder differs for each kind of record, as the ids are the same.
    recordPathOf: (checkoutId) => recordOf(`ignored/${encodeURIComponent(checkoutId)}.json`),
    isAgentThere: async (id) =>
      (await leases.readLeases()).some(({ checkoutId }) => checkoutId === id),
  });
  const filteredFiles = createFilteredFiles({
    port,
    recordPathOf: (checkoutId) => recordOf(`filtered/${encodeURIComponent(checkoutId)}.json`),
  });
  const ownRepositories = createOwnRepositories({
    port,
    recordPathOf: (checkoutId) => recordOf(`left/${encodeURIComponent(checkoutId)}.json`),
  });
  const captures = createCaptures({
    workspaceRoot,
    port,
    recording,
    stayingFiles,
    filteredFiles,
    ownRepositories,
    filesOf,
  });
  const runChats = createRunChats({ workspaceRoot, path: recordOf('runs.jsonl') });
  // Takes `runChats`, which therefore has to be made before it.
  const leases = createLeases(recordOf('leases'), runChats);
  const withFence = createFences();
  const branchPlaces = createBranchPlaces({ port, locksFolder: recordOf('new-folders') });
  const devices = openControlRecord(recordOf('devices.json'), recordDevicesOf);
  const log = createOperationLog(port, devices);
  const removed = createRemovedCheckouts(port, recordOf('removed-checkouts.json'));
  const operations = createOperations(log, removed, identity, computer, warn);
  const replacements = createReplacements(recordOf('replacing'));
  const places = { branchPlaces, leases, withFence };
  const putAwayRepositories = createPutAwayRepositories(options);
  // Spread into several parts below and into the result, so they hold the same instances. A second
  // set of leases or fences made elsewhere would not be the one these use.
  const shared = { port, identity, recording, captures, earlierFiles, ...places };
  const conflicts = createConflicts({ ...shared, operations, mergeOptions });
  // A writer in spite of its name, for the main checkout. This line already opens that folder.
  const files = writerOf({ root: workspaceRoot });
  const keptTyping = openKeptTyping({ port, captures, path: recordOf('typed.json') });
  const agentSteps = createAgentSteps({ ...shared, keptTyping, mergeOptions });
  // Nobody gets the actors before this has settled, and if it fails, creating them fails too.
  await agentSteps.resume();
  return {
    ...shared,
    putAwayRepositories,
    replacements,
    runChats,
    workspaceRoot,
    projectId,
    computer,
    cloud,
    ...(options.forgetPassword && { forgetPassword: options.forgetPassword }),
    agentSteps,
    agentsEdits: createAgentsEdits({ port, filesOf, mergeOptions }),
    adoption: createAdoption(port),
    transfers: createTransfers(),
    chats: createChats({ port, files, identity, operations, warn }),
    exports: createExports({ port, files, recording, identity }),
    backedUp: openBackedUp(recordOf('backed-up.json')),
    queue: openSyncQueue(join(workspaceRoot, '.git')),
    stayingFiles,
    comparisons: createComparisons({
      ...shared,
      stayingFiles,
      filteredFiles,
      filesOf,
      pathOf: (checkoutId) => recordOf(`compared/${encodeURIComponent(checkoutId)}.json`),
    }),
    warn,
    filesOf,
    writerOf,
    operations,
    mergeOptions,
    recordOf,
    // The two strings change places on the way to `fillFolder`, which takes the revision first.
    // The types would not notice a mix-up.
    fillCheckout: (root: string, revisionId: string) =>
      fillFolder(
        { port, putAwayRepositories, recording, workspaceRoot, sharesPackages: false },
        revisionId,
        root,
      ),
    treeWrites: createTreeWrites({
      ...shared,
      conflicts,
      ownRepositories,
      putAwayRepositories,
      mergeOptions,
      // The kept folder is copied and gets fresh links. `lacksModes` is passed as the function,
      // not as its answer.
      folderOf: (place) => ({ ...folderOf(place), links: linksOf(place), lacksModes }),
      replacements,
    }),
    conflicts,
  };
}

/** Saved parameters are merged value by value, and only into what is a valid record again. */
const mergeOptions: MergeOptions = {
  parameters: {
    read: (bytes) => requireParameterRecord(bytes) as unknown as JsonValue,
    serialize(value) {
      const bytes = serializeParameterRecord(value as unknown as ParameterRecord);
      // Reads back what was just written and drops the result. The call is there to throw when
      // merging has made something that is no valid record, before the bytes are handed on.
      requireParameterRecord(bytes);
      return bytes;
    },
  },
};

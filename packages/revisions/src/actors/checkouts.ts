import { isDeepStrictEqual } from 'node:util';
import { codeOf, pause } from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { MissingContentsError, RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort, RevisionRename } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { readDeferred } from '../merge/deferred.ts';
import type { Captures } from '../saving/captures.ts';
import type { Comparisons } from '../saving/comparisons.ts';
import { placeOf, rootOf } from '../saving/places.ts';
import type { Recordable, Recording } from '../saving/recording.ts';
import type { CaptureRequest, CheckoutEffects, CheckoutHead } from '../workflows/effects.ts';
import type { CutOfTurn } from '../workflows/facts.ts';
import { attemptIdOf } from '../workflows/turn-keys.ts';
import type { Adoption } from './adoption.ts';
import type { AgentsEdits } from './agents-edits.ts';
import { isStill, type AgentSteps, type PersonsEdits, type SeenSteps } from './agent-steps.ts';
import type { BranchPlaces } from './branch-places.ts';
import { createHandles } from './handles.ts';
import type { Fences } from './fences.ts';
import type { Leases } from './leases.ts';
import type { Operations } from './operations.ts';
import type { PersonsEdit } from './persons-edits.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import type { Replacements } from './replacements.ts';
import { rowOnLine } from './rows.ts';
import { pathsOfOthers } from './shared-files.ts';
import { summaryOf } from './titles.ts';
import { changedMeanwhile, type TreeWrites } from './tree-writes.ts';

export interface CheckoutEffectsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'listTree'
    | 'listWorktrees'
    | 'headMark'
    | 'headsSince'
    | 'indexMark'
    | 'readRevision'
    | 'readTree'
    | 'writeRevision'
    | 'updateRef'
    | 'readHead'
    | 'readRef'
    | 'log'
    | 'listTags'
    | 'firstParentChanges'
    | 'renames'
  >;
  readonly adoption: Pick<Adoption, 'adopt' | 'isAsked'>;
  readonly captures: Captures;
  readonly comparisons: Comparisons;
  readonly recording: Recording;
  readonly leases: Leases;
  readonly agentSteps: AgentSteps;
  readonly agentsEdits: Pick<AgentsEdits, 'ownParts'>;
  readonly operations: Operations;
  readonly identity: RevisionIdentity;
  readonly withFence: Fences;
  readonly branchPlaces: Pick<BranchPlaces, 'inOrder'>;
  readonly treeWrites: Pick<TreeWrites, 'operationAt' | 'repair'>;
  readonly replacements: Pick<Replacements, 'mark'>;
  readonly writerOf: (
    place: CheckoutPlace,
  ) => Required<Pick<FileSystemProvider, 'writeFileChecked'>>;
  readonly warn: (message: string, error: unknown) => void;
}

/** The files as they are to be saved, with what was known when they were looked at. */
interface PreparedCut extends Recordable {
  readonly gitMark: string;
  readonly edits: PersonsEdits;
  readonly seen: SeenSteps | undefined;
}

interface WrittenCut {
  readonly revisionId: string;
  /** The checkout's, from before the files were read. */
  readonly gitMark: string;
  readonly seen: SeenSteps | undefined;
  /** The files from which later edits are told. */
  readonly recorded: ImmutableRevisionTree;
  readonly typed: readonly PersonsEdit[];
  /** What the person had changed beside the agent stands in a revision before this one. */
  readonly personsRevisionId?: string;
  /** It lacks what an agent has changed. */
  readonly isPart?: boolean;
}

/** How often files are read again because Git was at work meanwhile. Some prompts write the index all the time. */
const READS_AGAIN = 3;

const longestMoment = 500; // milliseconds
const lookEvery = 20; // milliseconds

/** Saves the files of checkouts. */
export function createCheckoutEffects(options: CheckoutEffectsOptions): CheckoutEffects {
  const { port, recording, leases, operations, identity, writerOf, warn } = options;
  const { agentSteps, replacements } = options;

  /** Prompts and editors lock the index for moments. Who had to wait for them would hear of another program each time. */
  const operationAt = async (place: CheckoutPlace) => {
    for (let waited = 0; ; waited += lookEvery) {
      const operation = await options.treeWrites.operationAt(place);
      if (operation?.kind !== 'locked' || waited >= longestMoment) return operation;
      await pause(lookEvery);
    }
  };
  const cuts = createHandles<PreparedCut>('cut');
  /** What was written last of each checkout, until its branch has it. */
  const written = new Map<string, WrittenCut>();
  /** Attempts that are done, although their leases may still be there. */
  const ended = new Set<string>();

  /** Changes when Git has taken the files to another branch, into a stash or out of one. */
  const gitMarkOf = async (place: CheckoutPlace) =>
    `${await port.headMark(rootOf(place))} ${await port.readRef('refs/stash')}`;

  /**
   * Where the checkout stands, with all that tells of somebody at work there. In a terminal, Git changes the files first, then
   * writes the index, which frees its lock, and tells last which branch they belong to. So that is asked for last here, too.
   */
  const standAt = async (known: CheckoutPlace) => {
    const gitMark = await gitMarkOf(known);
    const indexMark = await port.indexMark(rootOf(known));
    const replacementMark = await replacements.mark(known.id);
    const place = await placeOf(port, known.id);
    return { gitMark, indexMark, replacementMark, place, moves: agentSteps.countMoves(known.id) };
  };

  /** The files, and the branch that they belong to. Never while somebody replaces them. */
  const capture = ({ checkoutId, changedPaths }: CaptureRequest, signal: AbortSignal) =>
    options.withFence(checkoutId, async (fence) => {
      const known = await placeOf(port, checkoutId);
      await options.treeWrites.repair(fence, known);
      let stand = await standAt(known);
      for (let reads = 1; ; reads += 1) {
        const { place, gitMark } = stand;
        const paths = reads === 1 ? changedPaths : undefined;
        const tree = await options.captures.capture(place, paths, signal);
        const waitFor = await operationAt(place);
        const before = stand;
        stand = await standAt(place);
        if (!waitFor && reads <= READS_AGAIN && !isDeepStrictEqual(stand, before)) continue;
        options.comparisons.keepSoon(checkoutId);
        const { branch, baseRevisionId: revisionId } = place;
        return { tree, place: { branch, revisionId }, waitFor, gitMark };
      }
    });

  /** Some files may lie in the store alone. Where somebody has cleaned it up, everything is read again. */
  const retryWithAllRead = <Result>(
    request: CaptureRequest,
    look: (request: CaptureRequest) => Promise<Result>,
  ): Promise<Result> =>
    look(request).catch((error: unknown) => {
      if (codeOf(error) !== 'ENGINE_FAILED') throw error;
      options.captures.forget(request.checkoutId);
      return look({ checkoutId: request.checkoutId });
    });

  /** The same files as before, all of which are in the store then. */
  const readAgain = async (checkoutId: string, treeId: string, signal: AbortSignal) => {
    options.captures.forget(checkoutId);
    const { tree, place } = await capture({ checkoutId }, signal);
    const again = await recording.recordable(tree, place.revisionId);
    if (again.treeId !== treeId) throw changedMeanwhile('the save');
    return again.tree;
  };

  const headOf = async ({ branch, baseRevisionId }: CheckoutPlace): Promise<CheckoutHead> => {
    const head = baseRevisionId && (await port.readRevision(baseRevisionId));
    return head ? { branch, revisionId: head.id, treeId: head.receipt.treeId } : { branch };
  };

  /** Whether the project folder had left its branch when that got this revision. Git logs what the folder's own branch gets. */
  const hadLeft = async (checkoutId: string, revisionId: string) => {
    if (checkoutId !== liveCheckoutId) return false;
    const { heads } = await port.headsSince(0);
    return heads.length > 0 && !heads.includes(revisionId);
  };

  const leaseOn = async (checkoutId: string) =>
    (await leases.readLeases()).find((lease) => lease.checkoutId === checkoutId);

  /** The files without what other agents have changed, who still work there and save it with their own turns. */
  const withoutOthers = async (
    checkoutId: string,
    { key, turnCut }: CutOfTurn,
    files: ImmutableRevisionTree,
    readBefore: () => Promise<ImmutableRevisionTree>,
    findRenames: () => Promise<readonly RevisionRename[]>,
  ) => {
    if (turnCut === 'result') ended.add(attemptIdOf(key));
    const all = (await leases.readLeases()).filter((lease) => lease.checkoutId === checkoutId);
    const own = all.find(({ runId }) => runId === key.runId);
    const others = all.filter((lease) => lease !== own && !ended.has(attemptIdOf(lease)));
    const [other] = others;
    if (!own || !other) return undefined;
    const before = await readBefore();
    // An agent that only begins has changed nothing yet.
    const paths = pathsOfOthers(before, files, turnCut === 'base' ? {} : own, others);
    // Some agents tell only the new name of a file that they have moved.
    if (own.isWide && paths.some((path) => !before.item(path))) {
      const renames = await findRenames().catch(() => []); // the old name may go with this turn
      const moved = renames.filter(({ to }) => paths.includes(to));
      const left = moved.map(({ from }) => from).filter((from) => !own.paths?.includes(from));
      paths.push(...left.filter((from) => !paths.includes(from)));
    }
    if (turnCut === 'base') await leases.writeLease({ ...own, othersPaths: paths });
    const shared = files.with(itemsAt(before, paths));
    const parts = await options.agentsEdits.ownParts({
      before,
      files: shared,
      runId: own.runId,
      others: others.map(({ runId }) => runId),
    });
    paths.push(...parts.keys());
    if (paths.length === 0) return undefined;
    const { chatId, turnId, runId, attempt } = other;
    const tree = shared.with(parts);
    return { tree, paths, leftTo: { chatId, turnId, runId, attempt } };
  };

  const writePersonsPart = async (part: ImmutableRevisionTree, parents: readonly string[]) => {
    const provenance = await provenanceOf(identity, { trigger: 'save', leaseIds: [] });
    const summary = await summaryOf({}, async () => undefined);
    const revision = { tree: part, largeObjects: false, parents, provenance, summary };
    const { commitId } = await port.writeRevision(revision);
    operations.noteMinted(commitId, { kind: 'save', actor: provenance.actor });
    return commitId;
  };

  /** Each revision of the way can be undone by itself. Both are noted at once, or an end in between would wait for the first alone. */
  const recordMoves = (
    branch: string,
    [from, between, to]: readonly [string | undefined, string | undefined, string],
  ) => {
    if (between !== undefined) void operations.recordOperation(branch, from, between);
    void operations.recordOperation(branch, between ?? from, to);
  };

  return {
    async prepareCut(request, signal) {
      const { checkoutId } = request;
      const before = await placeOf(port, checkoutId);
      const busy = await operationAt(before);
      if (busy) return { treeId: '', cutId: '', waitFor: busy };
      // A project that is opened and closed again needn't be read for that.
      const isNeeded = options.adoption.isAsked(checkoutId) || agentSteps.hasTyped(checkoutId);
      const known = isNeeded
        ? undefined
        : await options.comparisons.recorded(checkoutId).catch(() => undefined);
      if (known !== undefined && known === (await headOf(before)).treeId) {
        const { branch, baseRevisionId: revisionId } = before;
        return { treeId: known, cutId: '', nothingToSave: true, place: { branch, revisionId } };
      }
      return retryWithAllRead(request, async (wanted) => {
        const edits = agentSteps.editsBefore(checkoutId);
        const steps = agentSteps.seen(checkoutId);
        const { tree, place, waitFor, gitMark } = await capture(wanted, signal);
        const seen = steps && isStill(steps) ? steps : undefined;
        if (waitFor) return { treeId: '', cutId: '', waitFor };
        const adopted = await options.adoption.adopt(checkoutId, tree);
        const recordable = await recording.recordable(adopted, place.revisionId);
        const { treeId } = recordable;
        if (place.revisionId === undefined && tree.size === 0) {
          return { treeId, cutId: '', nothingToSave: true, place };
        }
        const cutId = cuts.put(checkoutId, { ...recordable, gitMark, edits, seen });
        if (!agentSteps.hasTyped(checkoutId)) return { treeId, cutId, place };
        const hasTyped = (await leaseOn(checkoutId)) !== undefined;
        if (!hasTyped) await agentSteps.forgetTyped(checkoutId);
        return { treeId, cutId, place, hasTyped };
      });
    },

    async writeCut({ cutId, treeId, checkoutId, parents, ...cut }, signal) {
      const { tree, attributesOnDisk, recorded, gitMark, edits, seen } = cuts.take(cutId);
      const known = { gitMark, seen, recorded };
      const lease = cut.turn ? undefined : await leaseOn(checkoutId);
      const isBesideAgent = lease !== undefined || cut.turn?.turnCut === 'result';
      const part = isBesideAgent
        ? await agentSteps.personsPart(checkoutId, edits, seen, parents[0], recorded)
        : undefined;
      if (lease && !part) {
        const { chatId, turnId, runId, attempt } = lease;
        return { status: 'held', heldBy: { chatId, turnId, runId, attempt } };
      }
      const head = parents[0] === undefined ? undefined : await port.readRevision(parents[0]);
      if (!part && head?.treeId === treeId) return { status: 'unchanged' };
      const provenance = await provenanceOf(identity, cut);
      const summary = await summaryOf(cut, (revisionId) => rowOnLine(port, revisionId));
      const write = (files: ImmutableRevisionTree) =>
        port.writeRevision({ tree: files, parents, provenance, summary });
      const receipt = await write(tree).catch(async (error: unknown) => {
        if (!(error instanceof MissingContentsError)) throw error;
        return write(await readAgain(checkoutId, treeId, signal));
      });
      const { actor } = provenance;
      operations.noteMinted(receipt.commitId, { kind: cut.trigger, actor });
      if (receipt.treeId !== treeId) {
        throw new RevisionPortError(
          'ENGINE_FAILED',
          `The store recorded tree ${receipt.treeId} for a cut computed as ${treeId}.`,
        );
      }
      await options.captures.forgetBytes(checkoutId, recorded);
      if (attributesOnDisk !== undefined) {
        const write = {
          path: attributesFileName,
          data: tree.get(attributesFileName)!,
          preconditions: [{ path: attributesFileName, expected: attributesOnDisk }],
        };
        // Where the person has changed the file meanwhile, the next save owes the lines again.
        await writerOf(await placeOf(port, checkoutId))
          .writeFileChecked(write)
          .catch((error: unknown) =>
            warn('The recorded attributes file could not be written to the checkout.', error),
          );
      }
      const { commitId } = receipt;
      const own =
        cut.turn &&
        (await withoutOthers(
          checkoutId,
          cut.turn,
          recorded,
          async () => part?.tree ?? readDeferred(port, parents[0]),
          async () => (head ? port.renames({ from: head.id, to: commitId }) : []),
        ));
      if (!part && !own) {
        written.set(checkoutId, { ...known, revisionId: commitId, typed: [] });
        return { status: 'written', revisionId: commitId };
      }
      // The store has all files by now. What the person has changed comes before what the agent has made.
      const personsRevisionId = part && (await writePersonsPart(part.tree, parents));
      const before = personsRevisionId ? await port.readRevision(personsRevisionId) : head;
      const typed = part?.typed ?? [];
      const result =
        lease || before?.treeId === treeId
          ? undefined
          : await port.writeRevision({
              tree: own?.tree ?? recorded,
              largeObjects: false,
              parents: before ? [before.id] : [],
              provenance,
              summary,
            });
      if (!result || result.treeId === before?.treeId) {
        if (personsRevisionId === undefined) return { status: 'held', heldBy: own!.leftTo };
        const isPart = true;
        written.set(checkoutId, { ...known, revisionId: personsRevisionId, typed, isPart });
        const personsTreeId = before!.treeId;
        return { status: 'written', revisionId: personsRevisionId, personsTreeId };
      }
      const { commitId: revisionId, treeId: turnsTreeId } = result;
      operations.noteMinted(revisionId, { kind: cut.trigger, actor });
      const isPart = own !== undefined;
      const isAfter = personsRevisionId !== undefined && { personsRevisionId };
      // What the person has changed in files that weren't saved can only be told from what the last step has left there.
      const left = part ? undefined : seen?.left;
      const files = left && own ? recorded.with(itemsAt(left, own.paths)) : recorded;
      written.set(checkoutId, { ...known, recorded: files, revisionId, typed, isPart, ...isAfter });
      return { status: 'written', revisionId, ...(isPart && { turnsTreeId }) };
    },

    async publishHead({ checkoutId, branch, expectedHead, revisionId }) {
      const latest = written.get(checkoutId);
      written.delete(checkoutId);
      const cut = latest?.revisionId === revisionId ? latest : undefined;
      /** The person's own Git may have taken the folder to another branch, to which the files belonged already, or stashed them. */
      const isElsewhere = async () => {
        const place = await placeOf(port, checkoutId);
        const gitMark = await gitMarkOf(place);
        return place.branch !== branch || (cut !== undefined && cut.gitMark !== gitMark);
      };
      if (await isElsewhere()) return { status: 'conflicted' };
      const update = { name: branch, expectedHead, head: revisionId };
      // Another device's change may just have moved the branch without these files, and is taken back first.
      const { status } = await options.branchPlaces
        .inOrder(branch, () => port.updateRef(update))
        .catch(async (error: unknown) => {
          // While the folder is being taken elsewhere, Git moves no branch.
          if (await isElsewhere()) return { status: 'conflicted' } as const;
          throw error;
        });
      if (status !== 'updated') return { status };
      if ((await isElsewhere()) && (await hadLeft(checkoutId, revisionId))) {
        // What the person has changed went along with the folder.
        const undo = { name: branch, expectedHead: revisionId, head: expectedHead };
        if ((await port.updateRef(undo)).status === 'updated') return { status: 'conflicted' };
      }
      if (!cut?.isPart) options.captures.headSaved(checkoutId, revisionId);
      options.comparisons.keepSoon(checkoutId);
      recordMoves(branch, [expectedHead, cut?.personsRevisionId, revisionId]);
      if (cut) {
        const { seen, recorded: files, typed } = cut;
        await agentSteps.saved(checkoutId, seen, { files, typed });
      }
      return { status };
    },

    async compareCheckout(request, signal) {
      const { checkoutId } = request;
      const known = await options.comparisons.recorded(checkoutId).catch(() => undefined);
      if (known !== undefined) return { treeId: known };
      const { place, treeId, recorded } = await retryWithAllRead(request, async (wanted) => {
        const captured = await capture(wanted, signal);
        const { revisionId } = captured.place;
        return { ...captured, ...(await recording.recordable(captured.tree, revisionId)) };
      });
      const head = place.revisionId && (await port.readRevision(place.revisionId));
      // As after a switch, whose files are in the store already.
      if (head && head.treeId === treeId) await options.captures.forgetBytes(checkoutId, recorded);
      return { treeId, place };
    },

    readHead: async ({ checkoutId }) => headOf(await placeOf(port, checkoutId)),

    async checkOperation({ checkoutId }) {
      const place = await placeOf(port, checkoutId);
      const waitFor = await operationAt(place);
      return { ...(await headOf(place)), ...(waitFor && { waitFor }) };
    },
  };
}

function itemsAt(files: ImmutableRevisionTree, paths: readonly string[]) {
  return new Map(paths.map((path) => [path, files.item(path)]));
}

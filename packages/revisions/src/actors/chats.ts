// Each chat has a ref of its own beside the branches, and travels with it between the devices of a project.

import { createKeyedQueue, isNotFoundError, isPlainRecord, mapInLanes } from '@zorlen/core';
import { projectManifestPath } from '@zorlen/project';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { NamedHead, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type TreeEntry } from '../contract/tree.ts';
import { landTree, type TreeWriter } from '../materialize/landing.ts';
import {
  assertChatTree,
  beginsWith,
  isChatFile,
  isPurgedChat,
  mergeChats,
  segmentOf,
  tombstoneOf,
} from '../merge/chats.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import { opsRefName } from '../records/operation-log.ts';
import type { Operations } from './operations.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';

export const chatRefs = 'refs/qiv/chats';

export interface ChatsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'describe'
    | 'listRefs'
    | 'mergeBase'
    | 'readRef'
    | 'readRevision'
    | 'readTree'
    | 'updateRef'
    | 'writeRevision'
  >;
  /** The files of the project folder. */
  readonly files: TreeWriter;
  readonly identity: RevisionIdentity;
  readonly operations: Pick<Operations, 'devices' | 'retire'>;
  readonly warn: (message: string, error: unknown) => void;
}

export type Chats = ReturnType<typeof createChats>;

/** Chats that are recorded side by side. Each is read whole. */
const recordingLanes = 4;

export function createChats({ port, files, identity, operations, warn }: ChatsOptions) {
  const inOrder = createKeyedQueue();
  /** By chat, what its files looked like when they were recorded last. */
  const recorded = new Map<string, string>();

  const namesIn = (folder: string) =>
    files.readdir(folder).catch((error: unknown) => {
      if (isNotFoundError(error)) return [];
      throw error;
    });

  /** The files of a chat's folder that travel, by their paths in its tree. */
  const filesOf = async (chatId: string): Promise<Map<string, string>> => {
    const folder = `${chatsDirectory}/${chatId}`;
    const { current } = await operations.devices();
    const found = new Map<string, string>();
    const names = new Set(await namesIn(folder));
    if (names.has(chatFiles.record)) found.set(chatFiles.record, `${folder}/${chatFiles.record}`);
    for (const below of [chatFiles.segments, chatFiles.attachments]) {
      if (!names.has(below)) continue;
      for (const name of await namesIn(`${folder}/${below}`)) {
        const path = `${below}/${name}`;
        if (isChatFile(path)) found.set(path, `${folder}/${path}`);
      }
    }
    // What this device says is its own log. A copy that came back says no more.
    found.delete(segmentOf(current));
    if (names.has(chatFiles.log)) found.set(segmentOf(current), `${folder}/${chatFiles.log}`);
    return found;
  };

  const read = async (paths: ReadonlyMap<string, string>): Promise<ImmutableRevisionTree> => {
    const entries: Pick<TreeEntry, 'path' | 'content'>[] = [];
    for (const [path, file] of paths) {
      const bytes = await files.readFile(file);
      // The last line may just be being written.
      const content = path.endsWith('.jsonl')
        ? bytes.subarray(0, bytes.lastIndexOf(10) + 1)
        : bytes;
      if (content.length > 0) entries.push({ path, content });
    }
    return new ImmutableRevisionTree(entries);
  };

  const write = async (tree: ImmutableRevisionTree, parents: readonly string[], name: string) => {
    const { commitId } = await port.writeRevision({
      tree,
      parents,
      provenance: await provenanceOf(identity, { trigger: 'save', leaseIds: [] }),
      summary: { generated: 'Chat' },
      largeObjects: false,
    });
    const expectedHead = parents[0];
    const { status } = await port.updateRef({ name, expectedHead, head: commitId });
    if (status === 'updated') return commitId;
    const message = 'The local chat ref moved while it was recorded.';
    throw new RevisionPortError('ENGINE_FAILED', message);
  };

  const treeAt = async (revision: string | undefined): Promise<ImmutableRevisionTree> =>
    (revision === undefined
      ? undefined
      : await port.readTree(revision, { largeObjects: 'local' })) ?? new ImmutableRevisionTree();

  /** Returns the head of the chat's ref, which has all that its folder has. */
  const record = async (chatId: string, head: string | undefined): Promise<string | undefined> => {
    const name = `${chatRefs}/${chatId}`;
    const paths = await filesOf(chatId);
    const stats = await Promise.all(
      Array.from(paths, async ([place, path]) => {
        const { size, mtimeMs } = await files.stat(path);
        return `${place} ${size} ${mtimeMs}`; // the place also tells under which name this device writes
      }),
    );
    const looks = stats.join('\n');
    if (recorded.get(chatId) === `${head}\n${looks}` || paths.size === 0) return head;
    const own = segmentOf((await operations.devices()).current);
    const before = await treeAt(head);
    const said = await read(paths);
    const log = said.get(own) ?? new Uint8Array();
    // As long as nothing was said here since, another name will do, and the chat keeps its time on other devices.
    const isKnown =
      !before.has(own) && segmentsIn(before).some(({ content }) => beginsWith(content, log));
    const local = isKnown ? said.with(new Map([[own, undefined]])) : said;
    const tree = isPurgedChat(local) ? tombstoneOf(local) : mergeChats(before, before, local);
    const { objectFormat } = await port.describe();
    const isNews =
      tree.size > 0 &&
      (head === undefined ||
        (await port.readRevision(head))?.treeId !== revisionTreeId(tree, objectFormat));
    const next = isNews ? await write(tree, head === undefined ? [] : [head], name) : head;
    recorded.set(chatId, `${next}\n${looks}`);
    return next;
  };

  /**
   * Copies of a project begin with one name, and each would take for its own log what another has said under it. So this one
   * goes on under a new name as soon as it hears of that. Its log may still stand under the old one in further chats.
   */
  const underOwnName = async (
    ours: ImmutableRevisionTree,
    theirs: ImmutableRevisionTree,
  ): Promise<ImmutableRevisionTree> => {
    const { current, all } = await operations.devices();
    const isOfAnother = (path: string) =>
      ours.has(path) && theirs.has(path) && !beginsWith(ours.get(path)!, theirs.get(path)!);
    if (isOfAnother(segmentOf(current))) await operations.retire(opsRefName(current));
    const parted = Array.from(all, segmentOf).find(
      (path) => isOfAnother(path) && !beginsWith(theirs.get(path)!, ours.get(path)!),
    );
    if (parted === undefined) return ours;
    const path = segmentOf((await operations.devices()).current);
    const log = new ImmutableRevisionTree([{ path, content: ours.get(parted)! }]);
    return mergeChats(ours, ours.with(new Map([[parted, undefined]])), log);
  };

  /** Brings the folder to what the tree says. Whoever writes there meanwhile is heard of with the next save. */
  const land = async (chatId: string, tree: ImmutableRevisionTree): Promise<void> => {
    const folder = `${chatsDirectory}/${chatId}`;
    const paths = await filesOf(chatId);
    const { current } = await operations.devices();
    const own = segmentOf(current);
    const isKept = (path: string) => path === own && !isPurgedChat(tree);
    const before = await Promise.all(
      Array.from(paths)
        .filter(([path]) => !isKept(path))
        .map(async ([, path]) => ({ path, content: await files.readFile(path) })),
    );
    const after = Array.from(tree.entries())
      .filter(({ path }) => path !== own)
      .map(({ path, content }) => ({ path: `${folder}/${path}`, content }));
    await landTree({
      writer: files,
      from: new ImmutableRevisionTree(before),
      to: new ImmutableRevisionTree(after),
    });
  };

  return {
    /** Whether the person wants chats to travel. */
    async areShared(): Promise<boolean> {
      const bytes = await files.readFile(projectManifestPath).catch(() => undefined);
      try {
        const manifest: unknown = JSON.parse(Buffer.from(bytes ?? []).toString());
        return !isPlainRecord(manifest) || manifest['syncChats'] !== false;
      } catch {
        return true;
      }
    },

    record: (chatId: string) =>
      inOrder(chatId, async () => record(chatId, await port.readRef(`${chatRefs}/${chatId}`))),

    async recordAll(): Promise<void> {
      // A project may have hundreds of them, most of which nobody opens any more.
      const heads = new Map((await port.listRefs(chatRefs)).map(({ name, head }) => [name, head]));
      await mapInLanes(await namesIn(chatsDirectory), recordingLanes, async (chatId) => {
        const head = heads.get(`${chatRefs}/${chatId}`);
        await inOrder(chatId, () => record(chatId, head)).catch((error: unknown) =>
          warn('This chat could not be recorded.', error),
        );
      });
    },

    /** Lays another device's copy of a chat and ours together. */
    take: ({ name, head: theirs }: NamedHead): Promise<void> => {
      const chatId = name.slice(chatRefs.length + 1);
      if (!/^(?!\.)[\w.-]+$/.test(chatId)) {
        const message = `${name} names no chat.`;
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      return inOrder(chatId, async () => {
        const ours = await record(chatId, await port.readRef(name));
        const base = ours === undefined ? undefined : await port.mergeBase(ours, theirs);
        if (base === theirs) return;
        const incoming = await treeAt(theirs);
        assertChatTree(incoming);
        const own = await underOwnName(await treeAt(ours), incoming);
        const merged = mergeChats(await treeAt(base), own, incoming);
        await land(chatId, merged);
        const { objectFormat } = await port.describe();
        const isTheirs =
          revisionTreeId(merged, objectFormat) === revisionTreeId(incoming, objectFormat);
        if (isTheirs && base === ours) {
          await port.updateRef({ name, expectedHead: ours, head: theirs });
        } else {
          await write(merged, [ours!, theirs], name);
        }
      });
    },
  };
}

function segmentsIn(tree: ImmutableRevisionTree): TreeEntry[] {
  return Array.from(tree.entries()).filter(({ path }) => path.startsWith(`${chatFiles.segments}/`));
}

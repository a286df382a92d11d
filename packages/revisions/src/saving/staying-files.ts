// Only who edits an ignore file brings ignored files into the history.
//
// Returns, switches, merges and the person's own Git put other ignore files into a folder, and what the earlier ones have left
// out, such as keys, would be saved and sent then. A missing file can be added at any time, but a key that has left can't be
// called back. So these files stay out: the rules that covered them go on holding, in a list of the checkout beside its ignore
// files, until the ignore files have them again.

import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isAtOrBelow, parentPathOf, sameBytes } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { FileSystemProvider } from '@zorlen/types';
import { ruleForPath, rulesFromTop, ruleWithExceptions } from '../capture/ignore-lines.ts';
import { coveringPath, coversPath, isIgnoreRules } from '../capture/ignored-paths.ts';
import type { IgnoredFilesStatus } from '../channel/status.ts';
import type { CheckoutPlace, IgnoredPaths, IgnoreRule, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { formatIgnoredRecord, parseIgnoredRecord } from '../records/ignored-record.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';
import { movesSince, type Standing } from './moves.ts';
import { rootOf } from './places.ts';

export interface StayingFilesOptions {
  readonly port: Pick<
    RevisionPort,
    | 'headsSince'
    | 'ignoreContext'
    | 'ignoredPaths'
    | 'ignoreRulesFor'
    | 'listTree'
    | 'listWorktrees'
    | 'newPaths'
    | 'readRevision'
    | 'readTree'
    | 'savedThoughIgnored'
    | 'setStayingRules'
    | 'stayingRules'
  >;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
  readonly recordPathOf: (checkoutId: string) => string;
  readonly isAgentThere: (checkoutId: string) => Promise<boolean>;
}

/** What is left out, and the rules beside the ignore files that say so. */
export interface IgnoredLook extends IgnoredPaths {
  readonly context: string;
  readonly position: number;
}

type IgnoreFiles = ReadonlyMap<string, Uint8Array>;

/** What was left out of a checkout when it was captured last. */
interface Known extends Standing {
  readonly ignored: ReadonlySet<string>;
  readonly ignoreFiles: IgnoreFiles;
  readonly context: string;
}

/** Files that somebody has let in, until the head has them. */
interface LetIn {
  readonly head: string | undefined;
  /** What has covered them, should another head come first. */
  readonly rules: readonly string[];
}

interface Checkout {
  known?: Known | undefined;
  letIn: Map<string, LetIn>;
  /** Kept out by the list of the checkout alone. */
  staying: readonly string[];
  /** In the history, although a rule names them. Absent until somebody has looked. */
  saved?: readonly string[];
  /** Those among them that the person wants there. */
  readonly wanted: Set<string>;
  /** Those that the next save takes out. */
  leaving: ReadonlySet<string>;
}

export type StayingFiles = ReturnType<typeof createStayingFiles>;

export function createStayingFiles(options: StayingFilesOptions) {
  const { port, filesOf, recordPathOf, isAgentThere } = options;
  const checkouts = new Map<string, Promise<Checkout>>();
  const opened = new Map<string, Checkout>();

  /** Git may have moved the branch while the project was closed, so it is known from the last time. */
  const readCheckout = async (id: string): Promise<Checkout> => {
    const text = await readFile(recordPathOf(id), 'utf8').catch(() => '');
    const record = parseIgnoredRecord(text);
    const checkout: Checkout = {
      known: record && {
        ignored: new Set(record.ignored),
        ignoreFiles: new Map(
          Object.entries(record.ignoreFiles).map(([path, rules]) => [path, Buffer.from(rules)]),
        ),
        context: record.context,
        head: record.head,
        position: record.position,
      },
      letIn: new Map(),
      staying: [],
      wanted: new Set(record?.wanted),
      leaving: new Set(),
    };
    opened.set(id, checkout);
    return checkout;
  };
  const checkoutOf = (id: string) => checkouts.getOrInsertComputed(id, readCheckout);

  const ignoreFilesOf = async (head: string | undefined): Promise<IgnoreFiles> => {
    if (head === undefined) return new Map();
    const paths = (await port.listTree(head)).map(({ path }) => path).filter(isIgnoreRules);
    const tree = await port.readTree(head, { paths, largeObjects: 'local' });
    return ignoreFilesIn(tree);
  };

  /** What the rules left out before and don't any more, though nobody has edited them here. */
  const freedBy = async (
    checkout: Checkout,
    place: CheckoutPlace,
    listed: IgnoredPaths,
    heads: readonly string[],
  ): Promise<Map<string, readonly string[]>> => {
    const { known } = checkout;
    const { baseRevisionId: head } = place;
    if (!known) return new Map();
    const { hasMoved, revisionsBetween } = movesSince(port, known, head, heads);
    if (!hasMoved && known.ignored.isSubsetOf(new Set(listed.paths))) return new Map();

    const fresh = await port.newPaths(rootOf(place));
    if (fresh.length === 0) {
      checkout.letIn = new Map();
      return new Map();
    }
    const inNoRevision = [...known.ignoreFiles].filter(([path]) => coversPath(known.ignored, path));
    /** The rules that these ignore files have for the paths. */
    const rulesIn = async (ignoreFiles: IgnoreFiles) => {
      const rulesOf = createRuleReader(ignoreFiles);
      const found = await port.ignoreRulesFor(ignoreFiles, fresh, known.context);
      return new Map(Array.from(found, ([path, rule]) => [path, rulesOf(rule)]));
    };
    const rulesAt = async (revisionId: string | undefined) =>
      rulesIn(new Map([...(await ignoreFilesOf(revisionId)), ...inNoRevision]));

    const before = await rulesIn(known.ignoreFiles);
    for await (const revisionId of revisionsBetween()) {
      for (const [path, rules] of await rulesAt(revisionId)) {
        if (!before.has(path)) before.set(path, rules);
      }
    }
    const sorted = sortFreed({
      fresh,
      ignored: known.ignored,
      before,
      edited: hasMoved ? await rulesAt(head) : before,
      odd: listed.odd,
      mayBeAgents: await isAgentThere(place.id),
      letIn: checkout.letIn,
      head,
    });
    checkout.letIn = sorted.letIn;
    return sorted.staying;
  };

  /** Keeps what is known for the next start. */
  const keep = async (checkoutId: string): Promise<void> => {
    const { known, wanted } = await checkoutOf(checkoutId);
    if (!known) return;
    const { ignored, ignoreFiles, context, head, position } = known;
    const texts = [...ignoreFiles].map(([path, rules]) => [path, Buffer.from(rules).toString()]);
    const record = { ignored: [...ignored], context, head, position, wanted: [...wanted] };
    const path = recordPathOf(checkoutId);
    await makeRepositoryFolder(dirname(path));
    await writeFileAtomic(
      path,
      formatIgnoredRecord({ ...record, ignoreFiles: Object.fromEntries(texts) }),
    );
  };

  return {
    /** Notes where the project folder stands. Git may move it before anybody has looked at the files. */
    async begin(): Promise<void> {
      const place = (await port.listWorktrees()).find(({ kind }) => kind === 'live');
      const checkout = place && (await checkoutOf(place.id));
      if (!checkout || checkout.known) return;
      const { position } = await port.headsSince(Infinity);
      const { baseRevisionId: head } = place;
      const ignoreFiles = await ignoreFilesOf(head);
      const context = await port.ignoreContext();
      checkout.known ??= { ignored: new Set(), ignoreFiles, context, head, position };
      await keep(place.id).catch(() => undefined); // for a start after a kill
    },

    /** What is left out of the checkout now, and by which rules beside its ignore files. */
    async look(place: CheckoutPlace): Promise<IgnoredLook> {
      const root = rootOf(place);
      const checkout = await checkoutOf(place.id);
      const { heads, position } = await port.headsSince(checkout.known?.position ?? Infinity, root);
      const context = await port.ignoreContext(root);
      const listed = await port.ignoredPaths(root);
      const staying = await freedBy(checkout, place, listed, heads);
      if (staying.size === 0) return { ...listed, context, position };
      const rules = new Set(await port.stayingRules(root));
      for (const rule of [...staying.values()].flat()) rules.add(rule);
      await port.setStayingRules(root, [...rules]);
      const covered = new Set((await port.ignoredPaths(root)).paths);
      // The exceptions that came along may speak of others, too.
      const bare = [...listed.paths, ...staying.keys()].filter(
        (path) => !coversPath(covered, path),
      );
      if (bare.length > 0) {
        await port.setStayingRules(root, [...rules, ...bare.map(ruleForPath)]);
      }
      const contextNow = await port.ignoreContext(root);
      const now = await port.ignoredPaths(root);
      // An ignore file can except them from every list, so they are named here.
      return { ...now, paths: [...now.paths, ...bare], context: contextNow, position };
    },

    /** Notes that the same rules leave out further paths. */
    async noteFurther({ id }: CheckoutPlace, paths: readonly string[]): Promise<void> {
      const checkout = await checkoutOf(id);
      const { known } = checkout;
      if (!known || paths.length === 0) return;
      checkout.known = { ...known, ignored: known.ignored.union(new Set(paths)) };
    },

    /** Notes what a look has found, and the captured files. */
    async note(
      place: CheckoutPlace,
      look: IgnoredLook,
      tree: ImmutableRevisionTree,
    ): Promise<void> {
      const checkout = await checkoutOf(place.id);
      const ignored = new Set(look.paths);
      const all = ignored.union(checkout.letIn);
      const root = rootOf(place);
      const own = new Map<string, Uint8Array>();
      for (const path of [...ignored].filter(isIgnoreRules)) {
        const rules = await filesOf(place)
          .readFile(path)
          .catch(() => undefined);
        if (rules) own.set(path, rules);
      }
      const ofTree = ignoreFilesIn(tree);
      const ignoreFiles = new Map([...ofTree, ...own]);
      const hasDropped = await dropRepeated(port, root, ofTree);
      const context = hasDropped ? await port.ignoreContext(root) : look.context;
      const { baseRevisionId: head } = place;
      const { known: before, leaving } = checkout;
      const known = { ignored: all, ignoreFiles, context, head, position: look.position };
      checkout.known = known;
      // After a kill, the next start would think that the person has taken the rules out of the list.
      if (hasDropped) await keep(place.id).catch(() => undefined);
      checkout.staying = await stayingAmong(port, root, known, ignored);
      if (checkout.saved && leaving.size === 0 && before && areSameRules(before, known)) return;
      checkout.saved = await port.savedThoughIgnored(root);
      checkout.leaving = leaving.intersection(new Set(checkout.saved));
    },

    /** The head now is a revision of the last captured files. */
    headSaved(checkoutId: string, head: string): void {
      const checkout = opened.get(checkoutId);
      if (checkout?.known) checkout.known = { ...checkout.known, head };
    },

    /** What the next save takes out of the history, and leaves in the folder. */
    leavingFrom: (checkoutId: string): ReadonlySet<string> =>
      opened.get(checkoutId)?.leaving ?? new Set(),

    /** What the person is to know of ignored files, and to decide. */
    statusOf(checkoutId: string | undefined): { readonly ignoredFiles?: IgnoredFilesStatus } {
      const checkout = opened.get(checkoutId ?? '');
      if (!checkout) return {};
      const { staying, saved = [], wanted, leaving } = checkout;
      const asked = saved.filter((path) => !wanted.has(path) && !leaving.has(path));
      if (staying.length === 0 && asked.length === 0) return {};
      return { ignoredFiles: { staying: few(staying), saved: few(asked) } };
    },

    /** The person wants these in the history after all. */
    async letIn(place: CheckoutPlace, paths: readonly string[]): Promise<void> {
      const checkout = await checkoutOf(place.id);
      const root = rootOf(place);
      const rules = await port.stayingRules(root);
      const exceptions = paths.map((path) => `!${ruleForPath(path)}`);
      await port.setStayingRules(root, [...new Set([...rules, ...exceptions])]);
      const head = place.baseRevisionId;
      for (const path of paths) checkout.letIn.set(path, { head, rules: [] });
    },

    /** Whether files that are in the history, although a rule names them, are to stay there. */
    async decide(checkoutId: string, isWanted: boolean, paths?: readonly string[]): Promise<void> {
      const checkout = await checkoutOf(checkoutId);
      const asked = (checkout.saved ?? []).filter((path) => !checkout.wanted.has(path));
      const decided = asked.filter((path) => paths?.includes(path) ?? true);
      if (isWanted) for (const path of decided) checkout.wanted.add(path);
      else checkout.leaving = checkout.leaving.union(new Set(decided));
    },

    keep,
  };
}

/** What decides which files stay out of the history, although the ignore files let them in. */
export interface Freed {
  /** Files that neither the head has nor the rules leave out now. */
  readonly fresh: readonly string[];
  /** What was left out when somebody looked last. */
  readonly ignored: ReadonlySet<string>;
  /** The rules that have left files out since, also those that came and went with other revisions. */
  readonly before: ReadonlyMap<string, readonly string[]>;
  /** Files that the ignore files of the head still leave out. They are free because somebody has edited a rule here. */
  readonly edited: ReadonlyMap<string, unknown>;
  /** Ignore files that can't be read, so that nobody knows what they leave out. */
  readonly odd: readonly string[];
  /** Files that somebody has let in already. */
  readonly letIn: ReadonlyMap<string, LetIn>;
  readonly head: string | undefined;
  /** An agent may write an ignore file anew for reasons of its own, and nobody has thought of the keys that lie there. */
  readonly mayBeAgents: boolean;
}

/** Tells the files that stay out, with the rules that are to say so, from those that the person has let in. */
export function sortFreed({ fresh, ignored, before, edited, odd, head, ...now }: Freed) {
  const staying = new Map<string, readonly string[]>();
  const letIn = new Map<string, LetIn>();
  for (const path of fresh) {
    if (!before.has(path) && !coversPath(ignored, path)) continue;
    const earlier = now.letIn.get(path);
    const rules = earlier?.rules ?? before.get(path) ?? [];
    const isUnknown = odd.some((file) => isAtOrBelow(path, parentPathOf(file)));
    const isEdited = edited.has(path) && !isUnknown;
    const ignoredAt = now.mayBeAgents ? coveringPath(ignored, path) : undefined;
    if (isEdited && !earlier && ignoredAt !== undefined) {
      staying.set(path, [ruleForPath(ignoredAt)]);
    } else if (isEdited || (earlier && earlier.head === head)) letIn.set(path, { head, rules });
    else staying.set(path, rules);
  }
  return { staying, letIn };
}

function areSameRules(one: Known, other: Known): boolean {
  return (
    one.head === other.head &&
    one.context === other.context &&
    one.ignoreFiles.size === other.ignoreFiles.size &&
    one.ignoreFiles.entries().every(([path, rules]) => {
      const others = other.ignoreFiles.get(path);
      return others !== undefined && sameBytes(rules, others);
    })
  );
}

function ignoreFilesIn(tree: ImmutableRevisionTree | undefined): IgnoreFiles {
  const files = Array.from(tree?.entries() ?? []).filter(({ path }) => isIgnoreRules(path));
  return new Map(files.map(({ path, content }) => [path, content]));
}

function createRuleReader(ignoreFiles: IgnoreFiles) {
  const read = new Map<string, readonly (string | undefined)[]>();
  const rulesIn = (file: string) =>
    read.getOrInsertComputed(file, () =>
      rulesFromTop(file, Buffer.from(ignoreFiles.get(file) ?? []).toString()),
    );
  return (rule: IgnoreRule | undefined): readonly string[] =>
    rule && ignoreFiles.has(rule.file) ? ruleWithExceptions(rulesIn(rule.file), rule.line) : [];
}

type ListPort = Pick<RevisionPort, 'ignoreRulesFor' | 'setStayingRules' | 'stayingRules'>;

/** Whoever removes a rule from an ignore file wants its files saved, so no other list may have it still. */
async function dropRepeated(
  port: ListPort,
  root: string | undefined,
  ignoreFiles: IgnoreFiles,
): Promise<boolean> {
  const rules = await port.stayingRules(root);
  if (rules.length === 0) return false;
  const present = new Set(
    Array.from(ignoreFiles, ([path, text]) =>
      rulesFromTop(path, Buffer.from(text).toString()),
    ).flat(),
  );
  const left = rules.filter((rule) => !present.has(rule));
  if (left.length === rules.length) return false;
  const isNeeded = left.some((rule) => !rule.startsWith('!'));
  await port.setStayingRules(root, isNeeded ? left : []);
  return true;
}

/** The files and folders that nothing else leaves out. */
async function stayingAmong(
  port: ListPort,
  root: string | undefined,
  { ignoreFiles, context }: Known,
  ignored: ReadonlySet<string>,
): Promise<string[]> {
  const rules = new Set(await port.stayingRules(root));
  if (rules.size === 0) return [];
  // Git takes a path for a file where there is none, so it is asked for something in the folder.
  const asked = new Map([...ignored].map((path) => [path.replace(/\/$/, '/-'), path]));
  const found = await port.ignoreRulesFor(ignoreFiles, [...asked.keys()], context);
  const lines = context.split('\n');
  return [...asked].flatMap(([question, path]) => {
    const rule = found.get(question);
    const isStaying = !rule || (!ignoreFiles.has(rule.file) && rules.has(lines[rule.line - 1]!));
    return isStaying ? path : [];
  });
}

const MAX_TOLD = 20;

function few(paths: readonly string[]): IgnoredFilesStatus['staying'] {
  return { count: paths.length, paths: paths.slice(0, MAX_TOLD) };
}

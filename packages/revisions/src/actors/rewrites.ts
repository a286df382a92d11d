// Qiv only ever adds to a branch. People take commits out of it with their own Git, on this computer or another, and a host
// can be put back to an older copy. Then the two sides have parted, and whoever merged them would bring everything back.

import type { RewrittenBranch } from '../channel/status.ts';
import type { NamedHead, RevisionPort } from '../contract/port.ts';
import { isPutAside } from '../git/put-aside.ts';
import type { BackedUp } from '../records/backed-up.ts';
import type { ControlRecord } from '../records/control-record.ts';
import type { RewriteAnswer } from '../workflows/facts.ts';
import type { Operations } from './operations.ts';

export interface RewritesOptions {
  readonly port: Pick<RevisionPort, 'listRemotes' | 'log' | 'mergeBase'>;
  readonly operations: Pick<Operations, 'allEntries' | 'recordRewrite'>;
  readonly backedUp: ControlRecord<BackedUp>;
}

/** What is to become of a branch that the backup has otherwise. */
export type Judgement =
  /** Whatever the other side has is merged, and goes there. */
  | 'merge'
  /** The backup gets ours in place of its own. */
  | 'replaceThere'
  /** Ours becomes that of the backup. */
  | 'replaceHere'
  | RewrittenBranch;

export type Rewrites = ReturnType<typeof createRewrites>;

export function createRewrites({ port, operations, backedUp }: RewritesOptions) {
  /** By branch, what the person has agreed to take out of the backup. Who starts anew is asked again. */
  const allowed = new Map<string, string>();

  const contains = async (head: string, revision: string): Promise<boolean> =>
    head === revision || (await port.mergeBase(head, revision).catch(() => undefined)) === revision;
  const onlyIn = async (head: string, without: string): Promise<string[]> =>
    (await port.log({ heads: [head], without: [without] })).map(({ id }) => id);

  /** What people on other computers have agreed to take out of the branch, and nobody has put back since. */
  const takenOut = async (branch: string): Promise<ReadonlySet<string>> => {
    const taken = new Set<string>();
    const entries = (await operations.allEntries())
      .filter(({ isOwn, ref, gone }) => !isOwn && gone && ref === `refs/heads/${branch}`)
      .toSorted((one, other) => one.at - other.at);
    for (const { gone = [], came = [] } of entries) {
      for (const id of gone) taken.add(id);
      for (const id of came) taken.delete(id);
    }
    return taken;
  };

  const readHeads = async (remote: string) => {
    const url = (await port.listRemotes()).find(({ name }) => name === remote)?.url;
    const record = await backedUp.read();
    return { url, heads: record.url === url ? record.heads : {} };
  };

  return {
    /** Looks at all branches that the backup has too. The copies are what it has now. */
    async judge(
      remote: string,
      branches: readonly NamedHead[],
      copies: ReadonlyMap<string, string>,
      answers: readonly RewriteAnswer[],
    ): Promise<Map<string, Judgement>> {
      const { url, heads } = await readHeads(remote);
      const next: Record<string, string> = { ...heads };
      const judgements = new Map<string, Judgement>();
      for (const { name: branch, head } of branches) {
        const copy = copies.get(branch);
        if (copy === undefined) continue;
        const answer = answers.find((one) => one.branch === branch)?.keep;
        const judgement = await judgeOne({ url, branch, head, copy, last: heads[branch], answer });
        if (judgement !== 'merge') judgements.set(branch, judgement);
        else if (await contains(head, copy)) next[branch] = copy;
        else if (answer) delete next[branch];
      }
      if (JSON.stringify(next) !== JSON.stringify(heads)) {
        await backedUp.write({ ...(url !== undefined && { url }), heads: next });
      }
      return judgements;
    },

    /** The backup has these now. */
    async note(remote: string, pushed: readonly NamedHead[]): Promise<void> {
      if (pushed.length === 0) return;
      const { url, heads } = await readHeads(remote);
      const now = Object.fromEntries(pushed.map(({ name, head }) => [name, head]));
      await backedUp.write({ ...(url !== undefined && { url }), heads: { ...heads, ...now } });
      for (const { name } of pushed) allowed.delete(name);
    },

    /** Whether the person wants this revision of the backup replaced. */
    mayReplace: (branch: string, copy: string | undefined): boolean =>
      copy !== undefined && allowed.get(branch) === copy,
  };

  async function judgeOne({
    url = '',
    branch,
    head,
    copy,
    last,
    answer,
  }: {
    readonly url: string | undefined;
    readonly branch: string;
    readonly head: string;
    readonly copy: string;
    /** What both had. */
    readonly last: string | undefined;
    readonly answer: RewriteAnswer['keep'] | undefined;
  }): Promise<Judgement> {
    if (head === copy || last === undefined) return 'merge';
    const missing = await whereMissing(last, head, copy);
    if (!missing) return 'merge';
    const isHere = missing === 'here';
    if (!isHere && (await isPutAside(url, last))) return 'merge'; // nobody took it out
    const [rewritten, other] = isHere ? [head, copy] : [copy, head];
    const gone = await onlyIn(other, rewritten);
    const taken = isHere ? undefined : await takenOut(branch);
    const isAgreed = taken ? gone.every((id) => taken.has(id)) : allowed.get(branch) === copy;
    const outcome = outcomeOf({
      isAgreed,
      hasOtherGoneOn: other !== last,
      isToCount: answer && (answer === 'here') === isHere,
    });
    if (outcome === 'merge') return 'merge';
    if (outcome === 'ask') return { branch, missing, revisions: gone.length };
    if (!isAgreed) {
      if (isHere) allowed.set(branch, copy);
      const came = await onlyIn(rewritten, other);
      await operations.recordRewrite(branch, { from: other, to: rewritten, gone, came });
    }
    return isHere ? 'replaceThere' : 'replaceHere';
  }

  /** The one side that lacks what both had. Where the backup has got something new since, it's merged at once. */
  async function whereMissing(
    last: string,
    head: string,
    copy: string,
  ): Promise<RewrittenBranch['missing'] | undefined> {
    if (copy === last) return (await contains(head, last)) ? undefined : 'here'; // nearly always, nothing is missing
    return (await contains(copy, last)) || !(await contains(head, last)) ? undefined : 'there';
  }
}

/** What becomes of a branch where one side lacks what both had. */
export function outcomeOf({
  isAgreed,
  hasOtherGoneOn,
  isToCount,
}: {
  /** Whether people have said already that this side counts. */
  readonly isAgreed: boolean;
  /** Who has gone on with what this side lacks keeps it, and gives it to this side again. */
  readonly hasOtherGoneOn: boolean;
  /** What the person has just answered for this side, if anything. */
  readonly isToCount: boolean | undefined;
}): 'replace' | 'merge' | 'ask' {
  if (isAgreed) return 'replace';
  if (hasOtherGoneOn) return 'merge';
  if (isToCount === undefined) return 'ask';
  return isToCount ? 'replace' : 'merge';
}

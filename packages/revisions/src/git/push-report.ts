import type { RefPushOutcome } from '../contract/port.ts';
import { gitStderrRefusal, isStorageRefusal } from './refusals.ts';

export interface OfferedRef {
  readonly name: string;
  readonly head: string;
}

/** What became of each offered ref, in their order, by what "git push --porcelain" printed. */
export function parsePushPorcelain(
  stdout: string,
  stderr: string,
  offered: readonly OfferedRef[],
): RefPushOutcome[] {
  const lines = new Map<string, { readonly flag: string; readonly summary: string }>();
  for (const line of stdout.split('\n')) {
    const [flag, refs, summary] = line.split('\t');
    if (flag === undefined || refs === undefined || summary === undefined) continue;
    lines.set(refs.slice(refs.indexOf(':') + 1), { flag, summary });
  }
  const hasMoved = [...lines.values()].some(
    ({ flag, summary }) => flag === '!' && movedMeanwhile.test(summary),
  );
  const { message: said } = gitStderrRefusal(stderr);
  const isUnwritable = unwritable.test(stderr);
  return offered.map(({ name, head }): RefPushOutcome => {
    const line = lines.get(name);
    if (!line) return { status: 'rejected', name, reason: 'The remote did not report this ref.' };
    const { flag, summary } = line;
    if (flag === '=') return { status: 'upToDate', name, head };
    if (flag !== '!') return { status: 'updated', name, head };
    if (isUnwritable) return { status: 'rejected', name, reason: writesNothing };
    if (keepsEverything.test(summary)) {
      return { status: 'rejected', name, reason: onlyAdds, isDeclined: true };
    }
    const isLost = movedMeanwhile.test(summary) || (hasMoved && withOthers.test(summary));
    if (isLost) return { status: 'rejected', name, reason: 'leaseLost' };
    const reason = said?.replace(hookMark, '') ?? reasonIn(summary);
    const isDeclined = declinedByRules.test(summary) && !isStorageRefusal(reason);
    return { status: 'rejected', name, reason, ...(isDeclined && { isDeclined }) };
  });
}

/** Only what the person wants replaced comes so far: everything else contains what the remote has. */
const keepsEverything = /^\[remote rejected\].*\(non-fast-forward\)/;
/** What is said of hosts that let nobody take anything out of a branch. */
export const onlyAdds = 'This branch only grows.';

/** What the system says of a folder, in whichever step Git meets it. Git itself then calls the branch moved, or the unpacker wrong. */
const unwritable =
  /^(?:remote: )?error: .*: Permission denied\s*$|unable to create temporary object directory/m;
const writesNothing =
  'Nothing can be written to <remote>. Its files belong to another account, or its disk is full or can only be read.';

/** Some hosts mark the words of their hooks for programs. */
const hookMark = /^(?:[A-Z]+-)?HOOK-ERR:\s*/;

const declinedByRules = /hook declined|rule violations|protected branch|prohibited/i;

/** Tells that somebody else was faster. Git says so before it pushes, and the remote when it takes the refs over. */
const movedMeanwhile =
  /\((?:stale info|fetch first|non-fast-forward|needs force|already exists|reference already exists|incorrect old value provided|cannot lock ref.*|failed to update ref|failed to lock)\)/i;

/** Where all refs move or none, one that has moved keeps the others back. */
const withOthers = /atomic (?:transaction|push) failed/i;

function reasonIn(summary: string): string {
  const reason = /\((.+)\)\s*$/.exec(summary)?.[1] ?? summary;
  return `The remote refused it: ${reason}.`;
}

import type { RevisionPort } from '../contract/port.ts';
import type { Operations } from './operations.ts';
import { savingOf } from './saved-sides.ts';

export interface FileOriginsOptions {
  readonly port: Pick<RevisionPort, 'listTree' | 'readRevision'>;
  readonly operations: Pick<Operations, 'allEntries'>;
}

/** Further back, nobody remembers who saved a file. */
const mostSteps = 200;

/** What the other computer is called that saved this version of a file, or nothing where no log tells. */
export async function otherComputerWith(
  { port, operations }: FileOriginsOptions,
  path: string,
  head: string,
): Promise<string | undefined> {
  const oidIn = async (revisionId: string) => {
    const [file] = await port.listTree(revisionId, { paths: [path] });
    return file?.oid;
  };
  const oid = await oidIn(head);
  let origin = head;
  for (let step = 0; step < mostSteps; step += 1) {
    const { parents = [] } = (await port.readRevision(origin)) ?? {};
    let before: string | undefined;
    for (const parent of parents) if ((await oidIn(parent)) === oid) before ??= parent;
    if (before === undefined) break;
    origin = before;
  }
  const entries = await operations.allEntries();
  const others = entries.filter(({ isOwn }) => !isOwn);
  return savingOf(origin, others)?.computer;
}

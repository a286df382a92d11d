import {
  closeSync,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  type Stats,
} from 'node:fs';
import { join } from 'node:path';
import type { FileStat, PathPolicy } from '@zorlen/types';
import { refusal } from '../../errors.ts';
import { qivPathPolicy } from '../../policy.ts';
import { ViewAccess } from '../../view/access.ts';
import { descriptorsAreReachable, O_PATH, reachOf } from '../descriptors.ts';
import { RootFolder, stale } from '../root-folder.ts';
import { rootedError } from '../system-errors.ts';
import { assertReadAtOnce } from './read.ts';
import { statRow } from './stat-rows.ts';
import { isUnreachable } from './stat.ts';

/** What a consumer sees of a project folder, answered at once. */
export interface ImmediateReads {
  /** Links are followed. Nothing is answered where the consumer sees nothing. */
  stat(path: string): FileStat | undefined;
  readFile(path: string): Uint8Array<ArrayBuffer>;
}

export interface ImmediateReadsOptions {
  /** A short word for refusals: "executor". */
  readonly consumer: string;
  readonly policy?: PathPolicy;
}

/**
 * Reads for threads that have nothing to do but wait for the disk. Of many small files they read ten times as many in
 * the same time as over the event loop.
 */
export function readAtOnce(
  base: string,
  { consumer, policy = qivPathPolicy }: ImmediateReadsOptions,
): ImmediateReads {
  const root = new RootFolder(base, policy);
  const access = new ViewAccess(consumer, policy, true);
  const look = <Result>(spelled: string, work: (entry: Entry) => Result): Result => {
    const path = access.readable(spelled);
    try {
      return descriptorsAreReachable ? lookHeld(root, path, work) : lookTwice(root, path, work);
    } catch (error) {
      throw rootedError(error, spelled);
    }
  };
  return {
    stat(path) {
      try {
        return look(path, ({ stats }) => statRow(stats));
      } catch (error) {
        if (isUnreachable(error)) return undefined;
        throw error;
      }
    },
    readFile: (path) =>
      look(path, ({ reach, stats }) => {
        if (!stats.isFile()) throw refusal('EISDIR', 'not a regular file', path); // a pipe would never end
        assertReadAtOnce(stats.size, path);
        return new Uint8Array(readFileSync(reach));
      }),
  };
}

interface Entry {
  readonly reach: string;
  readonly stats: Stats;
}

function lookHeld<Result>(root: RootFolder, path: string, work: (entry: Entry) => Result): Result {
  const descriptor = openSync(join(root.base, path), O_PATH);
  try {
    const reach = reachOf(descriptor);
    root.admit(path, readlinkSync(reach), 'read');
    return work({ reach, stats: fstatSync(descriptor) });
  } finally {
    closeSync(descriptor);
  }
}

/** Without held descriptors, what was found only counts if the path still leads there. */
function lookTwice<Result>(root: RootFolder, path: string, work: (entry: Entry) => Result): Result {
  const follow = () => realpathSync.native(join(root.base, path));
  const reach = follow();
  root.admit(path, reach, 'read');
  const result = work({ reach, stats: lstatSync(reach) });
  if (follow() !== reach) throw stale(path);
  return result;
}

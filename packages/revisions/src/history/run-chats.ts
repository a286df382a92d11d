import { appendFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import type { RevisionRow } from '../contract/history.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

/** Revisions name the runs that were at work, and people know those by their chats. */
export interface RunChats {
  note(run: { readonly runId: string; readonly chatId: string }): Promise<void>;
  /** Adds the titles of the chats in which agents worked while a revision was saved. */
  addTo(rows: readonly RevisionRow[]): Promise<readonly RevisionRow[]>;
}

export function createRunChats({
  workspaceRoot,
  path,
}: {
  readonly workspaceRoot: string;
  /** A file with one run a line. */
  readonly path: string;
}): RunChats {
  let reading: Promise<Map<string, string>> | undefined;
  const chats = () => (reading ??= readChats(path));

  const titleOf = async (runId: string): Promise<string> => {
    const chatId = (await chats()).get(runId);
    if (chatId === undefined) return ''; // the run was another computer's
    const record = join(workspaceRoot, chatsDirectory, chatId, chatFiles.record);
    const { title } = recordIn(await readFile(record, 'utf8').catch(() => ''));
    return typeof title === 'string' ? title : '';
  };

  return {
    async note({ runId, chatId }) {
      const known = await chats();
      if (known.get(runId) === chatId) return;
      known.set(runId, chatId);
      await makeRepositoryFolder(dirname(path));
      await appendFile(path, `${JSON.stringify({ runId, chatId })}\n`);
    },
    addTo: (rows) =>
      Promise.all(
        rows.map(async (row) => {
          if (!row.besideRuns) return row;
          const titles = await Promise.all(row.besideRuns.map(titleOf));
          return { ...row, besideChats: [...new Set(titles)] };
        }),
      ),
  };
}

async function readChats(path: string): Promise<Map<string, string>> {
  const text = await readFile(path, 'utf8').catch(() => '');
  const runs = text.split('\n').map(recordIn);
  return new Map(
    runs.flatMap(({ runId, chatId }) =>
      typeof runId === 'string' && typeof chatId === 'string' && isFolderName(chatId)
        ? [[runId, chatId] as const]
        : [],
    ),
  );
}

const isFolderName = (text: string) => /^[\w-]+$/.test(text);

function recordIn(text: string): Readonly<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(text);
    return isPlainRecord(value) ? value : {};
  } catch {
    return {}; // a line that was cut off, or no file
  }
}

import { assertRootedPath, isPlainRecord } from '@zorlen/core';
import { openControlRecord } from '../records/control-record.ts';
import type { TypedEdit } from './agent-steps.ts';

/**
 * Keeps what the person has typed beside an agent until it is saved. After a kill, it would pass for the agent's, or be gone
 * where a command had overwritten it.
 */
export interface KeptTyping {
  /** What can't be read counts as nothing: the project opens all the same, or tells by itself why it can't. */
  read(): Promise<readonly TypedEdit[]>;
  /** Replaces what was kept. Settles once the latest edits are on the disk, or can't be written. */
  keep(edits: readonly TypedEdit[]): Promise<void>;
}

export function openKeptTyping(path: string): KeptTyping {
  const record = openControlRecord(path, typedEditsIn);
  let latest: readonly TypedEdit[] = [];
  let writing: Promise<void> | undefined;
  const write = async () => {
    try {
      for (let written; written !== latest;) {
        written = latest;
        await record.write(written);
      }
    } catch {
      // The files have it, too, and their next save.
    } finally {
      writing = undefined;
    }
  };
  return {
    read: () => record.read().catch(() => []),
    keep(edits) {
      latest = edits;
      return (writing ??= write());
    },
  };
}

function typedEditsIn(json: unknown): readonly TypedEdit[] {
  return Array.isArray(json) && json.every(isTypedEdit) ? json : [];
}

/** The record comes with the folder, which may be anybody's. */
function isTypedEdit(json: unknown): json is TypedEdit {
  if (!isPlainRecord(json)) return false;
  const { path, before, after } = json;
  const isPath = typeof path === 'string' && path !== '' && assertRootedPath(path) === path;
  return isPath && (before === null || typeof before === 'string') && typeof after === 'string';
}

import type { FileChange } from '@zorlen/revisions/channel';
import { nameOfFile } from '../project/revision-words.ts';

export type ChangedFile = Pick<FileChange, 'path' | 'kind'>;

const signs = { added: '+', modified: '·', deleted: '−' } as const;
/** Screen readers leave most signs out. */
const spoken = { added: 'added', modified: 'changed', deleted: 'deleted' } as const;

const MAX_SHOWN = 8;

export interface ChangedFilesProps {
  /** Undefined until the changes are known. */
  readonly files: readonly ChangedFile[] | undefined;
  /** What is said before them. */
  readonly words?: string;
  /** What is said where there are none. */
  readonly none: string;
}

/** The first files of a change, and how many more there are. */
export function ChangedFiles({ files, words = 'That changes', none }: ChangedFilesProps) {
  if (!files) return null;
  if (files.length === 0) return <p class="changed-files">{none}</p>;
  const rest = files.length - MAX_SHOWN;
  return (
    <ul class="changed-files">
      <li>{words}</li>
      {files.slice(0, MAX_SHOWN).map(({ path, kind }) => (
        <li key={path} class={kind}>
          <div>
            <span role="img" aria-label={spoken[kind]}>
              {signs[kind]}
            </span>{' '}
            {nameOfFile(path)}
          </div>
        </li>
      ))}
      {rest > 0 && <li>and {rest} more</li>}
    </ul>
  );
}

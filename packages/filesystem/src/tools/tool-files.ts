import type { ContentFacts, MountProvenance } from '@zorlen/types';
import type { GrepOptions, GrepResult } from '../bridge/calls.ts';

export type ToolFileStat = {
  readonly size: number;
  /** ISO 8601, as all times here. File systems tell no more than when a file changed. */
  readonly createdAt: string;
  readonly modifiedAt: string;
  readonly provenance?: MountProvenance;
} & ({ readonly isDirectory: true } | ({ readonly isDirectory: false } & MeasuredFacts));

/** Text whose lines nobody could count passes for binary. */
export type MeasuredFacts =
  | { readonly contentKind: 'binary' }
  | { readonly contentKind: 'text'; readonly lineCount: number };

export type ToolDirectoryEntry = {
  readonly name: string;
  readonly size: number;
  readonly modifiedAt?: string;
  readonly provenance?: MountProvenance;
} & (
  | ({ readonly type: 'file' } & Partial<ContentFacts>)
  | {
      readonly type: 'dir';
      /** Searches go into what isn't the project's own only when they name it. */
      readonly traverseOnImplicitSearch?: false;
    }
);

export type ToolIndexedFile = {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt?: string;
} & Partial<ContentFacts>;

export interface ToolSearch extends Pick<
  GrepOptions,
  'context' | 'limit' | 'maxFileBytes' | 'maxLine' | 'maxMatches'
> {
  /** An expression that is neither global nor sticky. It may be anybody's. */
  readonly expression: RegExp;
  /** Called at once. Files of unknown kind are searched unless they turn out to be binary. */
  readonly selectFiles: () => Promise<readonly ToolSearchedFile[]>;
}

export interface ToolSearchedFile {
  readonly path: string;
  readonly contentKind?: 'text';
}

export interface ToolSearchResult extends GrepResult {
  /** The files that were too large. */
  readonly oversized: readonly string[];
}

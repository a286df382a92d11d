import { signal } from '@preact/signals';
import type { RevisionRequest, RevisionRow } from '@zorlen/revisions/channel';

/** How many revisions are read at first, and how many more at a time once somebody scrolls that far. */
export const FIRST_ROWS = 100;
const MORE_ROWS = 500;

type HistoryRequest = Extract<RevisionRequest, { readonly type: 'history' }>;

type AskHistory = (request: HistoryRequest) => Promise<readonly RevisionRow[]>;

/** Which revisions a person wants to see: those with some words, or those of one file. */
export type Wanted = Pick<HistoryRequest, 'search' | 'path'>;

/** The revisions of a project as far as they are read, the latest first. */
export class RevisionList {
  /** Undefined until they are read. */
  readonly rows = signal<readonly RevisionRow[] | undefined>(undefined);
  readonly hasMore = signal(false);
  readonly wanted = signal<Wanted>({});
  readonly #ask: AskHistory;
  /** Only the answer to the last question counts. */
  #question = 0;
  /** What the rows were read for. */
  #shown: Wanted | undefined;

  constructor(ask: AskHistory) {
    this.#ask = ask;
  }

  async want(wanted: Wanted): Promise<void> {
    this.wanted.value = wanted;
    await this.#readPage();
  }

  /** Reads what is new. Rows that were read before stay. */
  async refresh(): Promise<void> {
    await this.#readPage();
  }

  async readMore(): Promise<void> {
    await this.#readPage(this.rows.value?.length);
  }

  /** Shows a row as it is now. */
  replace(row: RevisionRow): void {
    this.rows.value = this.rows.value?.map((one) =>
      one.revisionId === row.revisionId ? { ...one, versions: row.versions ?? [] } : one,
    );
  }

  async #readPage(skip = 0): Promise<void> {
    this.#question += 1;
    const question = this.#question;
    const count = skip === 0 ? FIRST_ROWS : MORE_ROWS;
    const { value: wanted } = this.wanted;
    const request = { type: 'history', ...wanted, limit: count + 1 } as const;
    const found = await this.#ask(skip === 0 ? request : { ...request, skip });
    if (question !== this.#question) return;

    const page = found.slice(0, count);
    const known = this.#shown === wanted ? (this.rows.value ?? []) : [];
    const ids = new Set(page.map(({ revisionId }) => revisionId));
    // New revisions move the others on, so that a page may begin with rows that are known.
    const before = skip === 0 ? [] : known.filter(({ revisionId }) => !ids.has(revisionId));
    const end = known.findIndex(({ revisionId }) => revisionId === page.at(-1)?.revisionId);
    const after = skip === 0 && end >= 0 ? known.slice(end + 1) : [];
    if (after.length === 0) this.hasMore.value = found.length > count;
    this.#shown = wanted;
    this.rows.value = [...before, ...page, ...after];
  }
}

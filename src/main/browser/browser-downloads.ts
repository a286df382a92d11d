/*
 * Keeps one list of downloads for all owners and tells an owner when a download of its own is
 * added or progresses. That call carries no state: `statesOf` reads the live items afresh. A new
 * item is listed before its save path is asked for, so it shows while the dialog is open.
 */
import { fileNameOf, randomUuid } from '@zorlen/core';
import type { Dialogs, WebDownload } from '@zorlen/desktop-shell';
import type { DownloadState } from '@zorlen/page-channels';

const MAX_RECORDS = 100;
const MAX_NAME_CHARACTERS = 512;

interface DownloadRecord<Owner> {
  readonly id: string;
  readonly item: WebDownload;
  readonly owner: Owner;
}

/** What the tabs of all windows fetch and have fetched. */
export class BrowserDownloads<Owner> {
  #records: DownloadRecord<Owner>[] = [];
  readonly #dialogs: Pick<Dialogs, 'save'>;
  readonly #changed: (owner: Owner) => void;
  readonly #saved: (path: string) => void;

  constructor(
    dialogs: Pick<Dialogs, 'save'>,
    changed: (owner: Owner) => void,
    saved: (path: string) => void,
  ) {
    this.#dialogs = dialogs;
    this.#changed = changed;
    this.#saved = saved;
  }

  add(owner: Owner, item: WebDownload): void {
    // Forgets finished records of every owner, and only once the list is full: with 60 finished
    // and 40 running, the new one becomes the 41st.
    if (this.#records.length >= MAX_RECORDS) this.#records = this.#records.filter(isInProgress);
    // Still full means 100 are running, so the newcomer is cancelled unlisted and its owner isn't
    // told.
    if (this.#records.length >= MAX_RECORDS) return item.cancel();
    this.#records.push({ id: randomUuid(), item, owner });
    item.on('progress', () => this.#changed(owner));
    this.#changed(owner);
    void this.#askWhere(item);
  }

  statesOf(owner: Owner): DownloadState[] {
    return this.#records
      .filter((record) => record.owner === owner)
      .map(({ id, item: { name, received, total, state } }) => ({
        id,
        name: name.slice(0, MAX_NAME_CHARACTERS),
        received,
        total,
        state,
      }));
  }

  cancel(owner: Owner, id: string): void {
    // The owner must match too, so an id from another owner does nothing.
    const record = this.#records.find((record) => record.id === id && record.owner === owner);
    if (record && isInProgress(record)) record.item.cancel();
  }

  /** Ends and forgets those of one window, or of all. */
  drop(owner?: Owner): void {
    const dropped = this.#records.filter((record) => !owner || record.owner === owner);
    // Removed before the cancels, so a `progress` event they raise finds the records gone from
    // `statesOf`.
    this.#records = this.#records.filter((record) => !dropped.includes(record));
    for (const record of dropped.filter(isInProgress)) record.item.cancel();
  }

  async #askWhere(item: WebDownload): Promise<void> {
    const path = await this.#dialogs
      .save({
        title: 'Save browser download',
        // The site chose the name: it must not lead to another folder.
        suggested: fileNameOf(item.name.replaceAll('\\', '/')),
      })
      .catch(() => undefined); // nobody is there to ask
    // A failed dialog ends here as well.
    if (path === undefined) return item.cancel();
    item.on('progress', () => item.state === 'completed' && this.#saved(path));
    item.saveAs(path);
  }
}

function isInProgress({ item }: { readonly item: WebDownload }): boolean {
  return item.state === 'progressing';
}

/*
 * Lists the downloads of the latest snapshot with their progress, and one button each that cancels
 * a running download or dismisses an ended one. Dismissing is remembered only in this component,
 * so the list starts afresh when it is mounted again.
 */
import { useSignal } from '@preact/signals';
import type { DownloadState } from '@zorlen/page-channels';
import type { BrowserState } from './state.ts';

/**
 * Has no entry for 'progressing', which progressOf handles before it looks here.
 */
const endings = {
  completed: 'saved',
  cancelled: 'not saved',
  interrupted: 'broke off',
} as const;

/** What the tabs have fetched, until the person has seen it. */
export function Downloads({ state }: { readonly state: BrowserState }) {
  const seen = useSignal<ReadonlySet<string>>(new Set());
  const shown = state.snapshot.value.downloads.filter(({ id }) => !seen.value.has(id));
  return (
    <ul class="downloads" aria-label="Downloads">
      {shown.map((download) => (
        <li key={download.id}>
          <span title={download.name}>{download.name}</span>
          <output>{progressOf(download)}</output>
          <button
            type="button"
            onClick={() => {
              // Cancelling leaves the row in place until a snapshot tells the new state; only then
              // does the button dismiss it. The set is replaced rather than changed, since a
              // signal notices only a new value.
              if (download.state === 'progressing') {
                void state.run({ kind: 'cancel-download', downloadId: download.id });
              } else seen.value = new Set([...seen.value, download.id]);
            }}
          >
            {download.state === 'progressing' ? 'Cancel' : 'OK'}
          </button>
        </li>
      ))}
    </ul>
  );
}

function progressOf({ state, received, total }: DownloadState): string {
  if (state !== 'progressing') return endings[state];
  const inMegabytes = (bytes: number) => (bytes / 1e6).toFixed(1);
  // Without a total above 0 only the received part is told: 1500000 of 4000000 bytes gives "1.5 of
  // 4.0 MB", and with a total of 0 it is "1.5 MB".
  return total > 0
    ? `${inMegabytes(received)} of ${inMegabytes(total)} MB`
    : `${inMegabytes(received)} MB`;
}

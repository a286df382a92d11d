import { signal } from '@preact/signals';
import type { UpdateNews, UpdateRequest } from '@zorlen/page-channels';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';

export const updateNews = signal<UpdateNews | undefined>(undefined);

/** Keeps up with the updater, which also works by itself. */
export function followUpdates(): void {
  const note = (news: UpdateNews) => {
    const { value: before } = updateNews;
    if (news.revision >= (before?.revision ?? 0)) updateNews.value = news;
    const isGivenUp = news.phase === 'error' && before && isRestartExpected(before);
    if (news.outdated && news.outdated !== before?.outdated) showNotice(news.outdated);
    if (news.phase === 'restart-blocked' || isGivenUp) showNotice(news.message);
  };
  qivPage.onUpdateNews(note);
  qivPage.controlUpdates().then(note, () => {}); // the updater is not there yet, and will tell
}

/** Whether an error after this news means that an awaited install or download has failed. */
function isRestartExpected({ phase, installsWhenReady }: UpdateNews): boolean {
  return installsWhenReady || ['ready', 'restart-blocked', 'saving'].includes(phase);
}

/** Looks for an update and says what came of it. */
export async function checkForUpdates(): Promise<void> {
  const news = await requestUpdate('check');
  if (!news) return;
  const { phase, version, message } = news;
  const isReady = phase === 'ready' && version;
  showNotice(isReady ? `Qiv ${version} is ready. It starts when you restart to update.` : message);
}

/** Tells a failure itself. */
export async function requestUpdate(request: UpdateRequest): Promise<UpdateNews | undefined> {
  try {
    return await qivPage.controlUpdates(request);
  } catch (error) {
    showNotice(`Qiv can’t be updated now. ${reasonOf(error)}`);
    return undefined;
  }
}

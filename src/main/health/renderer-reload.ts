/** The time in which the deaths of a page count together, in milliseconds. */
const rendererReloadWindows = { stop: 300_000, home: 60_000 };

export interface RendererReload {
  /** Whether to load the page again, open Home in its place, or give up and offer a way out. */
  readonly step: 'reload' | 'home' | 'stop';
  readonly count: number;
  /** The times that the next call needs. */
  readonly deaths: readonly number[];
}

/** What to do about a page that died `at` this time, after the deaths before it. */
export function rendererReloadStep(previous: readonly number[], at: number): RendererReload {
  const recent = previous.filter((time) => at - time <= rendererReloadWindows.stop);
  const deaths = [...recent, at];
  const count = deaths.length;
  if (count >= 3) return { step: 'stop', count, deaths };
  const before = recent.at(-1) ?? -Infinity;
  const step = at - before <= rendererReloadWindows.home ? 'home' : 'reload';
  return { step, count, deaths };
}

import { isPlainRecord } from '@zorlen/core';

/** What the person works on. */
export interface Place {
  /** The folder of the project. */
  readonly root: string;
  /** The model's path in it. */
  readonly entry?: string;
}

const key = 'qiv.place';

/** Remembers the place for the next start. */
export function keepPlace(place: Place): void {
  localStorage.setItem(key, JSON.stringify(place));
}

export function lastPlace(): Place | undefined {
  try {
    const place: unknown = JSON.parse(localStorage.getItem(key) ?? '');
    if (!isPlainRecord(place) || typeof place['root'] !== 'string') return undefined;
    const { root, entry } = place;
    return typeof entry === 'string' ? { root, entry } : { root };
  } catch {
    return undefined;
  }
}

/** Starts the page anew in another project, so that nothing of the former one is left. */
export function goTo(place: Place): void {
  keepPlace(place);
  location.replace('/');
}

import { signal } from '@preact/signals';
import { isEqual, isPlainRecord } from '@zorlen/core';
import { saveAll } from '../leaving.ts';

/** What the person works on. */
export interface Place {
  /** The folder of the project. */
  readonly root: string;
  /** The model's path in the project. */
  readonly entry?: string;
}

const lastKey = 'qiv.place';
const recentKey = 'qiv.recent';
const MAX_RECENT = 8;

/** What the window shows. Without a place, that is the start page. */
export const currentPlace = signal<Place | undefined>(undefined);

/** Remembers the place for the next start. */
export function keepPlace(place: Place): void {
  if (!isEqual(place, lastPlace())) qivPage.keepSplash(); // it shows another model
  localStorage.setItem(lastKey, JSON.stringify(place));
  const others = recentPlaces().filter(({ root }) => root !== place.root);
  localStorage.setItem(recentKey, JSON.stringify([place, ...others].slice(0, MAX_RECENT)));
}

export function lastPlace(): Place | undefined {
  return toPlace(storedAt(lastKey));
}

/** The projects that were opened last, the latest first. */
export function recentPlaces(): Place[] {
  const stored = storedAt(recentKey);
  return Array.isArray(stored) ? stored.map(toPlace).filter((place) => place !== undefined) : [];
}

export function forgetPlace(root: string): void {
  const others = recentPlaces().filter((place) => place.root !== root);
  localStorage.setItem(recentKey, JSON.stringify(others));
}

/** Opens another project in this window, or the start page. */
export async function goTo(place: Place | undefined): Promise<void> {
  await saveAll();
  if (place) keepPlace(place);
  currentPlace.value = place;
}

/** How often the folder that is open has become another project. */
export const replacements = signal(0);

/** Opens the folder anew, as whatever project it is now. */
export async function reopenPlace(): Promise<void> {
  const { value: place } = currentPlace;
  if (!place) return;
  await goTo({ root: place.root });
  replacements.value += 1;
}

function storedAt(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? '');
  } catch {
    return undefined;
  }
}

function toPlace(value: unknown): Place | undefined {
  if (!isPlainRecord(value) || typeof value['root'] !== 'string') return undefined;
  const { root, entry } = value;
  return typeof entry === 'string' ? { root, entry } : { root };
}

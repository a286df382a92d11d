import { signal } from '@preact/signals';
import { isEqual, messageOf } from '@zorlen/core';
import { changePlaces, toPlace, toPlaces } from '@zorlen/page-channels/places';
import type { KeptPlaces, Place, PlacesChange } from '@zorlen/page-channels/places';
import { saveAll } from '../leaving.ts';
import { showNotice } from '../notice/state.ts';

export type { Place } from '@zorlen/page-channels/places';

export interface ShownPlace extends Place {
  /** The person has asked for this model, and reads its text too. Otherwise they find the texts that they left. */
  readonly isAskedFor?: boolean;
}

/** What the window shows. Without a place, that is the start page. */
export const currentPlace = signal<ShownPlace | undefined>(undefined);

let places: KeptPlaces = { recent: [] };
let isFailureTold = false;

/** Learns what the person has worked on, before anything else here is asked. */
export async function readPlaces(): Promise<void> {
  const kept = await qivPage.controlPlaces().catch(() => undefined);
  if (kept) {
    places = kept;
    return;
  }
  const { last, recent } = takeOldPlaces();
  for (const place of recent.toReversed()) change({ keep: place });
  if (!last) return;
  change({ keep: last });
  places = (await qivPage.controlPlaces().catch(() => undefined)) ?? places; // with the folders that were chosen before
}

/** Remembers the place for the next start. */
export function keepPlace(place: Place): void {
  if (!isEqual(place, places.last)) qivPage.keepSplash(); // it shows another model
  change({ keep: place });
}

export function lastPlace(): Place | undefined {
  return places.last;
}

/** The projects that were opened last, the latest first. */
export function recentPlaces(): readonly Place[] {
  return places.recent;
}

export function forgetPlace(root: string): void {
  change({ forget: root });
}

/** Opens another project in this window, or the start page, which the next start shows too. */
export async function goTo(
  place: Place | undefined,
  { isAskedFor = false }: Pick<ShownPlace, 'isAskedFor'> = {},
): Promise<void> {
  await saveAll();
  if (place) keepPlace(place);
  else {
    qivPage.keepSplash();
    change({ close: true });
  }
  currentPlace.value = place && { ...place, isAskedFor };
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

function change(what: PlacesChange): void {
  places = changePlaces(places, what);
  void store(what); // also what is known, so that a start on a full disk tells of it
}

async function store(what: PlacesChange): Promise<void> {
  try {
    await qivPage.controlPlaces(what);
    isFailureTold = false;
  } catch (error) {
    if (isFailureTold) return;
    isFailureTold = true;
    showNotice(`Qiv can’t remember which project is open. ${messageOf(error)}`);
  }
}

/** Earlier versions kept them in the browser's storage. */
function takeOldPlaces(): KeptPlaces {
  const read = (key: string): unknown => {
    try {
      return JSON.parse(localStorage.getItem(key) ?? '');
    } catch {
      return undefined;
    }
  };
  const last = toPlace(read('qiv.place'));
  const { recent } = toPlaces({ recent: read('qiv.recent') }) ?? { recent: [] };
  return { ...(last && { last }), recent };
}

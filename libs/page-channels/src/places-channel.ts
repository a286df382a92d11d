import { isPlainRecord } from '@zorlen/core';

/** What the person works on. */
export interface Place {
  /** The folder of the project. */
  readonly root: string;
  /** The model's path in the project. */
  readonly entry?: string;
}

/** What the person has worked on, as the next start needs it. */
export interface KeptPlaces {
  /** Missing once the person has closed it. */
  readonly last?: Place;
  /** The projects that were opened last, the latest first. */
  readonly recent: readonly Place[];
}

export type PlacesChange =
  | { readonly keep: Place }
  | { readonly forget: string }
  | { readonly close: true };

/** Answers the places after the change, if there is one, or nothing as long as none were ever kept. */
export const placesChannel = 'qiv:places';

const MAX_RECENT = 8;

export function changePlaces(places: KeptPlaces, change: PlacesChange): KeptPlaces {
  if ('close' in change) return { recent: places.recent };
  const isForgotten = 'forget' in change;
  const root = isForgotten ? change.forget : change.keep.root;
  const others = places.recent.filter((place) => place.root !== root);
  if (isForgotten) return { ...places, recent: others };
  return { last: change.keep, recent: [change.keep, ...others].slice(0, MAX_RECENT) };
}

export function toPlace(value: unknown): Place | undefined {
  if (!isPlainRecord(value) || typeof value['root'] !== 'string') return undefined;
  const { root, entry } = value;
  return typeof entry === 'string' ? { root, entry } : { root };
}

export function toPlaces(value: unknown): KeptPlaces | undefined {
  if (!isPlainRecord(value) || !Array.isArray(value['recent'])) return undefined;
  const last = toPlace(value['last']);
  const recent = value['recent'].map(toPlace).filter((place) => place !== undefined);
  return { ...(last && { last }), recent };
}

import { changeCodes, externalSlot, type BambuModel } from './device-values.ts';

export interface FilamentChangeFacts {
  readonly model: BambuModel;
  /** Something is in the nozzle already. */
  readonly isLoaded: boolean;
  /** The slot that the filament comes from; undefined where it only comes out of the nozzle. */
  readonly target: number | undefined;
}

/** The codes of what a printer does to change filament, in order. */
export function filamentSteps({ model, isLoaded, target }: FilamentChangeFacts): readonly number[] {
  const { heat, check, cut, pull, insert, confirm, purge } = changeCodes;
  const isMini = model === 'A1 mini';
  return [
    heat,
    ...(isMini ? [check] : []),
    ...(isLoaded || isMini ? [cut, pull] : []),
    ...(target === undefined ? [] : [insert]),
    ...(target === externalSlot ? [confirm] : []),
    ...(target === undefined ? [] : [purge]),
  ];
}

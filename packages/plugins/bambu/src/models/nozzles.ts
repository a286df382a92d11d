/*
 * Describes a nozzle by its diameter and one of two steels.
 */
import { diameter } from '../messages/quantity.ts';

export const hardenedSteel = 'hardened steel';

export const bambuNozzle = (millimetres: number, isHardened: boolean) => ({
  diameter: diameter(millimetres),
  material: isHardened ? hardenedSteel : 'stainless steel',
});

/*
 * Gives each model the fixed serial number that its version answer reports.
 */
import type { BambuModel } from '../models/device-values.ts';

export const simulatedSerials: Readonly<Record<BambuModel, string>> = {
  X1C: '00MSIMULATOR001',
  'A1 mini': '030SIMULATOR001',
};

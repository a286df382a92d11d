/*
 * Gives the plugin's failures one error type with a closed set of codes, so that callers can
 * branch on the code and show the message.
 */
import { CodedError } from '@zorlen/core';

export type BambuStudioErrorCode =
  | 'BAMBU_STUDIO_UNAVAILABLE'
  | 'BAMBU_STUDIO_PRESET_NOT_FOUND'
  | 'BAMBU_STUDIO_SETTINGS_INVALID'
  | 'BAMBU_STUDIO_SLICE_FAILED'
  | 'BAMBU_STUDIO_TIMEOUT';

/** Its message is for the person who slices. */
export class BambuStudioError extends CodedError {
  /**
   * With "declare", this only narrows the type; a real field here would overwrite what the base
   * class has set.
   */
  declare readonly code: BambuStudioErrorCode;
}

export function presetNotFound(message: string): BambuStudioError {
  return new BambuStudioError('BAMBU_STUDIO_PRESET_NOT_FOUND', message);
}

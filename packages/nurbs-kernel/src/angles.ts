/**
 * Converts between degrees and radians without wrapping: 450 degrees stay beyond a full turn.
 */
export const radians = (degrees: number): number => (degrees * Math.PI) / 180;
export const degrees = (radians: number): number => (radians * 180) / Math.PI;

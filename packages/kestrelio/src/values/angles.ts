export const _radians = (degrees: number): number => (degrees * Math.PI) / 180;
export const _degrees = (radians: number): number => (radians * 180) / Math.PI;

/** The angle within the range from 0 up to a whole turn. */
export const _turned = (angle: number, turn: number): number => ((angle % turn) + turn) % turn;

export const _radians = (degrees: number): number => (degrees * Math.PI) / 180;
export const _degrees = (radians: number): number => (radians * 180) / Math.PI;

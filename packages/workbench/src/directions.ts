import type { Vector } from './view-record.ts';

/** A direction from which a model can be looked at. */
export interface NamedDirection {
  readonly id: string;
  readonly label: string;
  /** The direction from the model towards the eye. */
  readonly direction: Vector;
  readonly up: Vector;
}

/** The six sides of a model, the front first. */
export const namedDirections: readonly NamedDirection[] = [
  { id: 'front', label: 'Front', direction: [0, -1, 0], up: [0, 0, 1] },
  { id: 'back', label: 'Back', direction: [0, 1, 0], up: [0, 0, 1] },
  { id: 'left', label: 'Left', direction: [-1, 0, 0], up: [0, 0, 1] },
  { id: 'right', label: 'Right', direction: [1, 0, 0], up: [0, 0, 1] },
  { id: 'top', label: 'Top', direction: [0, 0, 1], up: [0, 1, 0] },
  { id: 'bottom', label: 'Bottom', direction: [0, 0, -1], up: [0, -1, 0] },
];

/** A corner view, which shows three sides at once. */
export const isometricDirection: Vector = [1, -1, 1];

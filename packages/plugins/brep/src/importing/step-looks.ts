import { srgbToLinear } from '@zorlen/gltf';
import {
  decodeStep,
  parseStep,
  readBodyLooks,
  usableNameOf,
  type BodyLook,
  type StepColor,
} from '@zorlen/opencascade/step-text';
import type { Color } from './load-occt-backend.ts';

export interface ToldLooks {
  readonly looks: readonly BodyLook[];
  /** Where each solid, shell and face stands among all instances of the text, from 1. */
  readonly places: ReadonlyMap<number, number>;
}

/** Reads how the parts of a file look, as far as its text can be read: OpenCascade forgives more. */
export function readLooks(bytes: Uint8Array): ToldLooks {
  try {
    const file = parseStep(decodeStep(bytes));
    const looks = readBodyLooks(file);
    const items = new Set(
      looks.flatMap(({ item, faces }) => [item, ...faces.map((face) => face.item)]),
    );
    const places = file.entities
      .keys()
      .map((item, index) => [item, index + 1] as const)
      .filter(([item]) => items.has(item));
    return { looks, places: new Map(places) };
  } catch {
    return { looks: [], places: new Map() };
  }
}

export const nameOf = ({ parts }: BodyLook): string | undefined =>
  parts
    .flatMap(({ productNames }) => productNames)
    .map(usableNameOf)
    .find(Boolean);

/** What is told to be invisible is still there, and exported. */
const LEAST_OPACITY = 0.1;

/** Faces of one part can't differ in this. */
export function opacityOf({ faces }: BodyLook): number {
  const most = faces.reduce((found, { opacity }) => Math.max(found, opacity), 0);
  return Math.min(1, Math.max(LEAST_OPACITY, most));
}

export function linearColorOf(color: StepColor | undefined): Color | undefined {
  if (!color) return undefined;
  const [red, green, blue] = color;
  return [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue)];
}

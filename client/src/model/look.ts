import { signal } from '@preact/signals';
import type { KernelIssue } from '@zorlen/types';
import type { Picture, PictureChoice } from './offers.ts';

export interface ShownPicture {
  readonly picture: Picture;
  /** A GLB file, or the text of an SVG drawing. */
  readonly content: Uint8Array | string;
  /** Whether an earlier start has left it, maybe that of another version. */
  readonly isKept?: true;
}

/** One place where a model is seen, in one of its pictures. */
export class Look {
  /** What the person chose to see. Without a choice it is the model's first picture. */
  readonly chosen = signal<PictureChoice | undefined>(undefined);
  readonly shown = signal<ShownPicture | undefined>(undefined);
  /** What is wrong with this picture alone. */
  issues: readonly KernelIssue[] = [];
  hasFailed = false;

  constructor(chosen?: PictureChoice) {
    this.chosen.value = chosen;
  }
}

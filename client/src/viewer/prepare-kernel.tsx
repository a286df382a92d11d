/*
 * Words why a model's kernel has to be prepared or repaired, and offers a button for it. Once
 * `preparations` has an entry for the kernel, its progress takes the button's place.
 */
import { getOwn } from '@zorlen/core';
import {
  preparations,
  prepareKernel,
  type PreparationOffer,
} from '../model/kernel-preparations.ts';

/**
 * One decimal below ten megabytes, none from there on: 2340000 gives "2.3", 48600000 gives "49".
 */
const inMegabytes = (bytes: number) => (bytes / 1e6).toFixed(bytes < 10e6 ? 1 : 0);

/** Says for people what the issue tells agents how to mend. */
export function reasonToPrepare({
  kernel,
  isRepair,
  byteLength,
}: PreparationOffer): string | undefined {
  if (isRepair) {
    return `${kernel} builds this model, and doesn’t start: some of its files on this computer have changed.`;
  }
  if (byteLength === 0) return undefined; // the issue itself knows more
  return `${kernel} builds this model, and isn’t on this computer yet. It is a download of ${inMegabytes(byteLength)} MB.`;
}

/** Has a kernel prepared, and shows how far that is. */
export function PrepareKernel({ offer }: { readonly offer: PreparationOffer }) {
  const { kernel, isRepair } = offer;
  const state = getOwn(preparations.value, kernel);
  if (!state) {
    return (
      <button type="button" class="install" onClick={() => void prepareKernel(kernel)}>
        {isRepair ? 'Repair' : 'Prepare'}
      </button>
    );
  }
  const { step, completedBytes, totalBytes } = state;
  // Without a known total, or with all bytes there while a step still goes on, the bar gets no
  // value and so shows work without an end in sight.
  const isKnown = totalBytes > 0 && completedBytes < totalBytes;
  return (
    <label class="install preparation">
      {isKnown
        ? `${step}: ${inMegabytes(completedBytes)} of ${inMegabytes(totalBytes)} MB`
        : `${step} …`}
      <progress {...(isKnown && { value: completedBytes, max: totalBytes })} />
    </label>
  );
}

import { desktopModelExtensions } from '@zorlen/desktop-runtime/kernel-ids';

/** Scripts with no other ending may be models, or only help them. */
const scriptExtensions = ['js', 'ts'];

/** Whether some kernel shows files of this name. */
export function isModelName(path: string): boolean {
  return desktopModelExtensions.some((extension) => path.endsWith(`.${extension}`));
}

/** Whether the name alone says that the file is a model. */
export function isSurelyModelName(path: string): boolean {
  return desktopModelExtensions.some(
    (extension) => path.endsWith(`.${extension}`) && !scriptExtensions.includes(extension),
  );
}

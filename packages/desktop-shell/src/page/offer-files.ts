import type { UnsavedFile } from '../page-bridge.ts';
import { make, makeButton } from './modal.ts';

/**
 * Lets the person save files by the browser. Until all are saved, it asks before the page goes away. The returned function
 * lets the page go.
 */
export function offerFiles(files: readonly UnsavedFile[], dialog: HTMLDialogElement): () => void {
  const stay = (event: Event) => event.preventDefault();
  const letGo = () => removeEventListener('beforeunload', stay);
  if (files.length === 0) return letGo;
  const unsaved = new Set(files);
  addEventListener('beforeunload', stay);
  const entries = files.map((file) => {
    const button = makeButton(`Save ${nameOf(file)}`, () => {
      download(file);
      button.textContent = `Save ${nameOf(file)} again`; // the browser doesn't tell whether it worked
      unsaved.delete(file);
      if (unsaved.size === 0) letGo();
      void file.forget();
    });
    button.title = file.path;
    return button;
  });
  const footer = make('footer');
  footer.append(...entries);
  dialog.append(
    make('p', 'These texts couldn’t be saved in their project. Keep them as files:'),
    footer,
  );
  return letGo;
}

function nameOf({ path }: UnsavedFile): string {
  return path.split(/[\\/]/).at(-1)!;
}

function download(file: UnsavedFile): void {
  const link = make('a');
  link.href = URL.createObjectURL(new Blob([file.content]));
  link.download = nameOf(file);
  link.click();
}

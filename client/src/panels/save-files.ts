import type { ExportFile } from '@zorlen/runtime';

// Chromium's own dialogs, which other browsers lack.
interface FilePickers {
  showSaveFilePicker?(options: { suggestedName: string }): Promise<FileSystemFileHandle>;
  showDirectoryPicker?(options: { mode: 'readwrite' }): Promise<FileSystemDirectoryHandle>;
}

/**
 * Has the person choose where the files go: a single one under any name, several together in a folder, as they may
 * name each other. Browsers without such dialogs download them. Tells whether the files are saved.
 */
export async function saveFiles(files: readonly ExportFile[]): Promise<boolean> {
  const { showSaveFilePicker, showDirectoryPicker } = globalThis as FilePickers;
  const [first, ...others] = files;
  try {
    if (!first || !showSaveFilePicker || !showDirectoryPicker) {
      for (const file of files) download(file);
    } else if (others.length === 0) {
      await write(await showSaveFilePicker({ suggestedName: first.name }), first);
    } else {
      const folder = await showDirectoryPicker({ mode: 'readwrite' });
      for (const file of files) {
        await write(await folder.getFileHandle(file.name, { create: true }), file);
      }
    }
    return true;
  } catch (error) {
    if ((error as Error).name === 'AbortError') return false; // the person changed their mind
    throw error;
  }
}

async function write(handle: FileSystemFileHandle, { bytes }: ExportFile): Promise<void> {
  const file = await handle.createWritable();
  await file.write(bytes as Uint8Array<ArrayBuffer>);
  await file.close();
}

function download({ name, bytes, mimeType }: ExportFile): void {
  const link = document.createElement('a');
  link.download = name;
  link.href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType }));
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000); // the browser may still be reading it
}

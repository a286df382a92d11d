import type { ChosenPath, FolderListing, PathQuestion } from '../pages/protocol.ts';
import { make, makeButton, showModal } from './modal.ts';

export type ListFolder = (path: string) => Promise<FolderListing>;

/** The dialogs for folders and files of systems that have none. A folder that isn't there yet may be typed. */
export function showPathChooser(
  { title, startIn, fileName, endings }: PathQuestion,
  listFolder: ListFolder,
): Promise<ChosenPath | undefined> {
  return showModal<ChosenPath>((dialog, finish) => {
    const folder = make('input');
    const list = make('ul');
    const name = make('input');
    folder.ariaLabel = 'Folder';
    name.ariaLabel = 'File name';
    name.value = fileName ?? '';
    name.hidden = fileName === undefined;
    name.autofocus = !name.hidden; // so that Return saves at once

    let opened: string;
    const open = async (path: string) => {
      opened = folder.value = path;
      const focused = () => (dialog.getRootNode() as ShadowRoot).activeElement;
      const isFromList = list.contains(focused());
      list.replaceChildren();
      const listing = await listFolder(path).catch(() => undefined);
      if (!listing || opened !== path) return;
      if (folder.value === path) folder.value = listing.path; // else the person has begun to type another one
      list.replaceChildren(...folderEntries(listing, (next) => void open(next)));
      list.ariaLabel = listing.path;
      if (isFromList && !focused()) list.querySelector('button')!.focus(); // the one that was pressed is gone
      if (!endings) return;
      const files = listing.files.filter((file) => hasEnding(file, endings));
      const take = (file: string) => finish({ folder: listing.path, fileName: file });
      list.append(...files.map((file) => makeEntry(file, () => take(file))));
    };
    const openTyped = async (path: string) => {
      const [, parent, file] = /^(.*\/)([^/]+)$/.exec(path.trim()) ?? [];
      const siblings = endings && parent && (await listFolder(parent).catch(() => undefined));
      // People paste the path of the file that they want.
      if (!siblings || !siblings.files.includes(file!)) return open(path);
      if (hasEnding(file!, endings)) return finish({ folder: siblings.path, fileName: file! });
      return open(siblings.path);
    };
    folder.addEventListener('change', () => void openTyped(folder.value));
    void open(startIn);

    const footer = make('footer');
    footer.append(makeButton('Cancel', () => dialog.close()));
    if (!endings) {
      // Elsewhere a file is chosen in the list.
      const accept = () => finish({ folder: folder.value, fileName: name.value });
      const choose = makeButton(fileName === undefined ? 'Choose' : 'Save', accept);
      choose.classList.add('main');
      footer.append(choose);
      const lastField = fileName === undefined ? folder : name;
      lastField.addEventListener('keydown', (event) => {
        if (event.key !== 'Enter' || event.isComposing) return;
        event.preventDefault(); // or the key also presses the button that gets the focus back
        accept();
      });
    }
    dialog.append(make('h1', title), folder, list, name, footer);
  });
}

function folderEntries(listing: FolderListing, open: (path: string) => void): HTMLLIElement[] {
  return [
    makeEntry('..', () => open(listing.parent)),
    ...listing.folders.map((name) => makeEntry(name, () => open(`${listing.path}/${name}`))),
  ];
}

function makeEntry(label: string, onClick: () => void): HTMLLIElement {
  const item = make('li');
  item.append(makeButton(label, onClick));
  return item;
}

function hasEnding(file: string, endings: readonly string[]): boolean {
  return endings.length === 0 || endings.some((ending) => file.toLowerCase().endsWith(ending));
}

import type { ChosenPath, FolderListing, PathQuestion } from '../pages/protocol.ts';
import { make, makeButton, showModal } from './modal.ts';

export type ListFolder = (path: string) => Promise<FolderListing>;

/** The folder and save dialog for systems that have none. A folder that isn't there yet may be typed. */
export function showPathChooser(
  { title, startIn, fileName }: PathQuestion,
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

    const open = async (path: string) => {
      folder.value = path;
      list.replaceChildren();
      const listing = await listFolder(path).catch(() => undefined);
      if (!listing) return;
      folder.value = listing.path;
      list.replaceChildren(...entriesOf(listing, (next) => void open(next)));
    };
    folder.addEventListener('change', () => void open(folder.value));
    void open(startIn);

    const choose = makeButton(fileName === undefined ? 'Choose' : 'Save', () => {
      finish({ folder: folder.value, fileName: name.value });
    });
    choose.classList.add('main');
    const footer = make('footer');
    footer.append(
      makeButton('Cancel', () => dialog.close()),
      choose,
    );
    dialog.append(make('h1', title), folder, list, name, footer);
  });
}

function entriesOf(listing: FolderListing, open: (path: string) => void): HTMLLIElement[] {
  const entry = (label: string, path: string) => {
    const item = make('li');
    item.append(makeButton(label, () => open(path)));
    return item;
  };
  return [
    entry('..', listing.parent),
    ...listing.folders.map((name) => entry(name, `${listing.path}/${name}`)),
  ];
}

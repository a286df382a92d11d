import { AccountEntry } from '../account/sign-in.tsx';
import { MenuEntry } from '../menu/menu.tsx';

/** What the menus of all pages have in common. */
export function ApplicationEntries() {
  return (
    <>
      <AccountEntry />
      <MenuEntry onChoose={() => void qivPage.openTroubleshooting()}>Troubleshooting …</MenuEntry>
    </>
  );
}

import { AccountEntry } from '../account/sign-in.tsx';

/** What the menus of all pages have in common. */
export function ApplicationEntries() {
  return (
    <>
      <AccountEntry />
    </>
  );
}

/*
 * Shows the menu for the project as a whole, whose entries hand their work to other modules. Only
 * the computed results are dealt with here: their size is asked for, shown in a question, and they
 * are cleared if the person agrees. What goes wrong on that way ends in a notice, as the menu
 * doesn't wait for it.
 */
import { askToConfirm } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { showConfirmation, showNotice } from '../notice/state.ts';
import { goTo } from '../project/place.ts';
import { reasonOf } from '../reason-of.ts';
import { chooseReports, hasReports } from '../reports/reports.tsx';
import { ApplicationEntries } from '../start/application-menu.tsx';
import { guides, openGuide } from '../start/guides.ts';
import { checkForUpdates } from '../updates/state.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** What is seldom done with a project as a whole. */
export function ProjectMenu({ workspace }: { readonly workspace: Workspace }) {
  const { root } = workspace.project;
  return (
    <Menu label="⋯" buttonProps={{ 'aria-label': 'More', title: 'More' }}>
      <MenuEntry onChoose={() => workspace.resetLayout()}>Arrange the panels as at first</MenuEntry>
      <MenuEntry onChoose={() => void clearComputedResults(root)}>Computed results …</MenuEntry>
      {hasReports.value && (
        <MenuEntry onChoose={() => void chooseReports()}>Reports to the maker …</MenuEntry>
      )}
      <MenuEntry onChoose={() => void checkForUpdates()}>Check for updates</MenuEntry>
      <MenuEntry onChoose={() => void openGuide('guide')}>Guide</MenuEntry>
      {Object.values(guides).map((language) => (
        <MenuEntry key={language} onChoose={() => void openGuide(language)}>
          Guide to {language}
        </MenuEntry>
      ))}
      <ApplicationEntries />
      <MenuEntry onChoose={() => void goTo(undefined)}>Close this project</MenuEntry>
    </Menu>
  );
}

/** Tells how much place they take, and gives it back if the person wants. */
async function clearComputedResults(projectRoot: string): Promise<void> {
  try {
    const { physicalBytes, logicalBytes } = await qivPage.controlComputeStore({
      projectRoot,
      operation: 'inspect',
    });
    // What they take on the disk counts if it could be measured. Otherwise the logical size stands
    // in, so the question can always name a number.
    const bytes = physicalBytes.status === 'measured' ? physicalBytes.bytes : logicalBytes;
    const isAgreed = await askToConfirm({
      title: `Computed results take ${sizeOf(bytes)}`,
      detail:
        'They let this project’s models open and change faster. Without them all is computed anew.',
      action: 'Clear them',
    });
    // Up to here, the store was only inspected, so whoever declines loses nothing.
    if (!isAgreed) return;
    // One after the other: if clearing fails, nothing is collected, and the confirmation comes
    // only after both.
    await qivPage.controlComputeStore({ projectRoot, operation: 'clear' });
    await qivPage.controlComputeStore({ projectRoot, operation: 'collect' });
    showConfirmation('The computed results are cleared.');
  } catch (error) {
    // This also catches a failure after the person agreed, when the results may be cleared already
    // but not collected.
    showNotice(`The computed results can’t be reached. ${reasonOf(error)}`);
  }
}

/**
 * `undefined` takes the language of the browser, which decides on the decimal sign and how the
 * unit is written.
 */
const megabytes = new Intl.NumberFormat(undefined, {
  style: 'unit',
  unit: 'megabyte',
  maximumSignificantDigits: 3,
});

/**
 * Counts a megabyte as a million bytes and keeps three digits: 1,234,567 bytes become 1.23
 * megabytes, and 123,456,789 become 123.
 */
function sizeOf(bytes: number): string {
  return megabytes.format(bytes / 1e6);
}

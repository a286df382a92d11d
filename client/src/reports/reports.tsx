/*
 * Tells the person once that reports exist, and lets them be switched on or off. Both exported
 * functions go through `qivPage.chooseReports`, which reads the present state when called without
 * a choice and stores a choice that it is given. The notice of `tellOfReports` has a button that
 * runs `chooseReports`, which shows the form in a dialog and passes its answer on.
 */
import { signal } from '@preact/signals';
import { ask, Buttons } from '../dialog/ask.tsx';
import { notice, showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';

/** Whether this copy of Qiv has an address to which reports could go. */
export const hasReports = signal(false);

const toldKey = 'qiv.told-of-reports';

/** Says once what may leave the computer. */
export async function tellOfReports(): Promise<void> {
  // A failure here counts as having no address: `source` is undefined, `hasReports` becomes false
  // and no notice appears.
  const { source } = (await qivPage.chooseReports().catch(() => undefined)) ?? {};
  hasReports.value = source !== undefined;
  // A source other than 'default' needs no telling. A notice that is already there isn't replaced,
  // and because the key is stored after this check, the telling is then left to a later call.
  if (source !== 'default' || localStorage.getItem(toldKey) || notice.value) return;
  localStorage.setItem(toldKey, 'yes');
  const message =
    'While you work and when you quit, Qiv can report to its maker how long kernels and machines took and how their work ended, and what agents did. It does so only if you or your account allow it.';
  showNotice(message, { title: 'Decide …', run: () => void chooseReports() });
}

/**
 * Taken from the bridge's own answer, so that the form follows its changes; the empty answer is
 * ruled out before the form is drawn.
 */
type Reports = NonNullable<Awaited<ReturnType<typeof qivPage.chooseReports>>>;

/** Has the person switch the reports on or off. */
export async function chooseReports(): Promise<void> {
  try {
    const reports = await qivPage.chooseReports();
    if (!reports) return;
    const choice = await ask<'on' | 'off'>((answer) => (
      <ReportsForm reports={reports} onAnswer={answer} />
    ));
    // Without an answer nothing is stored, so a person who was undecided stays so.
    if (choice) await qivPage.chooseReports(choice);
  } catch (error) {
    showNotice(`Your choice about reports wasn’t saved. ${reasonOf(error)}`);
  }
}

interface ReportsFormProps {
  readonly reports: Reports;
  readonly onAnswer: (choice: 'on' | 'off') => void;
}

function ReportsForm({ reports: { preference, source }, onAnswer }: ReportsFormProps) {
  // A variable of the environment outranks the dialog, so the checkbox and the Save button are
  // both disabled then.
  const isFixed = source === 'env' || source === 'do-not-track';
  return (
    <form
      method="dialog"
      class="reports"
      onSubmit={({ currentTarget }) => {
        // The checkbox has just a default and no state in the component, so its value is read from
        // the page when the form is submitted.
        const { checked } = currentTarget.querySelector<HTMLInputElement>('input')!;
        onAnswer(checked ? 'on' : 'off');
      }}
    >
      <h2>Reports to the maker</h2>
      <p>
        While you work, and when you quit, Qiv can send how long its kernels and machines took and
        how their work ended. No names, texts or models are in these reports.
      </p>
      <p>
        Your account can also allow, for each project, to send what agents did there, with what was
        said and made. Without that permission, and while reports are off, it stays here.
      </p>
      <label>
        <input type="checkbox" defaultChecked={preference === 'on'} disabled={isFixed} />
        Send reports from this computer
      </label>
      {isFixed && (
        <p>
          The variable {source === 'env' ? 'QIV_TELEMETRY' : 'DO_NOT_TRACK'} has switched them off.
        </p>
      )}
      {preference === 'unset' && (
        <p>You haven’t decided yet. Until then they are sent only if your account allows it.</p>
      )}
      <Buttons action="Save" disabled={isFixed} />
    </form>
  );
}

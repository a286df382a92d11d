/*
 * Draws one machine as a list item: a header with its state and stop button, a line for problems,
 * and the details while it is open. What is told comes from the entry and from the signals in
 * state, and the components keep for themselves just what concerns the view, such as open, read or
 * busy. Effects open the card when the machine wants attention, when a job here is asked for or
 * when a link names it; none of them folds it again.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type {
  MachineActivity,
  MachineAlert,
  MachineComponent,
  MachineRun,
} from '@zorlen/runtime/machines';
import { askToConfirm } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { Attendance } from './attendance.tsx';
import { openJobs, wantsAttention } from './attention.ts';
import { Controls, isOffered } from './controls.tsx';
import { Fold } from './fold.tsx';
import { Jobs } from './jobs.tsx';
import { linkedMachine } from './page-machines.tsx';
import { Remedy } from './remedy.tsx';
import { Run } from './run.tsx';
import type { MachineProps } from './state.ts';
import { stateOf, warningOfStop, wordsOfOperation, wordsOfStop, wordsOfValue } from './words.ts';

const SHOWN_OPERATIONS = 5;

/** One machine. It can be folded to a line with its stop button, and opens when it works or needs somebody. */
export function MachineCard({ entry, state, isOnly }: MachineProps & { readonly isOnly: boolean }) {
  const { machineId, name } = entry;
  // The list holds the jobs of all machines.
  const jobs = state.jobs.jobs.value.filter((job) => job.machineId === machineId);
  const stop = state.stops.open.value.get(machineId);
  const { kind, words: stateWords } = stateOf(entry, jobs);
  // While a stop is open for this machine, its words replace those of the ordinary state; the
  // kind, and with it data-state, still comes from stateOf.
  const words = stop ? wordsOfStop(stop) : stateWords;
  const warning = stop && warningOfStop(stop);
  const refusal = state.refusals.value.get(machineId);
  // The warning of a stop goes before a refusal, which shows again once the warning is gone.
  const problem = warning ?? refusal?.reason;
  const problemText = useRef<HTMLParagraphElement>(null);
  // The refusal is watched besides its text: when the same button is refused again for the same
  // reason, the text is equal but a new refusal object still scrolls to it.
  useEffect(() => {
    // Whoever has just pressed a button further down would see nothing of it.
    if (problem !== undefined) problemText.current?.scrollIntoView({ block: 'nearest' });
  }, [problem, refusal]);
  const isWanted = wantsAttention(entry, jobs);
  // These count for the first render only. A card that is no longer the only one stays as it is.
  const [isOpen, setOpen] = useState(isWanted || isOnly);
  // Runs when the need changes, not on each render. Somebody who folds the card while it still
  // wants attention isn't overruled until the need has ended and come back.
  useEffect(() => {
    if (isWanted) setOpen(true); // it stays open afterwards: somebody may be about to go on with it
  }, [isWanted]);
  // The wanted job may belong to another machine. It isn't among the open jobs here then, and this
  // card stays as it is.
  const askedFor = openJobs(jobs).find(({ jobId }) => jobId === state.jobs.wanted.value)?.jobId;
  useEffect(() => {
    if (askedFor !== undefined) setOpen(true); // it tells what the slicer warns of
  }, [askedFor]);
  const card = useRef<HTMLLIElement>(null);
  const isLinked = linkedMachine.value === machineId;
  useEffect(() => {
    if (!isLinked) return;
    setOpen(true);
    card.current!.scrollIntoView();
    // Used up at once. If the value stayed, a second link to the same machine would change nothing
    // and the effect wouldn't run again.
    linkedMachine.value = undefined;
  }, [isLinked]);
  return (
    <li ref={card} class="machine" data-state={kind}>
      <header>
        <div class="who">
          <h2 title={name}>
            <Fold isOpen={isOpen} setOpen={setOpen}>
              {name}
            </Fold>
          </h2>
          <span class="state" role="status" title={words}>
            {words}
          </span>
        </div>
        {isOpen && <MachineMenu entry={entry} state={state} />}
        <button
          type="button"
          class="stop"
          aria-label={`Stop ${name}`}
          onClick={() => state.stop(entry)}
        >
          Stop
        </button>
      </header>
      <p ref={problemText} class="problem" role="alert">
        {problem}
      </p>
      {warning !== undefined && (
        <button type="button" onClick={() => state.stops.letRun(machineId)}>
          Let it run
        </button>
      )}
      {isOpen && <Details entry={entry} state={state} />}
    </li>
  );
}

function Details({ entry, state }: MachineProps) {
  // The run decides how long a failed activity is told: one that failed in run "a" goes when the
  // snapshot has run "b", while one without a run stays until it is closed.
  const { run, alerts, activities } = entry.snapshot;
  // Without a connection, what needs an answer from the machine is left out: attendance, controls
  // and camera. Alerts, jobs and values remain.
  const isAway = stateOf(entry).kind === 'away';
  return (
    <>
      {!isAway && <Attendance entry={entry} state={state} />}
      {alerts.map((alert) => (
        <Alert key={alert.code} alert={alert} entry={entry} state={state} />
      ))}
      <Run entry={entry} state={state} />
      {activities
        .filter((activity) => isToTell(activity, run))
        .map((activity) => (
          <Activity key={activity.activityId} activity={activity} entry={entry} state={state} />
        ))}
      <Jobs entry={entry} state={state} />
      {!isAway && <Controls entry={entry} state={state} />}
      {!isAway && <Camera entry={entry} state={state} />}
      <Values entry={entry} />
      <Operations entry={entry} />
    </>
  );
}

/** One that failed is told until somebody has read it, or has started the next program. */
const isToTell = ({ state, runId }: MachineActivity, run: MachineRun | undefined) =>
  state !== 'succeeded' && (state !== 'failed' || runId === undefined || runId === run?.runId);

function MachineMenu({ entry, state }: MachineProps) {
  const { name, testing = false, descriptor } = entry;
  const { actions, holds } = descriptor.capabilities;
  // The entry for untested controls appears if at least one action or hold is merely designed.
  // Choosing it passes on the opposite of the present setting.
  const hasUntested = [...actions, ...holds].some(
    ({ qualification }) => qualification.status === 'designed',
  );
  const remove = async () => {
    const isSure = await askToConfirm({
      title: `Remove “${name}”?`,
      detail: 'Its access code is forgotten. You can add it again.',
      action: 'Remove',
    });
    if (isSure) await state.remove(entry);
  };
  return (
    <Menu label="More" buttonProps={{ 'aria-label': `More for ${name}` }}>
      {hasUntested && (
        <MenuEntry onChoose={() => void state.letTry(entry, !testing)}>
          {testing ? 'Hide untested controls' : 'Let me try untested controls'}
        </MenuEntry>
      )}
      <MenuEntry onChoose={() => void remove()}>Remove …</MenuEntry>
    </Menu>
  );
}

function Alert({ alert, entry, state }: MachineProps & { readonly alert: MachineAlert }) {
  const { severity = 'warning', message, remedies = [] } = alert;
  return (
    <div class={`alert ${severity}`} role="alert">
      <p>{message}</p>
      {remedies.map((remedy, index) => (
        <Remedy key={index} remedy={remedy} entry={entry} state={state} />
      ))}
    </div>
  );
}

const stepMarks = { todo: '○', active: '●', done: '✓', skipped: '–' } as const;

function Activity({
  activity,
  entry,
  state,
}: MachineProps & { readonly activity: MachineActivity }) {
  const { label, steps, awaiting, message, runId } = activity;
  const [isRead, setRead] = useState(false);
  const shown = useRef<HTMLDivElement>(null);
  // Only a question outside a program scrolls into view. One that belongs to a run leaves this
  // undefined, and the effect ends at once.
  const promptId = runId === undefined ? awaiting?.promptId : undefined;
  useEffect(() => {
    if (promptId === undefined) return;
    // The buttons of another machine that somebody drives meanwhile must stay under their hand.
    const inUse = document.activeElement?.closest('.machine');
    // The focused element tells which card is in use. If it lies in another card, nothing scrolls;
    // if it lies in this one or in none, the question may come into view.
    if (inUse && !inUse.contains(shown.current)) return;
    // Whoever has just pressed "Change the bit" further down would see nothing of it.
    shown.current?.scrollIntoView({ block: 'nearest' });
  }, [promptId]);
  // The answer goes to the component that could cancel the activity, or else to the activity's
  // own. If that component has no such action, the answers are shown but disabled.
  const respond = entry.descriptor.capabilities.actions.find(
    ({ id, componentId }) =>
      id === 'interaction.respond' &&
      componentId === (activity.cancel?.componentId ?? activity.componentId),
  );
  // Must stay below the hooks, which have to run in the same order on each render. The card keys
  // activities by id, so a later one starts unread.
  if (isRead) return null;
  return (
    <div ref={shown} class="activity">
      <h3>{label}</h3>
      <ol>
        {steps.map((step) => (
          <li key={step.id} class={step.state}>
            {stepMarks[step.state]} {step.label}
          </li>
        ))}
      </ol>
      {message && <p class="quiet">{message}</p>}
      {activity.state === 'failed' && (
        <button type="button" onClick={() => setRead(true)}>
          Close
        </button>
      )}
      {awaiting && (
        <div class="question" role="alert">
          <p>{awaiting.label}</p>
          {awaiting.answers.map(({ id: answer, label: title, role }) => (
            <button
              key={answer}
              type="button"
              class={role === 'confirm' ? 'main' : ''}
              disabled={!respond}
              onClick={() =>
                respond && void state.apply(entry, respond, { promptId: awaiting.promptId, answer })
              }
            >
              {role === 'cancel' && runId !== undefined ? 'Cancel the whole program' : title}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

const times = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium' });

function Camera({ entry, state }: MachineProps) {
  const { machineId, name, descriptor } = entry;
  // The first camera counts; further ones get no button.
  const camera = descriptor.capabilities.components.find(({ kind }) => kind === 'camera');
  const picture = state.pictures.value.get(machineId);
  const [isBusy, setBusy] = useState(false);
  if (!camera) return null;
  const take = async () => {
    // The button is disabled meanwhile, so that an impatient second press doesn't ask for another
    // picture.
    setBusy(true);
    await state.takePicture(entry);
    setBusy(false);
  };
  return (
    <figure>
      {picture && <img src={picture.url} alt={`${camera.label} of ${name}`} />}
      <figcaption>
        <button type="button" disabled={isBusy} onClick={() => void take()}>
          {isBusy ? 'Looking …' : camera.label}
        </button>
        {picture && <span class="quiet">{times.format(Date.parse(picture.capturedAt))}</span>}
      </figcaption>
    </figure>
  );
}

function Values({ entry }: Pick<MachineProps, 'entry'>) {
  const { components, holds } = entry.descriptor.capabilities;
  // The position stands beside the buttons that change it.
  const isBesideButtons = ({ id }: MachineComponent) =>
    stateOf(entry).kind !== 'away' &&
    holds.some((hold) => hold.componentId === id && isOffered(entry, hold));
  const rows = components.flatMap((component) => {
    // When the machine is away, the buttons are gone and the position comes back into this list.
    if (isBesideButtons(component)) return [];
    // One component can report several values. Those without words become an empty list, which
    // flatMap drops, so that no stray comma gets into the joined text.
    const words = entry.snapshot.components
      .filter(({ componentId }) => componentId === component.id)
      .flatMap(({ value }) => wordsOfValue(value, component) || []);
    // A component of which there is nothing to say gets no row, not even its label.
    return words.length > 0 ? [{ ...component, words: words.join(', ') }] : [];
  });
  if (rows.length === 0) return null;
  return (
    <dl class={entry.freshness ? 'values quiet' : 'values'}>
      {rows.map(({ id, label, words }) => (
        <div key={id}>
          <dt>{label}</dt>
          <dd>{words}</dd>
        </div>
      ))}
    </dl>
  );
}

/** What was asked of the machine lately, and what became of it. */
function Operations({ entry }: Pick<MachineProps, 'entry'>) {
  const { operations = [] } = entry.snapshot;
  const [isOpen, setOpen] = useState(false);
  // These two states are told even while the list is folded.
  const open = operations.filter(({ state }) => state === 'confirming' || state === 'attention');
  // Of seven commands with two still open, the folded list shows those two and the unfolded one
  // the first five of all, in the order of the snapshot.
  const shown = isOpen ? operations.slice(0, SHOWN_OPERATIONS) : open;
  if (operations.length === 0) return null;
  return (
    <section class="operations">
      <Fold isOpen={isOpen} setOpen={setOpen}>
        Recent commands
      </Fold>
      <ul>
        {shown.map((operation) => (
          <li key={operation.operationId} class={operation.state}>
            {wordsOfOperation(operation)}
          </li>
        ))}
      </ul>
    </section>
  );
}

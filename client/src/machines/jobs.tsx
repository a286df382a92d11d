/*
 * Shows the programs of one machine: a card for each open job, then what starts a new one, then
 * those that ended. Jobs takes the machine's share of the jobs signal and splits it, and each card
 * hands job, entry and state on to its parts. A spool chosen on a card goes to the shared jobs
 * state, which has the machine check it, and the changed job comes back through the same signal to
 * be drawn anew.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { fffProcessOf, type MachineCheck, type MachineJob } from '@zorlen/runtime/machines';
import { isProgram } from '../program/names.ts';
import { shownProject } from '../project/shown-project.ts';
import { openChecks, openJobs, workAreaOf } from './attention.ts';
import { Decision, Withdraw } from './decision.tsx';
import { filamentsOf, slotsOf, wordsOfSlot } from './filaments.ts';
import { Fold } from './fold.tsx';
import { NewJob } from './new-job.tsx';
import { Outdated } from './outdated.tsx';
import { submissionFieldsOf } from './parameter-fields.ts';
import { Remedy } from './remedy.tsx';
import { SavedSettings } from './saved-settings.tsx';
import { warningsOf } from './sliced-job.ts';
import type { JobProps, MachineProps } from './state.ts';
import { isOutOfSight, wordsOfEnded, wordsOfFacts, wordsOfJob } from './words.ts';

/**
 * With five ended jobs, the newest three are listed at once and the other two wait under the fold.
 */
const SHOWN_ENDED = 3;

interface EndedProps {
  readonly jobs: readonly MachineJob[];
}

/** What the machine runs, what waits for the person, and how the last programs went. */
export function Jobs({ entry, state }: MachineProps) {
  const { machineId, descriptor } = entry;
  // The signal holds the jobs of all machines, newest first, and filtering keeps that order for
  // the slices below.
  const jobs = state.jobs.jobs.value.filter((job) => job.machineId === machineId);
  const open = openJobs(jobs);
  // Compares by identity, so this relies on openJobs giving back the very objects it was given.
  // Copies would be listed twice, as open and as ended.
  const ended = jobs.filter((job) => !open.includes(job));
  if (descriptor.capabilities.jobs.type !== 'supported') return null;
  return (
    <section class="jobs" aria-label="Programs">
      {open.map((job) => (
        <Job key={job.jobId} job={job} entry={entry} state={state} />
      ))}
      {!entry.freshness && <NewJob entry={entry} state={state} />}
      {fffProcessOf(descriptor.capabilities) && <SavedSettings entry={entry} state={state} />}
      <Ended jobs={ended.slice(0, SHOWN_ENDED)} />
      <Earlier jobs={ended.slice(SHOWN_ENDED)} />
    </section>
  );
}

function Ended({ jobs }: EndedProps) {
  if (jobs.length === 0) return null;
  return (
    <ul class="quiet">
      {jobs.map((job) => (
        <li key={job.jobId}>
          {job.program.name}: {wordsOfEnded(job)}
        </li>
      ))}
    </ul>
  );
}

/** For whoever adds up the time and filament of an order. */
function Earlier({ jobs }: EndedProps) {
  // The hook stands before the early return, so that it runs on every render, also while there is
  // nothing earlier to show.
  const [isOpen, setOpen] = useState(false);
  if (jobs.length === 0) return null;
  return (
    <>
      <Fold isOpen={isOpen} setOpen={setOpen} isQuiet>
        Earlier programs
      </Fold>
      {isOpen && <Ended jobs={jobs} />}
    </>
  );
}

function Job({ job, entry, state }: JobProps) {
  const { program, requestedBy } = job;
  const { capabilities } = entry.descriptor;
  const isWaiting = job.state === 'awaiting-approval';
  const card = useRef<HTMLElement>(null);
  const isWanted = state.jobs.wanted.value === job.jobId;
  // Depends on isWanted alone: the card is scrolled to once when it becomes the wanted one, and
  // later news of the same job doesn't move the page again.
  useEffect(() => {
    if (isWanted) card.current?.scrollIntoView();
  }, [isWanted]);
  // Spools, warnings and the decision show only while the job waits for approval. The values do so
  // too where the machine has an FFF process, and otherwise stay in every state. Another work area
  // gives Decision another key, so it starts afresh and keeps nothing that was entered for the
  // former one.
  return (
    <article ref={card} class="job" data-state={job.state}>
      <h3 title={job.artifact.path}>{program.name}</h3>
      <p class="quiet" role="status">
        {wordsOfJob(job, isOutOfSight(entry))}
        {requestedBy.kind === 'agent' && ' · asked for by the agent'}
      </p>
      {(isWaiting || !fffProcessOf(capabilities)) && (
        <dl class="values">
          {wordsOfFacts(withoutChoices(job), submissionFieldsOf(capabilities)).map(
            ({ label, words }) => (
              <div key={label}>
                <dt>{label}</dt>
                <dd>{words}</dd>
              </div>
            ),
          )}
        </dl>
      )}
      {isWaiting && <Filaments job={job} entry={entry} state={state} />}
      {isWaiting &&
        warningsOf(job).map((warning) => (
          <p key={warning} class="alert" role="alert">
            {warning}
          </p>
        ))}
      {openChecks(job, entry).map((check) => (
        <Check key={check.id} check={check} entry={entry} state={state} />
      ))}
      {isWaiting && <Outdated job={job} entry={entry} state={state} />}
      <LookThrough job={job} state={state} />
      {isWaiting && <Decision key={workAreaOf(job, entry)} job={job} entry={entry} state={state} />}
      {job.state === 'awaiting-start' && <Withdraw job={job} state={state} />}
    </article>
  );
}

/** Opens the program, layer by layer or move by move. */
function LookThrough({ job, state: { jobs } }: Pick<JobProps, 'job' | 'state'>) {
  const [isHere, setHere] = useState(false);
  const { value: project } = shownProject;
  const { path } = job.artifact;
  useEffect(() => {
    let isCurrent = true;
    const look = async () => {
      const isOurs = project !== undefined && (await jobs.isOfProject(job, project));
      // The answer may come after the card has gone or another project was opened, and would then
      // speak of the wrong one.
      if (isCurrent) setHere(isOurs);
    };
    look().catch(() => undefined); // the project is about to end
    // Watches the id rather than the job, which is a new object with each piece of news, so the
    // project is asked only when the job or the project is another.
    return () => void (isCurrent = false);
  }, [jobs, job.jobId, project]);
  const { value: workspace } = jobs.workspace;
  if (!isHere || !workspace || !isProgram(path)) return null;
  return (
    <button type="button" onClick={() => workspace.openFile(path)}>
      Look through it
    </button>
  );
}

/** Leaves out what the person sees and chooses further down. */
function withoutChoices(job: MachineJob): MachineJob {
  if (filamentsOf(job.program).length === 0) return job;
  // The job is copied without this one fact, because the same object stands in the jobs signal and
  // is used by the rest of the card.
  const { filaments: _, ...facts } = job.program.facts;
  return { ...job, program: { ...job.program, facts } };
}

/** Lets the person choose the spool of each filament. */
function Filaments({ job, entry, state }: JobProps) {
  const slots = slotsOf(entry);
  const [isBusy, setBusy] = useState(false);
  if (slots.length === 0) return null;
  // The place is the index among all filaments of the program, as takeFrom expects. With filaments
  // from slots 0 and 1, choosing slot 3 for place 1 asks for the mapping 0, 3. The lists are
  // disabled meanwhile, since a second choice would start from the old mapping and undo the first.
  const choose = async (place: number, slot: number) => {
    setBusy(true);
    await state.jobs.takeFrom(entry, job, { place, slot });
    setBusy(false);
  };
  return filamentsOf(job.program).map(({ type, color: wanted, isUsed, slot: from }, place) => {
    // Skipped here and not filtered out before, or the places of the filaments after it would
    // shift.
    if (!isUsed) return null;
    // The colour of the spool itself, shown after the list to be compared with the model's before
    // it. There is none without a slot (-1) or where the slot's colour isn't known.
    const color = slots.find(({ number }) => number === from)?.color;
    return (
      <label key={place} class="filament">
        {wanted !== undefined && (
          <i class="color" title="The model’s colour" style={{ background: wanted }} />
        )}
        {type} from
        <select
          value={from}
          disabled={isBusy}
          onChange={({ currentTarget }) => void choose(place, Number(currentTarget.value))}
        >
          {from < 0 && <option value={from}>–</option>}
          {slots.map((slot) => (
            <option key={slot.number} value={slot.number}>
              {wordsOfSlot(slot)}
            </option>
          ))}
        </select>
        {color !== undefined && <i class="color" style={{ background: color }} />}
      </label>
    );
  });
}

/**
 * Stands in where a check brings no detail of its own: one labelled "Bed is empty" that is blocked
 * reads "Bed is empty: not yet".
 */
const checkWords = {
  attention: 'look at this',
  blocked: 'not yet',
  unknown: 'unknown',
  passed: 'yes',
} as const;

function Check({ check, ...machine }: MachineProps & { readonly check: MachineCheck }) {
  // This state is the check's. The machine's state stays in the rest of the props, which go on to
  // Remedy.
  const { label, state, detail, remedy } = check;
  return (
    <div class={`alert ${state === 'blocked' ? 'serious' : ''}`}>
      <p>{detail ?? `${label}: ${checkWords[state]}`}</p>
      {remedy && <Remedy remedy={remedy} {...machine} />}
    </div>
  );
}

import { useEffect, useRef, useState } from 'preact/hooks';
import { fffProcessOf, type MachineCheck, type MachineJob } from '@zorlen/runtime/machines';
import { reasonOf } from '../reason-of.ts';
import { openJobs } from './attention.ts';
import type { MachineProps } from './state.ts';
import { filamentsOf, slotsOf } from './filaments.ts';
import { Outdated } from './outdated.tsx';
import { parameterFieldsOf, type ParameterField } from './parameter-fields.ts';
import { ParameterForm } from './parameter-form.tsx';
import { withSaved, type PrintSettings } from './print-settings.ts';
import { hasProgramToTry, type Program } from './programs.ts';
import { Remedy } from './remedy.tsx';
import { isOutOfSight, wordsOfFacts, wordsOfJob } from './words.ts';

const SHOWN_ENDED = 3;

/** What the machine runs, what waits for the person, and how the last programs went. */
export function Jobs({ entry, state }: MachineProps) {
  const { machineId, descriptor } = entry;
  const jobs = state.jobs.jobs.value.filter((job) => job.machineId === machineId);
  const open = openJobs(jobs);
  const ended = jobs.filter((job) => !open.includes(job)).slice(0, SHOWN_ENDED);
  if (descriptor.capabilities.jobs.type !== 'supported') return null;
  return (
    <section class="jobs" aria-label="Programs">
      {open.map((job) => (
        <Job key={job.jobId} job={job} entry={entry} state={state} />
      ))}
      {!entry.freshness && <NewJob entry={entry} state={state} />}
      {fffProcessOf(descriptor.capabilities) && <SavedSettings entry={entry} state={state} />}
      {ended.length > 0 && (
        <ul class="quiet">
          {ended.map((job) => (
            <li key={job.jobId}>
              {job.program.name}: {wordsOfJob(job)}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

export interface JobProps extends MachineProps {
  readonly job: MachineJob;
}

function Job({ job, entry, state }: JobProps) {
  const { program, requestedBy, checks } = job;
  const { capabilities } = entry.descriptor;
  const isWaiting = job.state === 'awaiting-approval';
  const card = useRef<HTMLElement>(null);
  const isWanted = state.jobs.wanted.value === job.jobId;
  useEffect(() => {
    if (isWanted) card.current?.scrollIntoView();
  }, [isWanted]);
  const open = checks.filter((check) => check.state !== 'passed');
  return (
    <article ref={card} class="job" data-state={job.state}>
      <h3 title={job.artifact.path}>{program.name}</h3>
      <p class="quiet" role="status">
        {wordsOfJob(job, isOutOfSight(entry))}
        {requestedBy.kind === 'agent' && ' · asked for by the agent'}
      </p>
      <dl class="values">
        {wordsOfFacts(isWaiting ? withoutChoices(job) : job, fieldsOf(capabilities)).map(
          ({ label, words }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{words}</dd>
            </div>
          ),
        )}
      </dl>
      {isWaiting && <Filaments job={job} entry={entry} state={state} />}
      {open.map((check) => (
        <Check key={check.id} check={check} entry={entry} state={state} />
      ))}
      {isWaiting && <Outdated job={job} state={state} />}
      {isWaiting && <Decision job={job} entry={entry} state={state} />}
      {job.state === 'awaiting-start' && (
        <button type="button" onClick={() => void state.jobs.withdraw(job)}>
          Withdraw
        </button>
      )}
    </article>
  );
}

/** Leaves out what the person sees and chooses further down. */
function withoutChoices(job: MachineJob): MachineJob {
  if (filamentsOf(job.program).length === 0) return job;
  const { filaments: _, ...facts } = job.program.facts;
  return { ...job, program: { ...job.program, facts } };
}

/** Lets the person choose the spool of each filament. */
function Filaments({ job, entry, state }: JobProps) {
  const slots = slotsOf(entry);
  const [isBusy, setBusy] = useState(false);
  if (slots.length === 0) return null;
  const choose = async (place: number, slot: number) => {
    setBusy(true);
    await state.jobs.takeFrom(entry, job, { place, slot });
    setBusy(false);
  };
  return filamentsOf(job.program).map(({ type, isUsed, slot: from }, place) => {
    if (!isUsed) return null;
    const color = slots.find(({ number }) => number === from)?.color;
    return (
      <label key={place} class="filament">
        {type} from
        <select
          value={from}
          disabled={isBusy}
          onChange={({ currentTarget }) => void choose(place, Number(currentTarget.value))}
        >
          {from < 0 && <option value={from}>–</option>}
          {slots.map(({ number, label, material }) => (
            <option key={number} value={number}>
              {material === undefined ? label : `${label}: ${material}`}
            </option>
          ))}
        </select>
        {color !== undefined && <i class="color" style={{ background: color }} />}
      </label>
    );
  });
}

function Check({ check, ...machine }: MachineProps & { readonly check: MachineCheck }) {
  const { label, state, detail, remedy } = check;
  return (
    <div class={`alert ${state === 'blocked' ? 'serious' : ''}`}>
      <p>
        {label}:{' '}
        {{ attention: 'look at this', blocked: 'no', unknown: 'unknown', passed: 'yes' }[state]}
      </p>
      {detail && <p>{detail}</p>}
      {remedy && <Remedy remedy={remedy} {...machine} />}
    </div>
  );
}

/** Before the first program on a machine: nobody could pause it otherwise, unless they knew where to look. */
function UntestedControls({ entry, state }: MachineProps) {
  const { machineId, testing = false, descriptor } = entry;
  const isFirst = !state.jobs.jobs.value.some(
    (job) => job.machineId === machineId && job.state === 'started',
  );
  const isUntested = descriptor.capabilities.actions.some(
    ({ id, qualification }) => id.startsWith('run.') && qualification.status === 'designed',
  );
  if (!isFirst || !isUntested) return null;
  return (
    <>
      <label class="confirmation">
        <input
          type="checkbox"
          checked={testing}
          onChange={({ currentTarget }) => void state.letTry(entry, currentTarget.checked)}
        />
        {fffProcessOf(descriptor.capabilities)
          ? 'Let me pause, cancel and load filament from here'
          : 'Let me pause and cancel from here'}
      </label>
      <p class="quiet">
        Nobody has tried Qiv’s controls on a real {descriptor.model} yet, so watch it when you use
        them. The agent may then use them, too, and asks you before anything moves or heats.
      </p>
    </>
  );
}

/** Only the person can see what has to be confirmed here. */
function Decision({ job, entry, state }: JobProps) {
  const { jobs } = entry.descriptor.capabilities;
  const isBlocked = job.checks.some((check) => check.state === 'blocked');
  const [confirmed, setConfirmed] = useState<ReadonlySet<string>>(new Set());
  const [isBusy, setBusy] = useState(false);
  if (jobs.type !== 'supported') return null;
  // Nothing has to be confirmed of what can't start.
  const attestations = isBlocked ? [] : jobs.attestations;
  const isAttended = jobs.safety.attended && !isBlocked;
  const verb = jobs.start === 'remote' ? 'Start on' : 'Send to';
  const isThere = state.attended.value.has(entry.machineId);
  const isConfirmed = attestations.every(({ id }) => confirmed.has(id)) && (!isAttended || isThere);
  const confirm = (id: string, isSo: boolean) => {
    const now = new Set(confirmed);
    if (isSo) now.add(id);
    else now.delete(id);
    setConfirmed(now);
  };
  const accept = async () => {
    setBusy(true);
    if (isBlocked) await state.jobs.checkAgain(job);
    else await state.jobs.accept(job, { attestations: [...confirmed], attended: isThere });
    setBusy(false);
  };
  return (
    <>
      {attestations.map(({ id, label }) => (
        <label key={id} class="confirmation">
          <input
            type="checkbox"
            checked={confirmed.has(id)}
            onChange={({ currentTarget }) => confirm(id, currentTarget.checked)}
          />
          {label}
        </label>
      ))}
      {isAttended && (
        <label class="confirmation">
          <input
            type="checkbox"
            checked={isThere}
            onChange={({ currentTarget }) => state.attend(entry, currentTarget.checked)}
          />
          I’m at the machine and can see it
        </label>
      )}
      <UntestedControls entry={entry} state={state} />
      <footer>
        <button
          type="button"
          class="main"
          disabled={!isConfirmed || isBusy}
          onClick={() => void accept()}
        >
          {isBlocked ? 'Check again' : `${verb} ${entry.name}`}
        </button>
        <button type="button" onClick={() => void state.jobs.withdraw(job)}>
          Withdraw
        </button>
      </footer>
    </>
  );
}

/** Lets the person choose a program of the project, and how it runs. */
function NewJob({ entry, state }: MachineProps) {
  const [programs, setPrograms] = useState<readonly Program[]>();
  const [problem, setProblem] = useState('');
  const [chosen, setChosen] = useState(0);
  const [saved, setSaved] = useState<PrintSettings['saved']>({});
  const { capabilities } = entry.descriptor;
  const { jobs } = capabilities;
  if (jobs.type !== 'supported') return null;
  const look = async () => {
    try {
      setProblem('');
      setChosen(0);
      if (!programs && fffProcessOf(capabilities)) {
        // Unreadable settings are told of where they are changed.
        setSaved((await state.readPrintSettings(entry).catch(() => undefined))?.saved ?? {});
      }
      setPrograms(programs ? undefined : await state.jobs.findPrograms(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  const addOne = async () => {
    try {
      await state.jobs.addProgramToTry(entry);
      setPrograms(await state.jobs.findPrograms(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  const program = programs?.[chosen];
  const isPreparing = state.jobs.preparing.value.has(entry.machineId);
  const endings = jobs.accepts.flatMap(({ extensions = [] }) => extensions);
  return (
    <div class="control">
      <button
        type="button"
        disabled={isPreparing}
        aria-expanded={programs !== undefined}
        onClick={() => void look()}
      >
        {isPreparing ? 'Checking the program …' : 'Run a program …'}
      </button>
      <p class="problem" role="alert">
        {problem}
      </p>
      {programs?.length === 0 && (
        <span class="quiet">
          The project has no program for this machine. Save one in its folder ({endings.join(', ')}
          ).
        </span>
      )}
      {programs?.length === 0 && hasProgramToTry(entry) && (
        <button type="button" onClick={() => void addOne()}>
          Add one to try
        </button>
      )}
      {program && (
        <ParameterForm
          fields={withSaved(fieldsOf(capabilities), saved)}
          title="Check"
          onSubmit={(configuration) => {
            setPrograms(undefined);
            const savedSlot = saved.material?.defaultSlot;
            void state.jobs.prepare(entry, program, { configuration, savedSlot });
          }}
        >
          <label>
            Program
            <select
              value={chosen}
              onChange={({ currentTarget }) => setChosen(Number(currentTarget.value))}
            >
              {programs.map(({ path }, index) => (
                <option key={path} value={index}>
                  {path}
                </option>
              ))}
            </select>
          </label>
        </ParameterForm>
      )}
    </div>
  );
}

/** How models are printed, unless somebody says otherwise. */
function SavedSettings({ entry, state }: MachineProps) {
  const [settings, setSettings] = useState<PrintSettings>();
  const [problem, setProblem] = useState('');
  const look = async () => {
    try {
      setProblem('');
      setSettings(settings ? undefined : await state.readPrintSettings(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  return (
    <div class="control">
      <button type="button" aria-expanded={settings !== undefined} onClick={() => void look()}>
        Print settings …
      </button>
      <p class="problem" role="alert">
        {problem}
      </p>
      {settings && (
        <ParameterForm
          fields={settings.fields}
          title="Save"
          onSubmit={(entered) => {
            setSettings(undefined);
            void state.savePrintSettings(entry, settings, entered);
          }}
        >
          <p class="quiet">
            For this project and every {entry.descriptor.model}. Models are printed with them,
            unless you ask the agent for something else.
          </p>
        </ParameterForm>
      )}
    </div>
  );
}

/** What a person may say of how a program runs. Lists and records follow from the program itself. */
function fieldsOf({
  jobs,
  components,
}: MachineProps['entry']['descriptor']['capabilities']): readonly ParameterField[] {
  if (jobs.type !== 'supported') return [];
  return parameterFieldsOf({ configuration: jobs.submission }, components);
}

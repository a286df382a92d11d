import { useRef, useState } from 'preact/hooks';
import {
  checkMachineAction,
  fffProcessOf,
  isLiveRun,
  machineStepParameters,
  type ActionVerdict,
  type MachineAction,
  type MachineComponent,
  type MachineDirectoryEntry,
  type MachineHold,
} from '@zorlen/runtime/machines';
import { askToConfirm } from '../dialog/ask.tsx';
import { Jog } from './jog.tsx';
import type { MachineProps } from './state.ts';
import { parameterFieldsOf } from './parameter-fields.ts';
import { ParameterForm } from './parameter-form.tsx';
import type { MachineParameters } from './state.ts';

/** What can be done with a machine now. The rest is folded away, with the reasons why it can't be used. */
export function Controls({ entry, state }: MachineProps) {
  const { actions, holds, components } = entry.descriptor.capabilities;
  const judged = { entry: asIfAtRest(entry), state };
  const step = actions.find((action) => action.id === 'motion.step' && isOffered(entry, action));
  const offered = actions
    .filter((action) => isOffered(entry, action) && !ownPlaces.has(action.id))
    .map((action) => ({ action, reason: reasonOf(verdictOf(judged, action, 'action')) }));
  const kindOf = ({ action }: OfferedAction) =>
    components.find(({ id }) => id === action.componentId)?.kind;
  const { usual = [], seldom = [] } = Object.groupBy(offered, (one) =>
    one.reason !== undefined || isSeldomNeeded(one.action.id, kindOf(one)) ? 'seldom' : 'usual',
  );
  const rowOf = (controls: readonly OfferedAction[]) => (
    <div class="row">
      {controls.map(({ action, reason }) => (
        <Control key={`${action.componentId} ${action.id}`} {...{ action, reason, entry, state }} />
      ))}
    </div>
  );
  return (
    <section class="controls" aria-label="Controls" onClickCapture={useSingleClicks()}>
      {holds
        .filter((hold) => isOffered(entry, hold))
        .map((hold) => (
          <Jog
            key={`${hold.componentId} ${hold.id}`}
            reason={reasonOf(verdictOf(judged, hold, 'hold'))}
            {...{ hold, step, entry, state }}
          />
        ))}
      {usual.length > 0 && rowOf(usual)}
      {seldom.length > 0 && (
        <details>
          <summary>More controls</summary>
          {Array.from(
            Map.groupBy(seldom, ({ reason }) => reason),
            ([reason, alike]) => (
              <div key={reason} class="alike">
                {rowOf(alike)}
                {reason !== undefined && <p class="quiet">{reason}</p>}
              </div>
            ),
          )}
        </details>
      )}
    </section>
  );
}

/**
 * A control that was pressed often makes way for others. The second click of a double click on "Play" would meet "Cancel the
 * job", so it counts only where the first one did.
 */
function useSingleClicks(): (event: MouseEvent) => void {
  const pressed = useRef<Element | null>(null);
  return (event) => {
    const control = (event.target as Element).closest('.control');
    if (event.detail < 2) pressed.current = control;
    else if (control !== pressed.current) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
}

/** Actions that stand where they are needed: among the jog buttons, and below a question. */
const ownPlaces: ReadonlySet<string> = new Set(['motion.step', 'interaction.respond']);

/**
 * While a machine is only moved by hand, its controls stay as they are: otherwise they would vanish with each press, and
 * the next button with them.
 */
function asIfAtRest(entry: MachineDirectoryEntry): MachineDirectoryEntry {
  const { snapshot, descriptor } = entry;
  const isMovedByHand =
    snapshot.state.status === 'active' &&
    descriptor.capabilities.holds.length > 0 &&
    !isLiveRun(snapshot.run) &&
    !snapshot.activities.some(({ state }) => state === 'in-progress' || state === 'needs-person');
  return isMovedByHand
    ? { ...entry, snapshot: { ...snapshot, state: { status: 'ready' } } }
    : entry;
}

/** Controls that were never seen to work are hidden until a person lets them be tried. */
export const isOffered = (
  { testing }: MachineProps['entry'],
  { qualification }: MachineAction | MachineHold,
) => testing === true || qualification.status === 'qualified';

interface OfferedAction {
  readonly action: MachineAction;
  /** Why the control can't be used now. */
  readonly reason: string | undefined;
}

/** Machines are seldom set up, and printers drive their fans themselves. */
const isSeldomNeeded = (id: string, kind: MachineComponent['kind'] | undefined) =>
  kind === 'fan' || /^(calibration|material\.(calibration|set))\b/.test(id);

function verdictOf(
  { entry, state }: MachineProps,
  { componentId, id: action }: MachineAction | MachineHold,
  kind: 'action' | 'hold',
): ActionVerdict {
  const attended = state.attended.value.has(entry.machineId);
  const now = Date.now();
  return checkMachineAction({ entry, componentId, action, kind, caller: 'person', attended, now });
}

const reasonOf = (verdict: ActionVerdict) =>
  verdict.status === 'unavailable' ? verdict.message : undefined;

/** The control of an action that clears a problem, and why it can't be used now. */
export function RemedyControl({
  action,
  parameters,
  ...machine
}: Pick<ControlProps, 'action' | 'parameters'> & MachineProps) {
  const reason = reasonOf(verdictOf(machine, action, 'action'));
  const label = labelOf(action, parameters);
  return (
    <>
      <Control action={{ ...action, label }} parameters={parameters} reason={reason} {...machine} />
      {reason !== undefined && <p class="quiet">{reason}</p>}
    </>
  );
}

/** Tells which way a step goes, as the buttons that jog do. */
function labelOf({ id, label }: MachineAction, parameters: MachineParameters | undefined): string {
  const step = machineStepParameters.safeParse(parameters);
  if (id !== 'motion.step' || !step.success) return label;
  const { axis, distance } = step.data;
  return `${axis.toUpperCase()} ${distance < 0 ? '−' : '+'} ${Math.abs(distance)} mm`;
}

/**
 * Asks before hours of printing end. Routers and mills obey at once: whoever cancels there may have seen something go
 * wrong.
 */
async function applyOnceSure(
  entry: MachineDirectoryEntry, // from before the question, so that no later print is ended
  action: MachineAction,
  {
    state,
    parameters,
  }: Pick<MachineProps, 'state'> & { readonly parameters: MachineParameters | undefined },
): Promise<void> {
  const endsPrint = action.id === 'run.cancel' && fffProcessOf(entry.descriptor.capabilities);
  const isSure =
    !endsPrint ||
    (await askToConfirm({
      title: `End the print on ${entry.name} for good?`,
      detail: 'It can’t be taken up again.',
      action: 'End the print',
      refusal: 'Keep the print',
    }));
  if (isSure) await state.apply(entry, action, parameters);
}

interface ControlProps extends OfferedAction, MachineProps {
  /** What it is used with; otherwise the person is asked. */
  readonly parameters?: MachineParameters | undefined;
}

function Control({ action, parameters, reason, entry, state }: ControlProps) {
  const { label, description, consequence, componentId } = action;
  const { components } = entry.descriptor.capabilities;
  const [isOpen, setOpen] = useState(false);
  const fields = parameters ? [] : parameterFieldsOf(action, components);
  const [field] = fields;
  if (fields.length === 1 && field?.name === 'on' && field.input.kind === 'tick') {
    const observed = entry.snapshot.components.find((one) => one.componentId === componentId);
    const isOn = observed?.value.kind === 'switch' && observed.value.on;
    return (
      <label class="control" title={reason}>
        <input
          type="checkbox"
          role="switch"
          checked={isOn}
          disabled={reason !== undefined}
          onChange={({ currentTarget }) =>
            void state.apply(entry, action, { on: currentTarget.checked })
          }
        />
        {label}
      </label>
    );
  }
  return (
    <div class="control">
      <button
        type="button"
        disabled={reason !== undefined}
        title={reason ?? description ?? consequence}
        aria-expanded={fields.length > 0 ? isOpen : undefined}
        onClick={() => {
          if (fields.length > 0) setOpen(!isOpen);
          else if (action.id === 'motion.step' && parameters) {
            // Pressed quickly, two steps at once would together go beyond the end of the axis.
            void state.step(entry, action, parameters);
          } else void applyOnceSure(entry, action, { state, parameters });
        }}
      >
        {label}
        {fields.length > 0 && ' …'}
      </button>
      {isOpen && reason === undefined && (
        <ParameterForm
          fields={fields}
          title={label}
          onSubmit={(parameters) => {
            setOpen(false);
            void state.apply(entry, action, parameters);
          }}
        />
      )}
    </div>
  );
}

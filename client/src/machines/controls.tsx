import { useState } from 'preact/hooks';
import {
  checkMachineAction,
  type ActionVerdict,
  type MachineAction,
  type MachineComponent,
  type MachineHold,
} from '@zorlen/runtime/machines';
import type { MachineProps } from './machine-card.tsx';
import { parameterFieldsOf } from './parameter-fields.ts';
import { ParameterForm } from './parameter-form.tsx';
import type { MachineParameters } from './state.ts';

/** What can be done with a machine now, and why the rest can't: each reason once, however many it concerns. */
export function Controls({ entry, state }: MachineProps) {
  const told = new Set<string>();
  const tellOnce = (reason: string | undefined) => {
    if (reason === undefined || told.has(reason)) return undefined;
    told.add(reason);
    return reason;
  };
  const { descriptor } = entry;
  const { actions, holds } = descriptor.capabilities;
  const offeredHolds = holds
    .filter((hold) => isOffered(entry, hold))
    .map((hold) => {
      const reason = reasonOf(verdictOf({ entry, state }, hold, 'hold'));
      return { hold, reason, told: tellOnce(reason) };
    });
  const offeredActions = actions
    .filter((action) => isOffered(entry, action) && action.id !== 'interaction.respond')
    .map((action) => {
      const reason = reasonOf(verdictOf({ entry, state }, action, 'action'));
      return { action, reason };
    });
  const kindOf = ({ action }: OfferedAction) =>
    descriptor.capabilities.components.find(({ id }) => id === action.componentId)?.kind;
  const { usual = [], seldom = [] } = Object.groupBy(offeredActions, (offered) =>
    isSeldomNeeded(offered.action.id, kindOf(offered)) ? 'seldom' : 'usual',
  );
  /** Controls of the same kind of part stand in one row, with the reasons why some can't be used. */
  const rowsOf = (offered: readonly OfferedAction[]) =>
    Array.from(Map.groupBy(offered, kindOf), ([kind, controls]) => (
      <div key={kind} class="row">
        {controls.map(({ action, reason }) => (
          <Control
            key={`${action.componentId} ${action.id}`}
            {...{ action, reason, entry, state }}
          />
        ))}
        {Array.from(
          Map.groupBy(controls, ({ reason }) => reason),
          ([reason, alike]) => {
            if (!tellOnce(reason)) return undefined;
            const labels = alike.map(({ action }) => action.label).join(', ');
            return (
              <p key={reason} class="quiet">
                {alike.length < controls.length && `${labels}: `}
                {reason}
              </p>
            );
          },
        )}
      </div>
    ));
  return (
    <section class="controls" aria-label="Controls">
      {offeredHolds.map((offered) => {
        const { componentId, id } = offered.hold;
        return <Jog key={`${componentId} ${id}`} {...offered} entry={entry} state={state} />;
      })}
      {rowsOf(usual)}
      {seldom.length > 0 && (
        <details>
          <summary>More controls</summary>
          {rowsOf(seldom)}
        </details>
      )}
    </section>
  );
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
  return (
    <>
      <Control action={action} parameters={parameters} reason={reason} {...machine} />
      {reason !== undefined && <p class="quiet">{reason}</p>}
    </>
  );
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
          else void state.apply(entry, action, parameters);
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

const speeds = [100, 600, 1500, 3000]; // millimetres a minute
const sides = [
  { direction: -1, sign: '−' },
  { direction: 1, sign: '+' },
] as const;

interface JogProps extends MachineProps {
  readonly hold: MachineHold;
  /** Why the control can't be used now. */
  readonly reason: string | undefined;
  /** The reason once more, unless it stands beside another control already. */
  readonly told: string | undefined;
}

/** Moves an axis for as long as its button is pressed, with the pointer or the space bar. */
function Jog({ hold, reason: refusal, told, entry, state }: JogProps) {
  const [feed, setFeed] = useState(speeds[1]!);
  const { holds } = state;
  // While it moves, the machine is at work and would take no other hold.
  const isMoving = holds.pressed.value?.startsWith(`${entry.machineId} `) === true;
  const reason = isMoving ? undefined : refusal;
  const { components, axes } = entry.descriptor.capabilities;
  const moved = components.find(({ id }) => id === hold.componentId)?.axes ?? [];
  return (
    <div class="jog control">
      {axes
        .filter(({ id }) => moved.includes(id))
        .map(({ id: axis, label = axis.toUpperCase() }) => (
          <span key={axis} class="axis" role="group" aria-label={label}>
            {sides.map(({ direction, sign }) => {
              const name = `${entry.machineId} ${axis} ${direction}`;
              const press = () => holds.press(name, entry, hold, { axis, direction, feed });
              return (
                <button
                  key={sign}
                  type="button"
                  disabled={reason !== undefined}
                  aria-pressed={holds.pressed.value === name}
                  onPointerDown={(event) => {
                    if (event.button !== 0) return;
                    event.currentTarget.setPointerCapture(event.pointerId); // also when it slips off
                    press();
                  }}
                  onPointerUp={() => holds.release()}
                  onPointerCancel={() => holds.release()}
                  onContextMenu={(event) => event.preventDefault()}
                  onKeyDown={({ key, repeat }) => {
                    if ((key === ' ' || key === 'Enter') && !repeat) press();
                  }}
                  onKeyUp={() => holds.release()}
                  onBlur={() => holds.release()}
                >
                  {label} {sign}
                </button>
              );
            })}
          </span>
        ))}
      <select
        aria-label="Speed"
        value={feed}
        onChange={({ currentTarget }) => setFeed(Number(currentTarget.value))}
      >
        {speeds.map((speed) => (
          <option key={speed} value={speed}>
            {speed} mm/min
          </option>
        ))}
      </select>
      <span class="quiet">{reason === undefined ? 'Moves while you hold it.' : told}</span>
    </div>
  );
}

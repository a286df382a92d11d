/*
 * Shows where one motion component stands and gives each axis that it moves a minus and a plus
 * button. A press starts a hold under a name made of machine, axis and direction, and letting go
 * in whatever way releases that same name. Once a length is chosen, a click sends a single step
 * instead. The pressed name in state.holds is shared: it marks the button as pressed and keeps the
 * buttons of that machine in place.
 */
import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import {
  isLiveRun,
  type MachineAction,
  type MachineDirectoryEntry,
  type MachineHold,
} from '@zorlen/runtime/machines';
import type { MachineHolds } from './holds.ts';
import type { MachineProps } from './state.ts';

const speeds = [100, 600, 1500, 3000]; // millimetres a minute
const steps = [0.1, 1, 10]; // millimetres
/**
 * With two digits, -0.004 is shown as 0.00 and -0.006 as -0.01.
 */
const lengths = new Intl.NumberFormat(undefined, {
  minimumFractionDigits: 2, // so that nothing jumps while it moves
  maximumFractionDigits: 2,
  signDisplay: 'negative', // no "-0.00"
});
/**
 * The direction is also the factor for a step: -1 with a length of 10 gives a distance of -10.
 */
const sides = [
  { direction: -1, sign: '−' },
  { direction: 1, sign: '+' },
] as const;

interface JogProps extends MachineProps {
  readonly hold: MachineHold;
  /** Moves by an exact length, where the machine can. */
  readonly step: MachineAction | undefined;
  /** Why it can't be moved now. */
  readonly reason: string | undefined;
}

/** Where a machine is, and the buttons that move it: for as long as one is pressed, or by a step. */
export function Jog({ hold, step, reason, entry, state }: JogProps) {
  const [feed, setFeed] = useState(speeds[1]!);
  const [length, setLength] = useState(0); // 0 moves while held
  const { components, axes } = entry.descriptor.capabilities;
  // A component that the descriptor doesn't list gives no axes, and so no buttons.
  const moved = components.find(({ id }) => id === hold.componentId)?.axes ?? [];
  const place = placeOf(entry, hold);
  // A button that vanished under the finger couldn't let go.
  const isPressed = state.holds.pressed.value?.startsWith(`${entry.machineId} `) === true;
  // A reason that turns up during a hold takes the buttons away only after the release. The space
  // in the tested prefix matters: without it, a press named "m10 x 1" would also count for machine
  // "m1".
  const isUsable = isPressed || reason === undefined;
  const { alerts, run } = entry.snapshot;
  // The card puts alerts and the run before its controls, so the reason would be told twice. An
  // alert that leaves out what it blocks counts as well.
  const isToldAbove = alerts.some(({ blocks }) => blocks !== 'nothing') || isLiveRun(run);
  return (
    <div class="jog control">
      {axes
        .filter(({ id }) => moved.includes(id))
        .map(({ id: axis, label = axis.toUpperCase() }) => (
          <span key={axis} class="axis" role="group" aria-label={label}>
            <output aria-live="off">
              {!isUsable && `${label} `}
              {place?.position.work[axis] !== undefined &&
                lengths.format(place.position.work[axis])}
            </output>
            {isUsable &&
              sides.map(({ direction, sign }) => (
                <JogButton
                  key={sign}
                  name={`${entry.machineId} ${axis} ${direction}`}
                  holds={state.holds}
                  hold={(name) => state.holds.press(name, entry, hold, { axis, direction, feed })}
                  step={
                    step && length > 0
                      ? () => state.step(entry, step, { axis, distance: direction * length, feed })
                      : undefined
                  }
                >
                  {label} {sign}
                </JogButton>
              ))}
          </span>
        ))}
      {place && (
        <span class="quiet">
          mm from {place.workOffset.id}
          {place.trust !== 'homed' && place.trust !== 'kept' && ', not homed'}
        </span>
      )}
      {isUsable ? (
        <span class="row">
          {step ? (
            <select
              aria-label="Move"
              value={length}
              onChange={({ currentTarget }) => setLength(Number(currentTarget.value))}
            >
              <option value={0}>while held</option>
              {steps.map((one) => (
                <option key={one} value={one}>
                  {one} mm
                </option>
              ))}
            </select>
          ) : (
            <span class="quiet">Moves while you hold it.</span>
          )}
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
        </span>
      ) : (
        !isToldAbove && <p class="quiet">{reason}</p>
      )}
    </div>
  );
}

function placeOf({ snapshot }: MachineDirectoryEntry, { componentId }: MachineHold) {
  for (const { componentId: id, value } of snapshot.components) {
    // The kind is checked besides the id, because only a motion value has the position, work
    // offset and trust that Jog reads. Without one, the figures are missing but the buttons stay.
    if (id === componentId && value.kind === 'motion') return value;
  }
  return undefined;
}

interface JogButtonProps {
  readonly name: string;
  readonly holds: MachineHolds;
  readonly hold: (name: string) => void;
  /** Takes the place of holding. */
  readonly step: (() => void) | undefined;
  readonly children: ComponentChildren;
}

/** Held with the pointer or the space bar, or pressed for a step. */
function JogButton({ name, holds, hold, step, children }: JogButtonProps) {
  // With a step the click does the work. Holding as well would move the machine twice for one
  // press.
  const press = () => {
    if (!step) hold(name);
  };
  // One press can end in several of these events, for example pointer up and later blur, and a
  // step ends in them without any hold. So a release may come for a name that isn't held.
  const release = () => holds.release(name);
  return (
    <button
      type="button"
      aria-pressed={holds.pressed.value === name}
      onClick={step}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId); // also when it slips off
        press();
      }}
      onPointerUp={release}
      onPointerCancel={release}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={({ key, repeat }) => {
        // A key kept down sends this event again and again; just the first one may start the hold.
        if ((key === ' ' || key === 'Enter') && !repeat) press();
      }}
      onKeyUp={release}
      onBlur={release}
    >
      {children}
    </button>
  );
}

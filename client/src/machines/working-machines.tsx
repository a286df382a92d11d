import { useEffect, useRef, useState } from 'preact/hooks';
import { showForNow } from '../notice/state.ts';
import type { MachinesState } from './state.ts';
import { stateOf, stateWords, warningOfStop, wordsOfRest, wordsOfStop } from './words.ts';

interface WorkingMachinesProps {
  readonly state: MachinesState;
  /** Whether what runs is told in place of "Working". */
  readonly tellsPrograms: boolean;
}

/**
 * The machines that work, are on hold or were lost at work, each with its stop button, for the bar of every page. None goes
 * while the pointer is there: the next one would take its place, and whoever presses "Stop" twice would stop that as well.
 */
export function WorkingMachines({ state, tellsPrograms }: WorkingMachinesProps) {
  const stops = state.stops.open.value;
  const [stoppedHere, setStoppedHere] = useState<ReadonlySet<string>>(new Set());
  useWarnings(state, stoppedHere);
  const { isPointedAt, ...pointerEvents } = usePointedAt();
  const shown = useRef<readonly string[]>([]);
  const working = (state.machines.value ?? [])
    .map((entry) => ({
      entry,
      stop: stops.get(entry.machineId),
      ...stateOf(entry, state.jobs.jobs.value),
    }))
    .filter(({ entry, kind, isLost, stop }) => {
      const isWorking = kind === 'active' || kind === 'held' || isLost || stop;
      return isWorking || (isPointedAt && shown.current.includes(entry.machineId));
    });
  shown.current = working.map(({ entry }) => entry.machineId);
  if (working.length === 0) return null;
  return (
    <ul class="working-machines" aria-label="Machines at work" {...pointerEvents}>
      {working.map(({ entry, kind, words: ownWords, stop }) => {
        const words = stop ? wordsOfStop(stop) : ownWords;
        const program = tellsPrograms ? wordsOfRest(entry, state.jobs.jobs.value) : '';
        return (
          <li
            key={entry.machineId}
            data-state={stop?.isLate ? 'unknown' : kind}
            title={`${entry.name}: ${words}`}
          >
            <strong>{entry.name}</strong>
            <span role="status">{program !== '' && words === stateWords.active ? '' : words}</span>
            {program !== '' && <span>{program}</span> /* a status would be read out each minute */}
            <button
              type="button"
              class="stop"
              aria-label={`Stop ${entry.name}`}
              onClick={() => {
                setStoppedHere(new Set(stoppedHere).add(entry.machineId));
                state.stop(entry);
              }}
            >
              Stop
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/** A finger leaves with each tap, and the next one may follow, so it is there until it taps elsewhere. */
function usePointedAt() {
  const [isPointedAt, setPointedAt] = useState(false);
  useEffect(() => {
    if (!isPointedAt) return undefined;
    const look = ({ target }: PointerEvent) =>
      setPointedAt((target as Element).closest('.working-machines') !== null);
    addEventListener('pointerdown', look);
    return () => removeEventListener('pointerdown', look);
  }, [isPointedAt]);
  return {
    isPointedAt,
    onPointerEnter: () => setPointedAt(true),
    onPointerLeave: ({ pointerType }: PointerEvent) => {
      if (pointerType !== 'touch') setPointedAt(false);
    },
  };
}

/** Tells of stops that were asked for here and didn't get through, for as long as that is so. */
function useWarnings({ stops }: MachinesState, machineIds: ReadonlySet<string>): void {
  const warnings = [...stops.open.value].flatMap(([machineId, stop]) => {
    const message = machineIds.has(machineId) && warningOfStop(stop);
    return message ? { machineId, name: stop.name, message } : [];
  });
  const text = warnings.map(({ message }) => message).join(' ');
  useEffect(() => {
    if (text === '') return undefined;
    const actions = warnings.map(({ machineId, name }) => ({
      title: warnings.length > 1 ? `Let ${name} run` : 'Let it run',
      run: () => stops.letRun(machineId),
    }));
    return showForNow(text, ...actions);
  }, [text]);
}

/*
 * Offers to print the model, as a plain button for a single printer and as a menu for several.
 * Either way `print` opens the machines first, then has the job made, and the status line tells of
 * the slicing and of a failure.
 */
import { fileNameOf } from '@zorlen/core';
import type { MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { pageMachines } from '../machines/page-machines.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { OpenModel } from '../model/open-model.ts';
import { reasonOfEnd } from '../model/reason-of-end.ts';
import type { ViewerState } from './state.ts';

interface PrintMenuProps {
  readonly state: ViewerState;
  readonly model: OpenModel;
  /** Shows the machines, where the person starts the job. */
  readonly showMachines: () => void;
}

/** Makes a job of the model for one of the person's printers. */
export function PrintMenu({ state, model, showMachines }: PrintMenuProps) {
  const { status } = state;
  const { value: machines } = pageMachines;
  const printers = machines?.printers.value ?? [];
  // Slicing is possible if the model's own offers include this format.
  const canSlice = model.offers.value.formats.some(({ target }) => target === 'gcode.3mf');
  const [printer, ...others] = printers;
  // Nothing is shown unless there are machines, at least one printer and a format to slice to.
  if (!machines || !printer || !canSlice) return null;
  const print = async (entry: MachineDirectoryEntry) => {
    const task = status.begin(`Slicing for ${entry.name} …`);
    showMachines(); // later, whoever types a value meanwhile would lose half of it
    try {
      // Awaited within the `try`, so that a failed job ends up in the status line.
      const job = await machines.jobs.print(entry, model, state.pictureChanges);
      task.say('');
      // Without a job this clears what was wanted before.
      machines.jobs.wanted.value = job?.jobId;
    } catch (error) {
      task.say(`${fileNameOf(model.path)} can’t be printed. ${reasonOfEnd(error)}`);
    }
  };
  if (others.length === 0) {
    return (
      <button type="button" class="print" onClick={() => void print(printer)}>
        Print on {printer.name}
      </button>
    );
  }
  return (
    <Menu label="Print on …" buttonProps={{ class: 'print' }} class="formats">
      {printers.map((entry) => (
        <MenuEntry key={entry.machineId} onChoose={() => void print(entry)}>
          {entry.name}
        </MenuEntry>
      ))}
    </Menu>
  );
}

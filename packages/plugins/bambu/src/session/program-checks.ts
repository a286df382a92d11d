// Whether a program can be printed by the printer as it is now.

import { bambuPlates, matchesPrinterModel } from '@zorlen/bambu-studio-plugin/choices';
import type { MachineAlert, MachineCheck } from '@zorlen/runtime/machines';
import { isFromBuiltInSlicer, type PreparedBambuArtifact } from '../job-facts.ts';
import { developerModeRemedy } from '../messages/alerts.ts';
import { diameter } from '../messages/quantity.ts';
import {
  developerModeCode,
  externalSlot,
  sliceNames,
  type BambuModel,
} from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import type { BambuSubmission } from '../models/manifest.ts';
import { bambuAddressOf, bambuSlotLabel } from '../models/material-units.ts';
import { developerModeMessage, type BambuPrinter } from './printer.ts';
import { isFilamentBusy, isLive, isStopped, type BambuPrinterStatus } from './status.ts';
import { isSameMaterial, sameDiameter } from './trays.ts';

/** What people see before they have a program started. */
export const programChecks = (
  printer: BambuPrinter,
  program: PreparedBambuArtifact,
  submission: BambuSubmission,
): MachineCheck[] => [
  ...printerChecks(printer),
  modelCheck(printer, program),
  nozzleCheck(printer, program.slice.nozzleDiameter),
  ...filamentChecks(printer, program, submission),
  ...plateChecks(submission),
];

/** Storing a program takes minutes, in which somebody may have changed a spool or the nozzle. */
export const startChecks = (
  printer: BambuPrinter,
  { expectedNozzleDiameter, expectedMaterials }: BambuSubmission,
  isFetched: boolean,
): MachineCheck[] => [
  ...printerChecks(printer),
  nozzleCheck(printer, expectedNozzleDiameter),
  ...expectedMaterials.map(({ slot, materialId: type }) =>
    check(`slot-${slot}`, type, filamentState(printer.status, { slot, type, isFetched })),
  ),
];

/**
 * The part of a check that depends on the printer. The functions below work it out, while id and
 * label are settled beforehand, so a check looks the same whatever its outcome.
 */
type CheckState = Pick<MachineCheck, 'state' | 'detail' | 'remedy'>;
const check = (id: string, label: string, state: CheckState): MachineCheck => ({
  id,
  label,
  source: 'observed',
  ...state,
});
const passed = { state: 'passed' } as const;
const attention = (detail: string): CheckState => ({ state: 'attention', detail });
const blocked = (detail: string): CheckState => ({ state: 'blocked', detail });

/**
 * What concerns the printer alone, whatever the program. Both lists above begin with it, so a
 * start asks again what the preparation had asked.
 */
function printerChecks(printer: BambuPrinter): MachineCheck[] {
  const { status, isDeveloperModeOff } = printer;
  return [
    check('idle', 'The printer is free', idleState(status)),
    check(
      'developer-mode',
      'The printer takes commands from Qiv',
      isDeveloperModeOff
        ? { ...blocked(developerModeMessage), remedy: developerModeRemedy }
        : passed,
    ),
    ...alertChecks(status?.alerts ?? []),
  ];
}

/**
 * Goes from the least known to the most. Not being stopped isn't the same as being busy: a status
 * may be neither, and then the text sends people to the screen instead of telling them to wait.
 */
function idleState(status: BambuPrinterStatus | undefined): CheckState {
  if (!status) return blocked('The printer has not reported yet.');
  if (isStopped(status)) return passed;
  const isBusy = isLive(status) || isFilamentBusy(status);
  return blocked(
    isBusy
      ? 'Wait until it has finished.'
      : 'The printer doesn’t say what it does. Look at its screen.',
  );
}

/** Some alerts stay until somebody refills a slot that the program doesn't need, so only the gravest forbid a start. */
const alertChecks = (alerts: readonly MachineAlert[]) =>
  alerts
    .filter(({ code, blocks }) => blocks !== 'nothing' && code !== developerModeCode)
    .map(({ code, blocks, message }) =>
      check(`alert-${code}`, 'The printer reports a problem', {
        state: blocks === 'everything' ? 'blocked' : 'attention',
        detail: message,
      }),
    );

/** Bambu Studio names the printer in full, and the built-in slicer as the printer is shown. */
export function isForModel(printerModel: string | undefined, model: BambuModel): boolean {
  // A missing name counts as no match here. `modelCheck` settles that case beforehand, because it
  // earns a milder answer.
  return printerModel !== undefined && matchesPrinterModel(printerModel, sliceNames[model]);
}

/** A program for a larger printer would drive the nozzle against the frame. */
function modelCheck({ options }: BambuPrinter, program: PreparedBambuArtifact): MachineCheck {
  const { identity, travel } = manifestFacts[options.model];
  const of = (state: CheckState) =>
    check('model', `The program fits the ${identity.displayName}`, state);
  // An unknown reach becomes 0, so it can't exceed the travel, and the program gets attention
  // instead of a block.
  const { printerModel, reach = 0 } = program.slice;
  if (printerModel === undefined) {
    // The advice depends on where the program was made: the built-in slicer takes the size of the
    // bed as options, and other programs have to be sliced anew.
    const wayOut = isFromBuiltInSlicer(program)
      ? `Export it with other options: ${travel} mm as “Bed width” and “Bed depth”.`
      : 'Slice it for this printer.';
    // With a travel of 256 mm, a reach of 300 mm blocks. A reach of 256 mm only gets attention, as
    // the comparison is strict.
    return of(
      reach > travel
        ? blocked(`The program prints beyond the plate. ${wayOut}`)
        : attention('The program doesn’t say which printer it is for.'),
    );
  }
  return of(
    isForModel(printerModel, options.model)
      ? passed
      : blocked(`The program is for the ${printerModel}. Slice it again for this printer.`),
  );
}

/**
 * Only a known mismatch blocks. If either side doesn't name its nozzle, people are asked to pay
 * attention, and the program's silence is reported before the printer's.
 */
function nozzleCheck({ status }: BambuPrinter, wanted: number | undefined): MachineCheck {
  const installed = status?.nozzleDiameter;
  const label = wanted === undefined ? 'The nozzle fits' : `A nozzle of ${wanted} mm`;
  const of = (state: CheckState) => check('nozzle', label, state);
  if (wanted === undefined) return of(attention('The program doesn’t say which nozzle it is for.'));
  if (installed === undefined) return of(attention('The printer doesn’t say which nozzle it has.'));
  return of(
    sameDiameter(diameter(installed), wanted)
      ? passed
      : blocked(
          `The program needs a nozzle of ${wanted} mm, and the printer has one of ${installed} mm.`,
        ),
  );
}

/**
 * Gives one check for each filament that the program uses, in the program's order. The tests for
 * the mapping come first, since a wrong choice of slot can't be mended by loading something.
 */
function filamentChecks(
  { status }: BambuPrinter,
  program: PreparedBambuArtifact,
  { amsMapping }: BambuSubmission,
): MachineCheck[] {
  const { filaments } = program.slice;
  // Keeps the place in the whole list, which a plain filter would lose. If filament 1 is unused
  // and the mapping is [0, 2], the check is for filament 2 at place 1 with slot 2. A place that
  // the mapping doesn't reach gets -1, like one without a slot.
  const used = filaments.flatMap((filament, place) =>
    filament.used ? [{ ...filament, place, slot: amsMapping[place] ?? -1 }] : [],
  );
  return used.map(({ type, color, place, slot }) => {
    const label = `Filament ${place + 1}: ${type}`;
    const of = (state: CheckState) => check(`filament-${place + 1}`, label, state);
    if (slot < 0) return of(blocked(`No slot has ${type}. Load it, or choose another slot.`));
    // Looks at the whole mapping, also at filaments that the program doesn't use. With the
    // external spool first and slot 1 second, the first is blocked even if only it is used.
    const usesAms = amsMapping.some((one) => one >= 0 && one !== externalSlot);
    if (slot === externalSlot && (used.length > 1 || usesAms)) {
      return of(blocked('The external spool prints alone. Choose a slot of the AMS.'));
    }
    // A program of the built-in slicer has no commands to load filament, so its slot must be in
    // the nozzle already.
    const state = filamentState(status, { slot, type, isFetched: !isFromBuiltInSlicer(program) });
    // Two used filaments may share a slot. If one is red and one blue, and both come from slot 0,
    // each check names the other. The hint is given only if all else passed, so that it doesn't
    // hide a graver state.
    const other = used.find((one) => one.slot === slot && one.color !== color);
    if (!other || state.state !== 'passed') return of(state);
    const detail = `Filament ${place + 1} comes from ${bambuSlotLabel(slot)}, like filament ${other.place + 1}, so both get one colour.`;
    return of(attention(detail));
  });
}

interface WantedFilament {
  readonly slot: number;
  readonly type: string;
  /** The program itself has the printer load it. */
  readonly isFetched: boolean;
}

/** Whether the slot has the material and, where nothing loads it on the way, whether it is in the nozzle. */
function filamentState(
  status: BambuPrinterStatus | undefined,
  { slot, type, isFetched }: WantedFilament,
): CheckState {
  // The tray is judged first and its block wins: advice to load a slot that is empty or holds the
  // wrong material would lead nowhere.
  const tray = trayState(status, slot, type);
  // No program loads the external spool: a person pushes it in.
  if (tray.state === 'blocked' || (isFetched && slot !== externalSlot)) return tray;
  // If the nozzle is right, the answer about the tray stands, with its detail or its attention.
  // Otherwise the nozzle's answer replaces it, even where the tray had only asked for attention.
  const nozzle = loadedState(status, slot);
  return nozzle.state === 'passed' ? tray : nozzle;
}

/**
 * An unreported slot is treated like an empty one. A spool that nobody described may be right, so
 * it doesn't block; a known material of another kind does.
 */
function trayState(status: BambuPrinterStatus | undefined, slot: number, type: string): CheckState {
  const tray = status?.materials.get(slot);
  const where = bambuSlotLabel(slot);
  if (!tray || tray.state === 'empty') return blocked(`Nothing is in ${where}.`);
  if (tray.materialId === undefined) return attention(`Nobody has said what is in ${where}.`);
  return isSameMaterial(tray.materialId, type)
    ? { ...passed, detail: `From ${where}.` }
    : blocked(`There is ${tray.materialId} in ${where}, and the program needs ${type}.`);
}

/**
 * Tells whether the slot is the one that feeds the nozzle now. The material isn't looked at here,
 * so the same material from another slot doesn't pass.
 */
function loadedState(status: BambuPrinterStatus | undefined, slot: number): CheckState {
  const { currentMaterialSlot: current, materialUnits } = status ?? {};
  if (current === slot) return passed;
  // Without an AMS, a printer needn't know where its filament comes from.
  if (current === undefined && !materialUnits?.size) {
    return attention('The printer doesn’t say what is in its nozzle. Look whether it is loaded.');
  }
  // The remedy carries the address that the `material.load` action expects, so it can be run as it
  // stands. Slot 2, for example, says "Load A3 first." and names the slot a3 of the unit ams-a.
  return {
    ...blocked(`Load ${bambuSlotLabel(slot)} first.`),
    remedy: {
      type: 'action',
      componentId: 'filament',
      action: 'material.load',
      parameters: { slot: { ...bambuAddressOf(slot) } },
    },
  };
}

/** The printer doesn't tell which plate lies on its bed. */
function plateChecks({ expectedBedType, operatorConfirmedBedType }: BambuSubmission) {
  // A program that names no plate, or one that isn't in the list, gets no check at all.
  const plate = bambuPlates.find(({ id }) => id === expectedBedType);
  if (!plate) return [];
  const label = `${plate.name} on the bed`;
  if (operatorConfirmedBedType === undefined) {
    return [
      check(
        'plate',
        label,
        attention(`The printer can’t tell whether the ${plate.name} is on the bed. Look at it.`),
      ),
    ];
  }
  // The confirmed id must be one of `bambuPlates`, as the assertion takes for granted. Both plates
  // come from that list, so comparing the objects is enough.
  const seen = bambuPlates.find(({ id }) => id === operatorConfirmedBedType)!;
  return [
    check(
      'plate',
      label,
      seen === plate
        ? passed
        : blocked(`The ${seen.name} is on the bed, and the program needs the ${plate.name}.`),
    ),
  ];
}

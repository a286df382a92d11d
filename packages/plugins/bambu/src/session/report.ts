// What the printer's state means to the people who watch it.

import type {
  ComponentObservation,
  ComponentValue,
  MachineActivity,
  MachineAvailability,
  MachineObservation,
  MachineRemedy,
  MachineRun,
  MachineSnapshot,
  MaterialSlot,
} from '@zorlen/runtime/machines';
import { quantityKinds } from '@zorlen/units';
import { developerModeRemedy } from '../messages/alerts.ts';
import type { BambuTrayMaterial } from '../messages/materials.ts';
import { bambuQuantity, celsius } from '../messages/quantity.ts';
import {
  amsMain,
  bambuStage,
  cancelledCode,
  externalSlot,
  pausedByPersonStage,
  pausedByProgramStages,
} from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import { bambuAddressOf, bambuAmsUnit, bambuSlotLabel } from '../models/material-units.ts';
import { capabilitiesOf } from './capabilities.ts';
import { changeActivity } from './filament-change.ts';
import { developerModeMessage, type BambuCalibration, type BambuPrinter } from './printer.ts';
import {
  calibrationKindOf,
  isAtRest,
  isFilamentBusy,
  isLive,
  isStarting,
  mainOf,
  runIdOf,
  type BambuPrinterStatus,
} from './status.ts';

/**
 * Builds a whole snapshot from the printer's fields and keeps nothing between calls. Before the
 * first report it still gives one: the state is unknown, there are no components and the time is
 * the present.
 */
export function bambuReport(printer: BambuPrinter): MachineSnapshot {
  const run = runOf(printer);
  return {
    connection: printer.isConnected ? 'connected' : 'disconnected',
    observedAt: printer.statusAt ?? printer.now(),
    state: machineStatus(printer.status),
    ...(run && { run }),
    components: componentsOf(printer),
    activities: activitiesOf(printer),
    checks: [],
    availability: availabilityOf(printer),
    alerts: printer.status?.alerts ?? [],
  };
}

/** Compares reports without their values, which change all the time. */
export function createReporter(): (report: MachineSnapshot) => MachineObservation {
  // What was last sent in full, without the values. It belongs to one reporter, so watchers who
  // share a reporter would miss snapshots that went to another.
  let last: string | undefined;
  return (report) => {
    // The time and the components are left out of the comparison, as they would make nearly each
    // report a new one. They still reach the watcher with `changed`.
    const { components, observedAt, ...rest } = report;
    // Comparing text works because the snapshot is always built with its keys in the same order.
    // The run's progress is part of it, so a new percentage or layer leads to a full snapshot.
    const told = JSON.stringify(rest);
    if (told === last) return { type: 'changed', observedAt, components };
    last = told;
    return { type: 'snapshot', snapshot: report };
  };
}

/**
 * Puts the printer's own word into the common states and passes that word along as `native`. PAUSE
 * is settled before `isLive` is asked, so a paused printer is held in any case. A word that means
 * neither live nor at rest stays unknown.
 */
export function machineStatus(status: BambuPrinterStatus | undefined): MachineSnapshot['state'] {
  const native = status?.gcodeState;
  if (!status || native === undefined) return { status: 'unknown' };
  if (native === 'PAUSE') {
    const reason = bambuStage(status.stageId);
    return { status: 'held', native, ...(reason !== undefined && { reason }) };
  }
  if (isLive(status)) return { status: 'active', native };
  if (!isAtRest(status)) return { status: 'unknown', native };
  // The program may be at rest while filament is being moved, and the printer counts as active
  // until that has ended.
  return { status: isFilamentBusy(status) ? 'active' : 'ready', native };
}

export function runOf({
  status,
  agentPause,
}: Pick<BambuPrinter, 'status' | 'agentPause'>): MachineRun | undefined {
  // Gives a run for a program only. Calibrations and jobs of the type `system` are reported
  // elsewhere or not at all, and IDLE means that there is nothing to tell. A finished or failed
  // program still has a run, so having one doesn't mean that it is printing.
  const native = status?.gcodeState;
  const isProgram =
    native !== undefined &&
    native !== 'IDLE' &&
    !calibrationKindOf(status!) &&
    status!.printType !== 'system';
  if (!status || !isProgram) return undefined;
  const { runName, startTime, progress, remainingSeconds, currentLayer, totalLayers } = status;
  const runId = runIdOf(status);
  // The stage is told only while the run is live; after it, the last stage would say nothing of
  // the present.
  const stage = isLive(status) ? bambuStage(status.stageId) : undefined;
  // Here the units change: a progress of 45 becomes a fraction of 0.45, 90 remaining seconds
  // become 90,000 ms, and the start time goes from seconds to an ISO string. Fields that the
  // printer left out are omitted instead of being set to undefined.
  return {
    runId,
    origin: runName?.startsWith('qiv-') ? 'qiv' : 'external',
    delivery: 'stored',
    state: runStateOf(status),
    ...(native === 'PAUSE' && { paused: pauseOf(status, agentPause?.runId === runId) }),
    ...(runName !== undefined && { program: { name: runName } }),
    ...(startTime !== undefined && { startedAt: new Date(startTime * 1000).toISOString() }),
    progress: {
      basis: 'executed',
      ...(progress !== undefined && { fraction: progress / 100 }),
      ...(remainingSeconds !== undefined && { remaining: remainingSeconds * 1000 }),
      counters:
        currentLayer === undefined
          ? []
          : [
              {
                id: 'layer',
                label: 'Layer',
                current: currentLayer,
                ...(totalLayers !== undefined && { total: totalLayers }),
              },
            ],
    },
    ...(stage !== undefined && { stage }),
  };
}

/**
 * Only the words with one plain meaning. FAILED needs a look at the alerts, and `runStateOf` deals
 * with it before it comes here.
 */
const runStates: Readonly<Record<string, MachineRun['state']>> = {
  RUNNING: 'running',
  PAUSE: 'paused',
  FINISH: 'completed',
};

function runStateOf(status: BambuPrinterStatus): MachineRun['state'] {
  // Asked first, because a starting run would otherwise be named after its `gcodeState`.
  if (isStarting(status)) return 'starting';
  if (status.gcodeState === 'FAILED') {
    // The printer says FAILED for a cancelled run as well; the alert with the cancelled code tells
    // the two apart.
    return status.alerts.some(({ code }) => code === cancelledCode) ? 'cancelled' : 'failed';
  }
  return runStates[status.gcodeState!] ?? 'unknown';
}

/**
 * Finds out who paused. Stages of the program come first, then pauses that somebody asked for, and
 * what remains is the machine's own doing. A missing stage counts as 0, hence as asked for. The
 * agent is named only if its mark is for this run; otherwise it was a person.
 */
function pauseOf(
  { stageId = 0 }: BambuPrinterStatus,
  isAgents: boolean,
): NonNullable<MachineRun['paused']> {
  const reason = bambuStage(stageId);
  const isAsked = stageId === pausedByPersonStage || stageId <= 0;
  const by = pausedByProgramStages.has(stageId)
    ? 'program'
    : isAsked
      ? isAgents
        ? 'agent'
        : 'person'
      : 'machine';
  return { by, ...(reason !== undefined && { reason }) };
}

function componentsOf(printer: BambuPrinter): ComponentObservation[] {
  const { status, statusAt: receivedAt, options, table } = printer;
  // Without a report there are no components, rather than components without values.
  if (!status || receivedAt === undefined) return [];
  const { hasChamber } = manifestFacts[options.model];
  // Drops a component whose value is undefined, so a printer that doesn't report a sensor simply
  // doesn't show it. All the components share the time of the latest report.
  const observed = (
    componentId: string,
    group: ComponentObservation['group'],
    value: ComponentValue | undefined,
  ): ComponentObservation[] => (value ? [{ componentId, group, receivedAt, value }] : []);
  return [
    ...observed('nozzle', 'temperature', heat(status.nozzle, status.nozzleTarget)),
    ...observed('bed', 'temperature', heat(status.bed, status.bedTarget)),
    ...(hasChamber ? observed('chamber', 'temperature', heat(status.chamber)) : []),
    ...observed('filament', 'material', materialSystem(printer, status)),
    ...observed('light', 'accessories', lightValue(status)),
    ...observed('part-fan', 'accessories', level(status.partFan)),
    ...(hasChamber
      ? [
          ...observed('auxiliary-fan', 'accessories', level(status.auxiliaryFan)),
          ...observed('chamber-fan', 'accessories', level(status.chamberFan)),
        ]
      : []),
    ...observed('profiles', 'material', profiles(table.rows)),
  ];
}

/**
 * A target of 0 means that nothing is being heated towards, so only the reading is given. With 210
 * and 220 both appear; with 25 and 0 only the 25 does.
 */
function heat(now: number | undefined, target = 0): ComponentValue | undefined {
  if (now === undefined) return undefined;
  const value = { label: 'Now', value: celsius(now) };
  return {
    kind: 'readings',
    values: [target > 0 ? { ...value, target: celsius(target) } : value],
  };
}

/**
 * Any other word for the light, or none, gives no component, as a switch has only two positions.
 */
const lightValue = ({ light }: BambuPrinterStatus): ComponentValue | undefined =>
  light === 'on' || light === 'off' ? { kind: 'switch', on: light === 'on' } : undefined;

/**
 * Only undefined is left out: a ratio of 0 is a fan that stands still, and is shown.
 */
const level = (ratio: number | undefined): ComponentValue | undefined =>
  ratio === undefined ? undefined : { kind: 'level', ratio };

const MAX_SHOWN_PROFILES = 64;

/** The printer's profiles, with their numbers, since people choose one by its number. */
function profiles(rows: BambuPrinter['table']['rows']): ComponentValue | undefined {
  // An empty table gives no component at all, which is also what people see until the table has
  // been read.
  if (rows.length === 0) return undefined;
  // Takes the first 64 in the printer's order. Those beyond it aren't shown, though they stay in
  // the table.
  const values = rows.slice(0, MAX_SHOWN_PROFILES).map(({ index, name, pressureAdvance }) => ({
    label: `${index}: ${name}`,
    value: bambuQuantity({
      value: pressureAdvance,
      unit: '1',
      kind: quantityKinds.dimensionlessRatio,
    }),
  }));
  return { kind: 'readings', values };
}

function materialSystem(printer: BambuPrinter, status: BambuPrinterStatus): ComponentValue {
  // Units numbered beyond what the model can have are left out, and the rest are sorted, since the
  // map keeps the order in which they were added.
  const { amsUnits } = manifestFacts[printer.options.model];
  const units = Array.from(status.materialUnits.values())
    .filter(({ unit }) => unit < amsUnits)
    .toSorted((one, other) => one.unit - other.unit);
  // Four slots for each unit: unit 0 has 0 to 3 and unit 1 has 4 to 7. The external spool comes
  // last and is listed even without an AMS.
  const slots = [
    ...units.flatMap(({ unit }) => [0, 1, 2, 3].map((tray) => unit * 4 + tray)),
    externalSlot,
  ];
  const { currentMaterialSlot: current, targetMaterialSlot: target } = status;
  return {
    kind: 'material-system',
    slots: slots.map((slot) => slotSnapshot(printer, slot)),
    ...(current !== undefined && { current: bambuAddressOf(current) }),
    ...(target !== undefined && { target: bambuAddressOf(target) }),
    units: units.map(({ unit, humidityIndex, temperature }) => ({
      unitId: bambuAmsUnit(unit).id,
      ...(humidityIndex !== undefined && { humidityIndex }),
      ...(temperature !== undefined && { temperature: celsius(temperature) }),
    })),
  };
}

export function slotSnapshot(printer: BambuPrinter, slot: number): MaterialSlot {
  // A slot of a known unit may have no tray yet. It is then listed as unknown and closed to
  // editing, so that nobody writes over what hasn't been read.
  const tray = printer.status?.materials.get(slot);
  const { editsDuringRun: duringRun } = manifestFacts[printer.options.model];
  const address = bambuAddressOf(slot);
  if (!tray) {
    return {
      slot: address,
      state: 'unknown',
      identifiedBy: 'unknown',
      editing: { allowed: false, duringRun, reason: 'The printer has not reported this slot.' },
    };
  }
  const { state, materialId, tagged, remainingPercent } = tray;
  // The presence of a reason decides whether editing is allowed, so the two can't contradict each
  // other.
  const reason = editingRefusal(printer, tray);
  return {
    slot: address,
    state,
    identifiedBy: materialId === undefined ? 'unset' : tagged ? 'tag' : 'person',
    ...(materialId !== undefined && { material: materialOf(tray, materialId) }),
    ...(remainingPercent !== undefined && { remainingPercent }),
    editing: { allowed: reason === undefined, duringRun, ...(reason !== undefined && { reason }) },
  };
}

/**
 * Fills in what the tray doesn't say. The type takes the place of a missing profile, and a missing
 * colour becomes a fully transparent one. The temperatures are given only if both ends of the
 * range are known.
 */
function materialOf(
  { color, profileId, settingId, brand, calibrationIndex = -1, ...tray }: BambuTrayMaterial,
  materialType: string,
): NonNullable<MaterialSlot['material']> {
  const { nozzleMinimum: minimum, nozzleMaximum: maximum } = tray;
  return {
    materialType,
    color: color ?? '#00000000',
    preset: { profileId: profileId ?? materialType, settingId: settingId ?? '' },
    ...(minimum !== undefined &&
      maximum !== undefined && {
        nozzleTemperature: { min: celsius(minimum), max: celsius(maximum) },
      }),
    ...(brand !== undefined && { brand }),
    calibration:
      calibrationIndex < 0
        ? { type: 'default' }
        : { type: 'profile', profileId: String(calibrationIndex) },
  };
}

/** Why nobody may say what is in a slot. */
export function editingRefusal(
  printer: BambuPrinter,
  { tagged }: BambuTrayMaterial,
): string | undefined {
  // The reasons are tried from the widest to the narrowest: the first concerns the whole printer,
  // the second this slot for good, and the last only the time of a print.
  const { status, options } = printer;
  if (printer.isDeveloperModeOff) return 'The printer ignores Qiv until Developer Mode is on.';
  if (tagged) {
    return 'A Bambu spool’s tag identifies this slot, so its material is read-only.';
  }
  // Both halves are needed. A finished program still has a run but isn't live, and a calibration
  // is live but has no run; neither of them closes the slots by this rule.
  const isRunning = status !== undefined && runOf(printer) !== undefined && isLive(status);
  return isRunning && !manifestFacts[options.model].editsDuringRun
    ? 'This printer does not allow editing a slot during a print.'
    : undefined;
}

/**
 * Lists the filament change and the calibration, if there are any. A calibration that has ended
 * stays in the list with its results until the printer is live again.
 */
function activitiesOf({ change, calibration, status }: BambuPrinter): MachineActivity[] {
  return [
    ...(change ? [changeActivity(change)] : []),
    ...(calibration ? [calibrationActivity(calibration, status)] : []),
  ];
}

const calibrationLabels = {
  printer: 'Calibrating the printer',
  'flow-ratio': 'Measuring the flow ratio',
  'pressure-advance': 'Measuring the pressure advance',
} as const;

function calibrationActivity(
  { method, activityId, operationId, hasEnded, results }: BambuCalibration,
  status: BambuPrinterStatus | undefined,
): MachineActivity {
  // An ended calibration counts as failed if the printer's state says FAILED, and as succeeded
  // otherwise, whether or not its results have come.
  const hasFailed = hasEnded && status?.gcodeState === 'FAILED';
  const { progress } = status ?? {};
  // Stays undefined until results have been read. Two slots might read "A1: 0.98, A2: not
  // measured".
  const message = results
    ?.map(({ slot, confidence, pressureAdvance, flowRatio }) => {
      // A failed measurement hides its number, since it can't be relied on. Otherwise the flow
      // ratio goes first and the pressure advance is used where there is none.
      const measured = confidence === 'failed' ? 'not measured' : (flowRatio ?? pressureAdvance);
      return `${bambuSlotLabel(slot)}: ${measured ?? 'not measured'}`;
    })
    .join(', ');
  return {
    activityId,
    operationId,
    componentId: method === 'printer' ? 'controller' : 'filament',
    kind: 'calibration',
    label: calibrationLabels[method],
    state: hasEnded ? (hasFailed ? 'failed' : 'succeeded') : 'in-progress',
    steps: [
      {
        id: 'measure',
        label: 'The printer measures',
        actor: 'machine',
        state: hasEnded ? (hasFailed ? 'skipped' : 'done') : 'active',
      },
    ],
    ...(!hasEnded && progress !== undefined && { progress: progress / 100 }),
    ...(message && { message }),
  };
}

/**
 * What the refusal of an action consists of. The remedy is there only where people can do
 * something about it through Qiv or the printer's settings.
 */
interface Unavailability {
  readonly code: string;
  readonly message: string;
  readonly remedy?: MachineRemedy;
}

function availabilityOf(printer: BambuPrinter): MachineAvailability[] {
  // Only the actions that can't be taken now are listed; an action that is missing from the list
  // is one against which nothing is known.
  return capabilitiesOf(printer).actions.flatMap(({ componentId, id }) => {
    const why = unavailableBecause(printer, `${componentId}:${id}`);
    return why ? { componentId, id, state: 'unavailable' as const, ...why } : [];
  });
}

const filamentMovers = ['material.load', 'material.unload', 'bambu.ams.read-tag'];
const profileActions = ['select', 'save', 'delete'].map((verb) => `material.calibration.${verb}`);
/**
 * Puts the component in front, because the sets are asked with keys such as
 * `filament:material.load`, the form that `availabilityOf` builds.
 */
const ofFilament = (ids: readonly string[]) => new Set(ids.map((id) => `filament:${id}`));
const movesFilament = ofFilament(filamentMovers);
const usesProfiles = ofFilament(profileActions);

/** Why the printer wouldn't take an action now, where that is known. */
export function unavailableBecause(
  { status, change, isDeveloperModeOff }: BambuPrinter,
  key: string,
): Unavailability | undefined {
  // Comes first, since it stands against every action and the narrower reasons would only distract
  // from it.
  if (isDeveloperModeOff) {
    return {
      code: 'MACHINE_ACTION_UNSUPPORTED',
      message: developerModeMessage,
      remedy: developerModeRemedy,
    };
  }
  // Without a status nothing is known against it, so the action isn't held back for being busy.
  if (movesFilament.has(key) && status && isFilamentBusy(status)) {
    return {
      code: 'MACHINE_ACTION_BUSY',
      message: 'Wait for the filament system to finish.',
    };
  }
  // Covers two cases at once: no change at all, and a change that is at a step without a question.
  if (key === 'filament:interaction.respond' && change?.promptStep === undefined) {
    return {
      code: 'MACHINE_ACTION_PROMPT_STALE',
      message: 'The printer is not asking anything.',
    };
  }
  // Here a missing status does refuse: an abort makes sense only while a report shows the AMS in
  // the middle of a change.
  if (key === 'filament:bambu.filament.abort' && (!status || mainOf(status) !== amsMain.change)) {
    return {
      code: 'MACHINE_ACTION_PRECONDITION_FAILED',
      message: 'No filament change is in progress.',
    };
  }
  // The version number in the reports is the sign that the printer keeps profiles. Without it the
  // table isn't asked for either, so there would be nothing to choose from.
  if (usesProfiles.has(key) && status?.calibrationVersion === undefined) {
    return {
      code: 'MACHINE_ACTION_UNSUPPORTED',
      message: 'This printer’s firmware keeps no pressure-advance profiles.',
    };
  }
  return undefined;
}

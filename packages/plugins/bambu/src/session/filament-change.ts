import type { MachineActivity } from '@zorlen/runtime/machines';
import { amsMain, changeCodes, externalSlot, type BambuModel } from '../models/device-values.ts';
import { filamentSteps } from '../models/filament-steps.ts';
import { bambuSlotLabel } from '../models/material-units.ts';
import { mainOf, stepOf, type BambuPrinterStatus } from './status.ts';

/** A change of filament in progress. */
export interface BambuFilamentChange {
  readonly activityId: string;
  readonly operationId?: string;
  readonly label: string;
  readonly plan: readonly ChangeStep[];
  /** The printer's own code for what it does now. */
  readonly code: number;
  /** How many steps of the plan are done. */
  readonly done: number;
  /** The printer's code while it waits for a person. */
  readonly promptStep?: number;
  readonly promptCount: number;
  /** When the last question was answered, in milliseconds since 1970. */
  readonly answeredAt?: number;
}

interface ChangeStep {
  readonly label: string;
  /** The printer's codes during which it is current. */
  readonly codes: readonly number[];
}

const { heat, check, cut, pull, insert, confirm, purge } = changeCodes;
const stepLabels: Readonly<Record<number, string>> = {
  [heat]: 'Heat the nozzle',
  [check]: 'Check the toolhead',
  [cut]: 'Cut the filament',
  [pull]: 'Pull the old filament back',
  [insert]: 'Push the new filament in',
  [confirm]: 'See that it comes out of the nozzle',
  [purge]: 'Flush the old filament out',
};

/** The printer does nothing until somebody answers. */
const personSteps: ReadonlySet<number> = new Set([confirm]);
const ANSWER_MILLISECONDS = 5000; // the printer still shows the question for a moment after it was answered

/** What was asked for, for the change that begins next. */
export interface RequestedChange {
  readonly operationId: string;
  /** The slot to load from; undefined to unload. */
  readonly slot: number | undefined;
  /** Milliseconds since 1970. */
  readonly askedAt: number;
}

export const activityIdOf = (operationId: string) => `filament-change:${operationId}`;

/** Follows a change from report to report; nothing when there is none. */
export function followChange(
  change: BambuFilamentChange | undefined,
  {
    status,
    model,
    requested,
    now,
  }: {
    readonly status: BambuPrinterStatus;
    readonly model: BambuModel;
    readonly requested: RequestedChange | undefined;
    readonly now: number;
  },
): BambuFilamentChange | undefined {
  if (mainOf(status) !== amsMain.change) return undefined;
  const code = stepOf(status);
  const { promptStep, ...current } = change ?? beginChange({ status, model, requested, now });
  const done = current.plan.findIndex(({ codes }) => codes.includes(code));
  const next = { ...current, code, done: done < 0 ? current.done : done };
  if (!personSteps.has(code)) return next;
  if (promptStep === code) return { ...next, promptStep };
  const wasAnswered =
    current.code === code && now - (current.answeredAt ?? -Infinity) < ANSWER_MILLISECONDS;
  return wasAnswered ? next : { ...next, promptStep: code, promptCount: next.promptCount + 1 };
}

function beginChange({
  status,
  model,
  requested,
  now,
}: {
  readonly status: BambuPrinterStatus;
  readonly model: BambuModel;
  readonly requested: RequestedChange | undefined;
  readonly now: number;
}): BambuFilamentChange {
  const target = requested ? requested.slot : status.targetMaterialSlot;
  const isLoaded = status.currentMaterialSlot !== undefined;
  return {
    activityId: requested ? activityIdOf(requested.operationId) : `filament-change:${now}`,
    ...(requested && { operationId: requested.operationId }),
    label: target === undefined ? 'Unloading filament' : `Loading ${bambuSlotLabel(target)}`,
    plan: filamentSteps({ model, isLoaded, target }).map((code) => ({
      label:
        code === insert && target === externalSlot
          ? 'Push the filament into the toolhead by hand'
          : stepLabels[code]!,
      codes: [code],
    })),
    code: -1,
    done: 0,
    promptCount: 0,
  };
}

export const answered = (
  { promptStep: _promptStep, ...change }: BambuFilamentChange,
  now: number,
): BambuFilamentChange => ({ ...change, answeredAt: now });

export const promptIdOf = ({ activityId, promptCount }: BambuFilamentChange) =>
  `${activityId}:${promptCount}`;

/** The question to the person, while the printer waits for one. */
export function prompt(change: BambuFilamentChange): MachineActivity['awaiting'] {
  const { promptStep, plan } = change;
  if (promptStep === undefined) return undefined;
  const asksForFlow = promptStep === confirm;
  const step = plan.find(({ codes }) => codes.includes(promptStep));
  return {
    kind: 'confirmation',
    promptId: promptIdOf(change),
    label: asksForFlow
      ? 'Has the filament come out of the nozzle?'
      : (step?.label ?? 'Check the filament'),
    answers: asksForFlow
      ? [
          { id: 'done', label: 'Done, it comes out', role: 'confirm' },
          { id: 'retry', label: 'Not yet, try again', role: 'retry' },
        ]
      : [{ id: 'done', label: 'Done', role: 'confirm' }],
    effects: ['material', 'motion', 'thermal'],
    safety: { authority: 'person', attended: false, interlocks: [] },
  };
}

export function changeActivity(change: BambuFilamentChange): MachineActivity {
  const { activityId, operationId, label, plan, done } = change;
  const awaiting = prompt(change);
  return {
    activityId,
    componentId: 'filament',
    kind: 'filament-change',
    label,
    ...(operationId !== undefined && { operationId }),
    state: awaiting ? 'needs-person' : 'in-progress',
    steps: plan.map((step, place) => ({
      id: String(place + 1),
      label: step.label,
      actor: step.codes.some((code) => personSteps.has(code)) ? 'person' : 'machine',
      state: place < done ? 'done' : place === done ? 'active' : 'todo',
    })),
    cancel: { componentId: 'filament', action: 'bambu.filament.abort' },
    ...(awaiting && { awaiting }),
  };
}

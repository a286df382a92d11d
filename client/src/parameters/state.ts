import {
  codeOf,
  deepFreeze,
  isEqual,
  isPlainRecord,
  layOver,
  parsePointer,
  resolvePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import {
  defaultParameterRecord,
  fittingValues,
  ParameterAdmissionError,
  planParameterRecord,
  projectParameterField,
  savedParameterValues,
  shownParameterValues,
  unusedParameterValues,
  type FieldEdit,
  type ParameterOperation,
} from '@zorlen/parameters';
import { computed, signal, type ReadonlySignal, type Signal } from '@preact/signals';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { reasonOf } from '../reason-of.ts';
import { arrangeForm, type FormEntry, type FormField } from './form.ts';
import { groupInForce } from './groups.ts';
import type { InputUnits } from './input-units.ts';
import { convertNumber, nearestMultiple, readNumber, showUnit } from './typed-number.ts';

export interface ParameterStateOptions {
  /** Shows the model with passing values, as while a slider moves. */
  preview(values: JsonObject): void;
  /** Keeps the change that leads to these values. Answers with the reason why it isn't kept, or with nothing. */
  keep(operation: ParameterOperation, values: JsonObject): Promise<string | undefined>;
  /** Tells the person what has no place beside a field. The returned function takes it back. */
  notify(message: string): () => void;
  /** Where the units are kept in which the person sees and types lengths. Without it, they last as long as this. */
  readonly inputUnits?: InputUnits | undefined;
}

/** What the person has typed or chosen for a field and isn't in force. */
export interface Draft {
  readonly text?: string;
  /** Where the slider is while it moves. */
  readonly passing?: number;
  /** Why the value isn't in force. Without a reason, the person is still typing. */
  readonly problem?: string;
  /** Whether the value is a good one, and only the record of values couldn't be written. */
  readonly isUnsaved?: boolean;
  /** Whether the person has gone on to another field since. */
  readonly isLeft?: boolean;
}

type Drafts = ReadonlyMap<FormField['pointer'], Draft>;

/** A model's parameters, as a person looks at them and changes them. */
export class ParameterState {
  /** Empty for a model without parameters. */
  readonly form: ReadonlySignal<readonly FormEntry[]>;
  /** Whether the model is known to have no parameters. */
  readonly isEmpty: ReadonlySignal<boolean>;
  /** Whether any value is another than the model's own. */
  readonly isChanged: ReadonlySignal<boolean>;
  /** Whether the last build went well. Half a line can hide parameters that the model still has. */
  readonly isBuilt = signal(false);
  /** Values that were set for parameters which the model no longer has, by JSON pointer. */
  readonly unused: ReadonlySignal<Readonly<Record<string, JsonValue>>>;
  /** The names of the groups of values, of which one is in force. */
  readonly groups: ReadonlySignal<readonly string[]>;
  readonly activeGroup: ReadonlySignal<string>;
  readonly drafts = signal<Drafts>(new Map());
  readonly #options: ParameterStateOptions;
  readonly #manifest = signal<ParameterManifest | undefined>(undefined);
  readonly #described = Promise.withResolvers<void>();
  readonly #record = signal(defaultParameterRecord);
  /** The units in which the person wants to see and type lengths, where they have chosen them. */
  readonly #inputUnits: Signal<ReadonlyMap<FormField['pointer'], string>>;
  #isRecordReadable = true;
  /** Operations that take back what the person has changed, the last change at the end. */
  #undos: ParameterOperation[] = [];
  /** What was put into force last in each field. */
  readonly #lastEdits = new Map<FormField['pointer'], Change>();
  #withdrawNotice: (() => void) | undefined;
  /** Why new groups couldn't be saved. What was changed in them meanwhile fails for the same reason. */
  readonly #groupProblems = new Map<string, string | undefined>();

  constructor(options: ParameterStateOptions) {
    this.#options = options;
    this.#inputUnits = signal(options.inputUnits?.read() ?? new Map());
    this.form = computed(() => {
      const manifest = this.#manifest.value;
      return manifest ? arrangeForm(manifest, this.#record.value, this.#inputUnits.value) : [];
    });
    this.isEmpty = computed(
      () => this.#manifest.value !== undefined && this.form.value.length === 0,
    );
    this.unused = computed(() => {
      const { value: manifest } = this.#manifest;
      return manifest && this.isBuilt.value
        ? unusedParameterValues(manifest, this.#record.value)
        : {};
    });
    this.groups = computed(() => Object.keys(this.#record.value.groups));
    this.activeGroup = computed(() => this.#record.value.activeGroup);
    this.isChanged = computed(
      () => Object.keys(groupInForce(this.#record.value).values).length > 0,
    );
  }

  /** The values that the model runs with. */
  get values(): JsonObject {
    const { value: manifest } = this.#manifest;
    return manifest ? shownParameterValues(manifest, this.#record.value) : {};
  }

  /** What is in force in place of the model's own values, if anything is. */
  get changes(): ParameterRecord | undefined {
    return this.isChanged.value ? this.#record.value : undefined;
  }

  /** What parameters the model has. */
  showManifest(manifest: ParameterManifest): void {
    this.#putIntoForce(this.#record.value, deepFreeze(manifest)); // only then its checks are kept
    this.#described.resolve();
  }

  /** Which values are in force in place of the model's own. Nothing stands for a record that can't be read. */
  showRecord(record: ParameterRecord | undefined): void {
    const isMended = record && !this.#isRecordReadable;
    const isOfOtherGroup = record && record.activeGroup !== this.activeGroup.value;
    this.#isRecordReadable = record !== undefined;
    this.#putIntoForce(record ?? defaultParameterRecord);
    if (isMended) this.#keepDrafts(([, { isUnsaved }]) => !isUnsaved);
    if (isOfOtherGroup) this.#refuseTyping();
  }

  type({ pointer }: FormField, text: string): void {
    this.#turnTo(pointer, { text });
  }

  /** What was refused in other fields stays there, so that nobody takes the values in force for theirs. */
  #turnTo(pointer: FormField['pointer'], draft?: Draft): void {
    const refused = this.drafts.value
      .entries()
      .filter(([other, { problem }]) => !isWithin(other, pointer) && problem !== undefined)
      .map(([other, left]) => [other, { ...left, isLeft: true }] as const);
    this.drafts.value = new Map([...refused, ...(draft ? [[pointer, draft] as const] : [])]);
  }

  /** What was refused in a field is over once the field has got another value, as by an agent or in the model's text. */
  #putIntoForce(record: ParameterRecord, manifest = this.#manifest.value): void {
    const { values: before } = this;
    this.#manifest.value = manifest;
    this.#record.value = record;
    const { values } = this;
    const isSame = (pointer: string) =>
      isEqual(resolvePointer(before, pointer), resolvePointer(values, pointer));
    this.#keepDrafts(
      ([pointer, { problem, isUnsaved = false }]) => !problem || isUnsaved || isSame(pointer),
    );
  }

  /** Ends the typing in a field that was left as it had been. */
  leave({ pointer }: FormField): void {
    this.#keepDrafts(([other, { problem }]) => other !== pointer || problem !== undefined);
  }

  /** What is being typed was meant for other values than those that have come into force. */
  #refuseTyping(): void {
    const typed = Array.from(this.drafts.value.values()).findLast(({ text }) => text !== undefined);
    this.giveUpTyping();
    if (typed?.problem) this.#tell(typed.problem);
    else if (typed) {
      const { value: group } = this.activeGroup;
      this.#options.notify(
        `“${typed.text}” wasn’t taken, as the values “${group}” are in force now.`,
      );
    }
  }

  /** Shows the values that are in force, and no longer what was wrong with others. */
  giveUpTyping(): void {
    this.drafts.value = new Map();
  }

  /** Puts what was typed into force, or says why it can't be. */
  async submit(field: FormField, text: string): Promise<void> {
    if (field.group !== this.activeGroup.value) return; // browsers still submit a text whose field has gone
    const edit = readEdit(field, text, { hasMillimetres: this.#hasMillimetres });
    if ('problem' in edit) this.#turnTo(field.pointer, { text, ...edit });
    else await this.#edit({ ...edit, pointer: field.pointer }, text, limitUnitOf(field));
  }

  async choose({ pointer }: FormField, value: JsonValue): Promise<void> {
    await this.#edit({ kind: 'native-value', pointer, value });
  }

  /**
   * Whether to choose one of the units only changes how the number is shown, since the language has its lengths in
   * millimetres. Else it says in which unit the model takes the number: it may well have its angles in radians.
   */
  showsLengthsIn(units: readonly string[]): boolean {
    return this.#hasMillimetres && units.includes('mm');
  }

  async chooseUnit({ pointer, input }: FormField, unit: string): Promise<void> {
    if (input.kind !== 'number') return;
    const { value: group } = this.activeGroup;
    const isShownOnly = this.showsLengthsIn(input.units ?? []);
    const modelUnit = isShownOnly ? 'mm' : unit;
    if (isShownOnly) {
      this.#inputUnits.value = new Map(this.#inputUnits.value).set(pointer, unit);
      this.#options.inputUnits?.keep(this.#inputUnits.value);
    }
    this.#turnTo(pointer);
    if (input.unit !== modelUnit)
      await this.#changeAll([{ kind: 'source-unit', group, pointer, unit: modelUnit }]);
  }

  /** KCL files choose their unit. */
  get #hasMillimetres(): boolean {
    return this.#manifest.value?.source.id !== 'zoo';
  }

  /** Shows the model with a value for a moment. */
  preview({ pointer }: FormField, value: number): void {
    this.#turnTo(pointer, { passing: value });
    const { activeGroup: group } = this.#record.value;
    const change = this.#plan({ kind: 'native-value', pointer, value, group });
    if (!('problem' in change)) this.#options.preview(change.values);
  }

  async reset(): Promise<void> {
    await this.#changeAll([{ kind: 'reset-group', group: this.#record.value.activeGroup }]);
  }

  /** Has the model's text decide again about a value that was changed beside it. */
  async followModel({ pointer }: FormEntry): Promise<void> {
    const { value: group } = this.activeGroup;
    const { values: base } = groupInForce(this.#record.value);
    this.#turnTo(pointer);
    const values = without(base, parsePointer(pointer)!);
    await this.#changeAll([{ kind: 'replace-group-values', group, values, base }], true);
  }

  /** Puts another group of values into force. */
  async selectGroup(group: string): Promise<void> {
    // The groups are there before the parameters, as while a slow model is built after a start.
    if (!this.#manifest.value) await this.#described.promise;
    await this.#changeAll([{ kind: 'select-group', group }]);
  }

  /** The new group begins with the values that are in force. */
  async createGroup(group: string): Promise<void> {
    const { units = {} } = groupInForce(this.#record.value);
    const { values } = fittingValues(this.#manifest.value!, this.#record.value);
    const claims = Object.entries(units)
      .map(([pointer, unit]) => ({ kind: 'source-unit', group, pointer, unit }) as const)
      .filter((claim) => !('problem' in this.#plan(claim))); // the model may have lost that parameter
    await this.#changeAll(
      [{ kind: 'create-group', group, values }, ...claims, { kind: 'select-group', group }],
      false,
    );
  }

  async renameGroup(group: string, nextGroup: string): Promise<void> {
    this.#undos = this.#undos.map((undo) =>
      undo.group === group ? { ...undo, group: nextGroup } : undo,
    );
    await this.#changeAll([{ kind: 'rename-group', group, nextGroup }]);
  }

  /** Where the group is in force, another one takes its place. */
  async deleteGroup(group: string): Promise<void> {
    const next = this.groups.value.find((other) => other !== group);
    if (next === undefined) return;
    const isInForce = group === this.activeGroup.value;
    this.#undos = this.#undos.filter((undo) => undo.group !== group);
    await this.#changeAll([
      ...(isInForce ? [{ kind: 'select-group', group: next } as const] : []),
      { kind: 'delete-group', group },
    ]);
  }

  /** Takes back what is being typed, or else the last change of the values that are in force. */
  async undo(): Promise<void> {
    const isLeft = ({ isLeft = false }: Draft) => isLeft;
    if (!this.drafts.value.values().every(isLeft))
      return this.#keepDrafts(([, draft]) => isLeft(draft));
    const last = this.#undos.findLastIndex(({ group }) => group === this.activeGroup.value);
    if (last === -1) return;
    const [undo] = this.#undos.splice(last, 1);
    await this.#changeAll([undo!], false);
  }

  async #edit(edit: FieldEdit, text?: string, limitUnit?: string): Promise<void> {
    const { pointer } = edit;
    const { activeGroup: group } = this.#record.value;
    const draft = text === undefined ? {} : { text };
    this.#turnTo(pointer);
    const change = this.#plan({ ...edit, group });
    if ('problem' in change) {
      const problem = limitUnit ? `In ${limitUnit}: ${change.problem}` : change.problem;
      return this.#turnTo(pointer, { ...draft, problem });
    }
    this.#lastEdits.set(pointer, change);
    const problem = await this.#apply(change);
    if (problem === undefined) return;
    // Saving took a moment, in which the person may have gone on in this field, or to another group.
    if (this.activeGroup.value !== group) this.#tell(problem);
    else if (this.#lastEdits.get(pointer) === change && !this.drafts.value.has(pointer)) {
      const unsaved = { ...draft, problem, isUnsaved: true };
      this.drafts.value = new Map(this.drafts.value).set(pointer, unsaved);
    }
  }

  /** Makes all changes before the first one is saved: whatever the person does meanwhile comes after them. */
  async #changeAll(
    operations: readonly ParameterOperation[],
    areUndoable = operations.every(({ kind }) => undoable.has(kind)),
  ): Promise<void> {
    if (operations.some(({ kind }) => kind.endsWith('-group'))) this.giveUpTyping();
    const saves: Promise<string | undefined>[] = [];
    for (const operation of operations) {
      const change = this.#plan(operation);
      if ('problem' in change) {
        this.#tell(change.problem);
        break;
      }
      saves.push(this.#apply(change, areUndoable));
    }
    const problem = (await Promise.all(saves)).find((one) => one !== undefined);
    if (problem) this.#tell(problem);
  }

  #tell(problem: string): void {
    this.#withdrawNotice = this.#options.notify(`The parameters weren’t changed. ${problem}`);
  }

  #plan(operation: ParameterOperation): Change | { readonly problem: string } {
    const manifest = this.#manifest.value!;
    try {
      const record = planParameterRecord({ manifest, entry: this.#record.value }, operation);
      const { values } = savedParameterValues(manifest, record);
      return { operation, record, values: layOver(manifest.defaults, values) };
    } catch (error) {
      return { problem: problemOf(error) };
    }
  }

  async #apply(
    { operation, record, values }: Change,
    isUndoable = true,
  ): Promise<string | undefined> {
    if (isUndoable) this.#undos.push(this.#undoOf(operation, record));
    this.#putIntoForce(record); // the next edit may come before this one is kept
    const problem = await this.#options.keep(operation, values);
    if (problem === undefined) this.#withdrawNotice?.();
    const { kind, group } = operation;
    if (kind === 'create-group') this.#groupProblems.set(group, problem);
    if (kind === 'rename-group') this.#groupProblems.set(operation.nextGroup, problem);
    return problem && (this.#groupProblems.get(group) ?? problem);
  }

  /** Leaves alone what others change after the operation. */
  #undoOf(operation: ParameterOperation, changed: ParameterRecord): ParameterOperation {
    const { kind, group } = operation;
    if (kind === 'source-unit') {
      const inForce = groupInForce(this.#record.value);
      const { nativeUnit } = projectParameterField(
        this.#manifest.value!,
        operation.pointer,
        inForce,
      );
      return { ...operation, unit: nativeUnit! }; // only a number with a unit has a choice of them
    }
    // A reset also drops what no longer fits the model, and that can't be brought back.
    const valuesOf = (record: ParameterRecord) =>
      kind === 'reset-group'
        ? shownParameterValues(this.#manifest.value!, record)
        : groupInForce(record).values;
    const values = valuesOf(this.#record.value);
    return { kind: 'replace-group-values', group, values, base: valuesOf(changed) };
  }

  #keepDrafts(isKept: (draft: [FormField['pointer'], Draft]) => boolean): void {
    this.drafts.value = new Map(this.drafts.value.entries().filter(isKept));
  }
}

const undoable: ReadonlySet<ParameterOperation['kind']> = new Set([
  'native-value',
  'unit-value',
  'reset-group',
  'source-unit',
]);

/** An operation with what it leads to. */
interface Change {
  readonly operation: ParameterOperation;
  readonly record: ParameterRecord;
  readonly values: JsonObject;
}

const isWithin = (pointer: string, place: string) => `${pointer}/`.startsWith(`${place}/`);

/** The values without the one at the path. */
function without(values: JsonObject, [name = '', ...path]: readonly string[]): JsonObject {
  const { [name]: member, ...others } = values;
  if (path.length === 0) return others;
  return isPlainRecord(member) ? { ...others, [name]: without(member, path) } : values;
}

type WithoutPlace<Edit> = Edit extends unknown ? Omit<Edit, 'pointer'> : never;

function readEdit(
  { input }: FormField,
  text: string,
  { hasMillimetres }: { readonly hasMillimetres: boolean },
): WithoutPlace<FieldEdit> | { readonly problem: string } {
  if (input.kind !== 'number') return { kind: 'native-value', value: text };
  const { unit, toldUnit, inputUnit = unit, step } = input;
  const typed = readNumber(text, inputUnit ?? '1', { expectsThousands: Number.isInteger(step) });
  if ('problem' in typed) return typed;
  const toStep = (value: number) => (step ? nearestMultiple(value, step) : value);
  if (unit) {
    const asTyped = {
      kind: 'unit-value',
      inputUnit: typed.unit,
      value: String(typed.value),
    } as const;
    const converted = step && typed.unit !== unit ? convertNumber(typed, unit) : undefined;
    if (converted === undefined) return asTyped;
    const nearest = toStep(converted);
    // Inches hardly ever meet a step, but who has measured 38.3 cm doesn't expect 38.5.
    const areMetric = metricUnits.has(typed.unit) && metricUnits.has(unit);
    const isRefused = areMetric && Math.abs(nearest - converted) > 1e-6;
    return isRefused ? asTyped : { kind: 'unit-value', inputUnit: unit, value: String(nearest) };
  }
  if (typed.unit === '1') return { kind: 'native-value', value: typed.value };
  // What the words tell isn't sure enough to convert to it: "leadIn" has another reason to end so.
  if (toldUnit === 'some') return { problem: 'Only the number, please.' };
  if (toldUnit && toldUnit.code !== 'mm') {
    const reminder = toldUnit.code === typed.unit ? '' : `, in ${toldUnit.name}`;
    return { problem: `Only the number, please${reminder}.` };
  }
  // A length whose name doesn't tell that it is one, such as "size", still takes "2 cm".
  const millimetres = hasMillimetres ? convertNumber(typed, 'mm') : undefined;
  if (millimetres === undefined) return { problem: 'This number has no unit.' };
  return { kind: 'native-value', value: toStep(millimetres) };
}

const metricUnits: ReadonlySet<string> = new Set(['mm', 'cm', 'm']);

/** The unit in which the model has its limits, where the person sees another one. */
function limitUnitOf({ input }: FormField): string | undefined {
  if (input.kind !== 'number' || !input.unit || !input.inputUnit) return undefined;
  return input.unit === input.inputUnit ? undefined : showUnit(input.unit);
}

function problemOf(error: unknown): string {
  if (codeOf(error) === 'DIMENSION_MISMATCH') return 'This unit doesn’t fit here.';
  if (codeOf(error) === 'REPRESENTATION_UNSUPPORTED') return 'This has to be a whole number.';
  return reasonOf(error instanceof ParameterAdmissionError ? error.diagnostics[0] : error);
}

import {
  canonicalJson,
  codeOf,
  deepFreeze,
  getOwn,
  layOver,
  resolvePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import {
  defaultParameterRecord,
  ParameterAdmissionError,
  planParameterRecord,
  projectParameterField,
  savedParameterValues,
  shownParameterValues,
  type ParameterOperation,
} from '@zorlen/parameters';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { element } from '../element.ts';
import { showNotice } from '../panels/notice.ts';
import { reasonOf } from '../reason-of.ts';
import { arrangeFields, type ParameterField } from './parameter-fields.ts';
import { createParameterInput, type ParameterInput } from './parameter-input.ts';

export interface ParameterPanelOptions {
  /** Shows the model with passing values, as while a slider moves. */
  preview(values: JsonObject): void;
  /** Keeps the change that leads to these values. Answers with the reason why it isn't kept, or with nothing. */
  keep(operation: ParameterOperation, values: JsonObject): Promise<string | undefined>;
}

/** Lets the person change a model's parameters. */
export class ParameterPanel {
  readonly #place: HTMLFormElement;
  readonly #options: ParameterPanelOptions;
  readonly #reset = element('button', { type: 'button' }, 'Reset');
  readonly #inputs = new Map<string, ParameterInput>();
  #manifest: ParameterManifest | undefined;
  #record = defaultParameterRecord;
  /** What the whole form was built for. It is empty while an input is still that of an older form. */
  #builtFor = '';
  #edited: EventTarget | null = null;
  /** They take back what the person has changed, the last change first. */
  #undos: ParameterOperation[] = [];

  constructor(place: HTMLFormElement, options: ParameterPanelOptions) {
    this.#place = place;
    this.#options = options;
    this.#reset.addEventListener('click', () => {
      void this.#changeAll({ kind: 'reset-group', group: this.#record.activeGroup });
      place.focus(); // the button is gone
    });
    place.addEventListener('submit', (event) => event.preventDefault());
    place.addEventListener('keydown', (event) => {
      const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
      if (key === 'Escape') this.#giveUpTyping();
      if (key !== 'z' || !(ctrlKey || metaKey) || altKey || shiftKey) return;
      event.preventDefault();
      this.#undo();
    });
    place.addEventListener('beforeinput', (event) => {
      if (!event.inputType.startsWith('history')) return;
      event.preventDefault(); // the browser would mix what was typed with what has taken its place since
      if (event.inputType === 'historyUndo') this.#undo();
    });
    place.addEventListener('input', ({ target }) => (this.#edited = target));
    place.addEventListener('focusout', ({ target }) => {
      if (!this.#edited || target === document.activeElement) return; // the person only looks at another window
      this.#edited = null; // it was left as it had been, so nothing is applied
      this.#showValues();
    });
    place.addEventListener('change', () => (this.#edited = null), { capture: true }); // it is applied next
  }

  /** What parameters the model has. */
  showManifest(manifest: ParameterManifest): void {
    this.#manifest = deepFreeze(manifest); // only then its checks are kept
    this.#render();
  }

  /** Which values are in force in place of the model's own. */
  showRecord(record: ParameterRecord): void {
    this.#record = record;
    this.#render();
  }

  clear(): void {
    this.#manifest = undefined;
    this.#record = defaultParameterRecord;
    this.#builtFor = '';
    this.#edited = null;
    this.#undos = [];
    this.#place.replaceChildren();
  }

  #render(): void {
    if (!this.#manifest) return;
    const { legacyProjection, bindings } = this.#manifest;
    const { units } = groupOf(this.#record);
    const inForce = shownParameterValues(this.#manifest, this.#record);
    const sorted: unknown = JSON.parse(canonicalJson(inForce)); // saved lists are, those of the model aren't
    const places = JSON.stringify(sorted, (_, value) => (typeof value === 'object' ? value : 0));
    const shape = JSON.stringify([legacyProjection, bindings, units, places]);
    if (shape !== this.#builtFor) {
      this.#build(this.#manifest, inForce);
      const isMixed = this.#inputs.values().some((input) => this.#isEdited(input));
      this.#builtFor = isMixed ? '' : shape;
    }
    this.#showValues();
  }

  /** Leaves the input that is being edited as it is, if its parameter is still there. */
  #build({ legacyProjection }: ParameterManifest, inForce: JsonObject): void {
    const edited = this.#inputs.entries().find(([, input]) => this.#isEdited(input));
    const outdated = new Set(this.#place.children);
    this.#inputs.clear();
    const fields = arrangeFields(legacyProjection, inForce, (field) => this.#createField(field));
    const title = element('h2', {}, 'Parameters');
    const heading = element('div', { className: 'heading' }, title, this.#reset);
    if (fields.length > 0) this.#place.append(heading, ...fields);

    const [pointer = '', input] = edited ?? [];
    const successor = this.#inputs.get(pointer)?.element.parentElement;
    if (input && successor) {
      const field = input.element.parentElement!;
      successor.parentElement!.moveBefore(field, successor); // keeps the focus, and what was typed
      successor.remove();
      outdated.delete(field);
      this.#inputs.set(pointer, input);
    }
    for (const old of outdated) old.remove();
  }

  #showValues(): void {
    if (!this.#manifest) return;
    const inForce = shownParameterValues(this.#manifest, this.#record);
    this.#reset.hidden = Object.keys(groupOf(this.#record).values).length === 0;
    for (const [pointer, input] of this.#inputs) {
      if (!this.#isEdited(input)) input.show(resolvePointer(inForce, pointer) as JsonValue);
    }
  }

  #isEdited({ element }: ParameterInput): boolean {
    return this.#edited instanceof Node && element.contains(this.#edited);
  }

  #createField({ pointer, ...field }: ParameterField): HTMLElement {
    const problem = element('p', { className: 'problem', role: 'alert' });
    const onProblem = (reason = '') => {
      problem.textContent = reason;
      if (reason) this.#showValues(); // what was typed is not in force
    };
    const input = createParameterInput({
      ...field,
      projection: projectParameterField(this.#manifest!, pointer, groupOf(this.#record)),
      onProblem,
      onEdit: async (edit, isPassing) => {
        onProblem(); // an earlier edit, which may take longer to be kept, mustn't hide what is wrong with this one
        const group = this.#record.activeGroup;
        const reason = await this.#apply({ ...edit, pointer, group }, isPassing);
        if (reason) onProblem(reason);
      },
    });
    this.#inputs.set(pointer, input);
    return element('div', { className: 'parameter' }, input.element, problem);
  }

  /** Takes back what is being typed, or else the last change. */
  #undo(): void {
    if (this.#edited) return this.#giveUpTyping();
    const undo = this.#undos.pop();
    if (undo) void this.#changeAll(undo);
  }

  /** Shows the values that are in force, and no longer what was wrong with others. */
  #giveUpTyping(): void {
    this.#edited = null;
    for (const problem of this.#place.querySelectorAll('.problem')) problem.textContent = '';
    this.#showValues();
  }

  async #changeAll(operation: ParameterOperation): Promise<void> {
    this.#giveUpTyping();
    const reason = await this.#apply(operation);
    if (reason) showNotice(`The parameters weren’t changed. ${reason}`);
  }

  /** Answers with the reason why the change isn't made, or with nothing. */
  async #apply(operation: ParameterOperation, isPassing = false): Promise<string | undefined> {
    const manifest = this.#manifest!;
    let record: ParameterRecord;
    let values: JsonObject;
    try {
      record = planParameterRecord({ manifest, entry: this.#record }, operation);
      values = layOver(manifest.defaults, savedParameterValues(manifest, record).values);
    } catch (error) {
      return problemOf(error);
    }
    if (isPassing) {
      this.#options.preview(values);
      return undefined;
    }
    const isUndo = operation.kind === 'replace-group-values';
    if (!isUndo) this.#undos.push(this.#undoOf(operation, record));
    this.showRecord(record); // the next edit may come before this one is kept
    return this.#options.keep(operation, values);
  }

  /** Leaves alone what others change after the operation. */
  #undoOf({ kind, group }: ParameterOperation, changed: ParameterRecord): ParameterOperation {
    // A reset also drops what no longer fits the model, and that can't be brought back.
    const valuesOf = (record: ParameterRecord) =>
      kind === 'reset-group'
        ? shownParameterValues(this.#manifest!, record)
        : groupOf(record).values;
    const values = valuesOf(this.#record);
    return { kind: 'replace-group-values', group, values, base: valuesOf(changed) };
  }
}

function groupOf({ groups, activeGroup }: ParameterRecord) {
  return getOwn(groups, activeGroup) ?? { values: {} };
}

function problemOf(error: unknown): string {
  if (codeOf(error) === 'DIMENSION_MISMATCH') return 'This unit doesn’t fit here.';
  return reasonOf(error instanceof ParameterAdmissionError ? error.diagnostics[0] : error);
}

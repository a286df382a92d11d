import { codeOf, deepFreeze, getOwn, layOver, resolvePointer, type JsonValue } from '@zorlen/core';
import {
  defaultParameterRecord,
  ParameterAdmissionError,
  planParameterRecord,
  projectParameterField,
  type ParameterOperation,
} from '@zorlen/parameters';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { element } from '../element.ts';
import { reasonOf } from '../reason-of.ts';
import { arrangeFields, type ParameterField } from './parameter-fields.ts';
import { createParameterInput, type ParameterInput } from './parameter-input.ts';

export interface ParameterPanelOptions {
  /** Shows the model with passing values, as while a slider moves. */
  preview(record: ParameterRecord): void;
  /** Answers with the reason why the change isn't kept, or with nothing. */
  keep(operation: ParameterOperation, record: ParameterRecord): Promise<string | undefined>;
}

/** Lets the person change a model's parameters. */
export class ParameterPanel {
  readonly #place: HTMLFormElement;
  readonly #options: ParameterPanelOptions;
  readonly #reset = element('button', { type: 'button' }, 'Reset');
  readonly #inputs = new Map<string, ParameterInput>();
  #manifest: ParameterManifest | undefined;
  #record = defaultParameterRecord;
  /** What the form was built for: while that stays, somebody may be typing or sliding there. */
  #builtFor = '';
  #edited: EventTarget | null = null;

  constructor(place: HTMLFormElement, options: ParameterPanelOptions) {
    this.#place = place;
    this.#options = options;
    this.#reset.addEventListener('click', () => {
      void this.#apply({ kind: 'reset-group', group: this.#record.activeGroup });
    });
    place.addEventListener('submit', (event) => event.preventDefault());
    place.addEventListener('keydown', ({ key }) => {
      if (key !== 'Escape') return;
      this.#edited = null; // what was typed is given up
      this.#render();
    });
    place.addEventListener('input', ({ target }) => (this.#edited = target));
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
    this.#place.replaceChildren();
  }

  #render(): void {
    if (!this.#manifest) return;
    const { revision, defaults, legacyProjection } = this.#manifest;
    const { values, units } = groupOf(this.#record);
    const inForce = layOver(defaults, values);
    const places = JSON.stringify(inForce, (_, value) => (typeof value === 'object' ? value : 0));
    const shape = [revision, JSON.stringify(units), places].join();
    if (shape !== this.#builtFor) {
      this.#builtFor = shape;
      this.#inputs.clear();
      const fields = arrangeFields(legacyProjection, inForce, (field) => this.#createField(field));
      const title = element('h2', {}, 'Parameters');
      const heading = element('div', { className: 'heading' }, title, this.#reset);
      this.#place.replaceChildren(...(fields.length > 0 ? [heading, ...fields] : []));
    }
    this.#reset.hidden = Object.keys(values).length === 0;
    for (const [pointer, { element, show }] of this.#inputs) {
      const isEdited = this.#edited instanceof Node && element.contains(this.#edited);
      if (!isEdited) show(resolvePointer(inForce, pointer) as JsonValue);
    }
  }

  #createField({ pointer, ...field }: ParameterField): HTMLElement {
    const group = this.#record.activeGroup;
    const problem = element('p', { className: 'problem', role: 'alert' });
    const onProblem = (reason = '') => {
      problem.textContent = reason;
      if (reason) this.#render(); // what was typed is not in force
    };
    const input = createParameterInput({
      ...field,
      projection: projectParameterField(this.#manifest!, pointer, groupOf(this.#record)),
      onProblem,
      onEdit: async (edit, isPassing) =>
        onProblem(await this.#apply({ ...edit, pointer, group }, isPassing)),
    });
    this.#inputs.set(pointer, input);
    return element('div', { className: 'parameter' }, input.element, problem);
  }

  /** Answers with the reason why the change isn't made, or with nothing. */
  async #apply(operation: ParameterOperation, isPassing = false): Promise<string | undefined> {
    let record: ParameterRecord;
    try {
      record = planParameterRecord({ manifest: this.#manifest!, entry: this.#record }, operation);
    } catch (error) {
      return problemOf(error);
    }
    if (isPassing) {
      this.#options.preview(record);
      return undefined;
    }
    this.#record = record; // the next edit may come before this one is kept
    return this.#options.keep(operation, record);
  }
}

function groupOf({ groups, activeGroup }: ParameterRecord) {
  return getOwn(groups, activeGroup) ?? { values: {} };
}

function problemOf(error: unknown): string {
  if (codeOf(error) === 'DIMENSION_MISMATCH') return 'This unit doesn’t fit here.';
  return reasonOf(error instanceof ParameterAdmissionError ? error.diagnostics[0] : error);
}

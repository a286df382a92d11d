import {
  codeOf,
  deepFreeze,
  getOwn,
  layOver,
  messageOf,
  resolvePointer,
  type JsonValue,
} from '@zorlen/core';
import {
  defaultParameterRecord,
  ParameterAdmissionError,
  planParameterRecord,
  projectParameterField,
  type ParameterOperation,
} from '@zorlen/parameters';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { element } from '../element.ts';
import { arrangeFields, type ParameterField } from './parameter-fields.ts';
import { createParameterInput, type ParameterInput } from './parameter-input.ts';

export interface ParameterPanelOptions {
  /** Shows the model with passing values, as while a slider moves. */
  preview(record: ParameterRecord): void;
  /** Answers with the reason why the change isn't kept, or with nothing. */
  keep(operation: ParameterOperation, record: ParameterRecord): Promise<string | undefined>;
}

export interface ParameterPanel {
  /** What parameters the model has. */
  showManifest(manifest: ParameterManifest): void;
  /** Which values are in force in place of the model's own. */
  showRecord(record: ParameterRecord): void;
  clear(): void;
}

/** Lets the person change a model's parameters. */
export function createParameterPanel(
  place: HTMLFormElement,
  { preview, keep }: ParameterPanelOptions,
): ParameterPanel {
  let manifest: ParameterManifest | undefined;
  let record = defaultParameterRecord;
  let builtFor = '';
  let edited: EventTarget | null = null;
  const inputs = new Map<string, ParameterInput>();
  place.addEventListener('submit', (event) => event.preventDefault());
  place.addEventListener('input', ({ target }) => (edited = target));
  place.addEventListener('change', () => (edited = null));

  const apply = async (operation: ParameterOperation, isPassing = false) => {
    let planned: ParameterRecord;
    try {
      planned = planParameterRecord({ manifest: manifest!, entry: record }, operation);
    } catch (error) {
      return reasonOf(error);
    }
    if (!isPassing) return keep(operation, planned);
    preview(planned);
    return undefined;
  };

  const createField = ({ pointer, ...field }: ParameterField): HTMLElement => {
    const { activeGroup: group } = record;
    const problem = element('p', { className: 'problem', role: 'alert' });
    const onProblem = (reason = '') => {
      problem.textContent = reason;
    };
    const input = createParameterInput({
      ...field,
      projection: projectParameterField(manifest!, pointer, groupOf(record)),
      onProblem,
      async onEdit(edit, isPassing) {
        onProblem(await apply({ ...edit, pointer, group }, isPassing));
      },
    });
    inputs.set(pointer, input);
    return element('div', { className: 'parameter' }, input.element, problem);
  };

  const reset = element('button', { type: 'button' }, 'Reset');
  reset.addEventListener('click', () => {
    void apply({ kind: 'reset-group', group: record.activeGroup });
  });
  const heading = element('header', {}, element('h2', {}, 'Parameters'), reset);

  const render = () => {
    if (!manifest) return;
    const { values, units } = groupOf(record);
    const inForce = layOver(manifest.defaults, values);
    const places = JSON.stringify(inForce, (_, value) => (typeof value === 'object' ? value : 0));
    const shape = [manifest.revision, JSON.stringify(units), places].join();
    if (shape !== builtFor) {
      builtFor = shape;
      inputs.clear();
      const fields = arrangeFields(manifest.legacyProjection, inForce, createField);
      place.replaceChildren(...(fields.length > 0 ? [heading, ...fields] : []));
    }
    reset.hidden = Object.keys(values).length === 0;
    for (const [pointer, { element, show }] of inputs) {
      const isEdited = edited instanceof Node && element.contains(edited);
      if (!isEdited) show(resolvePointer(inForce, pointer) as JsonValue);
    }
  };

  return {
    clear() {
      manifest = undefined;
      builtFor = '';
      place.replaceChildren();
    },
    showManifest(shown) {
      manifest = deepFreeze(shown); // only then its checks are kept
      render();
    },
    showRecord(shown) {
      record = shown;
      render();
    },
  };
}

function groupOf({ groups, activeGroup }: ParameterRecord) {
  return getOwn(groups, activeGroup) ?? { values: {} };
}

function reasonOf(error: unknown): string {
  if (codeOf(error) === 'DIMENSION_MISMATCH') return 'This unit doesn’t fit here.';
  const reason =
    error instanceof ParameterAdmissionError ? error.diagnostics[0].message : messageOf(error);
  return reason.charAt(0).toUpperCase() + reason.slice(1);
}

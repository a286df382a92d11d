import { isEqual, type JsonValue } from '@zorlen/core';
import type { FormEntry, FormField } from './form.ts';

/** What a model has said of its parameters by itself, also of those that half a line hides. */
export class ModelValues {
  readonly #said = new Map<FormField['pointer'], JsonValue>();

  /** Finds a field whose value the model's text has changed in vain, as another one was set beside it. */
  follow(form: readonly FormEntry[]): FormField | undefined {
    let overruled: FormField | undefined;
    for (const field of fieldsOf(form)) {
      const { pointer, value, modelValue = value } = field;
      const former = this.#said.get(pointer) ?? modelValue;
      this.#said.set(pointer, modelValue);
      if (field.modelValue !== undefined && !isEqual(former, modelValue)) overruled ??= field;
    }
    return overruled;
  }
}

function fieldsOf(form: readonly FormEntry[]): readonly FormField[] {
  return form.flatMap((entry) => ('entries' in entry ? fieldsOf(entry.entries) : [entry]));
}

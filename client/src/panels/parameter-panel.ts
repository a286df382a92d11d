/*
 * Builds a form from a manifest's parameters and gathers what the person changes in it. Each
 * change is merged into one record, which goes to `onChange` as a whole, together with whether the
 * value is only passing.
 */
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';
import { element } from '../element.ts';
import { createParameterInput } from './parameter-input.ts';

export interface ParameterPanel {
  show(manifest: ParameterManifest): void;
}

/** Lets the person change a model's parameters. `onChange` gets those that differ from the model's own. */
export function createParameterPanel(
  form: HTMLFormElement,
  onChange: (values: JsonObject, transient: boolean) => void,
): ParameterPanel {
  let revision: string | undefined;
  // It outlives a rebuilt form: an input of the same name starts from what the person set before,
  // and only otherwise from the manifest's default.
  let values: JsonObject = {};

  return {
    show(manifest) {
      if (manifest.revision === revision) return; // somebody may be typing there
      revision = manifest.revision;
      const { properties } = manifest.legacyProjection;
      const inputs = Object.entries(isPlainRecord(properties) ? properties : {}).map(
        ([name, schema]) =>
          createParameterInput(name, {
            schema: schema as JsonObject,
            value: values[name] ?? manifest.defaults[name],
            onChange(value: JsonValue, transient: boolean) {
              // A new object each time, so a receiver that kept the earlier one doesn't see it
              // change.
              values = { ...values, [name]: value };
              onChange(values, transient);
            },
          }),
      );
      form.replaceChildren(element('h2', {}, 'Parameters'), ...inputs);
    },
  };
}

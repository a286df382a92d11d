import type { Models } from './models.ts';
import { ProviderForm } from './provider-form.tsx';

interface SetupProps {
  readonly models: Models;
  readonly onSaved: () => void;
}

/** Has the person choose who answers, before anybody can and whenever they want to. */
export function Setup({ models, onSaved }: SetupProps) {
  const { value: list } = models.list;
  if (!list) return null;
  const canAnswer = list.hasGateway && list.models.length > 0;
  if (canAnswer && !models.isSettingUp.value) return null;
  const close = () => {
    models.isSettingUp.value = false;
  };
  return (
    <section class="setup">
      <h3>{canAnswer ? 'Provider' : 'No model can answer yet'}</h3>
      {list.problem && <p class="problem">{list.problem}</p>}
      <ProviderForm
        models={models}
        onSaved={() => {
          close();
          onSaved();
        }}
        {...(canAnswer && { onCancel: close })}
      />
    </section>
  );
}

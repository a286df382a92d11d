import { SignInButton } from '../account/sign-in.tsx';
import { account } from '../account/state.ts';
import type { Models } from './models.ts';
import { ProviderForm } from './provider-form.tsx';

interface SetupProps {
  readonly models: Models;
  /** The names of the agents on this computer that can answer. */
  readonly agents: readonly string[];
  readonly onSaved: () => void;
}

const names = new Intl.ListFormat('en', { type: 'disjunction' });

/** Has the person choose who answers, before anybody can and whenever they want to. */
export function Setup({ models, agents, onSaved }: SetupProps) {
  const { value: list } = models.list;
  if (!list) return null;
  const canAnswer = list.hasGateway && list.models.length > 0;
  if (canAnswer && !models.isSettingUp.value) return null;
  const close = () => {
    models.isSettingUp.value = false;
  };
  return (
    <section class="setup">
      <h3>{canAnswer ? 'Provider' : 'Who shall answer?'}</h3>
      {list.problem && <p class="problem">{list.problem}</p>}
      {!canAnswer && agents.length > 0 && (
        <p>
          {names.format(agents)} can: choose {agents.length > 1 ? 'one' : 'it'} below the message.
          {account.value.phase === 'unavailable' && ' Or choose a provider here:'}
        </p>
      )}
      {!canAnswer && <AccountHint path={list.path} />}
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

/** The account pays for model calls where there is no provider of the person's own. */
function AccountHint({ path }: { readonly path: string }) {
  const { phase } = account.value;
  if (phase === 'unavailable') return null;
  return phase === 'signed-in' ? (
    <p>
      Your account can answer once <code>{path}</code> lists its models. Or choose a provider of
      your own:
    </p>
  ) : (
    <>
      <p>Sign in to have your account answer, or choose a provider of your own.</p>
      <SignInButton />
    </>
  );
}

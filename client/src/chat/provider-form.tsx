/*
 * Lets the person enter a provider and then pick one of its models, in a form that is submitted
 * twice. The first submit asks the provider for its models, and the second saves the provider with
 * the model that was picked. Which of the two happens depends on whether models have been found,
 * and any change to the kind, address or key forgets them and leads back to the first step. A
 * counter of attempts, raised by each submit and each cancel, keeps late answers from touching the
 * form.
 */
import { leastContextWindow } from '@zorlen/agent-host/contract';
import type { FoundModels, ProviderProblem, ProviderSetup } from '@zorlen/page-channels';
import { useEffect, useRef, useState } from 'preact/hooks';
import { reasonOf } from '../reason-of.ts';
import { ModelFields, modelNamed, type ChosenModel } from './model-fields.tsx';
import { nameOfModel, type Models } from './models.ts';

/** The kinds of providers, by the form of requests that each takes. */
const kinds = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  azure: 'Azure',
  vertexai: 'Vertex AI',
  together: 'Together',
  other: 'Another server',
} as const;

/** What the addresses look like that each person has an own one of. */
const exampleAddresses: Readonly<Record<string, string>> = {
  azure: 'https://NAME.openai.azure.com/openai/v1',
  vertexai:
    'https://aiplatform.googleapis.com/v1/projects/PROJECT/locations/global/endpoints/openapi',
};

type Found = Exclude<FoundModels, { readonly problem: unknown }>;

interface ProviderFormProps {
  readonly models: Models;
  readonly onSaved: () => void;
  readonly onCancel?: () => void;
}

/** Asks first for the provider, and then which of its models answers. */
export function ProviderForm(props: ProviderFormProps) {
  // Undefined until the saved provider is read. The form is mounted only then, since its states
  // take their first values from the setup once and wouldn't follow it later.
  const [setup, setSetup] = useState<ProviderSetup>();
  useEffect(() => void qivPage.readProvider().then(setSetup), []);
  return setup ? <Form setup={setup} {...props} /> : null;
}

function Form({
  setup: { providerKind, usualAddresses, isFixed, hasKey, ...setup },
  models,
  onSaved,
  onCancel,
}: ProviderFormProps & { readonly setup: ProviderSetup }) {
  const [kind, setKind] = useState(
    providerKind ?? models.chosen.value?.providerKind ?? 'anthropic',
  );
  // The saved address belongs to the saved kind alone. Another kind gets its usual address, or an
  // empty one if it has none.
  const addressOf = (aKind: string) =>
    (aKind === providerKind && setup.address) || (usualAddresses[aKind] ?? '');
  const [address, setAddress] = useState(setup.address || addressOf(kind));
  const [key, setKey] = useState('');
  const [found, setFound] = useState<Found>();
  const [model, setModel] = useState<ChosenModel>();
  const [problem, setProblem] = useState<ProviderProblem>();
  const [isBusy, setBusy] = useState(false);
  // A ref and not a state, so that a function which has awaited something sees the current number
  // and not the one of its own render.
  const attempt = useRef(0);
  const provider = { providerKind: kind, address, ...(key.trim() && { key: key.trim() }) };

  // Undefined while the list is unread or empty. The empty array that stands in for it below
  // vanishes in the flattening.
  const { value: before } = models.chosen;
  /** The chosen one comes first, as a model may be saved more than once, to have it think more or less. */
  const saved = [before ?? [], models.list.value?.models ?? []]
    .flat()
    .filter(({ providerKind: itsKind }) => itsKind === kind && address === setup.address);
  // An address counts as typed if it is neither empty, nor the saved one, nor usual for some kind.
  // Such an address stays when the kind changes, while the others give way to that of the new
  // kind.
  const isTyped = !['', setup.address, ...Object.values(usualAddresses)].includes(address);

  /** What was found belongs to the provider as it was. */
  const change = (work: () => void) => {
    work();
    setFound(undefined);
    setProblem(undefined);
  };
  const find = async () => {
    // The submit has just raised the number, so it differs after the wait only if the person has
    // cancelled or submitted again.
    const asked = attempt.current;
    const answer = await qivPage.findModels(provider);
    if (asked !== attempt.current) return undefined;
    if ('problem' in answer) return answer.problem;
    setFound(answer);
    // Keeps the chosen model if this provider lists it, and otherwise takes the first. With a and
    // b listed, a chosen b stays, while a chosen c gives a. An empty list gives an empty name.
    const isListed = answer.models.some(({ modelId }) => modelId === before?.modelId);
    const first = isListed ? before!.modelId : (answer.models[0]?.modelId ?? '');
    setModel(modelNamed(first, answer, saved));
    return undefined;
  };
  const save = async () => {
    // There is a model here, as this runs only once models are found, and the search sets both
    // together.
    const { modelId, contextWindow, maxTokens, seesPictures, reasoning } = model!;
    // Checked before anything is sent, so a model that reads too little is never saved. Exactly
    // the least is enough.
    if (contextWindow < leastContextWindow) {
      const least = leastContextWindow.toLocaleString('en');
      const message = `The agent needs a model that reads at least ${least} tokens at once.`;
      return { at: 'model', message } as const;
    }
    const input = seesPictures ? ['text', 'image'] : ['text'];
    const chosen = {
      modelId: modelId.trim(),
      contextWindow,
      maxTokens,
      input,
      ...(reasoning && { reasoning }),
    };
    const asked = attempt.current;
    const refusal = await qivPage.saveProvider({ ...provider, model: chosen });
    // After a refusal or a cancel, the list isn't read again, the choice stays as it was and the
    // form isn't reported as saved.
    if (refusal || asked !== attempt.current) return refusal;
    // The list has to be there before the choice: the chosen model is looked up in it by name, and
    // a name that it lacks falls back to the first entry.
    await models.read();
    models.choose(nameOfModel(chosen));
    onSaved();
    return undefined;
  };
  const submit = async () => {
    setProblem(undefined);
    setBusy(true);
    const asked = (attempt.current += 1);
    // A call that throws becomes a problem too, shown at the model while saving and at the address
    // while searching.
    const answer = await (found ? save() : find()).catch((error: unknown) => {
      return { at: found ? 'model' : 'address', message: reasonOf(error) } as const;
    });
    // Without this, an outdated answer would show its problem and end the busy state of a later
    // attempt.
    if (asked !== attempt.current) return; // nobody waits for it any more
    setProblem(answer);
    setBusy(false);
  };
  /** A model may take minutes until it is loaded. */
  const cancel = () => {
    attempt.current += 1;
    // Busy with models found means that a save is under way, which is ended on the other side as
    // well. For a search, raising the number is enough.
    if (isBusy && found) void qivPage.saveProvider();
    setBusy(false);
    onCancel?.();
  };
  const told = (at: ProviderProblem['at']) =>
    problem?.at === at && (
      <p class="problem" role="alert">
        {problem.message}
      </p>
    );

  return (
    <form
      tabIndex={-1} // has the focus while its button is off
      onSubmit={(event) => {
        event.preventDefault();
        if (!isBusy) void submit();
      }}
    >
      <label>
        Kind
        <select
          value={kind}
          onChange={({ currentTarget: { value } }) =>
            change(() => {
              setKind(value);
              if (!isFixed && !isTyped) setAddress(addressOf(value));
            })
          }
        >
          {Object.entries(kinds).map(([id, name]) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
          {!Object.hasOwn(kinds, kind) && <option>{kind}</option>}
        </select>
      </label>
      <label>
        Address
        <input
          type="text"
          required
          disabled={isFixed}
          spellcheck={false}
          placeholder={exampleAddresses[kind] ?? 'http://localhost:8080/v1'}
          value={address}
          onInput={({ currentTarget: { value } }) => change(() => setAddress(value))}
        />
      </label>
      {told('address')}
      {isFixed ? (
        <p class="hint">
          Qiv was started with <code>QIV_MODEL_GATEWAY</code>, so the address and the key come from
          there.
        </p>
      ) : (
        <label>
          Key
          <input
            type="password"
            autoComplete="off"
            placeholder={hasKey && address === setup.address ? 'Saved' : 'None'}
            value={key}
            onInput={({ currentTarget: { value } }) => change(() => setKey(value))}
          />
        </label>
      )}
      {told('key')}
      {found && model && (
        <ModelFields offer={found} saved={saved} model={model} onChange={setModel} />
      )}
      {told('model')}
      <p class="buttons">
        <button type="submit" class="main" disabled={isBusy}>
          {found ? (isBusy ? 'Trying it …' : 'Save') : isBusy ? 'Asking …' : 'Next'}
        </button>
        {(onCancel ?? isBusy) && (
          <button type="button" onClick={cancel}>
            Cancel
          </button>
        )}
      </p>
    </form>
  );
}

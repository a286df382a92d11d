import { completeLimits, findModel, type ModelSelection } from '@zorlen/agent-host/contract';
import type { OfferedModel } from '@zorlen/page-channels';
import { useEffect, useRef, useState } from 'preact/hooks';
import { NumberInput } from '../parameters/number-input.tsx';
import { thoughtOf } from './models.ts';

/** A model with what it can take, as the person sees and changes it. */
export interface ChosenModel {
  readonly modelId: string;
  readonly contextWindow: number;
  readonly maxTokens: number;
  readonly seesPictures: boolean;
  /** How much it thinks before it answers. Without it, the provider decides. */
  readonly reasoning?: ModelSelection['reasoning'];
}

/** What most providers call them. One that takes no effort, or another one, says so when the model is tried. */
const efforts = { low: 'A little', medium: 'Some', high: 'Much' } as const;

/** What the provider offers, and what is known of its models beyond its list. */
interface Offer {
  readonly models: readonly OfferedModel[];
  readonly known: readonly OfferedModel[];
}

/** The model as the person has saved it, or else with what is known of it. */
export function modelNamed(
  modelId: string,
  { models, known }: Offer,
  saved: readonly ModelSelection[],
): ChosenModel {
  const limits = completeLimits(findModel([...models, ...known], modelId.trim()) ?? {});
  const stored = saved.find((one) => one.modelId === modelId);
  return {
    modelId,
    contextWindow: stored?.contextWindow ?? limits.contextWindow,
    maxTokens: stored?.maxTokens ?? limits.maxTokens,
    seesPictures: (stored?.input ?? limits.input).includes('image'),
    reasoning: stored?.reasoning,
  };
}

interface ModelFieldsProps {
  readonly offer: Offer;
  /** What the person has saved for this provider. */
  readonly saved: readonly ModelSelection[];
  readonly model: ChosenModel;
  readonly onChange: (model: ChosenModel) => void;
}

/** Not every provider lists all that it has, so a name can also be typed. */
export function ModelFields({ offer, saved, model, onChange }: ModelFieldsProps) {
  const { models } = offer;
  const [isTyped, setTyped] = useState(models.length === 0);
  const choose = (modelId: string) => onChange(modelNamed(modelId, offer, saved));
  const thought = thoughtOf(model) ?? '';
  const first = useRef<HTMLLabelElement>(null);
  useEffect(() => {
    const label = first.current!;
    const { activeElement, body } = document;
    // Whoever writes a message meanwhile goes on with it.
    if (activeElement !== body && !label.closest('form')!.contains(activeElement)) return;
    label.control!.focus();
  }, []);
  return (
    <>
      {models.length > 0 && (
        <label ref={first}>
          Model
          <select
            value={isTyped ? '' : model.modelId}
            onChange={({ currentTarget: { value } }) => {
              setTyped(value === '');
              choose(value);
            }}
          >
            {models.map(({ modelId }) => (
              <option key={modelId}>{modelId}</option>
            ))}
            <option value="">Another one …</option>
          </select>
        </label>
      )}
      {isTyped && (
        <label ref={models.length === 0 ? first : null}>
          Name of the model
          <input
            type="text"
            required
            spellcheck={false}
            value={model.modelId}
            onInput={({ currentTarget: { value } }) => choose(value)}
          />
        </label>
      )}
      <TokenField
        key={`reads ${model.modelId}`}
        label="Reads at most, in tokens"
        value={model.contextWindow}
        onChange={(contextWindow) => onChange({ ...model, contextWindow })}
      />
      <TokenField
        key={`answers ${model.modelId}`}
        label="Answers with at most, in tokens"
        value={model.maxTokens}
        onChange={(maxTokens) => onChange({ ...model, maxTokens })}
      />
      <label>
        Thinks before it answers
        <select
          value={thought}
          onChange={({ currentTarget: { value: effort } }) =>
            onChange({ ...model, reasoning: effort ? { effort } : undefined })
          }
        >
          <option value="">As the provider has it</option>
          {Object.entries(efforts).map(([effort, name]) => (
            <option key={effort} value={effort}>
              {name}
            </option>
          ))}
          {thought && !Object.hasOwn(efforts, thought) && <option>{thought}</option>}
        </select>
      </label>
      <label class="tick">
        <input
          type="checkbox"
          checked={model.seesPictures}
          onChange={({ currentTarget }) =>
            onChange({ ...model, seesPictures: currentTarget.checked })
          }
        />
        Sees pictures
      </label>
    </>
  );
}

interface TokenFieldProps {
  readonly label: string;
  readonly value: number;
  readonly onChange: (value: number) => void;
}

function TokenField({ label, value, onChange }: TokenFieldProps) {
  return (
    <label>
      {label}
      <NumberInput
        required
        isWhole
        min={1}
        initial={value}
        onInput={(typed) => onChange(typed ?? 0)}
      />
    </label>
  );
}

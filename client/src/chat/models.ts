import { computed, signal } from '@preact/signals';
import type { ModelSelection } from '@zorlen/agent-host/contract';
import type { ModelList } from '@zorlen/page-channels';

const chosenKey = 'qiv.model';

/** The models that the person has listed, and the one that answers next. */
export class Models {
  /** Undefined until the list is read. */
  readonly list = signal<ModelList | undefined>(undefined);
  readonly chosen = computed(() => {
    const models = this.list.value?.models ?? [];
    return models.find((model) => nameOfModel(model) === this.#name.value) ?? models[0];
  });
  /** Whether the person changes who answers, though somebody can. */
  readonly isSettingUp = signal(false);
  readonly #name = signal(localStorage.getItem(chosenKey));

  /** Reads the list again, which the person may have changed. */
  async read(): Promise<void> {
    this.list.value = await qivPage.listModels();
  }

  choose(name: string): void {
    localStorage.setItem(chosenKey, name);
    this.#name.value = name;
  }
}

/** Tells apart entries of the same model that think more or less. */
export function nameOfModel(model: Pick<ModelSelection, 'modelId' | 'reasoning'>): string {
  const thought = thoughtOf(model);
  return thought ? `${model.modelId} · ${thought}` : model.modelId;
}

/** How much the model is asked to think, if it is. */
export function thoughtOf({ reasoning }: Pick<ModelSelection, 'reasoning'>): string | undefined {
  const { effort, budgetTokens } = reasoning ?? {};
  return effort ?? (budgetTokens ? `${budgetTokens} tokens of thought` : undefined);
}

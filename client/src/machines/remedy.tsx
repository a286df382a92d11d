import type { MachineRemedy } from '@zorlen/runtime/machines';
import { RemedyControl } from './controls.tsx';
import type { MachineProps } from './state.ts';
import { wordsOfRemedy } from './words.ts';

/** What clears a problem: the machine's own control for it, or what a person has to do. */
export function Remedy({
  remedy,
  entry,
  state,
}: MachineProps & { readonly remedy: MachineRemedy }) {
  if (remedy.type !== 'action') return <p class="quiet">{wordsOfRemedy(remedy)}</p>;
  const action = entry.descriptor.capabilities.actions.find(
    ({ componentId, id }) => componentId === remedy.componentId && id === remedy.action,
  );
  if (!action) return null;
  const { parameters } = remedy;
  return <RemedyControl action={action} parameters={parameters} entry={entry} state={state} />;
}

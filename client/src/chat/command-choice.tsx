import { Menu, MenuEntry } from '../menu/menu.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { ChatState } from './state.ts';

const modes = {
  ask: 'Commands ask before they leave the project',
  bypass: 'Commands never ask: they may read your files and reach any host',
};

/** How far the agent's commands may go without a question. It is said all the time, not only when it is chosen. */
export function CommandChoice({ state }: { readonly state: ChatState }) {
  const mode = state.mode.value as keyof typeof modes | undefined;
  if (!mode || state.agents.chosen.value) return null; // agents of other makers ask in their own ways
  const choose = (next: string) =>
    void state.chooseMode(next).catch((error: unknown) => {
      showNotice(`The permission wasn’t changed. ${reasonOf(error)}`);
    });
  return (
    <div class={mode === 'bypass' ? 'command-choice unasked' : 'command-choice'}>
      <Menu label={modes[mode]}>
        <p>{state.isNew.value ? 'In all new chats:' : 'In this chat:'}</p>
        {Object.entries(modes).map(([name, words]) => (
          <MenuEntry key={name} isChecked={name === mode} onChoose={() => choose(name)}>
            {words}
          </MenuEntry>
        ))}
      </Menu>
    </div>
  );
}

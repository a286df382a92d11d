import { askForText, askToConfirm } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { ParameterState } from './state.ts';

/** Makes, renames and deletes groups of values: sets for one model, such as its small and its large form. */
export function GroupMenu({ state }: { readonly state: ParameterState }) {
  const { value: groups } = state.groups;
  const { value: active } = state.activeGroup;
  const askForName = (title: string, action: string, value = '') =>
    askForText({
      title,
      value,
      action,
      check: (name) =>
        name !== value && state.groups.value.includes(name)
          ? `There is a group “${name}” already.`
          : undefined,
    });
  const create = async () => {
    const name = await askForName('New group of values', 'Create');
    if (name !== undefined) await state.createGroup(name);
  };
  const rename = async () => {
    const name = await askForName(`Rename “${active}”`, 'Rename', active);
    if (name !== undefined && name !== active) await state.renameGroup(active, name);
  };
  const remove = async () => {
    const title = `Delete the values “${active}”?`;
    if (await askToConfirm({ title, action: 'Delete' })) await state.deleteGroup(active);
  };
  return (
    <Menu
      label="⋯"
      buttonProps={{ class: 'more', 'aria-label': 'Groups of values', title: 'Groups of values' }}
    >
      <MenuEntry onChoose={() => void create()}>New group of values …</MenuEntry>
      <MenuEntry onChoose={() => void rename()}>Rename “{active}” …</MenuEntry>
      <MenuEntry disabled={groups.length < 2} onChoose={() => void remove()}>
        Delete “{active}” …
      </MenuEntry>
    </Menu>
  );
}

import { expect, test } from 'vitest';
import { AgentSettings } from './agent-settings.tsx';
import type { OutsideAgents } from './outside-agents.ts';

test('a chosen model stays to be seen when the agent no longer offers it, so that another can be chosen', () => {
  const shownFor = (model: string) => {
    const agents = { settingsOf: () => ({ model }) } as unknown as OutsideAgents;
    const options = [{ value: 'new', name: 'New' }];
    const option = { id: 'model', name: 'Model', category: 'model', currentValue: 'new', options };
    const agent = { id: 'codex', displayName: 'Codex', models: [] };
    const [select] = AgentSettings({ agent, agents, options: [{ type: 'select', ...option }] });
    return select!.props.value as unknown;
  };
  expect(shownFor('new')).toBe('new');
  expect(shownFor('old')).toBe('old');
});

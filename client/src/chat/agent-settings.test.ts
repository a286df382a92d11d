/*
 * Calls the settings component as a plain function, without rendering it, and reads the select's
 * value out of the virtual nodes that it returns.
 */
import type { VNode } from 'preact';
import { expect, test } from 'vitest';
import { AgentSettings } from './agent-settings.tsx';
import type { OutsideAgents } from './outside-agents.ts';

test('a chosen model stays to be seen when the agent no longer offers it, so that another can be chosen', () => {
  const shownFor = (model: string) => {
    const agents = { settingsOf: () => ({ model }) } as unknown as OutsideAgents;
    const options = [{ value: 'new', name: 'New' }];
    const option = { id: 'model', name: 'Model', category: 'model', currentValue: 'new', options };
    const agent = { id: 'codex', displayName: 'Codex', models: [] };
    const [label] = AgentSettings({ agent, agents, options: [{ type: 'select', ...option }] });
    const [name, select] = label!.props.children as [string, VNode<{ value: unknown }>];
    expect(name).toBe('Model');
    return select.props.value;
  };
  // No offered value is 'old', so it must come back as the extra choice; a fall back to
  // currentValue would give 'new' here.
  expect(shownFor('new')).toBe('new');
  expect(shownFor('old')).toBe('old');
});

import type { AssistantBlock } from '@zorlen/agent-host/contract';
import { isEqual } from '@zorlen/core';
import type { OwnActivity } from '../dialects/dialect.ts';
import type { AnswerText } from './answer-text.ts';
import { externalMetadata } from './metadata.ts';
import { toJson } from './tool-facts.ts';
import type { TurnRows } from './turn-rows.ts';

/** Writes what the agent is busy with beside its answer: one message, that shows the newest state. */
export function createActivityMessage({
  agentId,
  rows,
  text,
  createId,
}: {
  readonly agentId: string;
  readonly rows: TurnRows;
  readonly text: AnswerText;
  readonly createId: () => string;
}) {
  let id: string | undefined;
  let latest: OwnActivity | undefined;

  const write = async (shown: object): Promise<void> => {
    await text.flush();
    id ??= createId();
    const block = toJson({ type: 'acp-activity', agentId, ...shown }) as unknown as AssistantBlock;
    const metadata = externalMetadata(agentId);
    await rows.write({ id, role: 'assistant', content: [block], metadata });
  };

  return {
    show(activity: OwnActivity): void {
      latest = activity;
      rows.inBackground(() => write(activity.shown));
    },

    /** Nothing of it goes on once the turn has ended. */
    async finish(): Promise<void> {
      if (latest && !isEqual(latest.shown, latest.ended)) await write(latest.ended);
    },
  };
}

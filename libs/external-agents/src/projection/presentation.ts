/*
 * Folds the updates of a session, one after another, into a picture of its current state. An
 * update that applies yields a copy with one field replaced as a whole, never merged, while the
 * other fields keep their references. The presentation passed in is not modified, so earlier ones
 * stay valid.
 */
import type {
  AvailableCommand,
  SessionConfigOption,
  SessionMode,
  SessionUpdate,
} from '@agentclientprotocol/sdk';
import { isPlainRecord, type JsonObject } from '@zorlen/core';

/** A session of an agent as the chat shows it. */
export interface SessionPresentation {
  /**
   * No update below sets sessionId, hostId or modes; they carry over from the presentation passed
   * in.
   */
  readonly sessionId?: string;
  readonly hostId?: string;
  readonly title?: string;
  readonly modeId?: string;
  readonly modes?: readonly SessionMode[];
  readonly configOptions: readonly SessionConfigOption[];
  readonly commands: readonly AvailableCommand[];
  readonly plan?: JsonObject;
}

export const emptyPresentation: SessionPresentation = { configOptions: [], commands: [] };

/** The very same presentation when the update changes nothing of it. */
export function presentationAfter(
  presentation: SessionPresentation,
  update: SessionUpdate,
): SessionPresentation {
  switch (update.sessionUpdate) {
    case 'plan':
      return { ...presentation, plan: { type: 'items', entries: update.entries as never } };
    case 'plan_update':
      return isPlainRecord(update.plan)
        ? { ...presentation, plan: update.plan as JsonObject }
        : presentation;
    case 'plan_removed': {
      const { plan, ...rest } = presentation;
      const planId = plan?.planId ?? plan?.id;
      const removed = (update as { planId?: unknown; id?: unknown }).planId ?? undefined;
      // A plan without an id, such as the items stored for "plan", goes with any removal. A plan
      // with the id "a" stays when the update names "b".
      return plan && (planId === undefined || planId === removed) ? rest : presentation;
    }
    case 'available_commands_update':
      return { ...presentation, commands: update.availableCommands };
    case 'config_option_update':
      return { ...presentation, configOptions: update.configOptions };
    case 'current_mode_update':
      return { ...presentation, modeId: update.currentModeId };
    case 'session_info_update':
      // An empty or missing title leaves the earlier one in place.
      return update.title ? { ...presentation, title: update.title } : presentation;
    default:
      return presentation;
  }
}

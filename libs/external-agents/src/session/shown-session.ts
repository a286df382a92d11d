import type {
  NewSessionResponse,
  SessionConfigOption,
  SessionUpdate,
} from '@agentclientprotocol/sdk';
import { isEqual } from '@zorlen/core';
import { withoutPlanValues } from '../agents/options.ts';
import type { Dialect } from '../dialects/dialect.ts';
import {
  emptyPresentation,
  presentationAfter,
  type SessionPresentation,
} from '../projection/presentation.ts';

/** What a session shows of itself. The options are always those that people see. */
export class ShownSession {
  readonly #dialect: Dialect;
  readonly #tell: (presentation: SessionPresentation) => void;
  #presentation = emptyPresentation;
  #early: { readonly sessionId: unknown; readonly update: SessionUpdate }[] = [];

  constructor(dialect: Dialect, tell: (presentation: SessionPresentation) => void) {
    this.#dialect = dialect;
    this.#tell = tell;
  }

  get presentation(): SessionPresentation {
    return this.#presentation;
  }

  get options(): readonly SessionConfigOption[] {
    return this.#presentation.configOptions;
  }

  change(changes: Partial<SessionPresentation>): void {
    this.#show({ ...this.#presentation, ...changes });
  }

  /** Shows the options anew, after the dialect has learned or kept something. */
  refreshOptions(): void {
    this.change({});
  }

  /** Shows the session that the agent has opened, with what it told of it before. */
  adopt(sessionId: string, { modes, configOptions }: Partial<NewSessionResponse>): void {
    const modeId = modes?.currentModeId;
    this.change({
      sessionId,
      configOptions: configOptions ?? [],
      ...(modeId !== undefined && { modeId }),
      ...(modes && {
        modes: modes.availableModes.filter(({ id }) => id !== 'plan' || id === modeId),
      }),
    });
    for (const early of this.#early) if (early.sessionId === sessionId) this.update(early.update);
    this.#early = [];
  }

  /** Keeps an update of a session that isn't open yet, unless it repeats what was said in it. */
  keepForLater(sessionId: unknown, update: SessionUpdate): void {
    if (ofSession.has(update.sessionUpdate)) this.#early.push({ sessionId, update });
  }

  update(update: SessionUpdate): void {
    const next = presentationAfter(this.#presentation, update);
    if (next !== this.#presentation) this.#show(next);
  }

  #show(presentation: SessionPresentation): void {
    const { configOptions } = presentation;
    const options = this.#dialect.options?.(configOptions) ?? configOptions;
    const shown = { ...presentation, configOptions: withoutPlanValues(options) };
    if (isEqual(shown, this.#presentation)) return;
    this.#presentation = shown;
    this.#tell(shown);
  }
}

/** Updates that concern the session as a whole. */
const ofSession: ReadonlySet<string> = new Set([
  'plan',
  'plan_update',
  'plan_removed',
  'available_commands_update',
  'config_option_update',
  'current_mode_update',
  'session_info_update',
]);

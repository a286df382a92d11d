import type { SessionConfigOption, SessionUpdate } from '@agentclientprotocol/sdk';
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

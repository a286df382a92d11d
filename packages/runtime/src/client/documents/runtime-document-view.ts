import type { JsonObject, Unsubscribe } from '@zorlen/core';
import type { RuntimeContentRequest } from '../../contracts/content/content-request.ts';
import type { RenderedEvent } from '../../contracts/document-protocol/notifications.ts';
import type { WaitOptions } from '../waiting.ts';
import type { Superseded } from './runtime-document.ts';

/** A document as it looks in one of its views, kept current with every evaluation. */
export interface RuntimeDocumentView {
  /** The handler also gets the value of this moment, right after the call. */
  on<Name extends keyof ViewEvents>(
    event: Name,
    handler: (value: ViewEvents[Name]) => void,
    options?: WaitOptions,
  ): Unsubscribe;
  /** The current rendering, or the next one. One that failed is given too. */
  read(options?: WaitOptions): Promise<RenderingOutcome>;
  /** Renders in another way, without evaluating the document again. */
  update(change: ViewChange): Promise<RenderingOutcome>;
  close(): void;
}

export interface ViewEvents {
  readonly status: ViewStatus;
  readonly rendered: RenderedEvent;
}

export type ViewStatus = 'rendering' | 'ready' | 'error' | 'closed';

export type RenderingOutcome = CurrentRendering | Superseded;

export interface CurrentRendering {
  readonly superseded: false;
  readonly rendering: RenderedEvent;
}

export interface ViewRequest extends ViewChange {
  /** One of the views that the evaluation offers; it stays for the life of the subscription. */
  readonly view?: string;
}

/** What is absent stays as it was. */
export interface ViewChange {
  readonly instance?: string;
  readonly options?: JsonObject;
  readonly content?: RuntimeContentRequest;
}

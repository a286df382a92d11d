import { signal } from '@preact/signals';
import type { Look } from '../model/look.ts';
import type { Picture } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import type { Scope } from '../scope.ts';
import { Status } from './status.ts';

/** One place that shows models, one after the other. */
export class ViewerState {
  readonly model = signal<OpenModel | undefined>(undefined);
  readonly look = signal<Look | undefined>(undefined);
  readonly status = new Status({
    stop: () => this.model.value?.stop(),
    reopen: () => this.model.value?.reopen(),
  });
  #endModel: (() => void) | undefined;

  constructor(scope: Scope) {
    scope.own(() => this.show(undefined));
  }

  /** Takes the place of the model before it. */
  show(model: OpenModel | undefined): void {
    this.#endModel?.();
    this.model.value = model;
    this.look.value = undefined;
    this.status.beginModel();
    if (!model) return;
    const look = model.look();
    this.look.value = look;
    const ends = [
      model.restarts.subscribe((count) => count > 0 && this.status.noteRestart()),
      model.state.subscribe((state) => this.status.showState(state)),
    ];
    this.#endModel = () => {
      for (const end of ends) end();
      this.status.end();
      model.leave(look);
    };
  }

  choose(picture: Picture): void {
    this.model.value!.choose(this.look.value!, picture);
  }
}

import { signal } from '@preact/signals';
import { rootFrame, type ViewCamera, type WorkbenchView } from '@zorlen/workbench';
import type { ModelView } from '../geometry/model-view.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import type { Finding } from '../measure/findings.ts';
import { inputsOf } from '../model/inputs.ts';
import type { Look } from '../model/look.ts';
import type { PictureChoice } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import type { PictureChanges } from '../model/picture-changes.ts';
import type { FormField } from '../parameters/form.ts';
import type { Scope } from '../scope.ts';
import { hasMovedJoints } from './motion.ts';
import { Status } from './status.ts';
import { ViewOptions } from './view-options.ts';

export type ToolName = 'cut' | 'parts' | 'measure' | 'motion';

/** One place that shows models, one after the other. */
export class ViewerState {
  readonly model = signal<OpenModel | undefined>(undefined);
  readonly look = signal<Look | undefined>(undefined);
  readonly options = new ViewOptions();
  /** The 3D view, where there is one. */
  readonly view = signal<ModelView | undefined>(undefined);
  /** The solids that the 3D view shows; others after each build. */
  readonly solids = signal<ShownModel | undefined>(undefined);
  /** The id of the part that the person has chosen. */
  readonly selected = signal<string | undefined>(undefined);
  readonly tool = signal<ToolName | undefined>(undefined);
  /** What the person measures just now. */
  readonly measured = signal<readonly Finding[]>([]);
  /** From where the model is to be seen, once it is there. */
  readonly wantedCamera = signal<ViewCamera | undefined>(undefined);
  readonly status = new Status({
    stop: () => this.model.value?.stop(),
    reopen: () => this.model.value?.reopen(),
    readInputs: () => (this.model.value ? inputsOf(this.model.value) : null),
    isClosed: () => this.#scope.isClosed,
  });
  readonly #scope: Scope;
  #endModel: (() => void) | undefined;

  constructor(scope: Scope) {
    this.#scope = scope;
    scope.own(() => this.show(undefined));
  }

  /** Takes the place of the model before it. */
  show(model: OpenModel | undefined): void {
    this.#endModel?.();
    this.#endModel = undefined;
    this.model.value = model;
    this.look.value = undefined;
    this.selected.value = undefined;
    this.wantedCamera.value = undefined;
    this.options.forgetModel();
    this.status.beginModel();
    if (!model) return;
    const look = model.look();
    this.look.value = look;
    const { value: earlierRestarts } = model.restarts;
    const { value: earlierOverruled } = model.overruled;
    const ends = [
      model.restarts.subscribe((count) => count > earlierRestarts && this.status.noteRestart()),
      model.state.subscribe((state) => this.status.showState(state)),
      model.overruled.subscribe(
        (field) => field !== earlierOverruled && this.#tellOverruled(field),
      ),
    ];
    this.#endModel = () => {
      for (const end of ends) end();
      this.status.end();
      model.leave(look);
    };
  }

  /** The panel with the value may lie behind the picture, which stays the same while somebody changes the text. */
  #tellOverruled(field: FormField | undefined): void {
    if (!field) return;
    const message = `“${field.caption}” kept the value that was set in “Parameters”.`;
    this.status.begin(message).say(message);
  }

  /** What the person has changed in the picture alone. */
  get pictureChanges(): PictureChanges {
    const { value: solids } = this.solids;
    return {
      hiddenParts: solids?.hiddenParts.map(({ name }) => name) ?? [],
      hasMovedJoints: hasMovedJoints(solids?.mechanism, this.options.coordinates.value),
      isCut: solids !== undefined && this.options.cuts.value.length > 0,
    };
  }

  choose(picture: PictureChoice): void {
    this.model.value!.choose(this.look.value!, picture);
  }

  /** Shows the model as a saved view has it. */
  restore(view: WorkbenchView): void {
    const { selectedKernelView, kernelViews = [], camera } = view;
    const kernelView = kernelViews.find(({ id }) => id === selectedKernelView);
    if (selectedKernelView !== undefined) {
      const instance = kernelView?.authoredInstance;
      this.choose({ view: selectedKernelView, ...(instance !== undefined && { instance }) });
    }
    this.options.restore(view);
    this.wantedCamera.value = kernelView?.camera ?? camera;
  }

  /** What a saved view keeps of all this. */
  toRecord(title: string): WorkbenchView {
    const { picture } = this.look.value?.shown.value ?? {};
    const { target, direction, up, verticalSpan } = this.view.value!.orbit.pose;
    const camera: ViewCamera = {
      kind: 'pose',
      frameId: rootFrame,
      target: target.toArray(),
      direction: direction.toArray(),
      up: up.toArray(),
      verticalSpan,
      perspectiveZoom: 1,
    };
    return {
      version: 1,
      title,
      entryPath: this.model.value?.path ?? null,
      ...(picture && {
        selectedKernelView: picture.view,
        kernelViews: [
          {
            id: picture.view,
            camera,
            ...(picture.instance !== undefined && { authoredInstance: picture.instance }),
          },
        ],
      }),
      camera,
      ...this.options.toRecord(),
    };
  }

  /** Opens a tool, or closes it. */
  toggleTool(tool: ToolName): void {
    this.tool.value = this.tool.value === tool ? undefined : tool;
    if (this.tool.value === 'measure') this.selected.value = undefined;
  }
}

/*
 * Connects the open models with the panels around them, which don't know each other. What a person
 * does in a panel goes to the models through small callbacks, and what the models report comes
 * back through the handlers given to `OpenModels`. The panels are drawn into elements found by
 * their ids, so these have to be in the page before `createWorkbench` is called. Opening a model
 * first empties all panels.
 */
import type { ForkContext } from '@zorlen/types';
import { byId } from './element.ts';
import { OpenModels, type Model } from './model/open-models.ts';
import { ExportMenu } from './panels/export-menu.ts';
import { showNotice } from './panels/notice.ts';
import { createPicturePanel } from './panels/picture-panel.ts';
import { createSourcePanel, type SourcePanel } from './panels/source-panel.ts';
import { createStatusLine, type StatusLine } from './panels/status-line.ts';
import type { Project } from './project/project.ts';
import { ParameterState, type ParameterStateOptions } from './parameters/state.ts';

export interface WorkbenchOptions {
  /** What the kernel hosts of the models may reach. */
  readonly context: ForkContext;
  /** Where the models lie, unless the page has them itself. */
  readonly project?: Project;
  readonly keepParameters: ParameterStateOptions['keep'];
  openFile(path: string): void;
  onModelKinds?(extensions: readonly string[]): void;
}

export interface Workbench {
  readonly models: OpenModels;
  readonly source: SourcePanel;
  readonly parameters: ParameterState;
  readonly status: StatusLine;
  /** Shows another model. */
  open(name: string, model: Model): void;
}

/** What there is around a model wherever it comes from: its picture, source, parameters and exports. */
export function createWorkbench({
  context,
  project,
  keepParameters,
  openFile,
  onModelKinds = () => undefined,
}: WorkbenchOptions): Workbench {
  // The export menu reads this through a function, so it gets the name of the model that is open
  // at that moment.
  let modelName = '';
  const source = createSourcePanel(
    { name: byId('source-name'), code: byId('code'), problems: byId('problems') },
    openFile,
  );
  const status = createStatusLine(byId('status'), {
    // `models` is declared further down. That works because these functions run only after it has
    // been set; a panel that called one while it is being created would throw a ReferenceError.
    stop: () => models.stop(),
    reopen: () => models.reopen(),
  });
  const pictures = createPicturePanel(
    {
      choices: byId('pictures'),
      canvas: byId('view'),
      partLabel: byId('part'),
      drawing: byId('drawing'),
    },
    (picture) => models.show(picture),
  );
  const parameters = new ParameterState({
    notify: showNotice,
    preview: (values) => models.preview(values),
    keep: keepParameters,
  });
  const exports = new ExportMenu(byId('export'), byId('formats'), {
    modelName: () => modelName,
    export: (format) => models.export(format),
    status,
  });
  const models = new OpenModels(context, project, {
    onModelKinds,
    onState(state) {
      status.showState(state);
      // A state without issues leaves those that are already listed.
      if ('issues' in state) source.showIssues(state.issues);
    },
    onDescribed: (manifest) => parameters.showManifest(manifest),
    onOffers({ pictures: offered, formats }) {
      pictures.offer(offered);
      exports.show(formats);
    },
    async onPicture(picture, content) {
      // `show` resolves to something falsy when there was nothing to draw, and the status line
      // then tells so.
      if (!(await pictures.show(picture, content))) status.say('The model has no shapes.');
    },
    onRestart: status.showRestart,
  });

  return {
    models,
    source,
    parameters,
    status,
    // The order matters: `models.open` comes last, so that what the new model reports isn't wiped
    // out by the clearing. The name is set first, for exports.
    open(name, model) {
      modelName = name;
      pictures.clear();
      pictures.offer([]);
      exports.show([]);
      parameters.clear();
      source.showIssues([]);
      status.beginModel();
      models.open(model);
    },
  };
}

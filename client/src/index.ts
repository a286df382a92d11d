import { byId } from './element.ts';
import { createModelView } from './geometry/model-view.ts';
import { openModel } from './model/open-model.ts';
import { createParameterPanel } from './panels/parameter-panel.ts';
import { createSourcePanel } from './panels/source-panel.ts';
import { createStatusLine } from './panels/status-line.ts';

const fileName = 'bracket.jscad.ts';
const text = await (await fetch(`/models/${fileName}`)).text();

byId('model-name').textContent = fileName;
const source = createSourcePanel(
  { code: byId('code'), problems: byId('problems') },
  { fileName, text },
);
const view = createModelView(byId('view'), byId('part'));
const status = createStatusLine(byId('status'), () => model.reopen());
const parameters = createParameterPanel(byId('parameters'), (values, transient) =>
  model.change(values, transient),
);

const model = openModel(
  { entry: fileName, files: { [fileName]: text } },
  {
    onState(state) {
      status.show(state);
      if ('issues' in state) source.showIssues(state.issues);
    },
    onParameters: parameters.show,
    onGeometry: view.show,
    onRestart: status.showRestart,
  },
);

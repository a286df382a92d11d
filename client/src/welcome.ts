/*
 * Fills the page while no project is open: a greeting with a button, and a workbench that builds
 * the bundled example from text in memory. Changed parameters go to the models and aren't written
 * to a file. The button copies the example into a project at the home root and goes there.
 */
import { h, render } from 'preact';
import { byId, element } from './element.ts';
import { showNotice } from './panels/notice.ts';
import { Parameters } from './parameters/panel.tsx';
import { addExample, exampleName, readExample } from './project/example.ts';
import { goTo } from './project/place.ts';
import { Project } from './project/project.ts';
import { reasonOf } from './reason-of.ts';
import { createWorkbench } from './workbench.ts';

const introduction =
  'Open the folder that has your models. Qiv shows each one as you save it in your editor.';

/** Shows the model that the application brings along, until a project is opened. */
export async function showWelcome(): Promise<void> {
  byId('project-name').textContent = 'Welcome to Qiv';
  byId('files').replaceChildren(
    element('p', {}, introduction),
    element('button', { type: 'button', onclick: beginAtHome }, 'Start with this example'),
  );

  const text = await readExample();
  const workbench = createWorkbench({
    context: { purpose: 'ephemeral' },
    async keepParameters(_, values) {
      workbench.models.use(values);
      return undefined;
    },
    openFile: () => undefined, // there is only one
  });
  render(h(Parameters, { state: workbench.parameters }), byId('side'));
  workbench.open(exampleName, { source: { entry: exampleName, files: { [exampleName]: text } } });
  workbench.source.show(exampleName, text);
}

/**
 * Goes on only after the copy is made, since the place names the copied file as its entry. If
 * copying fails, the welcome stays and a notice gives the reason.
 */
async function beginAtHome(): Promise<void> {
  const { homeRoot } = qivPage.bootstrap;
  try {
    await addExample(new Project(homeRoot));
    goTo({ root: homeRoot, entry: exampleName });
  } catch (error) {
    showNotice(`The example wasn’t copied. ${reasonOf(error)}`);
  }
}

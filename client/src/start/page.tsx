/*
 * Draws the page from which a person reaches a project, with a live example beside it. The chosen
 * name leads the rest: its text is read, shown in an editor that can't be written in, and handed
 * to the showcase, which builds a model of it for the viewer and the parameters. From here the
 * person goes on by opening a folder, by a project of the list, or through `beginWith`, which
 * copies the example and goes to the copy.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { fileNameOf } from '@zorlen/core';
import { TextEditor } from '../editor/text-editor.ts';
import { MachinesInBar } from '../machines/page-machines.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { ModelBuilder } from '../model/model-builder.ts';
import { OpenModel } from '../model/open-model.ts';
import { showNotice } from '../notice/state.ts';
import { Parameters } from '../parameters/panel.tsx';
import { addExample, examples, firstExample, readExample } from '../project/example.ts';
import { openFolder } from '../project/open-folder.ts';
import { forgetPlace, goTo, recentPlaces } from '../project/place.ts';
import { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { UpdateState } from '../updates/update-state.tsx';
import { Viewer } from '../viewer/panel.tsx';
import { ViewerState } from '../viewer/state.ts';
import { ApplicationEntries } from './application-menu.tsx';
import { guides, openGuide } from './guides.ts';

/** Leads to the person's projects, and shows what a model is until one is open. */
export function StartPage() {
  const [name, choose] = useState<string>(firstExample);
  // Made once for the page, so that `show` stays the same function and the effect below runs again
  // for a new name alone, and so that one builder serves the examples one after the other.
  const { viewer, show } = useMemo(createShowcase, []);
  const [text, setText] = useState('');
  useLayoutEffect(() => {
    document.title = 'Qiv';
    return () => viewer.close(); // also of a page that was never seen, which runs no other effects
  }, [viewer]);
  useEffect(() => {
    const showExample = async () => {
      const text = await readExample(name);
      setText(text);
      show(name, text);
    };
    void showExample();
  }, [name, show]);
  // While there is no model, the parameters are left out and `beginWith` has no changed values to
  // take along.
  const model = viewer.state.model.value;
  return (
    <div class="start">
      <div class="welcome">
        <header class="bar">
          <h1 id="project-name">Welcome to Qiv</h1>
          <button id="open-folder" type="button" onClick={() => void openFolder()}>
            Open …
          </button>
          <span class="rest" />
          <UpdateState />
          <Menu label="⋯" buttonProps={{ 'aria-label': 'More', title: 'More' }}>
            <MenuEntry onChoose={() => void openGuide('guide')}>Guide</MenuEntry>
            <ApplicationEntries />
          </Menu>
        </header>
        <nav id="files" aria-label="Examples and projects">
          <p>Open the folder that has your models, or begin with an example.</p>
          <button type="button" class="main" onClick={() => void beginWith(name, model)}>
            Start with this example
          </button>
          <Examples chosen={name} choose={choose} />
          <RecentProjects />
        </nav>
        <ExampleText name={name} text={text} />
        {/* Last, so that nothing moves under the pointer when a machine begins or ends. */}
        <MachinesInBar tellsPrograms />
      </div>
      <Viewer state={viewer.state} openPlace={() => undefined} />
      {model && <Parameters title="Parameters" state={model.parameters} />}
    </div>
  );
}

interface ExamplesProps {
  readonly chosen: string;
  readonly choose: (name: string) => void;
}

/**
 * With a single example there is nothing to choose, so the list is left out.
 */
function Examples({ chosen, choose }: ExamplesProps) {
  return (
    examples.length > 1 && (
      <ul aria-label="Examples">
        {examples.map(({ name, title }) => (
          <li key={name}>
            <button
              type="button"
              class="row"
              aria-pressed={name === chosen}
              onClick={() => choose(name)}
            >
              {title}
            </button>
            <GuideButton example={name} />
          </li>
        ))}
      </ul>
    )
  );
}

function GuideButton({ example }: { readonly example: string }) {
  // The first ending that fits decides: a name that ends in `.granulith.ts` gives 'granulith',
  // which is also the name of the guide. For other names `find` gives nothing, and there is no
  // button.
  const [, language] = Object.entries(guides).find(([ending]) => example.endsWith(ending)) ?? [];
  if (!language) return null;
  return (
    <button
      type="button"
      class="guide"
      aria-label={`Guide to ${language}`}
      onClick={() => void openGuide(language)}
    >
      Guide
    </button>
  );
}

function RecentProjects() {
  // Passed as a function, `recentPlaces` is read when the list is first drawn and not at each
  // drawing.
  const [places, setPlaces] = useState(recentPlaces);
  if (places.length === 0) return null;
  return (
    <>
      <h2>Opened last</h2>
      <ul aria-label="Projects opened last">
        {places.map((place) => (
          <li key={place.root}>
            <button type="button" class="row" title={place.root} onClick={() => void goTo(place)}>
              {fileNameOf(place.root.replaceAll('\\', '/'))}{' '}
              <span class="folder">{place.root}</span>
            </button>
            <button
              type="button"
              class="forget"
              title="Take it off this list"
              aria-label={`Take ${place.root} off this list`}
              onClick={() => {
                forgetPlace(place.root);
                // The list is a copy in this component's state, so it has to be read again for the
                // forgotten place to disappear.
                setPlaces(recentPlaces());
              }}
            />
          </li>
        ))}
      </ul>
    </>
  );
}

function ExampleText({ name, text }: { readonly name: string; readonly text: string }) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Until the example has been read there is no text, and no editor is made. Later each new text
    // gets a new editor, and the old view is destroyed first, or both would stand in the same
    // element.
    if (!text) return undefined;
    const editor = new TextEditor(place.current!, { path: name, text, isReadOnly: true });
    return () => editor.view.destroy();
  }, [name, text]);
  return (
    <section class="editor" aria-label="Its code">
      <div class="code" ref={place} />
    </section>
  );
}

/** Shows one example after the other, by a kernel host that has no access to files. */
function createShowcase() {
  const scope = new Scope();
  const builder = new ModelBuilder({ purpose: 'ephemeral' }, undefined);
  scope.own(() => builder.close());
  const state = new ViewerState(scope);
  let model: OpenModel | undefined;
  // The viewer lets go of the model before that is closed, so it isn't left showing a closed one.
  // Before the first example there is no model to close.
  const leave = () => {
    state.show(undefined);
    model?.close();
  };
  // Owned after the builder, and therefore called before the builder closes, since a scope closes
  // what came last first. The model thus ends while its builder is still there.
  scope.own(leave);
  // A window that goes to another page doesn't unmount this one, so the scope is closed here too.
  // Its signal takes the listener away if the page was unmounted before.
  addEventListener('pagehide', () => scope.close(), { signal: scope.signal });
  return {
    viewer: { state, close: () => scope.close() },
    show(name: string, text: string): void {
      // Reading an example can outlast the page. A model opened after that would have no one to
      // close it.
      if (scope.isClosed) return;
      leave();
      // The text itself is the source, under the example's name, so the builder is given no
      // folder.
      const source = { entry: name, files: { [name]: text } };
      model = new OpenModel(name, { source }, builder);
      state.show(model);
    },
  };
}

/**
 * Copies the example to the home root, with the values that the person has tried out, and goes
 * there.
 */
async function beginWith(example: string, shown: OpenModel | undefined): Promise<void> {
  const { homeRoot } = qivPage.bootstrap;
  // Lasts as long as the copying and going: the `finally` closes it after a failure too.
  const scope = new Scope();
  try {
    // Right after another example was chosen, the viewer can still have the one before. Its
    // changes belong to other parameters, so they are taken along if the paths agree and left out
    // otherwise.
    const values = shown?.path === example ? shown.parameters.changes : undefined;
    const entry = await addExample(new Project(homeRoot, scope), example, values);
    await goTo({ root: homeRoot, entry }, { isAskedFor: true });
  } catch (error) {
    showNotice(`The example wasn’t copied. ${reasonOf(error)}`);
  } finally {
    scope.close();
  }
}

/*
 * Registers the viewer's tools and its HTML page on a server, then adapts them to what the client
 * can show. All tools are registered up front, because the client's capabilities are known only
 * after initialization; applyPresentation then enables, hides or relabels them. The chosen
 * presentation is kept in one variable that the show tools read when they word their answers.
 * Optional viewer methods decide which further tools exist at all.
 */
import type { McpServer, RegisteredTool } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { z } from 'zod';
import { success } from '../answers.ts';
import { alwaysLoad } from '../metadata.ts';
import {
  captureReplyInput,
  noInput,
  pageReadInput,
  pageSyncInput,
  parametersInput,
  poseModelInput,
  showModelInput,
  targetFileInput,
} from './shapes.ts';
import type { Presentation, ShownModel, ViewerSupport } from './viewer.ts';

const pageUri = 'ui://qiv/viewer.html';
const pageMimeType = 'text/html;profile=mcp-app';
const pageExtension = 'io.modelcontextprotocol/ui';

/** Registers the tools of the viewer. Those that a client can't use are hidden once it has said what it shows. */
export function registerQivMcpViewer(
  server: McpServer,
  viewer: ViewerSupport,
): { applyPresentation(presentation: Presentation): void } {
  // Shared by applyPresentation, which sets it, and show, which reads it only after the model is
  // ready. A change therefore also affects calls that are still running.
  let shownAs: Presentation = 'text';

  // Ties the type of the input schema to that of the callback. The casts are needed because the
  // server's own types don't carry the generic through; the server has parsed the input by then.
  const register = <Input extends z.ZodType>(
    name: string,
    description: string,
    inputSchema: Input,
    call: (input: z.infer<Input>, signal: AbortSignal) => Promise<CallToolResult>,
  ): RegisteredTool =>
    server.registerTool(
      name,
      { description, inputSchema: inputSchema as z.ZodType, _meta: alwaysLoad },
      (input, { signal }) => call(input as z.infer<Input>, signal),
    );
  // Wraps a viewer method whose plain record is the whole answer. The show tools don't use it,
  // since their text depends on the presentation.
  const answering =
    <Input>(operation: (input: Input, signal: AbortSignal) => Promise<Record<string, unknown>>) =>
    async (input: Input, signal: AbortSignal) =>
      success(await operation(input, signal));

  const show = async (input: z.infer<typeof showModelInput>, signal: AbortSignal) =>
    shown(await viewer.showModel(input, signal), shownAs);
  const showModel = register(
    'show_model',
    'Show a model to the person in the Qiv viewer, with some of its parts marked.',
    showModelInput,
    show,
  );
  const openModelFile = register(
    'open_model_file',
    'Open a file that the person has chosen in the Qiv viewer.',
    targetFileInput,
    show,
  );
  const viewState = register(
    'view_state',
    'Tell which model the person sees in the viewer, from where, and what they have marked.',
    noInput,
    answering((_, signal) => viewer.viewState(signal)),
  );
  // Stays undefined when the viewer has no poseModel, and then the tool isn't registered. The bind
  // keeps the method's this, which would be lost when it is passed on as a function.
  const poseModel =
    viewer.poseModel &&
    register(
      'pose_model',
      'Show the mechanism of the model at a time of one of its animations.',
      poseModelInput,
      answering(viewer.poseModel.bind(viewer)),
    );

  // Taken out as constants so that the checks below still hold inside the callbacks. Taken out
  // like this they lose their this, hence the call and bind with viewer.
  const { listFiles, openFile, shareLink, workbenchState, previewParameters } = viewer;
  // Tools that the page calls, not the model. A missing viewer method leaves undefined in the
  // list, which the filter at the end removes so that each entry can be updated.
  const pageTools = [
    register(
      'app_read',
      'Read what the page shall do.',
      pageReadInput,
      answering(viewer.read.bind(viewer)),
    ),
    register(
      'app_sync',
      'Tell what the page shows.',
      pageSyncInput,
      answering(viewer.sync.bind(viewer)),
    ),
    register(
      'app_capture_reply',
      'Hand over a picture that was asked for.',
      captureReplyInput,
      answering(viewer.captureReply.bind(viewer)),
    ),
    listFiles &&
      register(
        'app_list_files',
        'List the models.',
        noInput,
        answering((_, signal) => listFiles.call(viewer, signal)),
      ),
    openFile &&
      register('app_open_file', 'Open a model.', targetFileInput, answering(openFile.bind(viewer))),
    shareLink &&
      register(
        'app_share_link',
        'Make a link to the model.',
        noInput,
        answering((_, signal) => shareLink.call(viewer, signal)),
      ),
    workbenchState &&
      register(
        'app_workbench_state',
        'Tell the saved views.',
        noInput,
        answering((_, signal) => workbenchState.call(viewer, signal)),
      ),
    previewParameters &&
      register(
        'app_preview_parameters',
        'Show the model with other values.',
        parametersInput,
        answering(previewParameters.bind(viewer)),
      ),
  ].filter((tool) => tool !== undefined);

  // The HTML is asked of the viewer at each read, not once at registration.
  server.registerResource('Qiv viewer', pageUri, { mimeType: pageMimeType }, async () => ({
    contents: [{ uri: pageUri, mimeType: pageMimeType, text: await viewer.page() }],
  }));

  // May be called again at any time: it sets every state anew instead of building on the last one.
  const applyPresentation = (presentation: Presentation): void => {
    shownAs = presentation;
    const hasPage = presentation !== 'text';
    // show_model stays enabled for all clients. Without a page it only loses the metadata that
    // points to one, and its answer is text.
    showModel.update({
      _meta: hasPage ? pageMetadata({ placements: ['thread', 'global'] }) : alwaysLoad,
    });
    // Enabled for 'openai' alone, so a client with the presentation 'page' doesn't see it although
    // it shows the page.
    openModelFile.update({
      enabled: presentation === 'openai',
      _meta: pageMetadata({ fileExtensions: viewer.modelExtensions }),
    });
    viewState.update({ enabled: true });
    poseModel?.update({ enabled: true });
    for (const tool of pageTools) {
      // The visibility names only the app, which keeps these tools for the page and from the
      // model, even where they are enabled.
      const ui = { resourceUri: pageUri, visibility: ['app'] };
      tool.update({ enabled: hasPage, _meta: { ...alwaysLoad, ui } });
    }
  };
  // Start with the least: until the client has initialized, the page's tools stay disabled. Its
  // capabilities can't be read earlier, so the real choice waits for oninitialized.
  applyPresentation('text');
  server.server.oninitialized = () => applyPresentation(presentationFor(server));
  return { applyPresentation };
}

/** Tells of a model that is shown, as the client shows it. */
export function shown(result: ShownModel, presentation: Presentation): CallToolResult {
  const { sourceFile, path, viewerUrl, mechanism, hint } = result;
  // The source is named before the path: with sourceFile b.kcl and path a.kcl, the text speaks of
  // b.kcl.
  const name = sourceFile ?? path ?? 'the model';
  const place =
    presentation !== 'text'
      ? `Showing ${name} in the Qiv viewer.`
      : viewerUrl !== undefined
        ? `Open ${name} in the Qiv viewer: ${viewerUrl}`
        : `Rendered ${name} for the Qiv viewer, but this session runs no viewer page. Use screenshot to look at it.`;
  // An empty list joins to '', which is falsy, so the part about animations is left out. Three
  // joints with open and close give "Its mechanism has 3 joints and these animations: open,
  // close."
  const animations = mechanism?.animations.map(({ id }) => id).join(', ');
  const moves =
    mechanism &&
    `Its mechanism has ${mechanism.joints} joints${animations ? ` and these animations: ${animations}` : ''}.`;
  // Without a mechanism or hint the entry is undefined and makes no empty line.
  const text = [place, moves, hint].filter((line) => line !== undefined).join('\n');
  return { content: [{ type: 'text', text }], structuredContent: result };
}

function presentationFor({ server }: McpServer): Presentation {
  const capabilities = server.getClientCapabilities() as
    | { readonly extensions?: Readonly<Record<string, unknown>> }
    | undefined;
  // An empty object is enough to declare the extension.
  if (!capabilities?.extensions?.[pageExtension]) return 'text';
  // The name only tells the two page presentations apart. A client called "openai-mcp" without the
  // extension still gets 'text'.
  return /openai|chatgpt/i.test(server.getClientVersion()?.name ?? '') ? 'openai' : 'page';
}

/** Tells the client which page shows the tool's answer, and where it may. */
function pageMetadata(facts: object): Record<string, unknown> {
  return { ...alwaysLoad, ui: { resourceUri: pageUri, visibility: ['model', 'app'], ...facts } };
}

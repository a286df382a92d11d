/*
 * Joins the descriptions and output schemas written here with the input schema, procedure and
 * effect that the chat contract holds for the tool of the same name. The joined table is built
 * once, when the module loads, and lookups return its entries. The keys of `cadTools` are the
 * single source of the names, their type and their order, so a new tool starts with an entry
 * there.
 */
import type { ToolAnnotations } from '@modelcontextprotocol/sdk/types.js';
import { agentToolNamed, type ToolName } from '@zorlen/chat/contract';
import { z } from 'zod';
import { annotationsOf } from './annotations.ts';

export interface CadTool {
  /**
   * The name of the tool itself, unless the contract gives it a `procedure`.
   */
  readonly rpcName: string;
  readonly description: string;
  readonly input: z.ZodType;
  /**
   * An object at the top, since answers are also sent as structured content, which the protocol
   * defines as an object.
   */
  readonly output: z.ZodType<Record<string, unknown>>;
  readonly annotations: ToolAnnotations;
  /** The procedure names what it stores after the call. */
  readonly takesCallId: boolean;
}

/**
 * Shared by the descriptions of tools whose answers go stale with an edit. Models read this text,
 * so a change of wording can change how they act.
 */
const revisionRule =
  'The answer names the files that it was computed from with their digests, as a source revision: after another edit it ' +
  'tells nothing of the model any more, so call again.';
/**
 * The quoted words are statuses that the model meets in test answers; keep them equal to the
 * values that the tests report.
 */
const statusRule =
  'Only "failed" speaks against the geometry; "unsupported", "inconclusive" and "not-run" leave a requirement undecided, ' +
  'which you say and never hide.';

/**
 * Loose objects keep the fields they do not list, so an answer may carry more about a file than
 * its path. A strict schema would reject those fields, and a plain one would drop them.
 */
const files = z.array(z.looseObject({ artifactPath: z.string() }));

/**
 * Also the source of the `Capture` type in answers.ts. Being loose, it keeps `angle` and
 * `message`, which the caption reads. Both `path` and `dataUrl` are optional because an image can
 * come as a stored file, as inline data or as both.
 */
export const screenshotOutput = z.looseObject({
  images: z.array(
    z.looseObject({
      view: z.string(),
      mimeType: z.string(),
      /** The absolute path, where the image was stored. */
      path: z.string().optional(),
      dataUrl: z.string().optional(),
    }),
  ),
});

/** The tools for models, in the order in which clients see them. */
const cadTools = {
  evaluate_model: {
    description:
      'Build one CAD source file with its default view, and list the views, instances and exports that it offers. Read ' +
      'every issue, also when the status is "ready". With includeCapabilities the answer has the schemas of options and ' +
      'all formats that can be reached. Parameters hold for this call only: they are laid over the saved ones and never ' +
      `saved. ${revisionRule}`,
    output: z.looseObject({ status: z.enum(['ready', 'error']), targetFile: z.string() }),
  },
  test_model: {
    description:
      'Run the project’s geometric tests, all or only some files or names. The answer has a source revision for each ' +
      'model that was loaded. A file "metrova.config.*" of the project sets defaults, which fields of the input replace; ' +
      '`config` in the answer names it, or tells why it was not applied. Use evaluate_model when you only want to know ' +
      `whether a model builds. ${statusRule} ${revisionRule}`,
    output: z.looseObject({}),
  },
  screenshot: {
    description:
      'Take pictures of a CAD source file as its kernel shows it: one from a corner or one of each of the six sides for ' +
      'a 3D view, and one for a drawing. Each image names its view, instance and angle. `section` cuts the model open ' +
      'along an axis plane, with an offset in metres: 0.006 is 6 mm beyond the origin. `pose` shows a mechanism at a time ' +
      'of an animation. `workbenchView` alone shows a saved view with its file, camera, cuts and display. Parameters hold ' +
      `for this call only. ${revisionRule} Prefer this tool to those that photograph the screen.`,
    output: screenshotOutput,
  },
  export_model: {
    description:
      'Export one source by the id of an export that it offers, or by an extension that only one of them has, into files. ' +
      'The answer has their absolute paths, and names the export and the source revision. Parameters hold for this call only ' +
      'and are never saved. For a question about the design, only an export whose files are all text or JSON may serve ' +
      'as evidence: read them with your own file tools and compare the source revision. Binary files are for people who ' +
      'ask for them.',
    output: z.looseObject({ exportId: z.string(), files }),
  },
} satisfies { readonly [Name in ToolName]?: Pick<CadTool, 'description' | 'output'> };

/**
 * `satisfies` checks the entries without widening the type, so this is the union of exactly the
 * keys written above, and each of them is known to be a ToolName.
 */
export type CadToolName = keyof typeof cadTools;

/**
 * Object.keys returns such names in the order they were written, which keeps the order of
 * `cadTools`. It is typed as string[], hence the cast.
 */
export const cadToolNames = Object.keys(cadTools) as CadToolName[];

/** What each of these tools takes and answers. It works as the tool of the application's own agent. */
export const qivMcpSchemas = Object.fromEntries(
  cadToolNames.map((name): [CadToolName, CadTool] => {
    // The contract must have a tool for each key: if it returned undefined, the destructuring
    // below would throw while the module loads, before any call is served.
    const tool = agentToolNamed(name)!;
    // For a tool without `procedure` the name serves as `rpcName`, so "screenshot" would call
    // "screenshot"; without `takesCallId` no call id is expected.
    const { procedure: rpcName = name, takesCallId = false, input } = tool;
    return [
      name,
      { ...cadTools[name], rpcName, input, takesCallId, annotations: annotationsOf(tool) },
    ];
  }),
) as Readonly<Record<CadToolName, CadTool>>;

export function cadToolOf(name: CadToolName): CadTool {
  return qivMcpSchemas[name];
}

import type { z } from 'zod';

/** A tool as the model gets to know it, and all that the application has to know of it. */
export type AgentTool<Name extends string = string> = ToolFacts<Name> & ToolWork;

interface ToolFacts<Name extends string> {
  /** The name by which models call it. */
  readonly name: Name;
  readonly description: string;
  readonly input: z.ZodType;
  /**
   * "sequential" tools change something, or tell of the files as a whole: they run alone, after all calls before them
   * in the answer. The others may run side by side, but no earlier than a "sequential" call that stands before them.
   */
  readonly execution: 'sequential' | 'parallel';
  readonly effect: ToolEffect;
  /** A second call like the first changes nothing more. Tools without an effect needn't tell. */
  readonly isRepeatable?: boolean;
  /** The argument that is a path in the project. What models write there is brought into the project's form. */
  readonly path?: string;
  /** A chat that grows long loses old results that the model can get again. Instructions and answers of people stay. */
  readonly oldResults: 'cleared' | 'kept';
  /** Agents of other makers read and write files, run commands and search the web by tools of their own. */
  readonly isForOutsideAgents: boolean;
  /**
   * Outside agents may call it without the person's yes, also where they ask for that: it only reads the project's own
   * models, parameters or history, or is a question to the person itself.
   */
  readonly needsNoYes?: true;
}

/** Who answers the calls: a procedure of `src/rpc`, or a service alone. */
type ToolWork =
  | {
      readonly procedure: string;
      /** The procedure names what it stores after the call, so it is given the call's id. */
      readonly takesCallId?: true;
      readonly needs?: 'history';
    }
  | {
      readonly procedure?: undefined;
      readonly takesCallId?: undefined;
      readonly needs: 'shell' | 'web' | 'machines' | 'kernels';
    };

/** What a place must have for the tool to be offered there. */
export type ToolNeed = NonNullable<AgentTool['needs']>;

/** What a call changes, apart from the chat. */
export type ToolEffect =
  | 'none'
  /** The file that its path names. The result tells the lines before and after. */
  | 'file'
  /** What models are built from besides their sources: saved values and packages. */
  | 'design'
  /** Saved views and the tabs of the window. */
  | 'views'
  /** New files beside the design, such as exports. */
  | 'artifacts'
  /** The kernels that can build. */
  | 'kernels'
  | 'machine'
  /** Whatever the person lets it. */
  | 'anything';

/** Declares a tool. Its name, its procedure and what it needs are known to the compiler. */
export function defineTool<const Tool extends AgentTool>(
  tool: Tool & { readonly path?: keyof z.input<Tool['input']> },
): Tool {
  return tool;
}

import type { ModelingCmd, OkModelingCmdResponse } from '@kittycad/lib';

export type { Angle, EdgeSpecifier, PathSegment, Point2d, Point3d } from '@kittycad/lib';

/** A request of the language library to the modelling engine. */
export type ModelingCommand = ModelingCmd;
export type CommandType = ModelingCmd['type'];
export type Command<Type extends CommandType> = Extract<ModelingCmd, { type: Type }>;

/** What the engine answers to a command. */
export type Answer<Type extends CommandType> =
  Extract<OkModelingCmdResponse, { type: Type }> extends { data: infer Fields } ? Fields : never;

/** Carries a command out. It gives the answer's fields, or nothing where the answer has none. */
export type CommandHandler<Type extends CommandType> = (
  commandId: string,
  command: Command<Type>,
) => Answer<Type> | void;

export type CommandHandlers = { readonly [Type in CommandType]?: CommandHandler<Type> };

import { z } from 'zod';

/** Plain JSON. Models know the names of the members from get_parameters and evaluate_model. */
const anyMembers = z.looseObject({});

export const parameters = anyMembers
  .optional()
  .describe(
    'Values of the model’s parameters for this call only, laid over those that are in force. They are not saved. ' +
      'Each goes by its name or by its pointer in get_parameters: {"width": 80} or {"/width": 80}.',
  );

export const options = anyMembers.optional();

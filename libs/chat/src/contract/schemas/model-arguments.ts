import { z } from 'zod';

/** Plain JSON. Models know the names of the members from get_parameters and evaluate_model. */
const anyMembers = z.looseObject({});

export const parameters = anyMembers
  .optional()
  .describe(
    'Values of the model’s parameters for this call only, laid over those that are in force. They are not saved.',
  );

export const options = anyMembers.optional();

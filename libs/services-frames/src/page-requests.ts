import { z } from 'zod';

// Some frames carry what a page gave. The main process reads it with these schemas before it hands it on, so
// that nothing of unknown size or shape reaches the services host.

const MAX_TEXT_CHARACTERS = 256;
const MAX_PATH_CHARACTERS = 32 * 1024; // the longest that any system takes

const text = z.string().min(1).max(MAX_TEXT_CHARACTERS);

/** A person's last step in connecting a machine. */
export const machineBindingSchema = z.object({
  ceremonyId: text,
  address: z.exactOptional(text),
  accessCode: z.exactOptional(text),
});

export type MachineBinding = z.infer<typeof machineBindingSchema>;

/** A question about what the agent may do without asking, or a change of it. */
export const permissionRequestSchema = z.object({
  operation: z.literal([
    'chat-mode',
    'set-chat-mode',
    'seed-chat',
    'remove-chat',
    'default-mode',
    'set-default-mode',
  ]),
  /** Absent where the default of all projects is meant. */
  projectRoot: z.exactOptional(z.string().min(1).max(MAX_PATH_CHARACTERS)),
  chatId: z.exactOptional(text),
  mode: z.exactOptional(text),
});

export type PermissionRequest = z.infer<typeof permissionRequestSchema>;

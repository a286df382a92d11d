/*
 * Checks the commands that pages send to the in-app browser and derives their types from the same
 * schemas. The `kind` picks the one shape a command must match, and the strict objects refuse
 * unknown keys. Parsing also fills in defaults, so senders and readers have separate types.
 */
import { z } from 'zod';

const MAX_INPUT_CHARACTERS = 8192;
const MAX_FOUND_CHARACTERS = 1000;
const MAX_PIXELS = 100_000;

/**
 * Tabs, leases and downloads share this check of form, so a lease's id passes as a `tabId`.
 */
const id = z.uuid();
/**
 * Serves for positions as well as sizes: 0 and 12.5 pass, while an `x` of -1 fails the whole
 * command.
 */
const length = z.number().min(0).max(MAX_PIXELS);

export const browserSettingsSchema = z.strictObject({
  /** "google" or "bing"; any other one is DuckDuckGo. */
  searchEngine: z.string().max(100),
});
export type BrowserSettings = z.infer<typeof browserSettingsSchema>;

/** What pages may ask of the in-app browser. */
export const browserCommandSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('snapshot') }),
  z.strictObject({
    kind: z.literal('new-tab'),
    input: z.exactOptional(z.string().max(MAX_INPUT_CHARACTERS)),
  }),
  z.strictObject({ kind: z.literal(['select-tab', 'close-tab', 'capture-preview']), tabId: id }),
  z.strictObject({
    kind: z.literal('navigate'),
    tabId: id,
    input: z.string().min(1).max(MAX_INPUT_CHARACTERS),
  }),
  z.strictObject({
    kind: z.literal('action'),
    tabId: id,
    action: z.literal([
      'back',
      'forward',
      'reload',
      'stop',
      'print',
      'screenshot',
      'external',
      'devtools',
    ]),
  }),
  z.strictObject({ kind: z.literal('zoom'), tabId: id, factor: z.number().min(0.25).max(3) }),
  z.strictObject({
    kind: z.literal('find'),
    tabId: id,
    text: z.string().max(MAX_FOUND_CHARACTERS),
    forward: z.boolean().default(true),
    next: z.boolean().default(false),
  }),
  z.strictObject({
    kind: z.literal('viewport'),
    tabId: id,
    leaseId: id,
    visible: z.boolean(),
    x: length,
    y: length,
    width: length,
    height: length,
  }),
  z.strictObject({ kind: z.literal('detach'), leaseId: id }),
  z.strictObject({ kind: z.literal('settings'), settings: browserSettingsSchema }),
  z.strictObject({ kind: z.literal('clear-data'), scope: z.literal(['history', 'all']) }),
  z.strictObject({ kind: z.literal('cancel-download'), downloadId: id }),
]);

/**
 * The sender's side, where fields with defaults may be left out: a "find" without `forward` and
 * `next` is read with true and false.
 */
export type BrowserCommand = z.input<typeof browserCommandSchema>;
/** One kind of them, as it is read. */
export type ReadCommand<Kind extends BrowserCommand['kind']> = Extract<
  z.output<typeof browserCommandSchema>,
  { kind: Kind }
>;

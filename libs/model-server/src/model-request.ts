// A request to a model in one form, whichever wire it came by.

export interface ModelRequest {
  readonly wire: string;
  readonly model: string;
  readonly system: string;
  readonly tools: readonly ToolDeclaration[];
  readonly messages: readonly Message[];
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  /** The body as it was sent. */
  readonly body: Body;
}

export type Body = Readonly<Record<string, any>>;

export interface ToolDeclaration {
  readonly name: string;
  readonly description: string;
  readonly schema: object;
}

export type Message =
  | { readonly role: 'user'; readonly text: string; readonly files: number }
  | { readonly role: 'assistant'; readonly text: string; readonly calls: readonly SentCall[] }
  | { readonly role: 'tool'; readonly callId: string; readonly text: string };

export interface SentCall {
  readonly id: string;
  readonly name: string;
  readonly input: unknown;
}

/** What the person asked last. */
export function wishOf({ messages }: ModelRequest): string {
  // The application marks its own words with tags.
  const isPersons = ({ role, text }: Message) =>
    role === 'user' && !/^<(?:system-reminder|summary)>/.test(text);
  return messages.findLast(isPersons)?.text ?? '';
}

/** The last result of a tool since somebody said something, read as JSON where it is some. */
export function resultOf({ messages }: ModelRequest, toolName: string): any {
  const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const calls = since.flatMap((message) => (message.role === 'assistant' ? message.calls : []));
  const call = calls.findLast(({ name }) => name === toolName);
  const result = since.find((message) => message.role === 'tool' && message.callId === call?.id);
  return result && readJson(result.text);
}

export function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Providers refuse a call without its result, and a result without its call. Returns the id of the first such. */
export function unpairedCallOf(messages: readonly Message[]): string | undefined {
  let open = new Set<string>();
  for (const message of messages) {
    if (message.role === 'tool') {
      if (!open.delete(message.callId)) return message.callId;
      continue;
    }
    const [unanswered] = open;
    if (unanswered !== undefined) return unanswered;
    if (message.role === 'assistant') open = new Set(message.calls.map(({ id }) => id));
  }
  const [unanswered] = open;
  return unanswered;
}

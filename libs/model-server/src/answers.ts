// What a played model answers. Each wire form turns it into the events of its provider.

export type Answer = Reply | Refusal | Recording;

export interface Reply {
  readonly thinking?: string;
  readonly text?: string;
  readonly calls?: readonly Call[];
  /** "length": the answer was cut at the limit of its tokens. */
  readonly stop?: 'length';
  readonly fault?: Fault;
  /** The pause between two events, in milliseconds. */
  readonly pause?: number;
}

export interface Call {
  readonly name: string;
  /** A text is sent as it stands, also when it is no JSON. */
  readonly input: object | string;
  /** The call's id. Without one, the server numbers all calls that it makes. */
  readonly id?: string;
  /** What some providers sign their calls with. Only the form "openai-completions" carries it. */
  readonly signature?: string;
}

/** What happens to the stream after a number of its events. */
export interface Fault {
  readonly after: number;
  /** "stall" keeps the connection and sends nothing more, "cut" breaks it. A text is sent as the last event. */
  readonly type: 'stall' | 'cut' | { readonly event: string };
}

/** An answer that is no stream. */
export interface Refusal {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** An object is sent as JSON. */
  readonly body: object | string;
}

/** A stream in the very words of a provider, for what the wire forms don't write. */
export interface Recording {
  readonly stream: string;
  /** The stream is sent in pieces of so many bytes, which may end within an event or a letter. */
  readonly pieceBytes?: number | undefined;
}

export function isRecording(answer: Answer): answer is Recording {
  return 'stream' in answer;
}

export function isRefusal(answer: Answer): answer is Refusal {
  return 'status' in answer;
}

/** The text as a model writes it: word by word. */
export function piecesOf(text: string): string[] {
  return text.match(/\s*\S+\s*$|\s*\S+/g) ?? (text ? [text] : []);
}

export function inputTextOf({ input }: Call): string {
  return typeof input === 'string' ? input : JSON.stringify(input);
}

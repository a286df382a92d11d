/** What a kernel host observed of one operation. Times are milliseconds. */
export interface OperationFacts {
  readonly queue: number;
  readonly execution: number;
  /** The kernel had to be started for it. */
  readonly cold: boolean;
  readonly reuse: 'off' | 'cache' | 'computed';
  readonly heapBytes?: number;
  readonly heapSource?: 'kernel' | 'resident' | 'child' | 'none';
  /** What the host runs as, such as "utility". */
  readonly realm?: string;
  readonly plugin?: string;
  readonly triangles?: number;
  readonly parameters?: ParameterFacts;
  readonly phases?: Readonly<Record<string, number>>;
  readonly middleware?: MiddlewareFacts;
  readonly bundler?: string;
}

export interface ParameterFacts {
  readonly declared: number;
  readonly modified: number;
  readonly unknown?: number;
  /** The values were too large to be compared. */
  readonly truncated?: boolean;
  readonly features?: readonly string[];
}

export interface MiddlewareFacts {
  readonly total: number;
  readonly slowestId: string;
  readonly slowest: number;
  readonly ran?: readonly string[];
}
